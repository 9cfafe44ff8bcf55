// Movies with the objects tracked in them, and the flags that say which panes a page shows.

#include "document/internal/Page.h"
#include "document/internal/PageObjects.h"
#include "document/internal/Records.h"
#include "document/qor_udm_page.h"

namespace udm {
namespace {

// Stores movies, the objects traced in them and the page's layout flags as elements under the
// page. A movie's members are split into groups, one mask bit each, and reading, adding and
// setting work group by group or by mask over a shared field table. Coordinate pairs and the
// centre of mass columns don't fit that table, because several members go into one text, so they
// are handled beside it. Links to datasets, columns and graphs are checked against the document's
// objects when a movie is set. Traces are children of their movie and are found through it.
constexpr ElementKind kMovie = {Tag::Page, Tag::PageMovie};

// Joins the short group name to the mask prefix, so Trim becomes kQorUdmMovieMaskTrim.
#define MOVIE_FIELD(member, mask, tag) \
  UDM_FIELD(_QorUdmMovieInfo, member, kQorUdmMovieMask##mask, tag)
// Members with the same group are selected together: the Trim bit covers both the start and the
// end frame. No entry here uses the CenterOfMass bit, so field calls for that group do nothing and
// its text is handled separately.
constexpr Field kMovieFields[] = {
    MOVIE_FIELD(visible, Visible, Visible),
    MOVIE_FIELD(dataset_id, Dataset, VAMovieDataSetID),
    MOVIE_FIELD(base_column_id, Dataset, VAMovieBaseColumnID),
    MOVIE_FIELD(graph_id, Graph, VAMovieGraphID),
    MOVIE_FIELD(actual_distance, Scale, VAMovieActualDistance),
    MOVIE_FIELD(scale_units, Scale, VAMovieScaleUnits),
    MOVIE_FIELD(rotation_angle, Origin, VAMovieRotationAngle),
    MOVIE_FIELD(toggle_trails, Trails, VAMovieToggleTrails),
    MOVIE_FIELD(archive_path, ArchivePath, UDMArchivePath),
    MOVIE_FIELD(selected_frame, SelectedFrame, VASelectedFrame),
    MOVIE_FIELD(frame_advance_multiplier, FrameAdvance, VAFrameAdvanceMultiplier),
    MOVIE_FIELD(frame_rate_multiplier, FrameRate, VAFrameRateMultiplier),
    MOVIE_FIELD(trim_start_frame, Trim, VAVideoTrimStartFrame),
    MOVIE_FIELD(trim_end_frame, Trim, VAVideoTrimEndFrame),
    MOVIE_FIELD(vectors.position_state, Vectors, VAVectorPosState),
    MOVIE_FIELD(vectors.velocity_state, Vectors, VAVectorVelState),
    MOVIE_FIELD(vectors.acceleration_state, Vectors, VAVectorAccState),
    MOVIE_FIELD(vectors.position_color, Vectors, VAVectorPosColor),
    MOVIE_FIELD(vectors.velocity_color, Vectors, VAVectorVelColor),
    MOVIE_FIELD(vectors.acceleration_color, Vectors, VAVectorAccColor),
    MOVIE_FIELD(velocity_scale, Vectors, VAVectorVelScale),
    MOVIE_FIELD(acceleration_scale, Vectors, VAVectorAccScale),
    MOVIE_FIELD(vector_frequency, Vectors, VAVectorFrequency),
    MOVIE_FIELD(polar_coordinates, Polar, VAPolarCoords),
};
#undef MOVIE_FIELD

// Describes two doubles of the movie record that are stored as one text under a single tag. The
// member pointers let the same loop serve reading, adding and setting.
struct MoviePoint {
  uint32_t mask;
  Tag tag;
  double _QorUdmMovieInfo::*x;
  double _QorUdmMovieInfo::*y;
};
// The Scale group has two points and reading takes them in this order, so a missing start point
// also leaves the end point unread.
constexpr MoviePoint kMoviePoints[] = {
    {kQorUdmMovieMaskScale, Tag::VAMovieStartScalePoint, &_QorUdmMovieInfo::start_scale_x,
     &_QorUdmMovieInfo::start_scale_y},
    {kQorUdmMovieMaskScale, Tag::VAMovieEndScalePoint, &_QorUdmMovieInfo::end_scale_x,
     &_QorUdmMovieInfo::end_scale_y},
    {kQorUdmMovieMaskOrigin, Tag::VAMovieOrigin, &_QorUdmMovieInfo::origin_x,
     &_QorUdmMovieInfo::origin_y},
};

// The groups of fields as they follow each other in the element; "Visible" comes first.
constexpr uint32_t kWriteOrder[] = {
    kQorUdmMovieMaskDataset,       kQorUdmMovieMaskGraph,        kQorUdmMovieMaskScale,
    kQorUdmMovieMaskOrigin,        kQorUdmMovieMaskTrails,       kQorUdmMovieMaskArchivePath,
    kQorUdmMovieMaskSelectedFrame, kQorUdmMovieMaskFrameAdvance, kQorUdmMovieMaskFrameRate,
    kQorUdmMovieMaskCenterOfMass,  kQorUdmMovieMaskTrim,         kQorUdmMovieMaskVectors,
    kQorUdmMovieMaskPolar,
};

// Reading ends at the first point that is missing, so here the order says what a movie that was
// never calibrated still has.
constexpr uint32_t kReadOrder[] = {
    kQorUdmMovieMaskArchivePath,  kQorUdmMovieMaskDataset,      kQorUdmMovieMaskGraph,
    kQorUdmMovieMaskScale,        kQorUdmMovieMaskOrigin,       kQorUdmMovieMaskSelectedFrame,
    kQorUdmMovieMaskFrameAdvance, kQorUdmMovieMaskVisible,      kQorUdmMovieMaskTrails,
    kQorUdmMovieMaskFrameRate,    kQorUdmMovieMaskCenterOfMass, kQorUdmMovieMaskTrim,
    kQorUdmMovieMaskVectors,      kQorUdmMovieMaskPolar,
};

// The order of the six ids is the storage format. get_center_of_mass takes them back by position,
// so the two must change together, including the Count argument.
std::string center_of_mass_text(const _QorUdmCenterOfMassColumns& columns) {
  return printf_int_array({columns.x, columns.y, columns.x_velocity, columns.y_velocity,
                           columns.x_acceleration, columns.y_acceleration},
                          Count::kWithout);
}

// Anything but exactly six ids is refused, and out then keeps its old values.
bool get_center_of_mass(const xmlNode* movie, _QorUdmCenterOfMassColumns* out) {
  const std::vector<uint32_t> ids = get_tag_ids(movie, Tag::VACenterOfMass, Count::kWithout);
  if (ids.size() != 6) return false;
  *out = {ids[0], ids[1], ids[2], ids[3], ids[4], ids[5]};
  return true;
}

bool has_text(const char* text) {
  return text != nullptr && *text != '\0';
}

// A movie that never showed vectors starts with these.
void complete_vectors(_QorUdmMovieInfo* info) {
  _QorUdmMovieVectorDisplay& vectors = info->vectors;
  // A single empty or null colour is enough to replace the whole set. If only the acceleration
  // colour is missing, the two colours that were read are dropped as well, the three states go to
  // 0 and both scales and the frequency become 1.
  if (has_text(vectors.position_color) && has_text(vectors.velocity_color) &&
      has_text(vectors.acceleration_color)) {
    return;
  }
  // Releases the colours already read before their pointers are overwritten. The defaults are made
  // with new_text, not assigned as literals, so that the record can release them later in the same
  // way.
  qor_udm_movie_vector_display_destroy(&vectors);
  vectors = {0, 0, 0, new_text("#007175"), new_text("#d92638"), new_text("#d98526")};
  info->velocity_scale = 1;
  info->acceleration_scale = 1;
  info->vector_frequency = 1;
}

// Fills the groups that the mask selects, in kReadOrder, and stops for good at the first
// incomplete one without telling the caller. With all groups selected, a movie without a start
// scale point still gets its archive path, links, distance and units, but no origin, frames or
// vectors. With only Trim selected, the Scale group is skipped and can't stop the reading.
void get_movie(const xmlNode* movie, uint32_t mask, _QorUdmMovieInfo* out) {
  for (uint32_t group : kReadOrder) {
    if ((mask & group) == 0) continue;
    get_fields(movie, out, kMovieFields, group);
    for (const MoviePoint& point : kMoviePoints) {
      // The group's plain fields are already in out at this point, so a missing point cuts off
      // only what comes after them.
      if (point.mask == group &&
          !get_tag_pair(movie, point.tag, &(out->*point.x), &(out->*point.y))) {
        return;
      }
    }
    // A movie without valid centre of mass columns ends here, before Trim, Vectors and Polar.
    if (group == kQorUdmMovieMaskCenterOfMass && !get_center_of_mass(movie, &out->center_of_mass)) {
      return;
    }
    // Must follow get_fields for this group, since it judges by the colours just read.
    if (group == kQorUdmMovieMaskVectors) complete_vectors(out);
  }
}

// Visible is written whatever the mask says; the other groups only when selected. Within a group
// the points go in before the plain fields, so Scale becomes start point, end point, distance,
// units.
void add_movie(xmlNodePtr movie, uint32_t mask, const _QorUdmMovieInfo& info) {
  add_fields(movie, &info, kMovieFields, kQorUdmMovieMaskVisible);
  for (uint32_t group : kWriteOrder) {
    if ((mask & group) == 0) continue;
    for (const MoviePoint& point : kMoviePoints) {
      if (point.mask == group) {
        add_node(movie, point.tag, pair_text(info.*point.x, info.*point.y));
      }
    }
    if (group == kQorUdmMovieMaskCenterOfMass) {
      add_node(movie, Tag::VACenterOfMass, center_of_mass_text(info.center_of_mass));
    }
    add_fields(movie, &info, kMovieFields, group);
  }
}

// Writes the ids that are given, as far as the document has such objects. False for one that it
// doesn't have.
bool set_movie_ids(const QorUdmDocument& document, xmlNodePtr movie, uint32_t mask,
                   const _QorUdmMovieInfo& info, bool* written) REQUIRES_SHARED(document.lock) {
  // Each row ties a mask bit and an id to the tag it is stored under and to the type of object it
  // must name. An id that belongs to an object of another type counts as unknown.
  const struct {
    uint32_t mask;
    uint32_t id;
    Tag tag;
    QorUdmNodeType type;
    const char* name;
  } links[] = {
      {kQorUdmMovieMaskDataset, info.base_column_id, Tag::VAMovieBaseColumnID,
       kQorUdmNodeDatacolumn, "column"},
      {kQorUdmMovieMaskDataset, info.dataset_id, Tag::VAMovieDataSetID, kQorUdmNodeDataset,
       "dataset"},
      {kQorUdmMovieMaskGraph, info.graph_id, Tag::VAMovieGraphID, kQorUdmNodeGraph, "graph"},
  };
  bool known = true;
  for (const auto& link : links) {
    // An id of 0 means not given, so the stored link stays and can't be cleared this way.
    if ((mask & link.mask) == 0 || link.id == 0) continue;
    if (document.objects.Find(link.id, link.type) == nullptr) {
      UDM_LOG(kLogError, "No %s with id %d", link.name, link.id);
      // The loop goes on after an unknown id. With a known dataset 7 and an unknown graph 99, the
      // dataset is stored and written is set, yet the result is false.
      known = false;
    } else {
      set_tag_int(movie, link.tag, link.id);
      *written = true;
    }
  }
  return known;
}

// False when a colour is missing.
bool set_movie(xmlNodePtr movie, uint32_t mask, _QorUdmMovieInfo info) {
  // The record is passed by value, so the text pointers replaced below change only this copy and
  // not the caller's record.
  for (const MoviePoint& point : kMoviePoints) {
    if (mask & point.mask) {
      set_tag_string(movie, point.tag, pair_text(info.*point.x, info.*point.y));
    }
  }
  if (mask & kQorUdmMovieMaskCenterOfMass) {
    set_tag_string(movie, Tag::VACenterOfMass, center_of_mass_text(info.center_of_mass));
  }
  if (info.archive_path == nullptr) info.archive_path = "";
  // Declared outside the block because info.scale_units points into it until set_fields has run.
  // Without a stored unit it stays empty.
  std::string units;  // null leaves them as they are
  if ((mask & kQorUdmMovieMaskScale) && info.scale_units == nullptr) {
    if (const xmlNode* old = find_child(movie, Tag::VAMovieScaleUnits)) {
      std::string scratch;
      units = text_of(old, scratch);
    }
    info.scale_units = units.c_str();
  }
  return set_fields(movie, &info, kMovieFields, mask);
}

// ---- Tracked objects ----

constexpr Field kTraceFields[] = {
    UDM_FIELD(_QorUdmMovieObjectTraceInfo, name, 1, Name),
    UDM_FIELD(_QorUdmMovieObjectTraceInfo, mass, 2, VAMovieObjectMass),
    UDM_FIELD(_QorUdmMovieObjectTraceInfo, mass_units, 4, VAMovieObjectMassUnits),
};

// Trace ids are looked up within one movie, so different movies can use the same trace id.
xmlNodePtr find_trace(QorUdmDocument& document, uint32_t movie_id, uint32_t trace_id)
    REQUIRES_SHARED(document.lock) {
  return find_child_with(find_object(document, kMovie, movie_id), Tag::VAMovieObjectTrace, Tag::ID,
                         trace_id);
}

// ---- Layout ----

constexpr Field kLayoutFields[] = {
    UDM_FIELD(_QorUdmLayoutFlags, graph1, ~0ull, Graph1),
    UDM_FIELD(_QorUdmLayoutFlags, graph2, ~0ull, Graph2),
    UDM_FIELD(_QorUdmLayoutFlags, graph3, ~0ull, Graph3),
    UDM_FIELD(_QorUdmLayoutFlags, table, ~0ull, Table),
    UDM_FIELD(_QorUdmLayoutFlags, meter, ~0ull, Meter),
    UDM_FIELD(_QorUdmLayoutFlags, video, ~0ull, Video),
    UDM_FIELD(_QorUdmLayoutFlags, notes, ~0ull, Notes),
    UDM_FIELD(_QorUdmLayoutFlags, configurator, ~0ull, Configurator),
};

}  // namespace
}  // namespace udm

using namespace udm;

// A mask of 0 stands for all groups, here as in the get and set calls below.
uint32_t qor_udm_page_movie_add(QorUdmDocumentId doc, const _QorUdmMovieInfo* info) {
  return add_object(doc, kMovie, info, [&](xmlNodePtr movie) {
    add_movie(movie, static_cast<uint32_t>(all_if_zero(info->mask)), *info);
  });
}

// The record is both input and output: its mask chooses the groups to read. The mask is taken
// before get_object receives the record, which is why null has to be handled here as well.
bool qor_udm_page_movie_get_info(QorUdmDocumentId doc, uint32_t movie_id, _QorUdmMovieInfo* io) {
  const auto mask = static_cast<uint32_t>(all_if_zero(io != nullptr ? io->mask : 0));
  return get_object(doc, kMovie, movie_id, io,
                    [&](const xmlNode* movie) { get_movie(movie, mask, io); });
}

bool qor_udm_page_movie_set_info(QorUdmDocumentId doc, uint32_t movie_id,
                                 const _QorUdmMovieInfo* info) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || info == nullptr) return false;
  Change change(*document);
  xmlNodePtr movie = find_object(*document, kMovie, movie_id);
  if (movie == nullptr) return false;
  // The links are kept apart from the other groups because their ids need checking against the
  // document; set_movie gets the mask without them.
  constexpr uint32_t kLinks = kQorUdmMovieMaskDataset | kQorUdmMovieMaskGraph;
  const auto mask = static_cast<uint32_t>(all_if_zero(info->mask));
  // Any group other than the links counts as written from the start. With only the Graph bit set,
  // it is up to set_movie_ids, so an unknown or zero graph_id leaves the age alone.
  bool written = (mask & ~kLinks) != 0;
  const bool known = set_movie_ids(*document, movie, mask, *info, &written);
  if (!set_movie(movie, mask & ~kLinks, *info)) return false;
  if (written) change.BumpAge();
  // False here means that an id was unknown; the other selected values have been stored all the
  // same.
  return known;
}

