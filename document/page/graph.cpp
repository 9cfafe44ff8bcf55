// Graphs: their settings, which live in the element, and their plots, which live in memory.

#include <algorithm>
#include <cstring>

#include "document/internal/Graph.h"
#include "document/internal/Page.h"
#include "document/internal/PageObjects.h"
#include "document/internal/Records.h"

namespace udm {
namespace {

// The mask is named by its ending only: the title's row becomes kQorUdmGraphMaskTitle. The
// variable arguments carry the tag and, where a row needs it, a rule such as Omit::kEmpty.
#define GRAPH_FIELD(member, mask, ...) \
  UDM_FIELD(_QorUdmGraphInfo, member, kQorUdmGraphMask##mask, __VA_ARGS__)
// Several rows may share a bit: x_min and x_max both hang on XRange, so a caller who sets one end
// of a range sets the other too. The title is the last row of those in kAxesAndLook, which
// qor_udm_page_graph_set_info counts on. Lists of ids have no row here and are written by hand
// beside the table, under the same Fft and Histogram bits.
constexpr Field kGraphFields[] = {
    GRAPH_FIELD(graph_type, Type, GraphType),
    GRAPH_FIELD(visible, Visible, Visible),
    GRAPH_FIELD(x_min, XRange, GraphPlotXMin),
    GRAPH_FIELD(x_max, XRange, GraphPlotXMax),
    GRAPH_FIELD(y_min, YRange, GraphPlotYMin),
    GRAPH_FIELD(y_max, YRange, GraphPlotYMax),
    GRAPH_FIELD(right_y_min, RightYRange, UDMGraphPlotRightYMin),
    GRAPH_FIELD(right_y_max, RightYRange, UDMGraphPlotRightYMax),
    GRAPH_FIELD(right_y_enabled, RightYEnabled, UDMGraphPlotRightYEnabled),
    GRAPH_FIELD(connect_lines, ConnectLines, GraphConnectLines),
    GRAPH_FIELD(show_point_protectors, ShowPoints, GraphShowPointProtectors),
    GRAPH_FIELD(draw_rainbow, Rainbow, GraphDrawRainbow),
    GRAPH_FIELD(x_autoscale, Autoscale, GraphPlotXAutoscale),
    GRAPH_FIELD(y_autoscale, Autoscale, GraphPlotYAutoscale),
    GRAPH_FIELD(right_y_autoscale, Autoscale, UDMGraphPlotRightYAutoscale),
    GRAPH_FIELD(base_column_id, BaseColumn, GraphPlotBaseColumnID),
    GRAPH_FIELD(interpolate, Interpolate, GraphInterpolate),
    GRAPH_FIELD(examine_point, ExaminePoint, GraphExaminePoint),
    GRAPH_FIELD(title, Title, GraphTitle, Omit::kEmpty),
    GRAPH_FIELD(fft.remove_linear_trend, Fft, FFTInfoRemoveLinearTrend),
    GRAPH_FIELD(fft.window_type, Fft, FFTInfoWindowType),
    GRAPH_FIELD(fft.restrict_range, Fft, FFTInfoRestrictRange),
    GRAPH_FIELD(fft.range_min, Fft, FFTInfoRangeMin),
    GRAPH_FIELD(fft.range_max, Fft, FFTInfoRangeMax),
    GRAPH_FIELD(histogram.bin_width, Histogram, HistogramInfoBinWidth),
    GRAPH_FIELD(histogram.bin_start, Histogram, HistogramInfoBinStart),
    GRAPH_FIELD(histogram.range_min, Histogram, HistogramInfoRangeMin),
    GRAPH_FIELD(histogram.range_max, Histogram, HistogramInfoRangeMax),
    GRAPH_FIELD(graph_index, Index, GraphIndex),
};
#undef GRAPH_FIELD

// Everything that an add writes between the graph's ids and its lists.
constexpr uint32_t kAxesAndLook =
    kQorUdmGraphMaskBaseColumn | kQorUdmGraphMaskXRange | kQorUdmGraphMaskYRange |
    kQorUdmGraphMaskAutoscale | kQorUdmGraphMaskVisible | kQorUdmGraphMaskConnectLines |
    kQorUdmGraphMaskShowPoints | kQorUdmGraphMaskRainbow | kQorUdmGraphMaskTitle |
    kQorUdmGraphMaskInterpolate | kQorUdmGraphMaskRightYEnabled | kQorUdmGraphMaskRightYRange |
    kQorUdmGraphMaskExaminePoint;

// ---- Lists of ids ----

// A binding is a record of nothing but ids; lists hold them one after the other.
template <class Binding>
std::string binding_text(const Binding* bindings, uint32_t count) {
  // A null pointer makes the list empty whatever the count says.
  if (bindings == nullptr) count = 0;
  // The quotient is the number of ids in one binding. For a binding of two ids and a count of 3
  // the vector gets 6 places, which the copy below fills exactly. This holds as long as a binding
  // has nothing but 32-bit ids in it.
  std::vector<uint32_t> ids(count * (sizeof(Binding) / sizeof(uint32_t)));
  if (count != 0) std::memcpy(ids.data(), bindings, count * sizeof(Binding));
  return printf_int_array(ids, Count::kWithout);
}

template <class Binding>
void get_bindings(const xmlNode* element, Tag tag, const Binding** bindings, uint32_t* count) {
  // The division below rounds down, so ids that don't make up a whole binding are dropped: with
  // two ids to a binding, 5 ids give 2 bindings and the fifth is ignored. The copy is sized by the
  // bindings found and therefore never reads past the ids.
  const std::vector<uint32_t> ids = get_tag_ids(element, tag, Count::kWithout);
  std::vector<Binding> found(ids.size() / (sizeof(Binding) / sizeof(uint32_t)));
  if (!found.empty()) {
    std::memcpy(static_cast<void*>(found.data()), ids.data(), found.size() * sizeof(Binding));
  }
  *count = static_cast<uint32_t>(found.size());
  *bindings = new_array(found);
}

// Unlike the bindings, this list is written with its count in front, and
// qor_udm_page_graph_get_info must read it with Count::kWith to match. A null pointer gives an
// empty list even if the count is not 0.
std::string associated_text(const _QorUdmGraphInfo& info) {
  const uint32_t* ids = info.assoc_graph_ids;
  return printf_int_array(ids == nullptr ? std::vector<uint32_t>()
                                         : std::vector<uint32_t>(ids, ids + info.assoc_graph_count),
                          Count::kWith);
}

// ---- Tangent and legend: each is shown while an element of its own names the graph ----

struct Adornment {
  // The helper's presence is what decides whether the adornment is shown; both get and set look
  // for the element and not for its flag.
  Tag helper;
  // Written as "1" into a new helper. Hiding takes the whole helper away instead of turning this
  // to 0.
  Tag flag;
  uint32_t mask;
  bool _QorUdmGraphInfo::*shown;
};
constexpr Adornment kAdornments[] = {
    {Tag::PageHelperPointsTangent, Tag::GraphShowTangent, kQorUdmGraphMaskShowTangent,
     &_QorUdmGraphInfo::show_tangent},
    {Tag::PageHelperLegend, Tag::GraphShowLegend, kQorUdmGraphMaskShowLegend,
     &_QorUdmGraphInfo::show_legend},
};

// The helper is an object of its own on the page and draws its own id from the document.
// SubordinateToID is the one link back to the graph, and set_adornment finds the helper again by
// it.
void add_adornment(QorUdmDocument& document, const Adornment& adornment, uint32_t graph_id)
    REQUIRES(document.lock) {
  xmlNodePtr helper =
      append_object(document, {Tag::Page, adornment.helper}, qor_udm_document_id_next(document));
  add_node(helper, Tag::BroadcastTo, "0");
  add_node(helper, Tag::Visible, "1");
  add_node_int(helper, Tag::SubordinateToID, graph_id);
  add_node(helper, adornment.flag, "1");
}

// Whether something changed.
bool set_adornment(QorUdmDocument& document, const Adornment& adornment, uint32_t graph_id,
                   bool shown) REQUIRES(document.lock) {
  xmlNodePtr helper =
      find_child_with(document.page, adornment.helper, Tag::SubordinateToID, graph_id);
  // Wish and state agree, so there is nothing to do: shown with a helper there, or hidden with
  // none. An existing helper is left as it is, and for the tangent that is logged, because the
  // caller may have expected a change.
  if (shown == (helper != nullptr)) {
    if (shown && adornment.helper == Tag::PageHelperPointsTangent) {
      UDM_LOG(kLogError, "Cannot modify existing tangent node (immutable)");
    }
    return false;
  }
  if (shown) {
    add_adornment(document, adornment, graph_id);
  } else {
    release_element(document, helper);
  }
  return true;
}

// ---- Plots ----

Tag pairs_tag(bool right_axis) {
  return right_axis ? Tag::UDMGraphPlotRightTraceIDPairs : Tag::GraphPlotTraceIDPairs;
}

// The number of plots on the axis and their ids; empty when there are none.
std::string qor_udm_page_graph_get_trace_string(const Graph::Plots& plots, bool right_axis) {
  // With the plots (3,4) and (3,5) on the left and (3,6) on the right, the left text is "2 3 4 3
  // 5" and the right one "1 3 6". Each id brings its own leading blank, so the count can be put in
  // front without further care. No plots give an empty text and not "0", which tells BeforeSave to
  // drop the element.
  std::string ids;
  uint32_t count = 0;
  for (const _QorUdmPlotInfo& plot : plots) {
    if (plot.right_axis != right_axis) continue;
    ids += ' ' + std::to_string(plot.base_column_id) + ' ' + std::to_string(plot.trace_column_id);
    ++count;
  }
  return count == 0 ? "" : std::to_string(count) + ids;
}

// Appends to plots, so the caller can gather both axes in one list. Missing or short lists are
// logged and loading goes on with what could be read.
void read_pairs(const Graph& graph, bool right_axis, Graph::Plots& plots) {
  uint32_t elements = 0;
  for ([[maybe_unused]] xmlNodePtr pairs : children(graph.element, pairs_tag(right_axis))) {
    ++elements;
  }
  // Having nothing on the right axis is the normal case and just noted; a graph without left
  // traces is logged as an error, though it still loads.
  if (elements == 0) {
    if (right_axis) {
      UDM_LOG(kLogProgress, "Graph %u has no right traces!", graph.id);
    } else {
      UDM_LOG(kLogError, "Graph %u has no traces!", graph.id);
    }
    return;
  }
  if (elements > 1) {
    UDM_LOG(kLogError, "Found %d GraphPlotTraceIDPairs tags in graph %u; 1 expected", elements,
            graph.id);
  }
  // Read as if there were no count, so that the count arrives as ids[0] and can be compared with
  // the pairs that really follow.
  const std::vector<uint32_t> ids =
      get_tag_ids(graph.element, pairs_tag(right_axis), Count::kWithout);
  // A count too large for a signed number turns negative in the cast, and std::max makes it 0, so
  // no pair is read.
  const int32_t expected = ids.empty() ? 0 : std::max(static_cast<int32_t>(ids[0]), 0);
  int32_t read = 0;
  // Pairs start at index 1. "2 3 4 3 5" gives (3,4) at i = 1 and (3,5) at i = 3. From "3 3 4 3"
  // only (3,4) is taken: at i = 3 the partner would be index 4, past the end, and the shortfall is
  // logged below. Pairs beyond the count are ignored.
  for (size_t i = 1; i + 1 < ids.size() && read < expected; i += 2, ++read) {
    plots.push_back({ids[i], ids[i + 1], right_axis});
  }
  if (read < expected) {
    UDM_LOG(kLogError, "Expected to read %d pairs, only %d read.", expected, read);
  }
}

// The columns' lists of receivers follow the plots.
void plots_changed(QorUdmDocument& document, const _QorUdmPlotInfo& plot) REQUIRES(document.lock) {
  // Both ends of the plot are told. An id that the index doesn't know is passed over, so a plot
  // may name a column that is gone.
  for (uint32_t id : {plot.base_column_id, plot.trace_column_id}) {
    if (QorUdmNode* column = document.objects.Find(id)) column->OnPlotsChanged();
  }
}

}  // namespace

// Logs when there is no such graph. Code for which a missing graph needs no message of this kind
// asks document.objects directly, as qor_udm_page_graph_remove does.
Graph* find_graph(QorUdmDocument& document, uint32_t graph_id) {
  Graph* graph = document.objects.Find<Graph>(graph_id);
  if (graph == nullptr) UDM_LOG(kLogError, "No graph with id %d", graph_id);
  return graph;
}

// Starts with an empty list and not with a null pointer, so the other methods can look into mPlots
// without asking first.
Graph::Graph(uint32_t graph_id)
    : QorUdmNode(graph_id, kType, 0), mPlots(std::make_shared<const Plots>()) {}

// The list is replaced and never altered in place, because others may hold the old one: a caller
// of qor_udm_page_graph_get_plots has a bare pointer into it. The new list hasn't been shown to
// anybody yet, and the text in the element no longer matches it, hence the two flags.
void Graph::set_plots(Plots plots) {
  mPlots = std::make_shared<const Plots>(std::move(plots));
  mPlotsShown = false;
  mPlotsChanged = true;
}

const Graph::Plots& Graph::ShowPlots(QorUdmDocument& shown_in) {
  // Hands the list to the document the first time it is shown, since the graph drops its own
  // reference at the next set_plots while the caller may still be reading. Readers get here under
  // a shared lock, so several may arrive together; the exchange lets one of them do it and spares
  // the document a second entry for the same list.
  if (!mPlotsShown.exchange(true)) shown_in.Keep(mPlots);
  return *mPlots;
}

// A column counts in either role, as base or as trace.
bool Graph::HasColumn(uint32_t column_id) const {
  return std::any_of(mPlots->begin(), mPlots->end(), [&](const _QorUdmPlotInfo& plot) {
    return plot.base_column_id == column_id || plot.trace_column_id == column_id;
  });
}

// Between saves the element's pair lists may lag behind mPlots; here they catch up. Code that
// reads those tags from the element in the meantime gets the state of the last load or save.
void Graph::BeforeSave(QorUdmDocument& saved) NO_THREAD_SAFETY_ANALYSIS {
  if (!mPlotsChanged) return;
  // One flag covers both axes, so both texts are renewed even if a plot changed on just one of
  // them.
  for (bool right_axis : {false, true}) {
    const Tag tag = pairs_tag(right_axis);
    const std::string text = qor_udm_page_graph_get_trace_string(*mPlots, right_axis);
    if (text.empty()) {
      // All of them: a second one, which nobody reads, would be the first when it is opened again.
      while (xmlNodePtr pairs = find_child(element, tag)) release_element(saved, pairs);
    } else {
      set_tag_string(element, tag, text);
    }
  }
  mPlotsChanged = false;
}

bool Graph::AfterLoad(QorUdmDocument&) {
  // A copy in memory of what the element holds. Whoever writes the tag must set the member too, as
  // the add and qor_udm_page_graph_set_info do.
  base_column_id = get_tag_uint(element, Tag::GraphPlotBaseColumnID);
  Plots plots;
  read_pairs(*this, false, plots);
  read_pairs(*this, true, plots);
  set_plots(std::move(plots));
  // Must follow set_plots, which raises the flag. The list has just come from the element, so
  // there is nothing to write back.
  mPlotsChanged = false;
  return true;
}

// Drops each plot that uses the removed column in either role. With (3,4) and (3,5), removing
// column 4 leaves (3,5), and removing column 3 leaves none. Other kinds of nodes, and graphs that
// don't use the column, return at once and don't age.
void Graph::OnRemoved(Change& change, const QorUdmNode& removed) NO_THREAD_SAFETY_ANALYSIS {
  if (removed.type != kQorUdmNodeDatacolumn || !HasColumn(removed.id)) return;
  UDM_LOG(kLogProgress, "Graph %u: column %u was removed", id, removed.id);
  // The remaining plots are gathered in a list of their own, because set_plots would replace the
  // one that the loop is walking through.
  Plots left;
  for (const _QorUdmPlotInfo& plot : *mPlots) {
    if (plot.base_column_id == removed.id || plot.trace_column_id == removed.id) {
      // The plot's other column may well live on, and its receivers have changed too.
      plots_changed(change.document(), plot);
    } else {
      left.push_back(plot);
    }
  }
  set_plots(std::move(left));
  change.BumpAge(*this);
}

bool _qor_udm_page_graph_add(QorUdmDocument& document, uint32_t graph_id,
                             const _QorUdmGraphInfo* info) {
  if (info == nullptr) return false;
  Change change(document);
  // Refuses 0 and ids already in use before anything is written, so a failed add leaves the page
  // without a stray element.
  if (graph_id == 0 || document.objects.Find(graph_id) != nullptr) return false;
  ensure_page_node(document);
  xmlNodePtr element =
      xmlAddChild(document.page, new_element(document.xml, Tag::PageGraphCartesian));
  // The table is written in slices, each picked by a fixed mask, so that the ids and lists fall in
  // between and the children get a fixed order. The caller's info->mask plays no part in an add.
  add_fields(element, info, kGraphFields, kQorUdmGraphMaskType);
  add_node_int(element, Tag::ID, graph_id);
  add_node(element, Tag::BroadcastTo, "0");
  add_fields(element, info, kGraphFields, kAxesAndLook);
  // The current associated graph is written only together with a list; without one, neither
  // element appears.
  if (info->assoc_graph_count != 0 && info->assoc_graph_ids != nullptr) {
    add_node(element, Tag::GraphAssocGraphIDs, associated_text(*info));
    add_node_int(element, Tag::GraphCurrentAssocGraphId, info->current_assoc_graph_id);
  }
  add_fields(element, info, kGraphFields, kQorUdmGraphMaskFft);
  if (info->fft.binding_count != 0 && info->fft.bindings != nullptr) {
    add_node(element, Tag::FFTInfoColumnBindings,
             binding_text(info->fft.bindings, info->fft.binding_count));
  }
  add_fields(element, info, kGraphFields, kQorUdmGraphMaskHistogram);
  if (info->histogram.binding_count != 0 && info->histogram.bindings != nullptr) {
    add_node(element, Tag::HistogramInfoColumnBindings,
             binding_text(info->histogram.bindings, info->histogram.binding_count));
  }
  add_fields(element, info, kGraphFields, kQorUdmGraphMaskIndex);

  // The object starts without plots; they come later through qor_udm_page_graph_add_trace. It is
  // handed over once its element is complete.
  auto graph = std::make_shared<Graph>(graph_id);
  graph->base_column_id = info->base_column_id;
  change.AddObject(std::move(graph), element);
  // Here the members themselves decide, not the mask. The helpers go in after the graph that they
  // name.
  for (const Adornment& adornment : kAdornments) {
    if (info->*adornment.shown) add_adornment(document, adornment, graph_id);
  }
  return true;
}

bool qor_udm_page_graph_check_trace(const QorUdmDocument& document, uint32_t base_column_id,
                                    uint32_t trace_column_id) {
  // Both ids must name data columns with the same parent. A base in data set 7 and a trace in data
  // set 9 are refused. If both columns are missing, only the base is reported.
  const QorUdmNode* base = document.objects.Find(base_column_id, kQorUdmNodeDatacolumn);
  const QorUdmNode* trace = document.objects.Find(trace_column_id, kQorUdmNodeDatacolumn);
  if (base == nullptr) {
    UDM_LOG(kLogError, "Could not find base column %u", base_column_id);
  } else if (trace == nullptr) {
    UDM_LOG(kLogError, "Could not find trace column %u", trace_column_id);
  } else if (base->parent_id != trace->parent_id) {
    UDM_LOG(kLogError, "Mismatch between trace datasets: base ds %u, trace ds %u", base->parent_id,
            trace->parent_id);
  } else {
    return true;
  }
  return false;
}

bool qor_udm_page_graph_add_trace(Graph& graph, const _QorUdmPlotInfo& plot) {
  // Works on a copy, since the graph's list is shared and constant. Ageing the graph and telling
  // the columns is left to the caller.
  Graph::Plots plots = *graph.plots();
  for (const _QorUdmPlotInfo& other : plots) {
    // A trace can stand once on each axis, whatever its base. With (3,4) on the left, (5,4) on the
    // left is a duplicate, while (3,4) on the right is accepted.
    if (other.trace_column_id == plot.trace_column_id && other.right_axis == plot.right_axis) {
      return false;
    }
  }
  plots.push_back(plot);
  graph.set_plots(std::move(plots));
  return true;
}

void qor_udm_page_graph_remove_trace(Change& change, Graph& graph,
                                     const _QorUdmPlotInfo& plot) NO_THREAD_SAFETY_ANALYSIS {
  // A copy, because callers pass a reference into the graph's own list, and set_plots may free
  // that list before the columns are told.
  const _QorUdmPlotInfo removed = plot;
  Graph::Plots plots = *graph.plots();
  // The base isn't compared, in line with what counts as a duplicate when adding.
  std::erase_if(plots, [&](const _QorUdmPlotInfo& other) {
    return other.trace_column_id == removed.trace_column_id &&
           other.right_axis == removed.right_axis;
  });
  graph.set_plots(std::move(plots));
  change.BumpAge(graph);
  plots_changed(change.document(), removed);
}

}  // namespace udm

using namespace udm;

uint32_t qor_udm_page_graph_add(QorUdmDocumentId doc, const _QorUdmGraphInfo* info) {
  DocumentRef document = get_document(doc);
  if (document == nullptr) return 0;
  // 0 can serve as the answer for a failure because the add itself refuses that id.
  const uint32_t id = qor_udm_document_id_next(*document);
  return _qor_udm_page_graph_add(*document, id, info) ? id : 0;
}

bool qor_udm_page_graph_remove(QorUdmDocumentId doc, uint32_t graph_id) {
  DocumentRef document = get_document(doc);
  if (document == nullptr) return false;
  Change change(*document);
  const Graph* graph = document->objects.Find<Graph>(graph_id);
  // Taken before the removal: the columns have to be told about plots of a graph that is then
  // gone. This is a reference to the list, not a copy of it.
  const auto plots = graph != nullptr ? graph->plots() : nullptr;
  // An id that names no graph has to end here, since plots is null in that case and the loop below
  // doesn't ask.
  if (!change.RemoveObject(graph_id, kQorUdmNodeGraph)) return false;
  for (const _QorUdmPlotInfo& plot : *plots) plots_changed(*document, plot);
  return true;
}

uint32_t qor_udm_page_graph_count(QorUdmDocumentId doc) {
  DocumentRef document = get_document(doc);
  if (document == nullptr) return 0;
  qor::ReaderLock lock(document->lock);
  return document->objects.CountOf(kQorUdmNodeGraph);
}

uint32_t qor_udm_page_graph_get_nth(QorUdmDocumentId doc, uint32_t n) {
  DocumentRef document = get_document(doc);
  if (document == nullptr) return 0;
  qor::ReaderLock lock(document->lock);
  return document->objects.NthOf(kQorUdmNodeGraph, n);
}

bool qor_udm_page_graph_get_info(QorUdmDocumentId doc, uint32_t graph_id, _QorUdmGraphInfo* out) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || out == nullptr) return false;
  *out = {};
  qor::ReaderLock lock(document->lock);
  const Graph* graph = document->objects.Find<Graph>(graph_id);
  if (graph == nullptr) return false;
  const xmlNode* element = graph->element;
  get_fields(element, out, kGraphFields);
  // Only the record is put right. The element keeps the unknown number until somebody sets the
  // type.
  if (out->graph_type < kQorUdmGraphOrdinary || out->graph_type > kQorUdmGraphBarChart) {
    UDM_LOG(kLogError, "Unknown graph type: %d.", out->graph_type);
    out->graph_type = kQorUdmGraphOrdinary;
  }
  const std::vector<uint32_t> associated =
      get_tag_ids(element, Tag::GraphAssocGraphIDs, Count::kWith);
  out->assoc_graph_count = static_cast<uint32_t>(associated.size());
  out->assoc_graph_ids = new_array(associated);
  out->current_assoc_graph_id = get_tag_uint(element, Tag::GraphCurrentAssocGraphId);
  get_bindings(element, Tag::FFTInfoColumnBindings, &out->fft.bindings, &out->fft.binding_count);
  get_bindings(element, Tag::HistogramInfoColumnBindings, &out->histogram.bindings,
               &out->histogram.binding_count);
  for (const Adornment& adornment : kAdornments) {
    // Derived from the helpers on the page; the graph's own element says nothing about tangent or
    // legend.
    out->*adornment.shown = find_subordinate(*document, adornment.helper, graph_id) != nullptr;
  }
  return true;
}

