#pragma once

#include <memory>

#include "src/host/Var.h"

namespace qor {

class Conversion;
class DataGroup;
class DataStore;

// Hears of everything that changes in an experiment's data model.
//
// Events arrive on the thread that made the change: as a rule the experiment's loop, but also the
// collection thread and whoever changes the document. None of the data model's locks is held
// meanwhile, so an observer may ask the data model back.
class DataWorldDelegate {
 public:
  // `sibling` (may be null) is the group beside which the new one was put.
  virtual void OnGroupAdded(std::shared_ptr<DataGroup> group, std::shared_ptr<DataGroup> sibling,
                            bool beforeSibling) = 0;
  virtual void OnGroupRemoved(std::shared_ptr<DataGroup> group) = 0;
  virtual void OnGroupPropertiesChanged(std::shared_ptr<DataGroup> group) = 0;

  // A data set is announced when it exists and again, as ready, when its columns do.
  virtual void OnDataSetAdded(unsigned dataSetId) = 0;
  virtual void OnDataSetReady(unsigned dataSetId) = 0;
  virtual void OnDataSetRemoved(unsigned dataSetId) = 0;
  virtual void OnDataSetUpdated(unsigned dataSetId) = 0;

  virtual void OnColumnAdded(unsigned columnId, unsigned siblingId, bool beforeSibling) = 0;
  virtual void OnColumnRemoved(unsigned columnId) = 0;
  virtual void OnColumnUpdated(unsigned columnId) = 0;

  // The sensor's column holds values in another unit from now on. `from` may be null.
  virtual void OnSensorUnitChanged(unsigned sensorId, const Conversion* from,
                                   const Conversion& to) = 0;

  virtual void OnLiveReadoutChanged(std::shared_ptr<DataStore> store) = 0;
  virtual void OnStrikethroughChanged(unsigned dataSetId, unsigned columnId,
                                      pp::VarArray struckRows) = 0;
  virtual void OnGraphUpdated(unsigned graphId, unsigned index) = 0;
  virtual void OnVideoUpdated(unsigned videoId, unsigned index) = 0;
  virtual void OnReplayEnabled(bool enabled, unsigned dataSetId, unsigned videoId,
                               double timestamp) = 0;

 protected:
  ~DataWorldDelegate() = default;
};

}  // namespace qor
