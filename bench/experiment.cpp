// Opening a large table as an experiment, and handing it out again, against the document library
// alone: what the data model and the controller add.

#include <cstdio>
#include <memory>
#include <string>
#include <utility>

#include "bench/ratio.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/ExperimentFactory.h"
#include "src/experiment/Udm.h"
#include "src/host/Application.h"
#include "src/host/Logger.h"

namespace qor {
namespace {

// Sends the same CSV text through the experiment factory and straight into the document library,
// then exports what each side holds. Run attaches the message loop and starts the factory before
// the first import. The first comparison leaves its last experiment and document open, and the
// second one exports exactly those, so the two cannot change places.
constexpr int kRows = 500'000;  // of two columns

pp::VarDictionary TableRequest() {
  std::string text = "t,y\n";
  // Row 200 becomes "200.25,400.5", because 200 * 7 % 1000 is 400.
  for (int row = 0; row < kRows; ++row)
    text += std::to_string(row) + ".25," + std::to_string(row * 7 % 1000) + ".5\n";
  pp::VarDictionary request;
  request.Set("path", "table.csv");
  request.Set("format", "csv");
  request.Set("content", text);
  return request;
}

void Run() {
  Logger::Instance().SetGlobalLevel(LogLevel::kError);
  qor_udm_log_set_func(native_modules_log_func);
  SetApplicationType(ApplicationType::kKelbrin);
  const pp::MessageLoop loop;
  loop.AttachToCurrentThread();
  ExperimentFactory::Init(loop);
  ExperimentFactory& factory = *ExperimentFactory::Instance();

  const pp::VarDictionary request = TableRequest();
  const double cells = 2.0 * kRows;
  std::printf("%-36s %12s %12s\n", "for each cell", "experiment", "document");
  std::shared_ptr<Experiment> experiment;
  QorUdmDocumentId document = 0;
  CompareWithFloor(
      "import a table", cells,
      [&] {
        // The new experiment is stored before the one of the previous round is closed, so a round
        // also pays for closing, and the last one stays open for the export. In the first round
        // there is nothing to close.
        const auto before = std::exchange(experiment, factory.NewImportedExperiment(request));
        if (before) factory.CloseExperiment(before);
      },
      [&] {
        const auto before = std::exchange(document, Udm::DeserializeStandalone(request));
        if (before) qor_udm_document_free(before);
      },
      10);
  const _QorUdmExportOptions options;
  CompareWithFloor(
      "export it as XML", cells,
      [&] {
        unsigned age = 0;
        experiment->Serialize({}, age);
      },
      [&] { UdmOwnedText(qor_udm_document_export_to_string(document, "", &options)); }, 20);

  qor_udm_document_free(document);
  ExperimentFactory::Release();
  loop.Close();
}

}  // namespace
}  // namespace qor

int main() {
  qor::Run();
}