bool qor_udm_page_graph_set_info(QorUdmDocumentId doc, uint32_t graph_id,
                                 const _QorUdmGraphInfo* info) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || info == nullptr) return false;
  const uint32_t mask = info->mask;
  // An empty mask is an error here, unlike in the sets for manual fits and measurement tools,
  // which accept it and change nothing.
  if (mask == 0) {
    UDM_LOG(kLogError, "Valid mask must be set");
    return false;
  }
  Change change(*document);
  Graph* graph = document->objects.Find<Graph>(graph_id);
  if (graph == nullptr) {
    UDM_LOG(kLogError, "Failed to find xml node for graph %u", graph_id);
    return false;
  }
  xmlNodePtr element = graph->element;
  // The title, which may be refused, is the last of these.
  if (mask & kQorUdmGraphMaskBaseColumn) graph->base_column_id = info->base_column_id;
  if (!set_fields(element, info, kGraphFields, mask & kAxesAndLook)) return false;
  // The remaining rows: type, index and the plain numbers of transform and histogram. Bits such as
  // ShowTangent or AssociatedGraphs have no row in the table and are dealt with below.
  set_fields(element, info, kGraphFields, mask & ~kAxesAndLook);
  // An empty list is set as well, where an add would leave the element out.
  if (mask & kQorUdmGraphMaskAssociatedGraphs) {
    set_tag_string(element, Tag::GraphAssocGraphIDs, associated_text(*info));
    set_tag_int(element, Tag::GraphCurrentAssocGraphId, info->current_assoc_graph_id);
  }
  // The bit covers numbers and bindings together. Who wants to change just the window type must
  // pass the present bindings along, or the list is replaced by an empty one.
  if (mask & kQorUdmGraphMaskFft) {
    set_tag_string(element, Tag::FFTInfoColumnBindings,
                   binding_text(info->fft.bindings, info->fft.binding_count));
  }
  if (mask & kQorUdmGraphMaskHistogram) {
    set_tag_string(element, Tag::HistogramInfoColumnBindings,
                   binding_text(info->histogram.bindings, info->histogram.binding_count));
  }
  // Collects the bits that had no effect. Asking for a legend that is already there gives
  // unchanged == mask, and the graph doesn't age. With the title's bit set as well, the two differ
  // and it does. The answer is true in both cases.
  uint32_t unchanged = 0;
  for (const Adornment& adornment : kAdornments) {
    if ((mask & adornment.mask) &&
        !set_adornment(*document, adornment, graph_id, info->*adornment.shown)) {
      unchanged |= adornment.mask;
    }
  }
  if (mask != unchanged) change.BumpAge(*graph);
  return true;
}

