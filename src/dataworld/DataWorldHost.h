#pragma once

#include <memory>

#include "document/qor_udm_core.h"
#include "src/dataworld/ExperimentSubset.h"
#include "src/host/MessageLoop.h"
#include "src/host/Var.h"

namespace qor {

// What the data model asks of the experiment that owns it. The host outlives its data world.
// Any thread may ask; settings are changed on the host's loop.
class DataWorldHost {
 public:
  // The id of the document that holds the cells; 0 while there is none.
  virtual QorUdmDocumentId GetId() const = 0;

  // Where the model changes and computes.
  virtual const pp::MessageLoop& GetMessageLoop() const = 0;

  // For work that is posted: whoever can lock this keeps the host and its data world alive.
  virtual std::weak_ptr<const void> GetLifetime() const = 0;

  // ---- the document's settings

  virtual QorUdmSessionType GetSessionType() const = 0;

  // How many points a derivative or a smoothing looks at; never 0.
  virtual unsigned GetDerivativePoints() const = 0;
  virtual bool SetDerivativePoints(unsigned points) = 0;
  virtual unsigned GetSmoothingPoints() const = 0;
  virtual bool SetSmoothingPoints(unsigned points) = 0;

  // The given interval between samples, or the smallest one that was used if that is smaller.
  virtual double GetSmallerDelta(double delta) const = 0;

  // ---- loading

  // Which optional parts of an imported document are taken over; everything for a new one.
  virtual ExperimentSubset GetSubset() const = 0;

  // True unless the document was written by `app` in an older version than the given one.
  virtual bool CheckMinimumDocumentVersion(QorUdmAppType app, int major, int minor, int patch,
                                           int build) const = 0;

  // ---- the page

  // One dictionary for each meter, as the client reads it.
  virtual pp::VarArray DescribeMeters() const = 0;

 protected:
  ~DataWorldHost() = default;
};

}  // namespace qor