// Removing a movie bumps the age, unlike removing a meter.
bool qor_udm_page_movie_remove(QorUdmDocumentId doc, uint32_t movie_id) {
  return remove_child(doc, kMovie.section, kMovie.tag, movie_id, Age::kBump);
}

uint32_t qor_udm_page_movie_count(QorUdmDocumentId doc) {
  return child_count(doc, kMovie.section, kMovie.tag, 0);
}

uint32_t qor_udm_page_movie_get_nth(QorUdmDocumentId doc, uint32_t n) {
  return child_get_nth(doc, kMovie.section, kMovie.tag, 0, n);
}

// The caller chooses the trace id. It is stored as given, without a comparison with the traces
// that the movie already has.
bool qor_udm_page_movie_object_trace_add(QorUdmDocumentId doc, uint32_t movie_id, uint32_t trace_id,
                                         const _QorUdmMovieObjectTraceInfo* info) {
  return set_object(doc, kMovie, movie_id, info, [&](Change& change, xmlNodePtr movie) {
    // The movie's element owns the trace once it is linked, and the fields are then added to it in
    // place.
    xmlNodePtr trace = xmlAddChild(movie, new_element(movie->doc, Tag::VAMovieObjectTrace));
    add_node_int(trace, Tag::ID, trace_id);
    add_fields(trace, info, kTraceFields);
    change.BumpAge();
    return true;
  });
}

