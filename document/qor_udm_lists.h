#pragma once

// All objects of one kind, for code that lists them: their ids and records in document order, read
// in one walk. With count and nth each of them would take a walk of its own.
//
// What the records own belongs to the caller, as after a get. Any thread may call these.

#include <cstdint>
#include <utility>
#include <vector>

#include "document/qor_udm_page.h"

namespace udm {

template <class Record>
using Objects = std::vector<std::pair<uint32_t, Record>>;

Objects<_QorUdmAnnotationInfo> AllAnnotations(QorUdmDocumentId document);
Objects<_QorUdmDataMark> AllDataMarks(QorUdmDocumentId document);
Objects<_QorUdmManualFitInfo> AllManualFits(QorUdmDocumentId document);
Objects<_QorUdmMeasurementTool> AllMeasurementTools(QorUdmDocumentId document);
Objects<_QorUdmMeterInfo> AllMeters(QorUdmDocumentId document);

}  // namespace udm
