/*
 * Test fixture that runs the one shared sensor world with a fake driver and real documents. A test
 * plugs in devices, attaches sensors to their channels and compares the observer's event texts or
 * the records in the document. The host tells the world which document is current, and
 * OpenDocument() switches both host and observer to a new one. Since the world outlives each test,
 * the destructor has to shut it down and reset the globals.
 */
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <memory>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "document/qor_udm.h"
#include "src/devices/DeviceHost.h"
#include "src/host/Application.h"
#include "src/host/UdmRecord.h"
#include "src/sensors/SensorWorld.h"
#include "src/sensors/SensorWorldDelegate.h"
#include "tests/support/FakeDriver.h"
#include "tests/support/Sensors.h"

namespace qor {

// The sensor world with a fake driver and, in the place of experiments, bare documents.
class World : public testing::Test {
 protected:
  using Record = UdmRecord<_QorUdmSensorInfo, qor_udm_sensor_info_destroy>;

  // Notes events as texts such as "added Force".
  class Observer : public SensorWorldDelegate {
   public:
    virtual ~Observer() = default;
    std::vector<std::string> Take() EXCLUDES(mMutex) {
      MutexLock lock(mMutex);
      // Empties the list, so each call gives only the events since the last one.
      return std::exchange(mEvents, {});
    }

    // Called on the thread that reports the sensor, after the event is noted and with the lock
    // released, so it may call Take(). It has no guard of its own: set it before sensors can
    // arrive.
    std::function<void(Sensor&)> onAdded;

   private:
    void OnSensorAdded(std::shared_ptr<Sensor> sensor) override {
      Note("added " + sensor->GetName());
      if (onAdded) onAdded(*sensor);
    }
    void OnSensorOnline(std::shared_ptr<Sensor> sensor) override {
      Note("online " + sensor->GetName());
    }
    void OnSensorRemoved(std::shared_ptr<Sensor> sensor) override {
      Note("removed " + sensor->GetName());
    }
    void OnSensorIdChanged(std::shared_ptr<Sensor> sensor, unsigned oldId) override {
      // Combines the sensor's name with its former id, as in "Force was 7".
      Note(sensor->GetName() + " was " + std::to_string(oldId));
    }
    void OnSpecSettingsUpdated(std::shared_ptr<Device> device) override {
      Note("updated " + device->GetName());
    }
    void Note(std::string event) EXCLUDES(mMutex) {
      MutexLock lock(mMutex);
      mEvents.push_back(std::move(event));
    }

    Mutex mMutex;
    std::vector<std::string> mEvents GUARDED_BY(mMutex);
  };

  struct Host : DeviceHost {
    uint32_t GetExperimentId() const override {
      // Id 0 stands for having no document, and asking for one then throws.
      if (document == 0) throw std::runtime_error("Experiment not created");
      return document;
    }
    // Atomic because device threads may ask for the id while a test opens another document.
    std::atomic<uint32_t> document{0};
  };

  World() {
    // The host is in place before the world starts, and the first document is opened only once
    // there is a world to take its observer.
    DeviceHost::Set(host);
    world.Init({}, {driver});
    OpenDocument();
  }
  ~World() override {
    // Comes first, so that the world stops while its host and the documents still exist. The
    // documents are freed last because sensors refer to their records by document id.
    world.Uninit();
    DeviceHost::Set(nullptr);
    SetApplicationType(ApplicationType::kNone);
    for (const uint32_t document : mDocuments) qor_udm_document_free(document);
  }

  // A new one, to which the news of devices go from now on.
  uint32_t OpenDocument(uint32_t creator = kQorUdmAppKelbrin, const char* version = "9.0.0") {
    const _QorUdmNewDocumentInfo info{.path = "test.xmbl",
                                      .app_version = version,
                                      .build_date = "",
                                      .creator_app = static_cast<QorUdmAppType>(creator)};
    // Earlier documents stay open until the fixture ends, so sensors recorded in them remain
    // readable after a switch.
    mDocuments.push_back(qor_udm_document_new(&info));
    world.SetDelegate(mDocuments.back(), observer);
    return host->document = mDocuments.back();
  }
  uint32_t Document() const { return host->document; }

  // Not connected, but with its source in the document.
  std::shared_ptr<FakeDevice> AddDevice(const std::string& name = "dev") {
    const auto device = driver->MakeDevice(name);
    device->UpdateInfo([&](DeviceInfo& info) { info.orderCode = name; });
    device->SetSourceId(AddSource(name));
    // Everything is set before the device is plugged in, so the world never sees it half
    // described. The source goes to the document that is current at this moment.
    device->SetLiveReadoutRefreshRate(50);
    driver->Plug(device);
    return device;
  }
  uint32_t AddSource(const std::string& name) {
    const _QorUdmSourceInfo source{.type = kQorUdmSourceFenDirect, .name = name.c_str()};
    return qor_udm_source_add(Document(), &source);
  }

  // What a device's thread does when it finds a sensor.
  std::shared_ptr<Sensor> Attach(DeviceChild& channel, const std::shared_ptr<SensorInfo>& entry) {
    // The sensor gets a copy of the entry, so one entry can serve several sensors without their
    // sharing changes.
    EXPECT_TRUE(world.CreateAndAttachSensor(SensorInfo::CopyOf(entry), entry->autoId, channel));
    return channel.GetSensor();
  }

  uint32_t AddRecord(_QorUdmSensorInfo info) {
    // Fills in an empty text for a null pointer. The record is taken by value, so the caller's
    // stays as it was.
    if (!info.calibration_id_name) info.calibration_id_name = "";
    return qor_udm_sensor_add(Document(), &info);
  }
  static Record RecordOf(const Sensor& sensor) {
    Record record;
    // Looks in the sensor's own document, which needn't be the current one.
    EXPECT_TRUE(qor_udm_sensor_get_info(sensor.GetRecord().documentId, sensor.GetId(), &*record));
    return record;
  }
  static std::string TextOf(uint32_t document) {
    // The temporary owner frees the library's text at the end of the statement, after the string
    // has copied it.
    return UdmOwnedText(qor_udm_document_to_string(document, nullptr)).get();
  }

  SensorWorld& world = *SensorWorld::Instance();
  const std::shared_ptr<Host> host = std::make_shared<Host>();
  const std::shared_ptr<Observer> observer = std::make_shared<Observer>();
  const std::shared_ptr<FakeDriver> driver = std::make_shared<FakeDriver>();
  const std::shared_ptr<SensorInfo> force =
      MakeEntry("FOR", "Force", MakeUnits({{"N", 1}, {"lb", 0.25}}), 7);

 private:
  std::vector<uint32_t> mDocuments;
};

}  // namespace qor