// The record is cleared only once the trace is found, so after a false result it still holds what
// the caller put there.
bool qor_udm_page_movie_object_trace_get_info(QorUdmDocumentId doc, uint32_t movie_id,
                                              uint32_t trace_id, _QorUdmMovieObjectTraceInfo* out) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || out == nullptr) return false;
  qor::ReaderLock lock(document->lock);
  const xmlNode* trace = find_trace(*document, movie_id, trace_id);
  if (trace == nullptr) return false;
  *out = {};
  get_fields(trace, out, kTraceFields);
  return true;
}

// The results of the single field writes are ignored: once the trace is found, the call succeeds
// and bumps the age even if a text was null.
bool qor_udm_page_movie_object_trace_set_info(QorUdmDocumentId doc, uint32_t movie_id,
                                              uint32_t trace_id,
                                              const _QorUdmMovieObjectTraceInfo* info) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || info == nullptr) return false;
  Change change(*document);
  xmlNodePtr trace = find_trace(*document, movie_id, trace_id);
  if (trace == nullptr) return false;
  // One by one: a text that isn't given keeps the old one and doesn't stop the others.
  for (const Field& field : kTraceFields) set_fields(trace, info, {&field, 1});
  change.BumpAge();
  return true;
}

uint32_t qor_udm_page_movie_object_trace_count(QorUdmDocumentId doc, uint32_t movie_id) {
  DocumentRef document = get_document(doc);
  if (document == nullptr) return 0;
  qor::ReaderLock lock(document->lock);
  uint32_t count = 0;
  // Only the number of steps matters, so the loop variable is marked as unused to avoid a warning.
  for ([[maybe_unused]] xmlNodePtr trace :
       children(find_object(*document, kMovie, movie_id), Tag::VAMovieObjectTrace)) {
    ++count;
  }
  return count;
}

