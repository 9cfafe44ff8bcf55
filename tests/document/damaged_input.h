/*
 * Damages sound inputs at random and checks that the library copes with whatever still opens. Run
 * copies the sound bytes, lets a Harm change them, opens the result and passes the document to
 * Use. Use reads the page, writes cells, saves, opens the saved text again and compares the two,
 * then removes the datasets and reads the page once more. Most results of single calls are
 * ignored, as a damaged document may rightly refuse them.
 */
#pragma once

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <functional>
#include <random>
#include <string>

#include "tests/document/files_helpers.h"
#include "tests/support/Repetitions.h"

// How many inputs of each kind.
inline int Rounds() {
  return Repetitions(500, 30000);
}

// Changes an input.
using Harm = std::function<void(std::string& bytes, std::mt19937& random)>;

// Changes a few bytes.
inline void FlipBytes(std::string& bytes, std::mt19937& random) {
  // Between one and six places are drawn, and the same place can come up twice. The input must not
  // be empty, because its size is the divisor.
  for (unsigned n = 1 + random() % 6; n > 0; --n) {
    char& byte = bytes[random() % bytes.size()];
    // The shift is done before the exclusive or, so exactly one bit flips: with a shift of 3, 65
    // becomes 65 ^ 8 = 73. The other branch puts in a random byte, which may equal the old one.
    byte = random() % 2 != 0 ? static_cast<char>(byte ^ 1 << random() % 8)
                             : static_cast<char>(random());
  }
}

// Reads every object of one kind. Ids that lead nowhere are asked for as well.
template <class Info>
void ReadAll(QorUdmDocumentId document, uint32_t count, uint32_t (*nth)(QorUdmDocumentId, uint32_t),
             bool (*get)(QorUdmDocumentId, uint32_t, Info*), void (*destroy)(Info*)) {
  // The loop goes one index past the end: with a count of 2 it asks for 0, 1 and 2, and get is
  // called with whatever nth answers for the last.
  for (uint32_t i = 0; i <= count; ++i) {
    // Whether get succeeds is not looked at, so destroy must also cope with a record that was not
    // filled.
    Info info;
    get(document, nth(document, i), &info);
    destroy(&info);
  }
}

inline void ReadGraph(QorUdmDocumentId document, uint32_t graph) {
  for (uint32_t i = 0; i < qor_udm_page_graph_function_model_count(document, graph); ++i) {
    const uint32_t model = qor_udm_page_graph_function_model_get_nth(document, graph, i);
    _QorUdmFunctionInfo info;
    qor_udm_page_graph_function_model_get_info(document, model, &info);
    qor_udm_function_info_destroy(&info);
  }
  // Starting from 0 and null means that a call which fills in nothing leads to no removal below.
  uint32_t count = 0;
  const _QorUdmPlotInfo* plots = nullptr;
  qor_udm_page_graph_get_plots(document, graph, &count, &plots);
  // Reading a graph also takes away its last plot. Use therefore saves a document that already
  // differs from the one opened, and its second ReadPage takes another plot where one is left.
  if (count > 0) qor_udm_page_graph_plot_remove(document, graph, &plots[count - 1]);
}

inline void ReadPage(QorUdmDocumentId document) {
  ReadAll(document, qor_udm_page_graph_count(document), qor_udm_page_graph_get_nth,
          qor_udm_page_graph_get_info, qor_udm_graph_info_destroy);
  for (uint32_t i = 0; i < qor_udm_page_graph_count(document); ++i) {
    ReadGraph(document, qor_udm_page_graph_get_nth(document, i));
  }
  ReadAll(document, qor_udm_page_meter_count(document), qor_udm_page_meter_get_nth,
          qor_udm_page_meter_get_info, qor_udm_meter_info_destroy);
  ReadAll(document, qor_udm_page_annotation_count(document), qor_udm_page_annotation_get_nth,
          qor_udm_page_annotation_get_info, qor_udm_annotation_info_destroy);
  ReadAll(document, qor_udm_page_manual_fit_get_count(document), qor_udm_page_manual_fit_get_nth,
          qor_udm_page_manual_fit_get, qor_udm_manual_fit_destroy);
  ReadAll(document, qor_udm_page_movie_count(document), qor_udm_page_movie_get_nth,
          qor_udm_page_movie_get_info, qor_udm_movie_info_destroy);
  ReadAll(document, qor_udm_datamark_count(document), qor_udm_datamark_get_nth,
          qor_udm_datamark_get, qor_udm_datamark_destroy);
  ReadAll(document, qor_udm_math_constant_count(document), qor_udm_math_constant_get_nth,
          qor_udm_math_constant_get_info, qor_udm_math_constant_destroy);
  ReadAll(document, qor_udm_sensor_count(document), qor_udm_sensor_get_nth, qor_udm_sensor_get_info,
          qor_udm_sensor_info_destroy);
  ReadAll(document, qor_udm_source_count(document), qor_udm_source_get_nth, qor_udm_source_get_info,
          qor_udm_source_info_destroy);
  // Settings and custom fits exist once for a document, so they are read directly and not through
  // ReadAll.
  _QorUdmMBLBrainInfo settings;
  qor_udm_mbl_brain_get_info(document, &settings);
  qor_udm_mbl_brain_info_destroy(&settings);
  _QorUdmCustomFits fits;
  qor_udm_get_custom_curve_fits(document, &fits);
  qor_udm_custom_fits_destroy(&fits);
}

