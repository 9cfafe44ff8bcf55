#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "src/host/Var.h"
#include "src/platform/Mutex.h"
#include "src/sensors/SensorDelegate.h"
#include "src/sensors/SpectrumDataMode.h"

struct _QorUdmSensorInfo;

namespace qor {

class CalibrationStep;
struct CollectionParams;
class Data;
class Device;
class DeviceChild;
class DeviceInterface;
class DeviceSimulator;
class SensorInfo;
class SensorWorldDelegate;

// The owner of the device drivers, the catalogue of sensors and the attached sensors, one for the
// process. Devices tell it what happens, and it tells the experiment concerned; it keeps the
// sensors' records in that experiment's document; and it acts on all devices at once.
//
// Any thread, unless an operation says otherwise. No driver, device or observer is called while one
// of its mutexes is held; only the attachment lock is kept while observers hear of a sensor's id.
class SensorWorld final : public SensorDelegate {
 public:
  using Drivers = std::vector<std::shared_ptr<DeviceInterface>>;
  using Devices = std::vector<std::shared_ptr<Device>>;
  using Sensors = std::vector<std::shared_ptr<Sensor>>;
  using Catalogue = std::vector<std::shared_ptr<const SensorInfo>>;

  struct UnlockAttachment {
    void operator()(SensorWorld* world) const { world->ReleaseAttachment(); }
  };
  // While somebody has it, no sensor is attached or given a record. It may be released by another
  // operation than the one that took it, and on another thread.
  using AttachmentLock = std::unique_ptr<SensorWorld, UnlockAttachment>;

  static SensorWorld* Instance();

  // ---- drivers and catalogue

  // Makes the sensor map the catalogue, as far as it can be read, and starts the drivers in their
  // order. False when one fails; it and those before it are then stopped again.
  bool Init(const pp::VarDictionary& sensorMap, const Drivers& drivers = {}) EXCLUDES(mMutex);
  // Disconnects all devices, which ends their threads, and stops the drivers. Harmless when nothing
  // was started.
  void Uninit() EXCLUDES(mMutex);
  // Takes one more driver, which needs no Init, until Uninit.
  void AddDriver(std::shared_ptr<DeviceInterface> driver) EXCLUDES(mMutex);

  // Appends the sound entries of a sensor map to the catalogue. False when something was faulty.
  bool ParseSensorMap(const pp::VarDictionary& sensorMap) EXCLUDES(mMutex);
  Catalogue GetSensorMap() const EXCLUDES(mMutex);
  // The first entry with the auto id, or null.
  std::shared_ptr<const SensorInfo> FindSensorInfo(int autoId) const EXCLUDES(mMutex);

  // Has every driver look for devices now.
  void SearchForDevices();

  // ---- experiments

  // Each experiment has one observer, held weakly. Null silences the experiment.
  void SetDelegate(uint32_t experimentId, const std::shared_ptr<SensorWorldDelegate>& delegate)
      EXCLUDES(mMutex);

  // Tells the experiment's observer of its devices again.
  void PopulateExperiment(uint32_t experimentId);
  // Forgets what was known about the document of an experiment that closes.
  void UntagDevices(uint32_t experimentId);

  // Waits until nobody else has the lock.
  [[nodiscard]] AttachmentLock LockAttachment() EXCLUDES(mAttachmentMutex);

  // ---- events, passed on to the observer of the experiment. What goes wrong is logged, not
  // thrown.

  void DeviceAdded(std::shared_ptr<Device> device);
  void DeviceRemoved(std::shared_ptr<Device> device);
  void OnDeviceInfoChanged(std::shared_ptr<Device> device);
  void OnChildEnumerationComplete(std::shared_ptr<Device> device);
  void CalibrationStepResult(std::shared_ptr<Device> device, std::shared_ptr<CalibrationStep> step);
  void SensorLiveValueAvailable(std::shared_ptr<Sensor> sensor, std::shared_ptr<Data> data);
  void OnSensorCalibrationChanged(std::shared_ptr<Sensor> sensor);

  // A device has got its source id: writes it into the records of its sensors.
  void OnSourceIdChanged(const Device& device);

  // ---- sensors

  // For a device's thread: makes a sensor that owns the entry, attaches it, gives it its record and
  // announces it as added and then as online. False when the experiment doesn't want it, when the
  // channel refuses it, or when the device disconnects while somebody else has the attachment lock.
  bool CreateAndAttachSensor(std::shared_ptr<SensorInfo> info, int autoId, DeviceChild& channel)
      EXCLUDES(mMutex);
  // Takes the sensor off the list, as detaching it does. False when it wasn't there.
  bool RemoveSensor(std::shared_ptr<Sensor> sensor) EXCLUDES(mMutex);