uint32_t qor_udm_page_movie_object_trace_get_nth(QorUdmDocumentId doc, uint32_t movie_id,
                                                 uint32_t n) {
  DocumentRef document = get_document(doc);
  if (document == nullptr) return 0;
  qor::ReaderLock lock(document->lock);
  for (xmlNodePtr trace :
       children(find_object(*document, kMovie, movie_id), Tag::VAMovieObjectTrace)) {
    // n counts from 0. For n = 2 the test sees 2, 1 and 0, so the third trace's id is returned;
    // past the end the result is 0.
    if (n-- == 0) return get_tag_uint(trace, Tag::ID);
  }
  return 0;
}

// The flags are written only when the page has a Layout element. On false they keep the caller's
// values, so defaults can be filled in beforehand. A null out is logged with the same message as
// an unknown document.
bool qor_udm_page_layout_get_flags(QorUdmDocumentId doc, _QorUdmLayoutFlags* out) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || out == nullptr) {
    UDM_LOG(kLogAllocation, "Could not find document with id %d", doc);
    return false;
  }
  qor::ReaderLock lock(document->lock);
  const xmlNode* layout = find_child(document->page, Tag::Layout);
  if (layout == nullptr) {
    UDM_LOG(kLogNote,
            "Could not find the Layout section of the page. This might be an older document.");
    return false;
  }
  get_fields(layout, out, kLayoutFields);
  return true;
}

