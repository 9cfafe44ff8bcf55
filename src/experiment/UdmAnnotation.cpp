/*
 * Carries annotations between the document library and the client's dictionaries. Import() fills
 * the owned record from a dictionary and collects a mask bit for each part it read, and Add() or
 * Set() hands that record to the library. In the other direction GetAllAnnotations() wraps the
 * library's records and Export() turns one into a dictionary. Import() has to come before Set(),
 * which relies on the mask and the id left in the record.
 */
#include "src/experiment/UdmAnnotation.h"

#include <span>

#include "document/qor_udm_lists.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/ExperimentFactory.h"
#include "src/experiment/UdmFields.h"
#include "src/experiment/UdmMultiGraph.h"
#include "src/host/Logger.h"

namespace qor {
namespace {

using Record = _QorUdmAnnotationInfo;
using Target = _QorUdmAnnotationTarget;
// The id has no mask bit: it selects the annotation that Set() writes to and isn't itself a
// change.
constexpr std::tuple kFields{
    UdmField{"id", &Record::id},
    UdmField{"text", &Record::text, kQorUdmAnnotationMaskText},
};
constexpr std::tuple kTargetFields{
    UdmField{"columnId", &Target::column_id},
    UdmField{"pointIndex", &Target::point_index},
    UdmField{"rangeStartIndex", &Target::range_start_index},
    UdmField{"rangeEndIndex", &Target::range_end_index},
};

// The position is the stored value, so "point" is 1; reordering the names would change the meaning
// of stored annotations.
constexpr const char* kTypes[] = {"freeform", "point", "range"};

}  // namespace

std::vector<UdmAnnotation> UdmAnnotation::GetAllAnnotations(unsigned docId) {
  std::vector<UdmAnnotation> annotations;
  const auto experiment = ExperimentFactory::FindExperiment(docId);
  if (!experiment) {
    Log(LogLevel::kError, "%s, %d: no experiment for documentId %u", __func__, __LINE__, docId);
    return annotations;
  }
  if (!experiment->GetSubset().Includes(ExperimentSubset::kAnnotations)) return annotations;
  // Each record passes to its UdmAnnotation, which then owns it, so nothing is freed here.
  for (const auto& [id, record] : udm::AllAnnotations(docId))
    annotations.emplace_back(docId, record);
  return annotations;
}

pp::Var UdmAnnotation::GetAllAnnotationsForExport(unsigned docId) {
  pp::VarArray array;
  for (const UdmAnnotation& annotation : GetAllAnnotations(docId))
    array.Append(annotation.Export());
  return array;
}

void UdmAnnotation::Assign(const UdmAnnotation& other) {
  // The text and the arrays are duplicated before Clear() empties this record, so an annotation
  // can also be assigned to itself.
  Record copy = *other.info;
  OwnUdmText(copy.text);
  OwnUdmArray(copy.targets, copy.target_count);
  OwnUdmArray(copy.appearances, copy.appearance_count);
  *info.Clear() = copy;
  docId = other.docId;
}

bool UdmAnnotation::Import(const pp::Var& value) {
  if (!value.is_dictionary()) {
    Log(LogLevel::kError, "Annotation can only import dictionaries.");
    return false;
  }
  const pp::VarDictionary dictionary(value);
  // Starts the mask afresh, so bits of an earlier import don't survive.
  info->mask = ReadFields(dictionary, *info, kFields);
  if (const auto type = ValueOfName(dictionary.Get("type").AsStringView(), kTypes)) {
    info->type = *type;
    info->mask |= kQorUdmAnnotationMaskType;
  }
  if (UdmMultiGraph::ConvertFromDictionary(value, info->appearance_count, info->appearances))
    info->mask |= kQorUdmAnnotationMaskAppearances;
  if (const pp::Var records = dictionary.Get("targetRecords"); records.is_array()) {
    const pp::VarArray array(records);
    std::vector<Target> targets(array.GetLength());
    for (uint32_t i = 0; i < targets.size(); ++i)
      ReadFields(pp::VarDictionary(array.Get(i)), targets[i], kTargetFields);
    // The list is replaced as a whole, not merged: an empty array gives a count of 0 and still
    // sets the bit.
    SetUdmArray(info->targets, std::span<const Target>(targets));
    info->target_count = static_cast<uint32_t>(targets.size());
    info->mask |= kQorUdmAnnotationMaskTargets;
  }
  return true;
}

pp::VarDictionary UdmAnnotation::Export() const {
  pp::VarArray targets;
  for (const Target& target : std::span(info->targets, info->target_count)) {
    pp::VarDictionary record;
    WriteFields(record, target, kTargetFields);
    targets.Append(record);
  }
  pp::VarDictionary dictionary =
      UdmMultiGraph::ConvertFromStruct(info->appearance_count, info->appearances);
  WriteFields(dictionary, *info, kFields);
  dictionary.Set("type", NameOfValue(info->type, kTypes, kTypes[0]));
  dictionary.Set("targetRecords", targets);
  return dictionary;
}

bool UdmAnnotation::Get(unsigned id) {
  // Taken before Clear(), which would wipe the record's own id.
  const unsigned wanted = id ? id : info->id;
  return qor_udm_page_annotation_get_info(docId, wanted, info.Clear());
}

unsigned UdmAnnotation::Add() {
  return info->id = qor_udm_page_annotation_add(docId, &*info);
}

bool UdmAnnotation::Set() {
  const bool done = qor_udm_page_annotation_set_info(docId, info->id, &*info);
  // Cleared on failure too, so another attempt needs a new Import().
  info->mask = 0;
  return done;
}

bool UdmAnnotation::Remove(unsigned id) const {
  return qor_udm_page_annotation_remove(docId, id ? id : info->id);
}

}  // namespace qor
