// The library's state: its lists of devices, and which thread a sensor belongs to.

#include "src/FenIO_DLL/FenIO_DLL_interface.h"

#include <algorithm>
#include <cstdlib>
#include <map>

#include "src/FenIO_DLL/CheckedSensor.h"
#include "src/FenIO_cpp/GUtils.h"

using namespace fenio_sdk;

namespace {

constexpr uint16_t kMajorVersion = 2;
constexpr uint16_t kMinorVersion = 60;

using Sensors = std::vector<std::shared_ptr<CFenIOSensor>>;

struct Library {
  qor::Mutex mutex;
  bool isInitialised GUARDED_BY(mutex) = false;
  Sensors openSensors GUARDED_BY(mutex);
  std::map<int, std::vector<std::string>> namesByProduct GUARDED_BY(mutex);
};

Library& TheLibrary() {
  static auto* library = new Library;
  return *library;
}

std::atomic<uint8_t> FenIOTraceEnableFlag = 0;

std::shared_ptr<CFenIOSensor> FindSensor(FENIO_SENSOR_HANDLE handle) {
  Library& library = TheLibrary();
  qor::MutexLock lock(library.mutex);
  for (const auto& sensor : library.openSensors) {
    if (sensor.get() == handle) return sensor;
  }
  return nullptr;
}

bool MayOpen(const GPortRef& port) {
  Library& library = TheLibrary();
  qor::MutexLock lock(library.mutex);
  return library.isInitialised && std::ranges::none_of(library.openSensors, [&](const auto& open) {
           return open->Device().GetPortRef() == port;
         });
}

int CopyName(const std::string& name, char* buffer, int size) {
  GUtils::Assert(buffer && size > 0);
  return GTextUtils::CopyToBuffer(name, buffer, size) && !name.empty() ? 0 : -1;
}

// Closes a sensor that this thread holds, and frees the threads that wait for its lock.
void CloseAndRelease(CFenIOSensor& sensor) {
  sensor.Close();
  while (sensor.Lock().Unlock()) {
  }
}

}  // namespace

CheckedSensor::CheckedSensor(FENIO_SENSOR_HANDLE handle, int lockTimeoutMs) {
  std::shared_ptr<CFenIOSensor> sensor = FindSensor(handle);
  if (!sensor || !sensor->Lock().TryLock(lockTimeoutMs)) return;
  // Its owner may have closed it while this thread waited.
  if (sensor->IsOpen()) {
    mSensor = std::move(sensor);
  } else {
    sensor->Lock().Unlock();
  }
}

int FenIO_GetDLLVersion(uint16_t* major, uint16_t* minor) {
  if (!major || !minor) return -1;
  *major = kMajorVersion;
  *minor = kMinorVersion;
  return 0;
}

int FenIO_Init() {
  if (const char* level = std::getenv("FENIO_LOG_LEVEL")) {
    g_FenIOTraceThreshold = GTextUtils::StringToLong(level);
  }
  // Once only: other threads may be reading the records.
  [[maybe_unused]] static const int builtRecords = InitSensorDefaultDDSRecs();
  Library& library = TheLibrary();
  qor::MutexLock lock(library.mutex);
  library.isInitialised = true;
  return 0;
}

int FenIO_Uninit() {
  Sensors sensors;
  {
    Library& library = TheLibrary();
    qor::MutexLock lock(library.mutex);
    library.isInitialised = false;
    sensors.swap(library.openSensors);
  }
  // No new call can reach them now, so those of other threads close as their last user lets go.
  for (const auto& sensor : sensors) {
    if (sensor->Lock().TryLock(1)) CloseAndRelease(*sensor);
  }
  return 0;
}

FenIOLogFunc FENIO_Log_SetFunc(FenIOLogFunc function) {
  return GUtils::SetLogFunc(function);
}

void FENIO_Log_SetFilter(bool (*filter)(const char* domain, int level)) {
  GUtils::SetLogFilter(filter);
}

