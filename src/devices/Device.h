#pragma once

#include <atomic>
#include <cstdint>
#include <ctime>
#include <functional>
#include <iosfwd>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "src/devices/Collectable.h"
#include "src/devices/CollectionParams.h"
#include "src/devices/DeviceTypes.h"
#include "src/host/Var.h"
#include "src/platform/DelegateSlot.h"
#include "src/platform/Mutex.h"

namespace qor {

class CalibrationProcess;
class DeviceAttribute;
class DeviceChild;
class DeviceDelegate;
class DeviceInterface;
class DeviceNVMStorage;
class DeviceRunner;
class Sensor;
enum class AttributeType : uint32_t;

// What a driver reads from a device about itself. A date whose day of the month is 0 is unknown.
struct DeviceInfo {
  std::string deviceName;  // for display
  std::string productName;
  std::string orderCode;
  std::string serialNumber;
  std::string firmwareVersionPrimary;
  std::string firmwareVersionSecondary;  // of the radio, for example
  std::tm manufactureDate{};
  bool hasFactoryCalibration = false;
  bool usingFactoryCalibration = false;
  std::tm factoryCalibrationDate{};
  bool hasUserCalibration = false;
  bool usingUserCalibration = false;
  std::tm userCalibrationDate{};
};

// A data-collection device that a driver has found, with its channels, attributes and calibration
// processes. Drivers derive their devices from it.
//
// While it is connected a thread of its own does the work with the hardware: left alone it queries
// (detects sensors, shows live readings), and the Start and Stop operations ask it for the rest. A
// request that doesn't fit the present state answers false. One that waits answers false too when
// the driver refuses it, when the device disconnects, and when nothing has happened after half a
// minute. On the device's own thread no request waits.
//
// Any thread. Call requests with no lock held that the device's observers need.
class Device : public FiniteCollectable,
               public std::enable_shared_from_this<Device>,
               public OfflineCollectable {
 public:
  // The only way to make a device. When its last owner lets go it is disconnected first, while all
  // of the derived class is still there; so that owner, too, must hold no such lock.
  template <class T, class... Arguments>
  static std::shared_ptr<T> Create(Arguments&&... arguments) {
    std::shared_ptr<T> device(new T(std::forward<Arguments>(arguments)...), &Device::Destroy);
    Register(device);
    return device;
  }
  // Null unless a device that still has an owner lies at the address.
  static std::shared_ptr<Device> LookupDevicePtr(Device* device);

  // Marks a scope on a thread that disconnecting waits for, such as a library's. A device that
  // loses its last owner there is disconnected and deleted on another thread.
  class BorrowingThread {
   public:
    BorrowingThread() { ++tScopes; }
    ~BorrowingThread() { --tScopes; }
    BorrowingThread(const BorrowingThread&) = delete;
    BorrowingThread& operator=(const BorrowingThread&) = delete;

    static bool IsCurrent() { return tScopes > 0; }

   private:
    static inline thread_local int tScopes = 0;
  };

  // For Create.
  Device(DeviceType type, const std::string& name, DeviceInterface& driver);
  virtual ~Device();

  // ---- what it is

  DeviceType GetType() const { return mType; }
  // For a driver that learns the exact model only while it connects.
  void SetType(DeviceType type) { mType = type; }
  DeviceTransport GetTransport() const { return GetTransportForType(mType); }
  DeviceInterface& GetInterface() const { return mInterface; }
  // The name under which its driver found it; the address of a wireless device.
  const std::string& GetName() const { return mName; }
  virtual std::string GetUniqueId() const { return mName; }
  // For logs: "Fen Direct [dev-1]".
  std::string GetLabel() const;

  bool IsGCDevice() const;
  bool IsCVSDevice() const;
  bool IsInstrumentDevice() const;

  DeviceInfo GetInfo() const EXCLUDES(mMutex);
  // The function runs under the device's lock: it only assigns.
  void UpdateInfo(const std::function<void(DeviceInfo&)>& change) EXCLUDES(mMutex);
  std::string GetDeviceName() const { return GetInfo().deviceName; }
  std::string GetOrderCode() const { return GetInfo().orderCode; }
  std::string GetSerialNumber() const { return GetInfo().serialNumber; }

  // The sensor world hears of a change. The level is -1 until there is one.
  void SetBattery(bool charging, int percent);
  void SetRSSI(int rssi);
  int GetRSSI() const { return mRSSI; }

  // The XML text that describes its sensors, and that text's version; empty and NaN without one.
  virtual std::string SensorMap() const { return {}; }
  virtual double SensorMapVersion() const;

  // What the client is told. For a connected gas chromatograph it throws as GetExperimentId does.
  virtual pp::VarDictionary GetDictionary();

  // The driver's handle of the open device; null while it is closed.
  void* GetHandle() const { return mHandle; }
  void SetHandle(void* handle) { mHandle = handle; }

  // ---- its place in the application

  // The same for all devices; see DeviceHost. Throws std::runtime_error without an experiment.
  uint32_t GetExperimentId() const;
  virtual void PrepareForNewExperiment() {}
  // Its experiment closes.
  virtual void Reset() {}

  // The device's source in the document; 0 while it has none. The records of sensors that are
  // attached already follow when it gets one.
  uint32_t GetSourceId() const;
  void SetSourceId(uint32_t sourceId);
  // Waits a second at most, and not while anybody waits for the device. 0 when no id came.
  uint32_t WaitForSourceId() const;

  // An error that an earlier delegate has heard of, or nobody, is forgotten.
  void SetDelegate(std::weak_ptr<DeviceDelegate> delegate);
  // The delegate hears only of an error that follows NONE.
  void SetError(DeviceError error);
  DeviceError GetError() const { return mError; }

  // While frozen, the client hears nothing of the device's changes. It is brought up to date when
  // the last freeze ends.
  void FreezeNotifications() { ++mNotificationFreezeCount; }
  void UnfreezeNotifications();
  bool AreNotificationsFrozen() const { return mNotificationFreezeCount > 0; }

  // ---- connection

  DeviceState GetState() const;
  DeviceRunState GetRunState() const;
  DeviceCollectionState GetCollectionState() const;
  bool IsConnected() const { return GetState() == DeviceState::CONNECTED; }

  // False unless it is disconnected. Without `wait`, true only says that connecting has begun.
  bool Connect(bool wait);
  // The same for those who don't wait: the function is called once, on the device's thread, as soon
  // as the device is connected or has failed to. Also joins in while it is connecting already.
  // False, and no call, in any other state.
  bool BeginConnecting(std::function<void()> whenDone);
  // Closes the device and ends its thread; it loses its sensors and calibration processes. All that
  // is done on return, whatever `wait` says, except on its own thread. False when somebody else is
  // disconnecting it just now.
  virtual bool Disconnect(bool wait);
  // The same for those who don't wait: the function is called once, on the device's thread, as soon
  // as the device is disconnected. Also joins in while somebody else is disconnecting it. False,
  // and no call, when it is disconnected already.
  bool BeginDisconnecting(std::function<void()> whenDone);

  // ---- having the device to oneself; prefer ConfiguringSection

  // Opens a section in which the calling thread may use the driver on this device. False while the
  // device measures, calibrates, logs or is read back; and when its thread is still busy with a
  // query, or another thread's section is still open, after so many lock time-outs. The thread that
  // has the device already, in a section or as the device's own, succeeds at once.
  bool StartConfiguring(int timeouts = 1);
  // On the thread that opened the section. False when the section had been ended for it.
  bool StopConfiguring();
  // 250 at first.
  void SetLockTimeoutMs(int milliseconds);

  // The driver's exclusive hold.
  bool Lock();
  bool Unlock();

  // Both open a section of their own.
  bool SavePreferences();
  bool Identify();

  bool CanIdentify();

  // ---- querying

  // Only from IDLE. A device that was stopped rests in IDLE until it is asked for something.
  bool StartQuerying(bool wait);
  // Ends whatever it does, a run that it logs included, and drops what it was asked or prepared
  // for. Another thread's section is waited for. False when it isn't connected, and when it rests
  // already.
  bool StopEverything(bool wait);

  // Seconds between the samples of live readouts. What is no positive number is ignored.
  double GetLiveReadoutRate() const { return mLiveReadoutRate; }
  void SetLiveReadoutRate(double seconds);
  // Milliseconds between two queries, kept within 50 to 500.
  int GetLiveReadoutRefreshRate() const { return mLiveReadoutRefreshRate; }
  void SetLiveReadoutRefreshRate(int milliseconds);

  // ---- collecting

  // It has a sensor, and the last one is no longer marked as collecting.
  bool ReadyForCollection() const;
  // Makes it READY. From then on it shows no live readings, until a collection has ended or failed
  // to start, or the preparation is cancelled. A query that is under way has a few seconds to end.
  bool PrepareForCollection(const CollectionParams& params);
  // Whether the last preparation has failed though the device was free and answered: it can't take
  // part in such a run.
  bool HasRefusedRun() const { return mHasRefusedRun; }
  // Takes a device that is READY back to live readings. Any other stays as it is.
  void CancelPreparation();
  // What the driver's PrepareCollection works from.
  CollectionParams GetCollectionParams() const;

  // Only when READY.
  bool StartCollection(bool wait);
  // False unless it was measuring. In any case no sensor stays marked and no preparation stands.
  bool StopCollection();
  // With `wait`, a start that is under way is waited for.
  bool IsCollecting(bool wait);

  // The driver's operations together with those of the channels; for whoever has the device.
  bool PrepareInterfaceForCollection();
  bool StartInterfaceCollection();
  bool StopInterfaceCollection();

  // Whether data have come within the time. For devices that can tell.
  virtual bool WaitForData(uint32_t /*timeoutMs*/) { return true; }

  // ---- logging on the device

  // Asks the device whether it would record such a run. False while it can't be asked.
  bool CanLog(const CollectionParams& params);
  // True at once when it logs already; false while it measures. A stop that the driver fails leaves
  // it logging.
  bool StartRemoteMeasuring(bool wait);
  bool StopRemoteMeasuring(bool wait);
  // Only from IDLE: see StopEverything. In between the caller may use the driver on this device.
  bool StartRemoteRetrieval(bool wait);
  bool StopRemoteRetrieval(bool wait);

  // The driver reports how much of a retrieval is done, in percent. The callback may be empty.
  void SetRetrievalProgressCallback(std::function<void(int)> callback) EXCLUDES(mMutex);
  void ReportRetrievalProgress(int percent) const EXCLUDES(mMutex);

  // The settings of the logged run, as they were read from the device; null when there are none.
  std::shared_ptr<DeviceNVMStorage> GetNVMStorage() const EXCLUDES(mMutex);
  void SetNVMStorage(std::shared_ptr<DeviceNVMStorage> storage) EXCLUDES(mMutex);

  // ---- channels

  // In channel order. Each stays valid for as long as the device, also after it was replaced.
  std::vector<DeviceChild*> GetChildren() const EXCLUDES(mMutex);
  // Null when no channel has that number.
  DeviceChild* FindChannel(int number) const EXCLUDES(mMutex);
  // Those that its channels have just now, in channel order.
  std::vector<std::shared_ptr<Sensor>> GetSensors() const;
  void AddChild(std::unique_ptr<DeviceChild> child) EXCLUDES(mMutex);
  // The next query finds them anew.
  void DetachAllSensors();
  // Whether the channel has a sensor; empty while one may still come, as it is enabled.
  std::optional<bool> HasChildSensor(int channelNumber) const;

  virtual bool HasUserConfigurableChannels() const { return false; }
  // Bit n: channel number n is enabled unless the user says otherwise.
  virtual uint32_t GetDefaultChannelMask() const { return 0xFFFFFFFF; }
  // For channels that can't tell which sensor they have.
  virtual bool SetManualSensorId(int /*channelNumber*/, int /*sensorId*/) { return false; }

  // ---- attributes

  // Null when the id is taken. They outlast a disconnect.
  std::shared_ptr<DeviceAttribute> AddDeviceAttribute(int id, AttributeType type,
                                                      const std::string& name) EXCLUDES(mMutex);
  std::vector<std::shared_ptr<DeviceAttribute>> GetAttributes() const EXCLUDES(mMutex);
  std::shared_ptr<DeviceAttribute> GetAttributeForId(int id) const;
  // It has some, and each has its value.
  bool HasDeviceAttributes() const;
  bool HasInvalidDeviceAttributes() const;
  pp::VarArray GetDeviceAttributesArray() const;

  // For whoever has the device. Always true.
  bool ReadAllDeviceAttributes();
  // Writes all pairs of id and value inside one section. True when none failed.
  bool WriteDeviceAttributeValues(const std::vector<std::pair<int, double>>& values, bool force);

  // The device's thread reads these twice a second.
  void EnableMonitoredAttributes(const std::vector<int>& ids) EXCLUDES(mMutex);
  void DisableMonitoredAttributes() { EnableMonitoredAttributes({}); }

  // ---- calibration

  std::shared_ptr<CalibrationProcess> AddCalibrationProcess(int id, const std::string& name)
      EXCLUDES(mMutex);
  std::shared_ptr<CalibrationProcess> GetCalibrationProcess(int id) const;
  // Those that calibrate the sensor's channel.
  std::vector<std::shared_ptr<CalibrationProcess>> GetCalibrationProcesses(
      const std::shared_ptr<Sensor>& sensor) const;
  pp::VarArray GetCalibrationProcessesArray(const std::shared_ptr<Sensor>& sensor) const;

  // While it is idle or queries.
  bool StartCalibrating(std::shared_ptr<CalibrationProcess> process);
  // False also when a calibration that was to be saved isn't: the driver fails, or steps are left.
  bool StopCalibrating(bool save);
  // Only the current step starts and stops. `input` is for steps that ask for a number. A stop
  // waits for the step's run, and is false when that fails.
  bool StartCalibrationStep(int processId, int stepId, double input);
  bool UpdateCalibrationStep(int processId, int stepId, double input);
  bool StopCalibrationStep(int processId, int stepId, bool advance);
  bool ResetFactoryCalibration();

  // ---- offered, but not called here

  // Seconds since 1970, the dates taken as local time. The texts are "-1" for an unknown date.
  std::time_t GetManufactureDate() const;
  std::time_t GetFactoryCalibrationDate() const;
  std::time_t GetUserCalibrationDate() const;
  std::string GetManufactureDateAsEpochString() const;
  std::string GetFactoryCalibrationDateAsEpochString() const;
  std::string GetUserCalibrationDateAsEpochString() const;

  bool Reconnect();

  // Waits about ten seconds at most. False at once for a channel that is disabled.
  bool WaitForChildSensor(int channelNumber) const;

  // Whether the device's thread has other things to do than to wait for data: now, or within the
  // time (0: however long it takes).
  bool CheckQuitWaitingForData() const;
  bool WaitForQuitWaitingForData(uint32_t timeoutMs) const;

  // Only from IDLE. The check ends by itself.
  bool StartRemoteCheck(bool wait);
  bool StopRemoteCheck(bool wait);

  // The old channel loses its sensor. Nothing happens for an index that there isn't.
  void ReplaceChild(int index, std::unique_ptr<DeviceChild> child) EXCLUDES(mMutex);

  bool HasMonitoredAttributes() const { return !GetMonitoredAttributes().empty(); }

  bool StopQuerying(bool wait);
  bool ResetChannel(DeviceChild& child);

 protected:
  // Whether the driver delivers through GetRawMeasurements instead of GetMeasurements.
  std::atomic<bool> mUseRawMeasurements{true};
  std::atomic<bool> mLiveReadoutsEnabled;

 private:
  friend class DeviceInterface;
  friend class DeviceReader;
  friend class DeviceRunner;

  static void Register(const std::shared_ptr<Device>& device);
  static void Destroy(Device* device);
  static void DisconnectAllOf(const DeviceInterface& driver);
  // One that was unplugged and is plugged in again can't be opened while it is still being closed.
  void AwaitNamesakes() const;

  void ReportInfoChanged();
  void ReportToHost();
  void ReportLoggingEnd();
  void ForgetConnection() EXCLUDES(mMutex);
  std::vector<int> GetMonitoredAttributes() const EXCLUDES(mMutex);
  std::vector<std::shared_ptr<CalibrationProcess>> GetAllCalibrationProcesses() const
      EXCLUDES(mMutex);
  void AddInstrumentKeys(pp::VarDictionary& description);

  std::atomic<DeviceType> mType;
  const std::string mName;
  DeviceInterface& mInterface;
  const std::shared_ptr<DeviceInterface> mInterfaceOwner;
  const std::unique_ptr<DeviceRunner> mRunner;

  DelegateSlot<DeviceDelegate> mDelegate;
  std::atomic<void*> mHandle{nullptr};
  std::atomic<DeviceError> mError{DeviceError::NONE};
  std::atomic<bool> mHasRefusedRun{false};
  std::atomic<int> mNotificationFreezeCount{0};
  std::atomic<int> mRSSI{0};
  std::atomic<int> mBatteryPercent{-1};
  std::atomic<bool> mCharging{false};
  std::atomic<double> mLiveReadoutRate{0.5};
  std::atomic<int> mLiveReadoutRefreshRate{500};

  // Guards what the device has; what it does is the runner's. Nothing is called under it.
  mutable Mutex mMutex;
  DeviceInfo mInfo GUARDED_BY(mMutex);
  std::vector<std::shared_ptr<DeviceAttribute>> mAttributes GUARDED_BY(mMutex);
  std::vector<int> mMonitoredAttributeIds GUARDED_BY(mMutex);
  std::vector<std::shared_ptr<CalibrationProcess>> mCalibrationProcesses GUARDED_BY(mMutex);
  std::shared_ptr<DeviceNVMStorage> mNVMStorage GUARDED_BY(mMutex);
  std::function<void(int)> mRetrievalProgress GUARDED_BY(mMutex);
  std::vector<std::unique_ptr<DeviceChild>> mChildren GUARDED_BY(mMutex);
  std::vector<std::unique_ptr<DeviceChild>> mRetiredChildren GUARDED_BY(mMutex);
};

// "Fen Direct [dev-1], CONNECTED, QUERYING, NOT_COLLECTING, No Error"
std::string toString(const Device& device);
std::ostream& operator<<(std::ostream& stream, const Device& device);

// Has a device to itself for a scope, if it could get it:
//   if (ConfiguringSection section{device}) ...
class ConfiguringSection {
 public:
  explicit ConfiguringSection(Device& device, int timeouts = 1)
      : mDevice(device), mOpen(device.StartConfiguring(timeouts)) {}
  ConfiguringSection(const ConfiguringSection&) = delete;
  ConfiguringSection& operator=(const ConfiguringSection&) = delete;
  ~ConfiguringSection() {
    if (mOpen) mDevice.StopConfiguring();
  }

  explicit operator bool() const { return mOpen; }

 private:
  Device& mDevice;
  const bool mOpen;
};

}  // namespace qor
