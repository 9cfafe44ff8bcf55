#pragma once

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "src/RQ7IO_lib/RQ7IO_lib_interface.h"
#include "tests/ble/RadioTest.h"
#include "tests/support/Eventually.h"
#include "tests/support/NewerDevice.h"

namespace qor::testing {

// The whole library on a scripted radio, through its flat functions, scanning.
class DeviceTest : public RadioTest {
 protected:
  using Samples = std::vector<std::pair<double, int64_t>>;

  DeviceTest() {
    RQ7IO_Diags_SetDebugTraceThreshold(nullptr, 0);
    Init();
  }
  ~DeviceTest() override {
    Clock::Hurry(100);  // a device that is silent doesn't answer the goodbye
    RQ7IO_Uninit(library);
  }

  void Init() {
    library = RQ7IO_Init(1, 1);
    Settle();
    RQ7IO_EnableAutoDeviceDiscoveryAcrossCommTransport(library, 0, RQ7IO_TRANSPORT_BLE);
  }

  // Names with their signals.
  std::vector<std::pair<std::string, int>> List(uint32_t type) {
    Settle();
    uint32_t count = 0;
    void* snapshot =
        RQ7IO_OpenDeviceListSnapshot(library, type, RQ7IO_TRANSPORT_BLE, &count, nullptr);
    std::vector<std::pair<std::string, int>> entries;
    for (uint32_t i = 0; i < count; ++i) {
      char name[RQ7IO_MAX_SIZE_DEVICE_NAME];
      int32_t signal = 0;
      RQ7IO_DeviceListSnapshot_GetNthEntry(snapshot, i, name, sizeof name, nullptr, 0, &signal);
      entries.emplace_back(name, signal);
    }
    RQ7IO_CloseDeviceListSnapshot(snapshot);
    return entries;
  }

  // Of the device of that type which was heard last.
  void BeginOpen(uint32_t type) {
    const auto listed = List(type);
    ASSERT_FALSE(listed.empty());
    device =
        RQ7IO_Device_Open(library, listed.back().first.c_str(), nullptr, 0, UINT32_MAX, Note, this);
    ASSERT_NE(device, nullptr);
  }

  uint32_t Status() {
    uint32_t status = 0;
    RQ7IO_Device_GetOpenStatus(device, &status);
    return status;
  }

  // The status with which the open ends.
  uint32_t Open(uint32_t type) {
    BeginOpen(type);
    Eventually([&] { return Nudge(), Status() != RQ7IO_DEVICE_OPEN_STATUS_IN_PROGRESS; });
    return Status();
  }

  void Open(const BleGadget& gadget, uint32_t type) {
    radio->Place(gadget);
    ASSERT_EQ(Open(type), RQ7IO_DEVICE_OPEN_STATUS_SUCCESS);
  }

  // It has the identifier "force".
  std::shared_ptr<NewerDevice> PlaceNewerDevice(NewerDevice::Model model = {}) {
    const auto firmware = std::make_shared<NewerDevice>(std::move(model));
    radio->Place(BleGadget::NewerDevice("force", "Force", firmware));
    mHasNewerDevice = true;
    return firmware;
  }

  // Ends the pause that follows a write to the newer device. No answer is overtaken by that time.
  void Nudge() {
    if (!mHasNewerDevice || !radio->IsNotifying("force", gatt::kFromDevice)) return;
    Settle();
    Clock::Advance(0.02);
  }

  void Send(uint8_t command, const Bytes& payload = {}) {
    ASSERT_EQ(RQ7IO_Device_SendCmd(device, command, payload.data(), payload.size(), nullptr, 8000),
              0);
  }

  // A failure is its one byte with ee before it.
  Bytes Response() {
    Bytes response(5000);
    uint32_t size = 0;
    uint8_t command = 0, isError = 0;
    Eventually([&] {
      Nudge();
      size = response.size();
      return RQ7IO_Device_GetNextResponse(device, response.data(), &size, &command, &isError) !=
             RQ7IO_RESPONSE_PENDING;
    });
    response.resize(size);
    if (isError) response.insert(response.begin(), 0xEE);
    return response;
  }

  Bytes Ask(uint8_t command, const Bytes& payload = {}) {
    Send(command, payload);
    return Response();
  }

  // Values with their times, of channel 0.
  Samples Read() {
    Settle();
    Samples samples;
    double value = 0;
    int64_t time = 0;
    while (RQ7IO_Device_ReadMeasurements(device, 0, &value, &time, 1) == 1)
      samples.emplace_back(value, time);
    return samples;
  }

  // The open statuses that the callback has been told.
  Bytes Reports() {
    MutexLock lock(mMutex);
    return mReports;
  }
  bool WaitForReport(RQ7IOOpenStatus status) {
    return Eventually([&] { return std::ranges::count(Reports(), status) > 0; });
  }

  RQ7IO_LIBRARY_HANDLE library = nullptr;
  RQ7IO_DEVICE_HANDLE device = nullptr;

 private:
  static int32_t Note(const uint8_t* payload, uint32_t length, RQ7IO_DEVICE_HANDLE, void* context) {
    auto& test = *static_cast<DeviceTest*>(context);
    MutexLock lock(test.mMutex);
    if (length == 2 && payload[0] == RQ7IO_NOTIFICATION_OPEN_STATUS)
      test.mReports.push_back(payload[1]);
    return 0;
  }

  bool mHasNewerDevice = false;
  Mutex mMutex;
  Bytes mReports GUARDED_BY(mMutex);
};

}  // namespace qor::testing
