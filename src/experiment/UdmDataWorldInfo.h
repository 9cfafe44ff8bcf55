#pragma once

#include <string>

#include "document/qor_udm_core.h"
#include "src/host/UdmRecord.h"

namespace qor {

// The settings that a document keeps for its experiment as a whole. Reads the wanted fields and
// writes those that were set since.
class UdmDataWorldInfo {
 public:
  explicit UdmDataWorldInfo(QorUdmDocumentId documentId) : mDocumentId(documentId) {}

  // Reads the fields that the mask (QorUdmDataWorldInfoMask) names, all for 0. Without success
  // everything here stays as it was.
  bool Fetch(uint32_t mask);

  // True also when there is nothing to write. A document without these settings gets them.
  bool Store();

  const _QorUdmDataWorldInfo* operator->() const { return mInfo.operator->(); }

  void SetExperimentName(const std::string& name);
  void SetRunPrefix(const std::string& prefix);
  void SetMatrixPreference(int preference);
  void SetSessionType(QorUdmSessionType type);
  void SetSessionSubtype(QorUdmSessionSubtype subtype);
  void SetBlockInfo(const std::string& info);
  void SetSessionGUID(const std::string& guid);
  void SetForeignSessionGUID(const std::string& guid);
  void SetDerivativePoints(unsigned points);
  void SetSmoothingPoints(unsigned points);

  // ---- offered, but not called here

  // Becomes a copy, with the other's document and what waits to be written there. Missing texts
  // become empty ones.
  void Assign(const UdmDataWorldInfo& other);

  // Each of these three writes the other two as well.
  void SetReplayDatasetId(unsigned dataSetId);
  void SetReplayActive(bool active);
  void SetReplayRate(double rate);

 private:
  QorUdmDocumentId mDocumentId;
  UdmRecord<_QorUdmDataWorldInfo, qor_udm_dataworld_info_destroy> mInfo;
};

}  // namespace qor