// Blanks inside values go as well, so 1 2 and 12 count as equal in the comparison. Tabs are kept.
inline std::string WithoutBlanks(std::string text) {
  std::erase_if(text, [](char c) { return c == ' ' || c == '\n'; });
  return text;
}

// Uses a document that may be half of one: whatever it holds, the answers are sound.
inline void Use(QorUdmDocumentId opened) {
  const OwnedDocument document(opened);
  // An input that did not open arrives as 0 and needs no more checks.
  if (document == 0) return;
  ReadPage(document);
  const uint32_t datasets = qor_udm_dataset_count(document);
  for (uint32_t i = 0; i < datasets; ++i) {
    const uint32_t dataset = qor_udm_dataset_get_nth(document, i);
    const uint32_t columns = qor_udm_datacolumn_count(document, dataset);
    for (uint32_t j = 0; j < columns; ++j) {
      const uint32_t column = qor_udm_datacolumn_get_nth(document, dataset, j);
      _QorUdmDatacolumnInfo info;
      qor_udm_datacolumn_get_info(document, column, &info);
      qor_udm_datacolumn_info_destroy(&info);
      // The result is ignored because a column may refuse a number, as text columns do.
      qor_udm_datacell_set_double(document, column, 1, false, 1);
    }
  }
  const std::string text = Take(qor_udm_document_to_string(document, nullptr));
  EXPECT_NE(text, "(null)");
  // What was mended stays mended. Only elements that held nothing but blanks are laid out anew.
  const OwnedDocument again(qor_udm_document_from_string(nullptr, text.data(), text.size()));
  // The text compared with is the first save, not the damaged input, so this checks that opening
  // and saving again changes nothing further.
  EXPECT_EQ(WithoutBlanks(Take(qor_udm_document_to_string(again, nullptr))), WithoutBlanks(text));
  // Index 0 is asked for each time, since a removal moves the next dataset there, and an id of 0
  // ends the loop. ASSERT leaves the function when a removal fails; otherwise the loop would meet
  // the same dataset forever.
  while (const uint32_t dataset = qor_udm_dataset_get_nth(document, 0)) {
    ASSERT_TRUE(qor_udm_dataset_remove(document, dataset));
  }
  // Meters, graphs and other page objects may have referred to the columns that are gone now, and
  // reading them must still work.
  ReadPage(document);
}

inline void LogNothing(const char*, int, const char*, ...) {}

class DamagedInput : public testing::Test {
 protected:
  // Setting a log function returns the one before it. The destructor puts that back, so tests that
  // run later get their messages again.
  DamagedInput() : mLogger(qor_udm_log_set_func(LogNothing)) {}
  ~DamagedInput() { qor_udm_log_set_func(mLogger); }

  template <class Open>
  void Run(const std::string& sound, const Harm& harm, Open open) {
    // The fixed seed gives the same sequence on each run, so a failing round can be repeated. One
    // generator serves all rounds, which makes them differ from each other.
    std::mt19937 random(20260101);
    int opened = 0;
    for (int i = 0; i < Rounds(); ++i) {
      // Each round starts from the sound input, so damage does not add up.
      std::string bytes = sound;
      harm(bytes, random);
      const QorUdmDocumentId document = open(bytes);
      opened += document != 0;
      Use(document);
    }
    std::printf("%d of %d damaged inputs opened\n", opened, Rounds());
    // If nothing opened, Use would have returned at once each time and the test would have checked
    // nothing.
    EXPECT_GT(opened, 0);
  }

  const QorUdmLogFunc mLogger;
};
