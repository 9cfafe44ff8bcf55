// The methods that find, connect and set up devices.

#include "Node/MI_Devices.h"

#include <algorithm>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "Node/Module_Instance.h"
#include "src/collection/DataCollectionController.h"
#include "src/collection/DeviceManager.h"
#include "src/devices/Device.h"
#include "src/devices/USBDeviceList.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/ExperimentFactory.h"
#include "src/host/MessageLoop.h"
#include "src/host/UdmRecord.h"
#include "src/platform/Clock.h"

namespace remote {
namespace {

using IdOrAddress = std::variant<int, std::string>;
using AttributeValues = std::vector<std::pair<int, double>>;

// The instance is dereferenced without a test, so the device manager must exist before any method
// here runs.
qor::DeviceManager& Manager() {
  return *qor::DeviceManager::Instance();
}

// A text is taken as an address; anything else under the same key has to pass as a whole number.
// So "deviceId": 12 gives the int 12, and a missing key is refused by the Integer reader.
IdOrAddress ReadIdOrAddress(const pp::VarDictionary& params) {
  if (const auto address = Text("deviceId").Find(params)) return *address;
  return Integer("deviceId")(params);
}

// ---- finding

void Search(const InExperiment& in) {
  in.Controller().SearchForDevices();
}

// Changes the list on the host's thread, so before "init" too. Reads as whether that was news.
auto ChangeOfUsbList(bool (qor::USBDeviceList::*change)(qor::USBDeviceDesc)) {
  // The argument selects Add or Remove, so both rows of the table share one reader. Its bool goes
  // on to SearchIfNewsOr as isNews.
  return [change](const pp::VarDictionary& params) {
    // The record is read in full before the list is touched, so refused params leave the list as
    // it was.
    return (qor::USBDeviceList::Instance()->*change)(Record<qor::USBDeviceDesc>()(params));
  };
}

// Searching is worth its cost just when the list has changed. Otherwise the request is answered
// with the given error and no search starts.
auto SearchIfNewsOr(const char* error) {
  return [error](const InExperiment& in, bool isNews) {
    if (isNews) Search(in);
    return DoneOr(isNews, error);
  };
}

// Discovery is asked of the device manager and not of an experiment, so this takes no experiment
// and ignores its params.
pp::Var StartDiscovery(const pp::VarDictionary&) {
  return DoneOr(Manager().StartBluetoothDiscovery(), "Failed to start BT discovery.");
}

pp::Var StopDiscovery(const pp::VarDictionary&) {
  return DoneOr(Manager().StopBluetoothDiscovery(), "Failed to stop BT discovery.");
}

pp::Var Identify(int deviceId) {
  return DoneOr(Manager().Identify(deviceId), "Unable to identify device.");
}

// ---- connecting

// The experiment that has the devices connects them, whichever the user asks: it must know them.
InExperiment WithDevices(const InExperiment& in) {
  const auto owner = qor::ExperimentFactory::FindDeviceExperiment();
  // When no experiment has the devices yet, the one that was asked does the work itself.
  return owner ? InExperiment(owner) : in;
}

// The answer comes later: the controller receives tell and reports the outcome through it, so this
// method returns nothing. The visit picks the controller's overload for an id or for an address by
// the type that ReadIdOrAddress stored.
void Connect(const Reply& reply, const InExperiment& in, const IdOrAddress& device) {
  const InExperiment owner = WithDevices(in);
  const auto tell = ReplyDoneOr(reply, "Failed to connect BT device.");
  std::visit([&](const auto& key) { owner.Controller().ConnectBluetoothDevice(key, tell); },
             device);
}

// Follows the same path as Connect, including the change to the owning experiment. Its row is not
// in the table, since InitDeviceMethods registers it by hand.
void Disconnect(const Reply& reply, const InExperiment& in, const IdOrAddress& device) {
  const InExperiment owner = WithDevices(in);
  const auto tell = ReplyDoneOr(reply, "Failed to disconnect device.");
  std::visit([&](const auto& key) { owner.Controller().DisconnectDevice(key, tell); }, device);
}

// Waits without blocking until the manager knows about the sensor or patience runs out. A sensor
// found is answered with success after 100 ms, one known to be absent with an error at once, and
// one still unknown at the deadline also with an error at once.
void WaitForSensor(const Reply& reply, const std::string& address, int channel) {
  constexpr double kPatience = 10;
  constexpr uint64_t kAnnouncementMs = 100;  // it is attached before it is announced
  // Captured by value, because the test and the work run after this method has returned and its
  // reference to the address may be gone.
  const auto find = [=] { return Manager().HasChildSensor(address, channel); };
  // The deadline is set once, when the lambda is made. Created inside the body, it would start
  // afresh at each test and never pass.
  const auto isKnown = [find, giveUp = qor::Deadline::In(kPatience)] {
    // A result that holds false ends the wait as well: has_value asks whether the answer is known,
    // not whether it is yes.
    return find().has_value() || giveUp.HasPassed();
  };
  GuardWhen(reply, isKnown, [=] {
    // After a timeout there may still be no value, and that counts as not found.
    const bool isFound = find().value_or(false);
    const auto answer = [=] { reply(DoneOr(isFound, "Failed to wait for sensor.")); };
    pp::MessageLoop::GetCurrent().PostWork(answer, isFound ? kAnnouncementMs : 0);
  });
}

// ---- setting up

int ReadResolvedId(const pp::VarDictionary& params) {
  // Unlike ReadIdOrAddress this settles on an id right away, because EnableChannel works with ids
  // alone. A text is looked up as an address, and a number is used as it is.
  const auto address = Text("deviceId").Find(params);
  if (!address) return Integer("deviceId").NotEmpty()(params);
  const int id = Manager().GetIdForDevice(Manager().GetDeviceForAddress(*address));
  // Zero is the id of no device, so an unknown address is refused here and does not reach the
  // device manager as a channel request.
  if (id == 0) throw RefusedParameters("\"deviceId\" is no known device's address");
  return id;
}

// The experiment is unused, and with no return value the client is not told whether the channel
// really changed.
void EnableChannel(const InExperiment&, int deviceId, int channelId, bool enable) {
  Manager().EnableChannel(deviceId, channelId, enable);
}

void EnableLiveVoltage(const InExperiment& in, bool enable) {
  in.Controller().GetDataCollection().EnableLiveVoltages(enable);
}

// The answer says whether a device has this address. Whether the device accepted the rate is not
// reported.
pp::Var SetReadoutRate(double seconds, const std::string& address) {
  const auto device = Manager().GetDeviceForAddress(address);
  if (device) device->SetLiveReadoutRate(seconds);
  return DoneOr(device != nullptr, "Device not found");
}

// The value is in whole milliseconds, while SetReadoutRate takes seconds as a fraction.
pp::Var SetRefreshRate(int milliseconds, const std::string& address) {
  const auto device = Manager().GetDeviceForAddress(address);
  if (device) device->SetLiveReadoutRefreshRate(milliseconds);
  return DoneOr(device != nullptr, "Device not found.");
}

// [{"attribID": 3, "value": 1.5}] becomes the one pair (3, 1.5). The order is kept, and an id that
// appears twice stays in the list twice.
AttributeValues ReadAttributes(const pp::VarDictionary& params) {
  const pp::VarArray attributes = Array("attributes")(params);
  if (attributes.GetLength() == 0) throw RefusedParameters("\"attributes\" must not be empty");
  AttributeValues values;
  // The whole list is read before WriteAttributes runs, so one bad element refuses the request and
  // no part of it is written.
  for (const pp::Var& element : attributes.Elements()) {
    const pp::VarDictionary attribute(element);
    // Read in a statement of its own, so that a bad id is reported before a bad value. As
    // arguments of one call the two could be evaluated in either order.
    const int id = Integer("attribID", Strength::kNumbers)(attribute);
    values.emplace_back(id, Number("value")(attribute));
  }
  return values;
}

pp::Var WriteAttributes(const InExperiment& in, int deviceId, const AttributeValues& values) {
  return DoneOr(in.Controller().WriteDeviceAttributeValues(deviceId, values),
                "Failed to write device attributes.");
}

pp::Var SetSensorId(int deviceId, int channel, int autoId) {
  const auto device = Manager().GetDeviceForId(deviceId);
  // An unknown device gets a message with its id, to tell it apart from a device that turned the
  // sensor id down.
  if (!device)
    return Module_Instance::ErrorVar("Failed to find device for id " + std::to_string(deviceId));
  return DoneOr(device->SetManualSensorId(channel, autoId), "Failed to set manual sensorId");
}

// ---- asking

pp::Var GetMap(const InExperiment& in, int deviceId) {
  pp::VarDictionary result;
  result.Set("map", in.Controller().GetHXLMap(deviceId));
  return result;
}

// Lists the sources recorded in the document and matches each to a device by source id. A source
// whose device is not among the manager's devices still appears, with a "deviceId" of 0.
pp::Var GetSources(const InExperiment& in) {
  const uint32_t document = in.experiment->GetId();
  const auto devices = Manager().GetAllDevices();
  pp::VarArray result;
  // One record serves the whole loop, and Clear empties it before each use so that nothing of the
  // previous source remains.
  qor::UdmRecord<_QorUdmSourceInfo, qor_udm_source_info_destroy> source;
  const uint32_t count = qor_udm_source_count(document);
  for (uint32_t n = 0; n < count; ++n) {
    const uint32_t id = qor_udm_source_get_nth(document, n);
    // The tests run from left to right, so the name is looked at after the record has been filled.
    // Sources that fail are skipped, and the result can be shorter than the count.
    if (id == 0 || !qor_udm_source_get_info(document, id, source.Clear()) || !source->name)
      continue;
    // The projection compares the source id of each device with the one at hand.
    const auto device = std::ranges::find(devices, id, &qor::Device::GetSourceId);
    pp::VarDictionary entry;
    entry.Set("name", source->name);
    entry.Set("productName", qor::UdmText(source->full_name));
    entry.Set("deviceId", device != devices.end() ? Manager().GetIdForDevice(*device) : 0);
    entry.Set("_sourceId", static_cast<int32_t>(id));
    result.Append(entry);
  }
  return result;
}

Methods DeviceMethods() {
  // The short names keep the rows readable. The choice between them settles what a request gets
  // before "init", row by row.
  constexpr BeforeInit kFails = BeforeInit::kFails;
  constexpr BeforeInit kWorks = BeforeInit::kWorks;
  constexpr Strength kAnything = Strength::kAnything;
  const auto address = Text("deviceAddress");
  return {
      {"-poll-devices", kWorks, Takes(), Search},
      {"device-attached", kFails,
       Takes(Logged("DataCollection: device-attached", ChangeOfUsbList(&qor::USBDeviceList::Add))),
       SearchIfNewsOr("Failed to add device.")},
      {"device-detached", kFails,
       Takes(
           Logged("DataCollection: device-detached", ChangeOfUsbList(&qor::USBDeviceList::Remove))),
       SearchIfNewsOr("Failed to remove device.")},
      {"start-bluetooth-discovery", kFails, Takes(Everything), StartDiscovery},
      {"stop-bluetooth-discovery", kFails, Takes(Everything), StopDiscovery},
      {"identify-device", kFails, Takes(Logged("RPC: identify-device", Integer("deviceId"))),
       Identify},
      {"connect-bluetooth-device", kFails,
       Takes(Logged("RPC: connect-bluetooth-device", ReadIdOrAddress)), Connect},
      {"wait-for-sensor", kWorks, Takes(address, Integer("channelNum", Strength::kNumbers)),
       WaitForSensor},

      {"enable-device-channel", kFails,
       Takes(ReadResolvedId, Integer("channelId").NotEmpty(), Boolean("enable")), EnableChannel},
      {"enable-live-voltage", kFails, Takes(Boolean("enable")), EnableLiveVoltage},
      {"set-live-readout-rate", kWorks, Takes(Number("typicalDelta"), address), SetReadoutRate},
      {"set-live-readout-refresh-rate", kWorks, Takes(Integer("refreshRate"), address),
       SetRefreshRate},
      {"write-device-attributes", kFails,
       Takes(Integer("deviceID", Strength::kNumbers), ReadAttributes), WriteAttributes},
      {"set-sensor-id-for-wv-channel", kWorks,
       Takes(OrLog(Integer("deviceId", kAnything).AtLeast(1), "invalid deviceId"),
             OrLog(Integer("channel", kAnything).AtLeast(1), "invalid channel"),
             OrLog(Integer("sensorId", kAnything).NotEmpty(), "invalid sensorId")),
       SetSensorId},

      {"get-hxldevice-map", kFails, Takes(Logged("RPC: get-hxldevice-map", Integer("deviceId"))),
       GetMap},
      {"get-hxl-device-sources", kFails, Takes(), GetSources},
  };
}

}  // namespace
}  // namespace remote

// Registers both tables, then "disconnect-device" separately, because whether it needs "init"
// depends on the params and a table row holds one fixed answer.
void Module_Instance::InitDeviceMethods(RPCMessageServer& server) {
  using namespace remote;
  AddMethods(server, DeviceMethods());
  AddMethods(server, SimulatedDeviceMethods());

  // It needs "init" for an id, and not for an address.
  const Method disconnect("disconnect-device", BeforeInit::kWorks,
                          Takes(Logged("RPC: disconnect-device", ReadIdOrAddress)), Disconnect);
  // The server keeps this handler after the method returns, so disconnect is copied into it. The
  // instance is held as a bare pointer and must outlive the handler's use.
  const auto handle = [this, disconnect](const pp::VarDictionary& params, int64_t id,
                                         std::shared_ptr<qor::Experiment> in) {
    const Method::Work work = disconnect.Prepare(params, std::move(in));
    // A whole number under "deviceId" makes the last argument true and so requires "init"; an
    // address makes it false.
    return Answer(id, work, params.Get("deviceId").is_int());
  };
  server.AddMethod(disconnect.Name(), handle);
}
