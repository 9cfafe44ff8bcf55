#pragma once

#include <libusb.h>

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "src/platform/Mutex.h"
#include "src/platform/UsbHost.h"

namespace qor {

// What a result code of libusb's functions means to us.
UsbResult FromLibusbError(int error);

// An open device. Every transfer is submitted and then awaited on our own condition: libusb's
// synchronous functions race with the host's event thread, which must run while this object lives.
class LibusbConnection : public UsbConnection {
 public:
  // Takes over the handle. That suffices for requests to the device as a whole.
  explicit LibusbConnection(libusb_device_handle* handle) : mHandle(handle) {}
  ~LibusbConnection() override;

  // `tell` is called once if the connection ends though the device stays attached: on any thread,
  // under the connection's lock. Set it before anybody else has the object.
  void WhenGone(std::function<void(libusb_device*)> tell) { mWhenGone = std::move(tell); }

  // Selects the configuration and takes the interface. Once, before anybody else has the object.
  UsbResult Claim(int configuration, int interface, std::vector<UsbEndpoint> endpoints);

  UsbResult Read(uint8_t endpoint, std::vector<uint8_t>& packet,
                 std::optional<Limit> limit) override;
  UsbResult Write(uint8_t endpoint, std::span<const uint8_t> bytes, Limit limit) override;
  UsbResult WriteReport(std::span<const uint8_t> report, Limit limit) override;
  UsbResult Control(const UsbControlRequest& request, std::vector<uint8_t>& data,
                    Limit limit) override;
  UsbResult ClearStall(uint8_t endpoint) override;
  void Cancel() override;

 private:
  struct Transfer;
  struct Pipe;

  const UsbEndpoint* FindEndpoint(uint8_t address) const;
  Pipe& PipeOf(const UsbEndpoint& endpoint) REQUIRES(mMutex);
  void KeepReading(Pipe& pipe) REQUIRES(mMutex);
  void TakeInput(Pipe& pipe, Transfer& transfer) REQUIRES(mMutex);
  void Fail(Pipe& pipe, UsbResult failure) REQUIRES(mMutex);

  UsbResult SubmitAndWait(Transfer& transfer, Limit limit) EXCLUDES(mMutex);
  UsbResult Submit(Transfer& transfer) REQUIRES(mMutex);
  void NoteGone() REQUIRES(mMutex);
  static void LIBUSB_CALL OnTransferEnded(libusb_transfer* native);

  libusb_device_handle* const mHandle;
  std::optional<int> mInterface;
  std::vector<UsbEndpoint> mEndpoints;
  std::function<void(libusb_device*)> mWhenGone;

  Mutex mMutex;
  Condition mChanged;
  std::map<uint8_t, std::shared_ptr<Pipe>> mPipes GUARDED_BY(mMutex);
  std::vector<Transfer*> mInFlight GUARDED_BY(mMutex);
  bool mCancelled GUARDED_BY(mMutex) = false;
  bool mGone GUARDED_BY(mMutex) = false;
};

}  // namespace qor