bool qor_udm_page_graph_plot_add(QorUdmDocumentId doc, uint32_t graph_id,
                                 const _QorUdmPlotInfo* plot) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || plot == nullptr) return false;
  Change change(*document);
  Graph* graph = find_graph(*document, graph_id);
  // The order matters: qor_udm_page_graph_add_trace changes the graph, so it comes last and runs
  // only if the columns have passed. A duplicate ends here too and answers false without ageing
  // anything.
  if (graph == nullptr ||
      !qor_udm_page_graph_check_trace(*document, plot->base_column_id, plot->trace_column_id) ||
      !qor_udm_page_graph_add_trace(*graph, *plot)) {
    return false;
  }
  change.BumpAge(*graph);
  plots_changed(*document, *plot);
  return true;
}

bool qor_udm_page_graph_plot_remove(QorUdmDocumentId doc, uint32_t graph_id,
                                    const _QorUdmPlotInfo* plot) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || plot == nullptr) return false;
  Change change(*document);
  Graph* graph = find_graph(*document, graph_id);
  if (graph == nullptr) return false;
  const uint32_t base = plot->base_column_id;
  const uint32_t trace = plot->trace_column_id;
  // Just a note in the log. The base plays no part in finding the plot, so the removal goes on.
  if (base != graph->base_column_id) {
    UDM_LOG(kLogError, "Asked to remove trace [%u,%u], but graph base column is %u", base, trace,
            graph->base_column_id);
  }
  const Graph::Plots& plots = *graph->plots();
  const auto found = std::find_if(plots.begin(), plots.end(), [&](const _QorUdmPlotInfo& other) {
    return other.trace_column_id == trace && other.right_axis == plot->right_axis;
  });
  // A trace that isn't there counts as removed: the answer is true, and the graph doesn't age.
  if (found == plots.end()) {
    UDM_LOG(kLogProgress, "trace %u, %u not found", base, trace);
    return true;
  }
  // Reported only if the plot's base matches neither the one given nor the graph's own; again the
  // removal goes on.
  if (found->base_column_id != base && found->base_column_id != graph->base_column_id) {
    UDM_LOG(kLogProgress, "trace base column mismatch, found [%u,%u], was given [%u,%u]",
            found->base_column_id, found->trace_column_id, base, trace);
  }
  qor_udm_page_graph_remove_trace(change, *graph, *found);
  return true;
}