  // The attached sensors, in the order of their arrival. The lookups give the first match, or null.
  Sensors GetSensors() const EXCLUDES(mMutex);
  // The sensor that has a document's record.
  std::shared_ptr<Sensor> GetOwner(uint32_t documentId, uint32_t recordId) const;
  std::shared_ptr<Sensor> LookupSensor(const Sensor* sensor) const;

  // Whether sensors that are found stay unattached until the client asks for them.
  void SetSensorAutoConnectDisabled(bool disabled) { mSensorAutoConnectDisabled = disabled; }
  bool IsSensorAutoConnectDisabled() const { return mSensorAutoConnectDisabled; }

  // Only kept: observers hear of live voltages either way.
  void EnableLiveVoltageReadouts(bool on) { mLiveVoltageReadouts = on; }

  // ---- spectrometers

  SpectrumDataMode GetSpectrumDataMode() const { return mSpectrumDataMode; }
  // With `deferApply` a new mode waits for the next sensor that comes online.
  void SetSpectrumDataMode(SpectrumDataMode mode, bool deferApply);
  // The same, deferred, by a calibration's name such as "spec_absorbance". Other names do nothing.
  void QueueSpectrumDataModeFromCalibration(const char* name);
  // Updates all channels for a mode that waits. Without sensors it goes on waiting.
  void ApplySpectrumDataMode();

  // ---- documents; on the data-collection loop

  // Enters the attached sensors into a new document. False for document 0. The caller has the
  // attachment lock.
  bool SetupDocument(uint32_t documentId);

  // Gives the attached sensors the records, and with them the settings, that a loaded document has
  // for them, and new records to the others. False for document 0.
  bool LoadDocument(uint32_t documentId) EXCLUDES(mMutex);

  // Call the result when the document that counts now does so again, after others: the sensors go
  // back to the records, settings and calibrations that they have now.
  [[nodiscard]] std::function<void()> RememberSensors();

  // Gives the attached sensors that have no record in the current document one, and returns them.
  Sensors EnterNewcomers();

  // A sensor as the record describes it, for when that sensor isn't here: it has the record, and no
  // channel. Null when neither the catalogue nor a built-in device map knows the kind.
  std::shared_ptr<Sensor> MakeStandIn(uint32_t documentId, uint32_t recordId) const;

  // Brings an older document's names of sensors up to date before it is saved. False when there was
  // nothing to do, or a sensor is missing.
  bool UpdateDocument(uint32_t documentId) EXCLUDES(mMutex);

  // ---- collections. Preparing, starting and stopping don't overlap.

  // Prepares the devices that have a sensor and don't collect yet. One that refuses a run is left
  // out with a device error, unless it is to log. False when another fails, and without a device or
  // the trigger's sensor. After any failure, of a start too, no device is left prepared.
  bool PrepareForCollection(const Devices& devices, const CollectionParams& params)
      EXCLUDES(mMutex);

  // All devices start, or none.
  bool StartCollection();
  // Has the devices that record the run by themselves end it now. Answers whether one of them still
  // has measurements to hand over. Any thread.
  bool EndRecording();
  // True when all stopped.
  bool StopCollection();

  bool StartRemoteCollection();
  // Stops every device that logs, whoever started it. False when none does, or one goes on.
  bool StopRemoteCollection();
  // The devices with sensors that are logging on their own.
  Devices GetRemoteLoggingDevices() const;

  // ---- for the driver that is a BluetoothScanner; without one: 0, empty, false

  bool StartBluetoothDiscovery();
  bool StopBluetoothDiscovery();

  // ---- for the first driver that is a DeviceSimulator; without one: a warning, and empty or false

  bool InitSoft2Interface(std::shared_ptr<DeviceInterface> simulator);
  // The unique id of the new device, which the other operations take.
  std::string AddSoft2Device(const std::string& orderCode);
  bool RemoveSoft2Device(const std::string& deviceId);
  pp::VarDictionary GetSoft2DeviceConfig(const std::string& deviceId);
  bool SetSoft2DeviceConfig(const std::string& deviceId, const pp::VarDictionary& config);
  bool AddSoft2Sensor(const std::string& deviceId, int channel, const std::string& orderCode);
  bool AddSoft2Sensor(const std::string& deviceId, int channel, int autoId);
  bool RemoveSoft2Sensor(const std::string& deviceId, int channel);
  bool FreezeSoft2Device(const std::string& deviceId, int atTimeCount);
  bool UnfreezeSoft2Device(const std::string& deviceId);

  // ---- offered, but not called here

  // Whatever document the id is from.
  std::shared_ptr<Sensor> GetSensorById(uint32_t sensorId) const;
  std::shared_ptr<Sensor> GetSensorByAutoId(int autoId) const;

