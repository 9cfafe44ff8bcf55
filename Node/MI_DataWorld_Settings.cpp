// The methods on what a document keeps for its client: identifiers, the layout of the page, how
// derivatives are computed, frozen columns and manual fits.

#include <string>
#include <utility>

#include "Node/MI_DataWorld.h"
#include "Node/Module_Instance.h"
#include "src/collection/DataCollectionController.h"
#include "src/dataworld/DataWorld.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/Udm.h"
#include "src/experiment/UdmDataWorldInfo.h"
#include "src/experiment/UdmLayoutFlags.h"
#include "src/experiment/UdmManualFitInfo.h"

namespace remote {

namespace {

// ---- the client's own texts

pp::Var GetBlockInfo(const InExperiment& in) {
  // Block info is read after a fetch with no field flags, whereas GetGUIDs has to name the two
  // fields it wants.
  qor::UdmDataWorldInfo info(in.experiment->GetId());
  if (!info.Fetch(0)) return Module_Instance::ErrorVar("Could not fetch block info.");
  return qor::UdmText(info->block_info);
}

pp::Var SetBlockInfo(const InExperiment& in, const std::string& text) {
  // The setter changes the object in memory and Store writes it to the document. Nothing is
  // fetched first, so the object carries just the field set here.
  qor::UdmDataWorldInfo info(in.experiment->GetId());
  info.SetBlockInfo(text);
  return DoneOr(info.Store(), "Could not set block info.");
}

// An empty string stands for an identifier that was not given. ReadGUIDs, SetGUIDs and GetGUIDs
// all hold to this.
struct SessionGUIDs {
  std::string own;
  std::string foreign;
};

// At least one of the two must have content. Sending just "foreignSessionGUID" as "B" gives {"",
// "B"}, and SetGUIDs then leaves the own identifier alone. An empty text counts as absent, so this
// method cannot be used to clear an identifier.
SessionGUIDs ReadGUIDs(const pp::VarDictionary& params) {
  SessionGUIDs ids = {Text("sessionGUID").Or("")(params),
                      Text("foreignSessionGUID").Or("")(params)};
  if (ids.own.empty() && ids.foreign.empty())
    throw RefusedParameters("neither a text \"sessionGUID\" nor \"foreignSessionGUID\"");
  return ids;
}

pp::Var GetGUIDs(const InExperiment& in) {
  qor::UdmDataWorldInfo info(in.experiment->GetId());
  // Both fields are requested by flag in one fetch, and a failure of that fetch is the sole error
  // of this method.
  if (!info.Fetch(kQorUdmDataWorldSessionGuid | kQorUdmDataWorldForeignSessionGuid))
    return Module_Instance::ErrorVar("Unable to fetch session GUIDs");
  pp::VarDictionary result;
  // A key is left out when its identifier is empty. A document with neither gives an empty
  // dictionary, which is still a success, so clients must test for the keys.
  if (const std::string id = qor::UdmText(info->session_guid); !id.empty())
    result.Set("sessionGUID", id);
  if (const std::string id = qor::UdmText(info->foreign_session_guid); !id.empty())
    result.Set("foreignSessionGUID", id);
  return result;
}

// Just the identifiers that were given are set on the object, and one Store then writes them
// together.
pp::Var SetGUIDs(const InExperiment& in, const SessionGUIDs& ids) {
  qor::UdmDataWorldInfo info(in.experiment->GetId());
  if (!ids.own.empty()) info.SetSessionGUID(ids.own);
  if (!ids.foreign.empty()) info.SetForeignSessionGUID(ids.foreign);
  if (!info.Store()) return Module_Instance::ErrorVar("Could not set session GUIDs.");
  return true;
}

// ---- points of derivatives and smoothing

// Such a count has a middle.
auto OddCount(const char* key) {
  // The returned reader keeps the pointer and not a copy of the text, so key must outlive it. The
  // table passes string literals, which do.
  return [key](const pp::VarDictionary& params) {
    // The lower bound is checked first, so 0 is refused as too small and 4 as even, while 1, 3 and
    // 5 pass. With 5 points the third is the middle one, with two on either side.
    const int count = Integer(key).AtLeast(1)(params);
    if (count % 2 == 0) throw RefusedParameters(std::string("\"") + key + "\" must be odd");
    return count;
  };
}

// The count is already odd and at least 1 when it comes from the table's reader. Writing goes
// through the data world, while the getter below reads from the document's store.
pp::Var SetDerivativePoints(const InExperiment& in, int points) {
  return DoneOr(in.dataWorld.SetDerivativePoints(points), "Could not set derivative points");
}

pp::Var GetDerivativePoints(const InExperiment& in) {
  return static_cast<int32_t>(in.udm.GetDerivativePoints());
}

// Takes the same route as SetDerivativePoints, with the same rule for the count.
pp::Var SetSmoothingPoints(const InExperiment& in, int points) {
  return DoneOr(in.dataWorld.SetSmoothingPoints(points), "Could not set smoothing points");
}

pp::Var GetSmoothingPoints(const InExperiment& in) {
  return static_cast<int32_t>(in.udm.GetSmoothingPoints());
}

// ---- layout

pp::Var GetLayout(const InExperiment& in) {
  // A stored layout wins. Without one the controller works out a layout, and if there is no
  // controller either, the error is all that is left.
  qor::UdmLayoutFlags flags;
  if (flags.Fetch(in.experiment->GetId())) return flags.Export();
  if (in.controller) return in.controller->ComputeLegacyLayout();
  return Module_Instance::ErrorVar("Could not get layout flags.");
}

pp::Var SetLayout(const InExperiment& in, const pp::VarDictionary& params) {
  qor::UdmLayoutFlags flags;
  // Import must succeed as a whole before anything is stored, so an incomplete set of flags does
  // not replace the stored layout.
  if (!flags.Import(params)) {
    return Module_Instance::ErrorVar(
        "Could not import layout flags. Ensure that all qorLayoutStore properties are included.");
  }
  return DoneOr(flags.Store(in.experiment->GetId()),
                "Could not store layout flags. Check experiment id.");
}

// ---- frozen columns

struct Freezing {
  int columnId;
  bool freeze;
};

// One of the two must be right; the other one may then be anything.
Freezing ReadFreezing(const pp::VarDictionary& params) {
  // The types are tested before the conversions, and the refusal needs both to be wrong: {"udmId":
  // 7} passes without "freeze". A fraction such as 7.5 does not count as a right "udmId".
  const pp::Var columnId = params.Get("udmId");
  const pp::Var freeze = params.Get("freeze");
  if (!columnId.is_int() && !freeze.is_bool())
    throw RefusedParameters("neither a whole number \"udmId\" nor a bool \"freeze\"");
  return Freezing{columnId.AsInt(), freeze.AsBool()};
}

pp::Var FreezeColumn(const InExperiment& in, const Freezing& request) {
  // The controller may be null, and the left side of the && guards the call. The client then gets
  // the same answer as for an unknown column.
  return DoneOr(in.controller && in.controller->FreezeColumn(request.columnId, request.freeze),
                "Column could not be found.");
}

// ---- manual fits

pp::Var GetAllFits(const InExperiment& in) {
  // A document without manual fits gives an empty array.
  pp::VarArray fits;
  for (const auto& fit :
       qor::UdmWrapper::GetAllObjectsOfType(qor::UdmObjectType::kManualFit, in.experiment->GetId()))
    fits.Append(fit->GetDictionary());
  return fits;
}

pp::Var AddFit(const InExperiment& in, const pp::VarDictionary& params) {
  // The fit starts without an id and receives one from Add, after the values have been applied.
  qor::UdmManualFitInfo fit;
  fit.ApplyDictionary(params);
  if (const unsigned id = fit.Add(in.experiment->GetId())) return static_cast<int32_t>(id);
  // A failed add is answered with null and not with an error, unlike the other methods on fits. A
  // client has to test the result itself.
  return pp::Var::kNull;
}

// The id is taken as sent, since the table lets a missing one through, so that the message can say
// which parameter was lacking.
pp::Var GetFit(const InExperiment& in, const pp::Var& id) {
  if (!id.is_number())
    return Module_Instance::ErrorVar("Could not get manual fit: missing `id` parameter.");
  qor::UdmManualFitInfo fit(id.AsInt());
  if (fit.Fetch(in.experiment->GetId())) return fit.GetDictionary();
  return Module_Instance::ErrorVar("Could not get manual fit. The specified fit might not exist.");
}

pp::Var UpdateFit(const InExperiment& in, const pp::VarDictionary& params) {
  const pp::Var id = params.Get("id");
  if (!id.is_number())
    return Module_Instance::ErrorVar("Could not update manual fit. Missing `id` parameter.");
  qor::UdmManualFitInfo fit(id.AsInt());
  // The stored fit is loaded first and the client's values are laid over it. In the reverse order
  // the fetch would overwrite what the client has just sent. It also catches an id that names no
  // fit before anything is written.
  if (!fit.Fetch(in.experiment->GetId())) {
    return Module_Instance::ErrorVar("Could not update manual fit. Specified fit does not exist.");
  }
  fit.ApplyDictionary(params);
  return DoneOr(fit.Store(in.experiment->GetId()),
                "Could not update the manual fit. udm store() failure.");
}

// Unlike UpdateFit this does not fetch first; whether the fit was there shows in the result of
// Remove.
pp::Var RemoveFit(const InExperiment& in, const pp::Var& id) {
  if (!id.is_number())
    return Module_Instance::ErrorVar("Could not remove manual fit. Missing `id` parameter.");
  return DoneOr(qor::UdmManualFitInfo(id.AsInt()).Remove(in.experiment->GetId()),
                "Could not remove the manual fit column.");
}

}  // namespace

Methods DocumentSettingMethods() {
  // Shared by getting and removing a fit, which test the id themselves. The row for updating takes
  // the whole dictionary instead, because it needs the new values along with the id.
  const auto anyId = Any("id").Or({});
  return {
      {"get-block-info", BeforeInit::kWorks, Takes(), GetBlockInfo},
      {"set-block-info", BeforeInit::kWorks, Takes(Text("blockInfo")), SetBlockInfo},
      {"dw:get-session-guids", BeforeInit::kWorks, Takes(), GetGUIDs},
      {"dw:set-session-guids", BeforeInit::kWorks, Takes(ReadGUIDs), SetGUIDs},

      {"set-derivative-points", BeforeInit::kWorks, Takes(OddCount("derivativePoints")),
       SetDerivativePoints},
      {"get-derivative-points", BeforeInit::kWorks, Takes(), GetDerivativePoints},
      {"set-smoothing-points", BeforeInit::kWorks, Takes(OddCount("smoothingPoints")),
       SetSmoothingPoints},
      {"get-smoothing-points", BeforeInit::kWorks, Takes(), GetSmoothingPoints},

      {"get-layout-flags", BeforeInit::kWorks, Takes(), GetLayout},
      {"set-layout-flags", BeforeInit::kWorks, Takes(Everything), SetLayout},
      {"freeze-column", BeforeInit::kWorks, Takes(ReadFreezing), FreezeColumn},

      {"get-all-manual-fits", BeforeInit::kWorks, Takes(), GetAllFits},
      {"add-manual-fit", BeforeInit::kWorks, Takes(Everything), AddFit},
      {"get-manual-fit", BeforeInit::kWorks, Takes(anyId), GetFit},
      {"update-manual-fit", BeforeInit::kWorks, Takes(Everything), UpdateFit},
      {"remove-manual-fit", BeforeInit::kWorks, Takes(anyId), RemoveFit},
  };
}

}  // namespace remote
