#pragma once

#include <string>

#include "document/qor_udm.h"
#include "src/host/UdmRecord.h"
#include "src/host/Var.h"

namespace qor {

// A graph of a document: its record, and the record's dictionary for the client. The ids say which
// graph of which document it is.
class UdmGraphInfo {
 public:
  UdmGraphInfo() = default;
  explicit UdmGraphInfo(QorUdmDocumentId document, unsigned graph = 0)
      : graphId(graph), documentId(document) {}

  // Reads the client's dictionary, passing over what is missing or of another type. Change() then
  // writes what was there, together with what shares a bit of the record's mask. Throws
  // std::invalid_argument when it is no dictionary or names an unknown scaling mode.
  explicit UdmGraphInfo(const pp::Var& dictionary);

  // The graph with its traces and, as far as the experiment's subset has them, its fits, integrals
  // and statistics. Without an open experiment just the graph's own settings.
  pp::VarDictionary GetDictionary() const;
  // The same for the graph as it is in the document; empty when there is none.
  pp::VarDictionary FetchDictionary();

  unsigned Count() const;
  bool FetchNth(unsigned n);

  // Adds a graph and takes its id, 0 on failure.
  unsigned Add();
  // Writes the fields that the record's mask names.
  bool Change() const;

  // Auxiliary graphs show an FFT or a histogram of another graph, their parent. Adding one, this is
  // the parent's id with the new graph's record; the answer is the new id, 0 on failure.
  unsigned AddAux() const;
  bool ChangeAux(const pp::Var& settings) const;
  bool RemoveAux() const;

  // Throws std::invalid_argument for an unknown name.
  static QorUdmAutoscale ScalingModeToUdm(const pp::Var& name);
  static std::string ScalingModeFromUdm(QorUdmAutoscale mode);
  // An ordinary graph for an unknown name.
  static int GraphTypeToUdm(const pp::Var& name);

  // ---- offered, but not called here

  // `graphId` becomes 0.
  bool Remove();

  unsigned graphId = 0;
  UdmRecord<_QorUdmGraphInfo, qor_udm_graph_info_destroy> info;
  QorUdmDocumentId documentId = 0;
};

// One trace of a graph: a column plotted over another, against the left or the right axis.
class UdmPlotInfo {
 public:
  UdmPlotInfo() = default;
  UdmPlotInfo(QorUdmDocumentId document, unsigned graph) : graphId(graph), documentId(document) {}

  // Throws std::invalid_argument unless both columns and the axis are there. The dictionary has no
  // graph: set `graphId` before the rest is used.
  explicit UdmPlotInfo(const pp::Var& dictionary);

  pp::VarDictionary GetDictionary() const;
  bool FetchNth(unsigned n);
  bool Add() const;
  bool Remove() const;

  unsigned graphId = 0;
  _QorUdmPlotInfo info;
  QorUdmDocumentId documentId = 0;
};

}  // namespace qor