  int NumDiscoveredDevices();
  std::vector<std::string> GetDiscoveredDevices();

 private:
  // What a document's records call their sensors.
  enum class Naming { kCatalogueId, kDisplayName, kOrderCode };
  // How well a record fits a sensor, from the best to none at all. Like sensors so keep to their
  // own columns in whatever order they come, and none takes a record whose column is gone while its
  // own column is there.
  enum class Fit {
    kInPlace,
    kOnLikeChannel,
    kElsewhere,
    kInPlaceWithoutColumn,
    kWithoutColumn,
    kNone
  };
  using DelegateCall = std::function<void(SensorWorldDelegate&)>;

  SensorWorld() = default;
  ~SensorWorld() = default;

  void OnConnected(Sensor& sensor) override;
  void OnDisconnected(Sensor& sensor) override;

  Drivers GetDrivers() const EXCLUDES(mMutex);
  std::shared_ptr<DeviceSimulator> GetSimulator() const;
  // Null when the device disconnects first.
  AttachmentLock LockAttachmentFor(const Device& device) EXCLUDES(mAttachmentMutex);
  void ReleaseAttachment() EXCLUDES(mAttachmentMutex);

  // Calls the observer of the experiment that has the devices. It is logged as an error of
  // `operation` when that experiment has never had one, or the call throws.
  void Tell(const char* operation, const DelegateCall& call) const EXCLUDES(mMutex);
  void TellOfNewId(const char* operation, const std::shared_ptr<Sensor>& sensor,
                   uint32_t previousId) const;

  bool Dismiss(const char* operation, const std::shared_ptr<Sensor>& sensor) EXCLUDES(mMutex);
  std::shared_ptr<Sensor> FindSensor(const std::function<bool(const Sensor&)>& matches) const
      EXCLUDES(mMutex);

  // The caller has the attachment lock, so that no two sensors take one record.
  void Admit(const std::shared_ptr<Sensor>& sensor) EXCLUDES(mMutex);
  void SetSensorId(Sensor& sensor);
  void AddSensorToUdm(Sensor& sensor, uint32_t documentId) const;
  // Returns the sensors for which the document has no record.
  Sensors HandOutRecords(uint32_t documentId, Sensors sensors);
  // Whether the record is for such a sensor.
  bool MatchSensor(const Sensor& sensor, uint32_t documentId,
                   const _QorUdmSensorInfo& record) const;
  Fit FitOf(const Sensor& sensor, uint32_t documentId, const _QorUdmSensorInfo& record) const;
  // Whether another device that is here has yet to bring the sensor that the record is for.
  bool IsAwaited(const Sensor& sensor, uint32_t documentId, const _QorUdmSensorInfo& record) const;

  static Naming DetectNaming(uint32_t documentId);
  Naming GetNaming(uint32_t documentId) const EXCLUDES(mMutex);
  void SetNaming(uint32_t documentId, Naming naming) EXCLUDES(mMutex);

  Devices GetCollectionDevices() const EXCLUDES(mMutex);
  Devices TakeCollectionDevices() EXCLUDES(mMutex);
  bool PrepareDevices(Devices devices, const CollectionParams& params) EXCLUDES(mMutex);
  // Ends a collection that was prepared and won't be started: live readouts go on.
  void CancelCollection();

  // How sensors hold the world as their observer. It owns nothing: the world never ends.
  const std::shared_ptr<SensorDelegate> mAsObserver{this, [](SensorDelegate*) {}};

  Mutex mAttachmentMutex;
  Condition mAttachmentReleased;
  bool mAttachmentLocked GUARDED_BY(mAttachmentMutex) = false;

  mutable Mutex mMutex;
  Drivers mDrivers GUARDED_BY(mMutex);
  Catalogue mSensorMap GUARDED_BY(mMutex);
  Sensors mSensors GUARDED_BY(mMutex);
  // The one that is being announced. The lookups know it: a client may ask for it at once.
  std::shared_ptr<Sensor> mArrivingSensor GUARDED_BY(mMutex);
  Devices mCollectionDevices GUARDED_BY(mMutex);
  std::map<uint32_t, std::weak_ptr<SensorWorldDelegate>> mDelegates GUARDED_BY(mMutex);
  std::map<uint32_t, Naming> mOlderDocuments GUARDED_BY(mMutex);

  std::atomic<bool> mLiveVoltageReadouts{false};
  std::atomic<bool> mSensorAutoConnectDisabled{true};
  std::atomic<SpectrumDataMode> mSpectrumDataMode{SpectrumDataMode::kAbsorbance};
  std::atomic<bool> mSpectrumDataModePending{false};
};

}  // namespace qor
