#pragma once

// Graphs as objects of a document, and what the other objects of a page do with them.

#include <memory>
#include <vector>

#include "document/internal/Document.h"
#include "document/qor_udm_page.h"

namespace udm {

// A graph keeps what it plots in memory; the element's trace pairs follow when the document is
// saved. All members are guarded by the document's lock.
struct Graph final : QorUdmNode {
  static constexpr QorUdmNodeType kType = kQorUdmNodeGraph;
  using Plots = std::vector<_QorUdmPlotInfo>;

  explicit Graph(uint32_t graph_id);

  // Never null and never edited: a change puts a new list in its place.
  const std::shared_ptr<const Plots>& plots() const { return mPlots; }
  void set_plots(Plots plots);

  // The plots for a caller outside the library: they stay readable until the document is freed.
  // Also under a shared lock.
  const Plots& ShowPlots(QorUdmDocument& document);

  // Whether a plot names the column as its base or its trace.
  bool HasColumn(uint32_t column_id) const;

  void BeforeSave(QorUdmDocument& document) override;
  bool AfterLoad(QorUdmDocument& document) override;  // reads the trace pairs
  void OnRemoved(Change& change, const QorUdmNode& removed) override;

  uint32_t base_column_id = 0;

 private:
  std::shared_ptr<const Plots> mPlots;
  bool mPlotsChanged = false;  // the element's trace pairs are out of date
  std::atomic<bool> mPlotsShown{false};
};

// Logs a graph that isn't there.
Graph* find_graph(QorUdmDocument& document, uint32_t graph_id) REQUIRES_SHARED(document.lock);

// Add a graph or a meter with an id that the caller has drawn or reserved. A graph whose id another
// object has is refused with false.
bool _qor_udm_page_graph_add(QorUdmDocument& document, uint32_t graph_id,
                             const _QorUdmGraphInfo* info) EXCLUDES(document.lock);
bool _qor_udm_page_meter_add(QorUdmDocument& document, uint32_t meter_id,
                             const _QorUdmMeterInfo* info) EXCLUDES(document.lock);

// Whether the two columns can be plotted against each other: both exist, in one data set. What is
// wrong is logged.
bool qor_udm_page_graph_check_trace(const QorUdmDocument& document, uint32_t base_column_id,
                                    uint32_t trace_column_id) REQUIRES_SHARED(document.lock);

// False when the graph plots that trace on that axis already.
bool qor_udm_page_graph_add_trace(Graph& graph, const _QorUdmPlotInfo& plot);

// Forgets one of the graph's plots and raises the graph's age.
void qor_udm_page_graph_remove_trace(Change& change, Graph& graph, const _QorUdmPlotInfo& plot);

}  // namespace udm
