// The methods on what the user writes beside the data: annotations, data marks and notes.

#include <string>

#include "Node/MI_DataWorld.h"
#include "Node/Module_Instance.h"
#include "document/qor_udm.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/UdmAnnotation.h"
#include "src/experiment/UdmDataMark.h"
#include "src/host/Logger.h"
#include "src/host/UdmRecord.h"

namespace remote {

namespace {

// ---- annotations

pp::Var AddAnnotation(const InExperiment& in, const pp::VarDictionary& params) {
  // Zero from Add means that nothing was created. The id and the values are stored in two steps:
  // Add makes the annotation, and Set then writes what Import read from the params.
  qor::UdmAnnotation annotation(in.experiment->GetId());
  annotation.Import(params);
  const unsigned id = annotation.Add();
  if (id == 0) return Module_Instance::ErrorVar("Could not create new annotation.");
  // By now the annotation exists, so a failed Set is logged and the caller still gets the id. With
  // that id the values can be sent again through "update-graph-annotation".
  if (!annotation.Set())
    qor::Log(qor::LogLevel::kWarning, "Couldn't set the annotation after create.");
  return static_cast<int32_t>(id);
}

// The table reads "annotationId" with an empty default, so a missing id gets as far as this method
// and is answered with its own message.
pp::Var RemoveAnnotation(const InExperiment& in, const pp::Var& id) {
  if (!id.is_number())
    return Module_Instance::ErrorVar("Cannot remove annotation. Missing `annotationId`");
  return DoneOr(qor::UdmAnnotation(in.experiment->GetId()).Remove(id.AsInt()),
                "Cannot remove annotation. Check that `annotationId` and `experimentId` are "
                "correct.");
}

// The id is checked here but not passed on by itself: it reaches the annotation with the rest of
// the params, through Import. AddAnnotation has no such check, because there the id comes from
// Add.
pp::Var UpdateAnnotation(const InExperiment& in, const pp::VarDictionary& params) {
  if (!params.Get("id").is_number())
    return Module_Instance::ErrorVar("Cannot update annotation. Missing `id`");
  qor::UdmAnnotation annotation(in.experiment->GetId());
  annotation.Import(params);
  return DoneOr(annotation.Set(),
                "Cannot update annotation. Failure in attempting to store values.");
}

pp::Var GetAnnotations(const InExperiment& in) {
  return qor::UdmAnnotation::GetAllAnnotationsForExport(in.experiment->GetId());
}

// ---- data marks

pp::Var GetDataMarks(const InExperiment& in) {
  // An experiment without marks yields an empty array, not an error.
  pp::VarArray marks;
  for (const auto& mark : qor::UdmDataMark::GetAllDataMarks(in.experiment->GetId()))
    marks.Append(mark.Export());
  return marks;
}

// Shared by adding and updating, so that a client sees the same text whichever of them could not
// read its mark.
constexpr char kUnreadableMark[] = "Error from UDM: could not parse datamark info from front end.";

pp::Var AddDataMark(const InExperiment& in, const pp::VarDictionary& params) {
  qor::UdmDataMark mark(in.experiment->GetId());
  // The flag is true for a mark that is about to be created and false in UpdateDataMark, where the
  // mark should exist already. Nothing is added if the import fails.
  if (!mark.Import(params, true)) return Module_Instance::ErrorVar(kUnreadableMark);
  // An id of 0 is the failure value: it makes the condition false and control falls through to the
  // error.
  if (const unsigned id = mark.Add()) return static_cast<int32_t>(id);
  return Module_Instance::ErrorVar("Error from UDM: could not add new datamark.");
}

pp::Var UpdateDataMark(const InExperiment& in, const pp::VarDictionary& params) {
  qor::UdmDataMark mark(in.experiment->GetId());
  if (!mark.Import(params, false)) return Module_Instance::ErrorVar(kUnreadableMark);
  return DoneOr(mark.Update(), "Error from UDM: could not create or update datamark.");
}

// No import is needed here. The mark object is built just to carry the experiment's id, and the
// mark to delete is named by the argument.
pp::Var RemoveDataMark(const InExperiment& in, int id) {
  return DoneOr(qor::UdmDataMark(in.experiment->GetId()).Delete(id),
                "Error from UDM: could not remove datamark.");
}

// ---- notes

struct Notes {
  // Both values are filled in even if the client sent one of them. The bits in the mask tell a
  // sent value from a default, so the two must be read together with it.
  std::string text;
  bool visible;
  uint32_t given;  // QorUdmNotesPageInfoMask
};

// With {"visible": true} this gives the text "", visible true and the mask kQorUdmNotesVisible
// alone, so the empty text is not taken for a new one.
Notes ReadNotes(const pp::VarDictionary& params) {
  const auto text = Text("text").Find(params);
  const auto visible = Boolean("visible").Find(params);
  // Refusing here keeps a request with an empty mask from reaching SetNotes.
  if (!text && !visible) throw RefusedParameters("neither a \"text\" nor a bool \"visible\"");
  return Notes{text.value_or(""), visible.value_or(false),
               (text ? kQorUdmNotesText : 0u) | (visible ? kQorUdmNotesVisible : 0u)};
}

// The record borrows the characters of notes.text and owns nothing. That holds because notes
// outlives the call; a temporary string in its place would leave a dangling pointer.
pp::Var SetNotes(const InExperiment& in, const Notes& notes) {
  const _QorUdmNotesPageInfo info = {notes.text.c_str(), notes.visible, notes.given};
  return DoneOr(qor_udm_page_notes_set(in.experiment->GetId(), &info),
                "Could not set notes state.");
}

pp::Var GetNotes(const InExperiment& in) {
  // The record is tied to its own destroy function, so its text must be put into the result before
  // this method returns.
  qor::UdmRecord<_QorUdmNotesPageInfo, qor_udm_notes_page_info_destroy> info;
  if (!qor_udm_page_notes_get(in.experiment->GetId(), &*info))
    return Module_Instance::ErrorVar("Failed to get notes state");
  pp::VarDictionary result;
  result.Set("text", info->text);
  result.Set("visible", info->visible);
  return result;
}

}  // namespace

// In each row the readers inside Takes produce the arguments that follow the experiment, in the
// same order. Rows with Everything hand over the whole dictionary, and their methods do their own
// checking.
Methods NoteMethods() {
  return {
      {"add-graph-annotation", BeforeInit::kWorks, Takes(Everything), AddAnnotation},
      {"remove-graph-annotation", BeforeInit::kWorks, Takes(Any("annotationId").Or({})),
       RemoveAnnotation},
      {"update-graph-annotation", BeforeInit::kWorks, Takes(Everything), UpdateAnnotation},
      {"fetch-graph-annotations", BeforeInit::kWorks, Takes(), GetAnnotations},

      {"fetch-all-datamarks", BeforeInit::kWorks, Takes(), GetDataMarks},
      {"add-datamark", BeforeInit::kWorks, Takes(Everything), AddDataMark},
      {"update-datamark", BeforeInit::kWorks, Takes(Everything), UpdateDataMark},
      {"remove-datamark", BeforeInit::kWorks, Takes(Integer("id", Strength::kNumbers)),
       RemoveDataMark},

      {"set-notes-state", BeforeInit::kWorks, Takes(ReadNotes), SetNotes},
      {"get-notes-state", BeforeInit::kWorks, Takes(), GetNotes},
  };
}

}  // namespace remote