bool qor_udm_page_graph_get_plots(QorUdmDocumentId doc, uint32_t graph_id, uint32_t* count,
                                  const _QorUdmPlotInfo** plots) {
  if (count == nullptr || plots == nullptr) {
    UDM_LOG(kLogError, "Missing required return parameter");
    return false;
  }
  DocumentRef document = get_document(doc);
  if (document == nullptr) return false;
  qor::ReaderLock lock(document->lock);
  Graph* graph = find_graph(*document, graph_id);
  if (graph == nullptr) return false;
  // The caller gets a pointer into the list itself, not a copy, and must not free it. Later
  // changes don't show in it, since they build a new list. For an empty graph the count is 0 and
  // the pointer is not to be read.
  const Graph::Plots& shown = graph->ShowPlots(*document);
  *count = static_cast<uint32_t>(shown.size());
  *plots = shown.data();
  return true;
}

// The members named here are the ones that qor_udm_page_graph_get_info fills with strings or
// arrays. A new pointer in the record has to join them. Plots hold plain values, so their line
// names none.
UDM_RECORD_LIFETIME(qor_udm_graph_info_destroy, qor_udm_graph_info_free, _QorUdmGraphInfo,
                    record->title, record->assoc_graph_ids, record->fft.bindings,
                    record->histogram.bindings)
UDM_RECORD_LIFETIME(qor_udm_plot_info_destroy, qor_udm_plot_info_free, _QorUdmPlotInfo)
