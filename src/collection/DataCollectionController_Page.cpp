// Graphs that are computed from others, and the layout of the page.

#include "document/qor_udm.h"
#include "src/collection/DataCollectionController.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/UdmGraphInfo.h"
#include "src/experiment/UdmLayoutFlags.h"
#include "src/host/Logger.h"
#include "src/host/UdmRecord.h"

namespace qor {

// The caller supplies the whole graph here, while the two methods below find theirs by this
// experiment's document and the graph's id.
unsigned DataCollectionController::AddAuxGraph(const UdmGraphInfo& graph) {
  return graph.AddAux();
}

bool DataCollectionController::UpdateAuxGraph(unsigned graphId, const pp::Var& settings) {
  return UdmGraphInfo(mExperiment.GetId(), graphId).ChangeAux(settings);
}

bool DataCollectionController::DeleteAuxGraph(unsigned graphId) {
  return UdmGraphInfo(mExperiment.GetId(), graphId).RemoveAux();
}

pp::Var DataCollectionController::ComputeLegacyLayout() {
  const uint32_t document = mExperiment.GetId();
  UdmLayoutFlags flags;
  // Graph 1 counts as shown unless a graph with index 1 says otherwise.
  flags.graph1 = true;
  // Maps graph_index 1 to 3 onto the flags: index 2 sets graphs[1], which is graph2. Other indexes
  // are ignored, and of two graphs with one index the later decides.
  bool* const graphs[] = {&flags.graph1, &flags.graph2, &flags.graph3};
  UdmGraphInfo graph(document);
  const unsigned graphCount = graph.Count();
  for (unsigned n = 0; n < graphCount; ++n) {
    if (!graph.FetchNth(n)) {
      Log(LogLevel::kWarning, "Could not fetch graph info for graph %d", static_cast<int>(n));
    } else if (const uint32_t index = graph.info->graph_index; index >= 1 && index <= 3) {
      *graphs[index - 1] = graph.info->visible;
    }
  }

  // Runs from the last table to the first and stops at the first visible one. With 3 tables n is
  // 2, 1, 0; with none the body never runs, so the unsigned wrap does no harm.
  for (uint32_t n = qor_udm_page_table_count(document); n-- > 0 && !flags.table;) {
    _QorUdmTableInfo info;  // owns nothing
    flags.table =
        qor_udm_page_table_get_info(document, qor_udm_page_table_get_nth(document, n), &info) &&
        info.visible;
  }
  for (uint32_t n = qor_udm_page_meter_count(document); n-- > 0 && !flags.meter;) {
    UdmRecord<_QorUdmMeterInfo, qor_udm_meter_info_destroy> info;
    // Only an explicit choice to show the meter counts; any other override leaves the flag false.
    flags.meter = qor_udm_page_meter_get_info(document, qor_udm_page_meter_get_nth(document, n),
                                              info.Clear()) &&
                  info->meter_visibility_override == kQorUdmMeterUserVisibilityShown;
  }
  for (uint32_t n = qor_udm_page_movie_count(document); n-- > 0 && !flags.video;) {
    UdmRecord<_QorUdmMovieInfo, qor_udm_movie_info_destroy> info;
    flags.video = qor_udm_page_movie_get_info(document, qor_udm_page_movie_get_nth(document, n),
                                              info.Clear()) &&
                  info->visible;
  }
  UdmRecord<_QorUdmNotesPageInfo, qor_udm_notes_page_info_destroy> notes;
  // If the notes can't be read, the flag is false and visible isn't looked at.
  flags.notes = qor_udm_page_notes_get(document, notes.Clear()) && notes->visible;
  return flags.Export();
}

}  // namespace qor
