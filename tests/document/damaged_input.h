#pragma once

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <functional>
#include <random>
#include <string>

#include "tests/document/files_helpers.h"

// How many inputs of each kind; QOR_FUZZ_ROUNDS asks for more.
inline int Rounds() {
  const char* rounds = std::getenv("QOR_FUZZ_ROUNDS");
  return rounds != nullptr ? std::atoi(rounds) : 500;
}

// Changes an input.
using Harm = std::function<void(std::string& bytes, std::mt19937& random)>;

// Changes a few bytes.
inline void FlipBytes(std::string& bytes, std::mt19937& random) {
  for (unsigned n = 1 + random() % 6; n > 0; --n) {
    char& byte = bytes[random() % bytes.size()];
    byte = random() % 2 != 0 ? static_cast<char>(byte ^ 1 << random() % 8)
                             : static_cast<char>(random());
  }
}

// Uses a document that may be half of one: whatever it holds, the answers are sound.
inline void Use(QorUdmDocumentId opened) {
  const OwnedDocument document(opened);
  if (document == 0) return;
  const uint32_t datasets = qor_udm_dataset_count(document);
  for (uint32_t i = 0; i < datasets; ++i) {
    const uint32_t dataset = qor_udm_dataset_get_nth(document, i);
    const uint32_t columns = qor_udm_datacolumn_count(document, dataset);
    for (uint32_t j = 0; j < columns; ++j) {
      const uint32_t column = qor_udm_datacolumn_get_nth(document, dataset, j);
      _QorUdmDatacolumnInfo info;
      qor_udm_datacolumn_get_info(document, column, &info);
      qor_udm_datacolumn_info_destroy(&info);
      qor_udm_datacell_set_double(document, column, 1, false, 1);
    }
    if (i == 0) qor_udm_dataset_remove(document, dataset);
  }
  EXPECT_NE(Take(qor_udm_document_to_string(document, nullptr)), "(null)");
}

inline void LogNothing(const char*, int, const char*, ...) {}

class DamagedInput : public testing::Test {
 protected:
  DamagedInput() : mLogger(qor_udm_log_set_func(LogNothing)) {}
  ~DamagedInput() { qor_udm_log_set_func(mLogger); }

  template <class Open>
  void Run(const std::string& sound, const Harm& harm, Open open) {
    std::mt19937 random(20260101);
    int opened = 0;
    for (int i = 0; i < Rounds(); ++i) {
      std::string bytes = sound;
      harm(bytes, random);
      const QorUdmDocumentId document = open(bytes);
      opened += document != 0;
      Use(document);
    }
    std::printf("%d of %d damaged inputs opened\n", opened, Rounds());
    EXPECT_GT(opened, 0);
  }

  const QorUdmLogFunc mLogger;
};
