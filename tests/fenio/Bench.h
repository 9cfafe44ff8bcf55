#pragma once

#include <gmock/gmock.h>

#include "src/FenIO_DLL/FenIO_DLL_interface.h"
#include "src/platform/Clock.h"
#include "tests/support/ConsoleLines.h"
#include "tests/support/OlderDevice.h"
#include "tests/support/ScriptedUsbHost.h"

using qor::testing::Bytes;
using qor::testing::Hex;
using qor::testing::OlderDevice;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

// The initialised library with one scripted device at 0x1a. The clock crawls while the device
// answers and races while it is silent, so a time limit is met only where a test wants it.
class Bench : public ::testing::Test {
 protected:
  static constexpr int kVendor = sdk_shared::kUsbVendorId;
  static constexpr int kLimit = 2000;

  Bench() {
    Crawl();
    FenIO_Init();
  }
  ~Bench() override {
    FenIO_Uninit();
    qor::Clock::Release();
  }

  static void Crawl() { qor::Clock::Hurry(0.02); }
  static void Race() { qor::Clock::Hurry(500); }

  // In the place of the one before, which is closed.
  void Plug(std::shared_ptr<OlderDevice> next) {
    FenIO_Sensor_Close(handle);
    usb->Unplug(0x1a);
    device = std::move(next);
    device->Observe([](const Bytes&, bool isAnswered) { isAnswered ? Crawl() : Race(); });
    socket = usb->Plug(device->Gadget(0x1a));
  }

  bool Open(int strict = 1) {
    Crawl();
    handle = FenIO_Sensor_Open("0x1a (USB)", kVendor, socket->Gadget().info.productId, strict);
    return handle != nullptr;
  }

  // With the commands of the open taken away.
  void PlugAndOpen(std::shared_ptr<OlderDevice> next) {
    Plug(std::move(next));
    ASSERT_TRUE(Open());
    device->TakeCommands();
  }

  // `answer` receives up to 16 bytes.
  int Exchange(const std::string& command) {
    Crawl();
    const Bytes bytes = Hex(command);
    answer.assign(16, 0);
    int length = answer.size();
    const int result = FenIO_Sensor_SendCmdAndGetResponse(
        handle, bytes[0], bytes.data() + 1, bytes.size() - 1, answer.data(), &length, kLimit);
    answer.resize(length);
    return result;
  }

  // Returns when the library has them.
  void Arrive(const std::vector<std::string>& packets) {
    for (const std::string& packet : packets) socket->Inject(Hex(packet, 8));
    ASSERT_TRUE(socket->WaitUntilDrained());
  }

  std::vector<int32_t> Read(int maximum = 100) {
    std::vector<int32_t> values(maximum);
    values.resize(FenIO_Sensor_ReadRawMeasurements(handle, values.data(), maximum));
    return values;
  }

  tagGSensorDDSRec Record() {
    tagGSensorDDSRec record{};
    EXPECT_EQ(FenIO_Sensor_DDSMem_GetRecord(handle, &record), 0);
    return record;
  }

  qor::testing::ConsoleLines console;
  qor::testing::ScriptedUsb usb;
  std::shared_ptr<OlderDevice> device;
  std::shared_ptr<qor::testing::UsbSocket> socket;
  FENIO_SENSOR_HANDLE handle = nullptr;
  Bytes answer;
};
