/*
 * Turns callbacks from the data model into short texts that a test can compare with the ones it
 * expects. Recorder passes the callbacks it notes through Note into one list, in order of arrival,
 * and leaves the bodies of the others empty. RecordedModel registers a single Recorder for both
 * interfaces, so column events and row reports share that order. Notes that come out of work
 * posted to the loop appear only after RunLoop, so a test calls it before Take.
 */
#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "src/dataworld/DataWorldDelegate.h"
#include "src/dataworld/RowReporter.h"
#include "tests/dataworld/Model.h"

namespace qor {

// Notes what the data model reports, as short texts.
class Recorder : public DataWorldDelegate, public RowReporter {
 public:
  virtual ~Recorder() = default;

  void UpdateDataForColumn(std::shared_ptr<DataStore> store, int row, unsigned count) override {
    Note("rows " + std::to_string(store->GetColumnId()) + ": " + std::to_string(row) + "+" +
         std::to_string(count));
  }
  void UpdateDataSetRowAdded(unsigned, int, int) override {}
  void FlushDirtyRows() override { Note("flush"); }
  void UnitChangedFinishedForColumn(int) override {}

  void OnGroupAdded(std::shared_ptr<DataGroup>, std::shared_ptr<DataGroup>, bool) override {}
  void OnGroupRemoved(std::shared_ptr<DataGroup> group) override {
    Note("group removed " + std::to_string(group->GetGroupId()));
  }
  void OnGroupPropertiesChanged(std::shared_ptr<DataGroup>) override {}
  void OnDataSetAdded(unsigned) override {}
  void OnDataSetReady(unsigned) override {}
  void OnDataSetRemoved(unsigned) override {}
  void OnDataSetUpdated(unsigned) override {}
  void OnColumnAdded(unsigned columnId, unsigned, bool) override {
    Note("added " + std::to_string(columnId));
  }
  void OnColumnRemoved(unsigned columnId) override { Note("removed " + std::to_string(columnId)); }
  void OnColumnUpdated(unsigned) override {}
  void OnSensorUnitChanged(unsigned, const Conversion*, const Conversion&) override {}
  void OnLiveReadoutChanged(std::shared_ptr<DataStore> store) override {
    // The result of GetLatest is not checked, so the note shows whatever value holds afterwards,
    // starting from kEmpty. std::to_string writes six decimals: 2.5 becomes "live 2.500000".
    double value = kEmpty;
    store->GetLatest(value);
    Note("live " + std::to_string(value));
  }
  void OnStrikethroughChanged(unsigned, unsigned, pp::VarArray rows) override {
    // Rows 1 and 4 give "struck 1 4"; an empty array gives just "struck".
    std::string text = "struck";
    for (const auto& row : rows.Elements()) text += " " + std::to_string(row.AsInt());
    Note(text);
  }
  void OnGraphUpdated(unsigned, unsigned) override {}
  void OnVideoUpdated(unsigned, unsigned) override {}
  void OnReplayEnabled(bool, unsigned, unsigned, double) override {}

  // Leaves the list empty, so each call returns only what was noted since the previous one.
  std::vector<std::string> Take() { return std::exchange(mNotes, {}); }

 protected:
  void Note(std::string text) { mNotes.push_back(std::move(text)); }

 private:
  std::vector<std::string> mNotes;
};

// A model whose reports are noted.
class RecordedModel : public Model {
 public:
  RecordedModel() {
    world.SetDelegate(recorder);
    world.SetRowReporter(recorder);
  }

  // The note of a report of rows, written "first+count".
  static std::string Rows(const std::shared_ptr<DataStore>& store, const std::string& rows) {
    // Must stay in step with the text built in Recorder::UpdateDataForColumn. For column 5 and
    // "0+3" both give "rows 5: 0+3".
    return "rows " + std::to_string(store->GetColumnId()) + ": " + rows;
  }
  // Runs the experiment's loop until everything that is due within 30 ms has run.
  void RunLoop() {
    // Posted before Run, which blocks until the quit arrives.
    loop.PostWork([this] { loop.PostQuit(); }, 30);
    loop.Run();
  }

  // Initialized before the constructor body, which hands it to world.
  std::shared_ptr<Recorder> recorder = std::make_shared<Recorder>();
};

}  // namespace qor
