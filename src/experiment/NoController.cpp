// Experiments without a controller: they can be opened, imported and exported, but not set up.
// DELETE THIS FILE as soon as src/collection defines any of these functions.

#include "src/collection/DataCollectionController.h"

namespace qor {

std::shared_ptr<DataCollectionController> DataCollectionController::Create(const pp::MessageLoop&,
                                                                           Experiment&) {
  return nullptr;
}

bool DataCollectionController::Init() {
  return true;
}
void DataCollectionController::Uninit() {}
bool DataCollectionController::PrepareNewExperiment(pp::VarDictionary) {
  return true;
}
bool DataCollectionController::FinishNewExperiment(unsigned, QorUdmSessionType, pp::VarDictionary) {
  return true;
}
void DataCollectionController::AbandonNewExperiment() {}
bool DataCollectionController::PrepareForImportingExperiment(const pp::VarDictionary&) {
  return true;
}
bool DataCollectionController::FinishImportingExperiment() {
  return true;
}
void DataCollectionController::ExperimentRestored() {}
void DataCollectionController::ExperimentClosing() {}
pp::VarDictionary DataCollectionController::GetDCParamsDict() const {
  return {};
}
void DataCollectionController::EnableSoftDevice() {}
void DataCollectionController::AdjustTimeColumnForInstrumentation(QorUdmSessionSubtype) {}

}  // namespace qor
