// What the client hears of graphs and videos, and of the replay.

#include <string>

#include "document/qor_udm.h"
#include "src/collection/ClientReports.h"
#include "src/collection/Notification.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/UdmGraphInfo.h"
#include "src/host/Logger.h"
#include "src/host/RPCMessageChannel.h"
#include "src/host/UdmRecord.h"

namespace qor {
namespace {

pp::VarDictionary DescribeCenterOfMass(const _QorUdmCenterOfMassColumns& columns) {
  pp::VarDictionary result;
  // Both position columns are needed. With x = 12 and y = 0 the center of mass is off, though
  // "xPosColumnId" is still sent.
  result.Set("enabled", columns.x != 0 && columns.y != 0);
  result.Set("xPosColumnId", Id(columns.x));
  result.Set("yPosColumnId", Id(columns.y));
  result.Set("xVelColumnId", Id(columns.x_velocity));
  result.Set("yVelColumnId", Id(columns.y_velocity));
  result.Set("xAccColumnId", Id(columns.x_acceleration));
  result.Set("yAccColumnId", Id(columns.y_acceleration));
  return result;
}

pp::VarDictionary DescribeVectors(const _QorUdmMovieInfo& movie) {
  pp::VarDictionary result;
  result.Set("posState", static_cast<int32_t>(movie.vectors.position_state));
  result.Set("velState", static_cast<int32_t>(movie.vectors.velocity_state));
  result.Set("accState", static_cast<int32_t>(movie.vectors.acceleration_state));
  result.Set("posColor", UdmText(movie.vectors.position_color));
  result.Set("velColor", UdmText(movie.vectors.velocity_color));
  result.Set("accColor", UdmText(movie.vectors.acceleration_color));
  // Velocity and acceleration have a scale, kept in the movie record itself and not in its
  // `vectors`; positions have none here.
  result.Set("velScale", movie.velocity_scale);
  result.Set("accScale", movie.acceleration_scale);
  result.Set("frequency", movie.vector_frequency);
  return result;
}

// The result is keyed by the object's id as text: objects 3 and 8 come out under "3" and "8", each
// with its id repeated inside. A video without objects gives an empty dictionary.
pp::VarDictionary DescribeTrackedObjects(uint32_t document, uint32_t videoId) {
  pp::VarDictionary result;
  UdmRecord<_QorUdmMovieObjectTraceInfo, qor_udm_movie_object_trace_info_destroy> trace;
  const uint32_t count = qor_udm_page_movie_object_trace_count(document, videoId);
  for (uint32_t n = 0; n < count; ++n) {
    const uint32_t id = qor_udm_page_movie_object_trace_get_nth(document, videoId, n);
    // One record serves all rounds, so it is cleared before each read, or an object could show
    // values of the one before. An object whose info can't be read is skipped and the others are
    // still listed.
    if (!qor_udm_page_movie_object_trace_get_info(document, videoId, id, trace.Clear())) continue;
    pp::VarDictionary object;
    object.Set("id", Id(id));
    object.Set("name", UdmText(trace->name));
    object.Set("mass", trace->mass);
    object.Set("units", UdmText(trace->mass_units));
    result.Set(std::to_string(id), object);
  }
  return result;
}

pp::VarDictionary DescribeVideo(uint32_t document, uint32_t videoId,
                                const _QorUdmMovieInfo& movie) {
  pp::VarDictionary result;
  result.Set("experimentId", Id(document));
  result.Set("videoId", Id(videoId));
  result.Set("graphId", Id(movie.graph_id));
  result.Set("baseColId", Id(movie.base_column_id));
  // An empty path leaves the key out, and so does an empty scale unit below.
  SetUnlessEmpty(result, "archivePath", UdmText(movie.archive_path));
  result.Set("visible", movie.visible);
  result.Set("scaleStartX", movie.start_scale_x);
  result.Set("scaleStartY", movie.start_scale_y);
  result.Set("scaleEndX", movie.end_scale_x);
  result.Set("scaleEndY", movie.end_scale_y);
  result.Set("scaleDistance", movie.actual_distance);
  SetUnlessEmpty(result, "scaleUnit", UdmText(movie.scale_units));
  result.Set("showTrails", movie.toggle_trails);
  result.Set("originX", movie.origin_x);
  result.Set("originY", movie.origin_y);
  result.Set("rotationAngle", movie.rotation_angle);
  result.Set("selectedFrame", movie.selected_frame);
  result.Set("frameAdavnceMultiplier", movie.frame_advance_multiplier);  // as the client spells it
  result.Set("frameRateMultiplier", movie.frame_rate_multiplier);
  result.Set("coordinateMode", movie.polar_coordinates ? "polar" : "rectangular");
  result.Set("centerOfMass", DescribeCenterOfMass(movie.center_of_mass));
  result.Set("trimStartFrame", static_cast<int32_t>(movie.trim_start_frame));
  result.Set("trimEndFrame", static_cast<int32_t>(movie.trim_end_frame));
  result.Set("vectorDisplay", DescribeVectors(movie));
  result.Set("objectTraces", DescribeTrackedObjects(document, videoId));
  return result;
}

}  // namespace

void ClientReports::OnGraphUpdated(unsigned graphId, unsigned index) {
  UdmGraphInfo graph(mExperiment.GetId(), graphId);
  pp::VarDictionary params = graph.FetchDictionary();
  params.Set("experimentId", Id(mExperiment.GetId()));
  // Index 0 in the document means that the graph has none yet. It then gets its place counted from
  // 1, in the message and in the document: a graph reported with index 2 becomes 3. One that has
  // an index keeps it, and `index` is ignored.
  if (graph.info->graph_index == 0) {
    params.Set("index", Id(index + 1));
    graph.info->graph_index = index + 1;
    // The mask limits the change to the index, so the other fields of the record aren't written
    // back.
    graph.info->mask = kQorUdmGraphMaskIndex;
    // A failure is only logged; the client still gets the new index.
    if (!graph.Change())
      Log(LogLevel::kWarning, "Could not set graph id %d index %d", static_cast<int>(graphId),
          static_cast<int>(index));
  }
  SendNotification("dw:data-graph-updated", params);
}

void ClientReports::OnVideoUpdated(unsigned videoId, unsigned index) {
  UdmRecord<_QorUdmMovieInfo, qor_udm_movie_info_destroy> movie;
  // Without the record there is nothing to describe, so no message is sent.
  if (!qor_udm_page_movie_get_info(mExperiment.GetId(), videoId, movie.Clear())) {
    Log("%s: failed to get info for videoId %u", __func__, videoId);
    return;
  }
  pp::VarDictionary params = DescribeVideo(mExperiment.GetId(), videoId, *movie);
  // Sent as it comes, not raised by one as for graphs, and not written to the document.
  params.Set("index", Id(index));
  SendNotification("dw:data-video-updated", params);
}

void ClientReports::OnReplayEnabled(bool enabled, unsigned dataSetId, unsigned videoId,
                                    double timestamp) {
  // When the replay is switched off, the data set, the video and the timestamp are ignored.
  if (!enabled) {
    mReplayEngine.Disable(true);
    return;
  }
  mReplayEngine.Enable(dataSetId, false, videoId);
  // Set after Enable, so that the time applies to the data set and video just chosen.
  mReplayEngine.SetTimestamp(timestamp);
}

// Called by the replay engine once Observe has made this object its delegate. The engine argument
// isn't needed, as the client is told the experiment instead.
void ClientReports::OnEnabledChange(ReplayEngine&, bool enabled) {
  pp::VarDictionary params;
  params.Set("enabled", enabled);
  params.Set("experimentId", Id(mExperiment.GetId()));
  SendNotification("replay-engine-update", params);
}

}  // namespace qor