bool qor_udm_page_layout_set_flags(QorUdmDocumentId doc, const _QorUdmLayoutFlags* flags) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || flags == nullptr) {
    UDM_LOG(kLogAllocation, "Could not find document with id %d", doc);
    return false;
  }
  Change change(*document);
  // Checked before the search because a new Layout element needs the page as its parent.
  if (document->page == nullptr) {
    UDM_LOG(kLogAllocation, "Document is missing its page node.");
    UDM_LOG(kLogAllocation, "Could not find or create layout node.");
    return false;
  }
  xmlNodePtr layout = find_child(document->page, Tag::Layout);
  // Documents without a Layout element get one on the first set, after which
  // qor_udm_page_layout_get_flags succeeds for them.
  if (layout == nullptr) {
    UDM_LOG(kLogNote, "Could not find Layout node on Page. Creating one.");
    layout = xmlAddChild(document->page, new_element(document->xml, Tag::Layout));
  }
  // All flags share a full mask, so they are written together and a caller who wants to change one
  // must supply the others too.
  set_fields(layout, flags, kLayoutFields);
  change.BumpAge();
  return true;
}

// The three colours appear in this list and in that of the vector display, which complete_vectors
// uses on its own. A new text in the display has to be added to both.
UDM_RECORD_LIFETIME(qor_udm_movie_info_destroy, qor_udm_movie_info_free, _QorUdmMovieInfo,
                    record->archive_path, record->scale_units, record->vectors.position_color,
                    record->vectors.velocity_color, record->vectors.acceleration_color)
UDM_RECORD_LIFETIME(qor_udm_movie_vector_display_destroy, qor_udm_movie_vector_display_free,
                    _QorUdmMovieVectorDisplay, record->position_color, record->velocity_color,
                    record->acceleration_color)
UDM_RECORD_LIFETIME(qor_udm_movie_object_trace_info_destroy,
                    qor_udm_movie_object_trace_info_info_free, _QorUdmMovieObjectTraceInfo,
                    record->name, record->mass_units)
