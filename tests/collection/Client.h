#pragma once

#include <memory>
#include <string>
#include <vector>

#include "src/collection/DataCollectionController.h"
#include "tests/experiment/Laboratory.h"

namespace qor {

// A laboratory as the application's JavaScript half uses it.
class Client : public Laboratory {
 public:
  // An experiment that the user fills by hand, set up as "experiment-starting" does it.
  std::shared_ptr<Experiment> StartExperiment(
      const std::string& params = R"({"sessionType": "ManualEntry"})") {
    const auto experiment = Factory().NewExperiment();
    experiment->Configure(Json(params));
    return experiment;
  }
};

}  // namespace qor