int FenIO_Diags_SetDebugTraceThreshold(int level) {
  g_FenIOTraceThreshold = level;
  return 0;
}

int FenIO_Diags_GetDebugTraceThreshold(int* level) {
  if (!level) return -1;
  *level = g_FenIOTraceThreshold;
  return 0;
}

void FenIO_Diags_SetIOTraceEnableFlag(uint8_t flag) {
  FenIOTraceEnableFlag = flag;
}

void FenIO_Diags_GetIOTraceEnableFlag(uint8_t* flag) {
  if (flag) *flag = FenIOTraceEnableFlag;
}

int FenIO_UpdateListOfAvailableDevices(int vendorId, int productId) {
  if (!IsKnownProduct(vendorId, productId)) return 0;
  const std::vector<std::string> names =
      GDeviceIO::OSGetAvailableDevicesOfType(vendorId, productId);
  Library& library = TheLibrary();
  qor::MutexLock lock(library.mutex);
  library.namesByProduct[productId] = names;
  return names.size();
}

int FenIO_GetNthAvailableDeviceName(char* buffer, int size, int vendorId, int productId, int n) {
  std::string name;
  if (IsKnownProduct(vendorId, productId)) {
    Library& library = TheLibrary();
    qor::MutexLock lock(library.mutex);
    const std::vector<std::string>& names = library.namesByProduct[productId];
    if (n >= 0 && n < std::ssize(names)) name = names[n];
  }
  return CopyName(name, buffer, size);
}

FENIO_SENSOR_HANDLE FenIO_Sensor_Open(const char* name, int vendorId, int productId, int strict) {
  if (!name) return nullptr;
  const GPortRef port = {{kPortTypeUSB, name, name}, vendorId, productId};
  if (!MayOpen(port)) return nullptr;
  const auto sensor = CFenIOSensor::Open(port, strict != 0, FenIOTraceEnableFlag != 0);

  Library& library = TheLibrary();
  qor::MutexLock lock(library.mutex);
  if (!sensor || !library.isInitialised) return nullptr;
  library.openSensors.push_back(sensor);
  return sensor.get();
}

int FenIO_Sensor_Close(FENIO_SENSOR_HANDLE handle) {
  const CheckedSensor sensor(handle);
  if (!sensor) return -1;
  CloseAndRelease(*sensor);
  Library& library = TheLibrary();
  qor::MutexLock lock(library.mutex);
  std::erase_if(library.openSensors, [&](const auto& open) { return open.get() == handle; });
  return 0;
}

int FenIO_Sensor_GetOpenDeviceName(FENIO_SENSOR_HANDLE handle, char* buffer, int size,
                                   int* vendorId, int* productId) {
  const CheckedSensor sensor(handle);
  if (!sensor || !vendorId || !productId) return -1;
  const GPortRef& port = sensor->Device().GetPortRef();
  *vendorId = port.vendorId;
  *productId = port.productId;
  return CopyName(port.location, buffer, size);
}

int FenIO_Sensor_Lock(FENIO_SENSOR_HANDLE handle, int timeoutMs) {
  const CheckedSensor sensor(handle, timeoutMs);
  return sensor && sensor->Lock().TryLock(0) ? 0 : -1;
}

int FenIO_Sensor_Unlock(FENIO_SENSOR_HANDLE handle) {
  const CheckedSensor sensor(handle);
  if (!sensor) return -1;
  // One hold goes here and one with the check. A caller that had none is left with none by now.
  sensor->Lock().Unlock();
  return sensor->Lock().IsHeldByThisThread() ? 0 : -1;
}

int FenIO_Sensor_Suspend(FENIO_SENSOR_HANDLE handle, unsigned) {
  return CheckedSensor(handle) ? 1 : 0;
}

int FenIO_Sensor_Resume(FENIO_SENSOR_HANDLE handle, unsigned) {
  return CheckedSensor(handle) ? 1 : 0;
}
