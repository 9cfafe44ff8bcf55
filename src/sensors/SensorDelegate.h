#pragma once

namespace qor {

class Sensor;

// Hears of one sensor, on the thread where it happens.
class SensorDelegate {
 public:
  virtual void OnConnected(Sensor&) {}
  virtual void OnDisconnected(Sensor&) {}
  virtual void OnPropertiesChanged(Sensor&) {}

 protected:
  ~SensorDelegate() = default;
};

}  // namespace qor
