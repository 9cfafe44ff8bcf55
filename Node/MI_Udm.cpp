// The methods on a document as such: its age, and the blocks, meters and other objects that the
// client keeps in it.

#include <string>
#include <vector>

#include "Node/Method.h"
#include "Node/Module_Instance.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/Udm.h"
#include "src/experiment/UdmBlockInfo.h"
#include "src/experiment/UdmMeterInfo.h"
#include "src/host/Logger.h"

namespace remote {

namespace {

pp::Var GetAge(const InExperiment& in) {
  unsigned age = 0;
  in.udm.GetDocumentAge(age);
  // 0 is also what the age holds when the call sets nothing, so it stands for a document that
  // isn't valid. Otherwise the answer is the bare number, not a dictionary as in "document-age".
  if (age == 0) return Module_Instance::ErrorVar("Document not valid");
  return static_cast<int32_t>(age);
}

// ---- blocks

qor::UdmBlockInfo ReadBlock(const pp::VarDictionary& params) {
  // Runs as a reader on the host's thread, so a block that can't be read refuses the request
  // before any work starts; the text goes to the log.
  qor::UdmBlockInfo block;
  if (!block.Assign(params))
    throw RefusedParameters("Missing `blockId` or `info` parameter in 'udm:set-block-info'");
  return block;
}

pp::Var GetBlockIds(const InExperiment& in) {
  std::vector<qor::UdmBlockInfo> blocks;
  // Only false is an error. When the call succeeds and finds no blocks, the client gets an empty
  // array.
  if (!qor::UdmBlockInfo::GetAllBlockInfos(blocks, in.experiment->GetId())) {
    return Module_Instance::ErrorVar("Encountered an error while trying to get block ID list.");
  }
  pp::VarArray ids;
  for (const qor::UdmBlockInfo& block : blocks) ids.Append(block.blockId);
  return ids;
}

pp::Var GetBlock(const InExperiment& in, const std::string& id) {
  qor::UdmBlockInfo block;
  if (block.Get(id, in.experiment->GetId())) return block.GetDictionary();
  return Module_Instance::ErrorVar("Error fetching block information, id: " + id);
}

// The document itself would take a second block with the same id.
pp::Var SetBlock(const InExperiment& in, const qor::UdmBlockInfo& block) {
  const unsigned document = in.experiment->GetId();
  // Looks with a temporary, because Get fills the object it is called on and would replace the
  // client's values in `block` with the stored ones. An id that is found is updated, any other is
  // added.
  if (qor::UdmBlockInfo().Get(block.blockId, document))
    return DoneOr(block.Update(document), "Error updating block with id: " + block.blockId);
  return DoneOr(block.Add(document), "Error adding block with id: " + block.blockId);
}

pp::Var RemoveBlock(const InExperiment& in, const std::string& id) {
  return DoneOr(qor::UdmBlockInfo(id).Remove(in.experiment->GetId()),
                "Error removing block information, id: " + id);
}

// ---- meters

constexpr char kNoMeterId[] = "Invalid meterId.";

pp::Var AddMeter(const InExperiment& in, const pp::VarDictionary& params) {
  qor::UdmMeterInfo meter;
  meter.ApplyDictionary(params);
  // Add gives the new meter's id, or 0 when it failed, so a client never gets 0 as an id.
  if (const unsigned id = meter.Add(in.experiment->GetId())) return static_cast<int32_t>(id);
  return Module_Instance::ErrorVar("Could not add meter.");
}

pp::Var GetMeter(const InExperiment& in, int id) {
  if (id == 0) return Module_Instance::ErrorVar(kNoMeterId);
  qor::UdmMeterInfo meter(id);
  if (meter.Fetch(in.experiment->GetId())) return meter.GetDictionary();
  return Module_Instance::ErrorVar("Could not find requested meter.");
}

pp::Var UpdateMeter(const InExperiment& in, int id, const pp::VarDictionary& params) {
  if (id == 0) return Module_Instance::ErrorVar(kNoMeterId);
  const unsigned document = in.experiment->GetId();
  qor::UdmMeterInfo meter(id);
  // The order matters: the stored values are fetched first, the client's are laid over them, and
  // the result is stored. && stops at the first failure, so a dictionary that is turned down never
  // reaches Store.
  return DoneOr(meter.Fetch(document) && meter.ApplyDictionary(params) && meter.Store(document),
                "Could not update meter.");
}

pp::Var RemoveMeter(const InExperiment& in, int id) {
  if (id == 0) return Module_Instance::ErrorVar(kNoMeterId);
  return DoneOr(qor::UdmMeterInfo(id).Remove(in.experiment->GetId()), "Could not remove meter.");
}

pp::Var GetAllMeters(const InExperiment& in) {
  return in.experiment->DescribeMeters();
}

// ---- objects of a kind that the client names
// Those that work on one object know its kind from the listing or adding before.

pp::Var FetchObjects(const InExperiment& in, const pp::Var& name) {
  // A missing "objectType" comes here as an empty Var, through Or({}) in the table, so the client
  // gets this text and not a refusal.
  if (!name.is_string()) {
    return Module_Instance::ErrorVar("udm:retrieve-objects requires an `objectType` string.");
  }
  const qor::UdmObjectType type = qor::UdmWrapper::StringToType(name.AsString());
  pp::VarArray objects;
  for (const auto& object : qor::UdmWrapper::GetAllObjectsOfType(type, in.experiment->GetId())) {
    objects.Append(object->GetDictionary());
    // Notes the kind under the object's id, which is how KnownObject finds it when the client
    // later sends the id alone. Listing an object again just overwrites its entry.
    in.experiment->GetObjectTypes()[object->GetId()] = type;
  }
  // Finding nothing is worth a warning in the log, but the client still gets an empty array and no
  // error.
  if (objects.GetLength() == 0) {
    qor::Log(qor::LogLevel::kWarning, "udm:retrieve-objects found no objects with `objectType`: %s",
             name.AsString().c_str());
  }
  return objects;
}

pp::Var AddObject(const InExperiment& in, const pp::VarDictionary& params) {
  const pp::Var value = params.Get("objectType");
  if (!value.is_string())
    return Module_Instance::ErrorVar("udm:add-object requires a `objectType` string.");
  const std::string name = value.AsString();
  const qor::UdmObjectType type = qor::UdmWrapper::StringToType(name);
  // The id is 0 because the object isn't in the document yet; Add gives it one.
  const auto object = qor::UdmWrapper::MakeWrapperOfType(type, 0);
  if (!object) return Module_Instance::ErrorVar("udm:add-object unknown objectType: " + name);
  if (!object->ApplyDictionary(params)) {
    return Module_Instance::ErrorVar("udm:add-object missing correct params for objectType: " +
                                     name);
  }
  const unsigned id = object->Add(in.experiment->GetId());
  if (id == 0) {
    return Module_Instance::ErrorVar("udm:add-object could not create object for objectType: " +
                                     name);
  }
  // Noted only after Add succeeded, so a failed request leaves no kind behind.
  in.experiment->GetObjectTypes()[id] = type;
  return static_cast<int32_t>(id);
}

// An object that the client names by its id alone.
struct KnownObject {
  // Doesn't throw for a bad id or kind: it leaves `object` null and puts the reason in `error`,
  // which the callers answer with. They must check `object` before using it.
  KnownObject(const InExperiment& in, const pp::VarDictionary& params, const std::string& method)
      : id(params.Get("id").AsInt()) {
    // An id of 0 or below stops here, before the map is asked; typeText stays empty then.
    if (id <= 0) {
      error = method + " requires a valid `id`.";
      return;
    }
    const auto& types = in.experiment->GetObjectTypes();
    const auto found = types.find(id);
    // An id that no listing or adding has noted, or whose object was removed, gets kNone. Looking
    // with find leaves the map as it is, where operator[] would add an entry for the unknown id.
    const qor::UdmObjectType type =
        found != types.end() ? found->second : qor::UdmObjectType::kNone;
    typeText = std::to_string(static_cast<int>(type));
    object = qor::UdmWrapper::MakeWrapperOfType(type, id);
    if (!object) error = method + " unknown type: " + typeText;
  }

  const int id;
  // The kind's number, not its name, for the error texts.
  std::string typeText;
  std::unique_ptr<qor::UdmWrapper> object;  // null: see `error`
  std::string error;
};

pp::Var RemoveObject(const InExperiment& in, const pp::VarDictionary& params) {
  const KnownObject known(in, params, "udm:remove-object");
  if (!known.object) return Module_Instance::ErrorVar(known.error);
  if (!known.object->Remove(in.experiment->GetId())) {
    return Module_Instance::ErrorVar("udm:remove-object could not remove object with id: " +
                                     std::to_string(known.id));
  }
  // Erased only when the removal worked, so after a failure the client can try again with the same
  // id. Later requests with a removed id no longer find its kind.
  in.experiment->GetObjectTypes().erase(known.id);
  return pp::Var::kNull;
}

pp::Var UpdateObject(const InExperiment& in, const pp::VarDictionary& params) {
  const KnownObject known(in, params, "udm:update-object");
  if (!known.object) return Module_Instance::ErrorVar(known.error);
  // Fetched before the client's values are applied, so that Store writes the stored object with
  // the changes and not only what the client sent.
  if (!known.object->Fetch(in.experiment->GetId())) {
    return Module_Instance::ErrorVar(
        "udm:update-object could not find pre-existing object in store for id: " +
        std::to_string(known.id));
  }
  // Parameters that are turned down end the request here, before Store is reached.
  if (!known.object->ApplyDictionary(params)) {
    return Module_Instance::ErrorVar("udm:update-object missing or incorrect params for type: " +
                                     known.typeText);
  }
  return DoneOr(known.object->Store(in.experiment->GetId()),
                "udm:update-object could not update properties for type: " + known.typeText);
}

pp::Var GetObject(const InExperiment& in, const pp::VarDictionary& params) {
  const KnownObject known(in, params, "udm:get-object");
  if (!known.object) return Module_Instance::ErrorVar(known.error);
  if (known.object->Fetch(in.experiment->GetId())) return known.object->GetDictionary();
  return Module_Instance::ErrorVar("udm:get-object unable to find id " + std::to_string(known.id) +
                                   ", for type " + known.typeText);
}

Methods DocumentMethods() {
  // A missing id reads as 0, so the meter methods answer "Invalid meterId." themselves; without
  // Or(0) the request would be refused before they run.
  const auto id = Integer("id", Strength::kAnything).Or(0);
  return {
      {"udm:get-document-age", BeforeInit::kWorks, Takes(), GetAge},
      {"udm:get-block-ids", BeforeInit::kWorks, Takes(), GetBlockIds},
      {"udm:get-block-info", BeforeInit::kWorks,
       Takes(OrLog(Text("blockId"), "Missing `blockId` parameter in 'udm:get-block-info'")),
       GetBlock},
      {"udm:set-block-info", BeforeInit::kWorks, Takes(ReadBlock), SetBlock},
      {"udm:remove-block-info", BeforeInit::kWorks,
       Takes(OrLog(Text("blockId"), "Missing `blockId` parameter in 'udm:remove-block-info'")),
       RemoveBlock},

      {"udm:add-meter", BeforeInit::kWorks, Takes(Everything), AddMeter},
      {"udm:get-meter", BeforeInit::kWorks, Takes(id), GetMeter},
      {"udm:update-meter", BeforeInit::kWorks, Takes(id, Everything), UpdateMeter},
      {"udm:remove-meter", BeforeInit::kWorks, Takes(id), RemoveMeter},
      {"udm:get-all-meters", BeforeInit::kWorks, Takes(), GetAllMeters},

      {"udm:fetch-objects", BeforeInit::kWorks, Takes(Any("objectType").Or({})), FetchObjects},
      {"udm:add-object", BeforeInit::kWorks, Takes(Everything), AddObject},
      {"udm:remove-object", BeforeInit::kWorks, Takes(Everything), RemoveObject},
      {"udm:update-object", BeforeInit::kWorks, Takes(Everything), UpdateObject},
      {"udm:get-object", BeforeInit::kWorks, Takes(Everything), GetObject},
  };
}

}  // namespace

}  // namespace remote

void Module_Instance::InitUdmMethods(RPCMessageServer& server) {
  AddMethods(server, remote::DocumentMethods());
}
