// JSON text of numbers, as row notifications and byte buffers carry them, and of a whole document,
// against the bare library and the bare conversion into one buffer.
//
// Prints the time for a number, or a line, then the ratio. Aims: reading within 1.4 times, writing
// within 1.5, a document within 2.

#include <json/json.h>

#include <charconv>
#include <cmath>
#include <cstring>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "bench/ratio.h"
#include "src/host/NaClJSON.h"
#include "src/platform/Numbers.h"

namespace {

// Written by every measured piece of work, so that none is left out.
volatile size_t sResult;

void Compare(const std::string& name, const std::vector<double>& numbers) {
  const pp::VarArray array(std::vector<pp::Var>(numbers.begin(), numbers.end()));
  const std::string text = NaClJSON::ToJSON(array);
  const std::unique_ptr<Json::CharReader> reader(Json::CharReaderBuilder().newCharReader());
  CompareWithFloor(("read " + name).c_str(), static_cast<double>(numbers.size()),
                   [&] { sResult = pp::VarArray(NaClJSON::ToVar(text)).GetLength(); },
                   [&] {
                     Json::Value root;
                     reader->parse(text.data(), text.data() + text.size(), &root, nullptr);
                     sResult = root.size();
                   });

  std::vector<char> buffer(numbers.size() * 32);
  CompareWithFloor(("write " + name).c_str(), static_cast<double>(numbers.size()),
                   [&] { sResult = NaClJSON::ToJSON(array).size(); },
                   [&] {
                     char* out = buffer.data();
                     for (double number : numbers)
                       out =
                           std::to_chars(out, out + 32, number, std::chars_format::general, 16).ptr;
                     sResult = static_cast<size_t>(out - buffer.data());
                   });
}

void CompareDocument(const std::vector<double>& cells) {
  constexpr int kCopies = 200;
  std::string text;
  for (int i = 0; i < kCopies; ++i)
    for (const double cell : cells) text += qor::FormatDouble(cell, 17) + '\n';
  const pp::Var document(text);
  const size_t escapedSize = text.size() + 5 * cells.size() * kCopies;
  CompareWithFloor(
      "write a document", static_cast<double>(cells.size() * kCopies),
      [&] { sResult = NaClJSON::ToJSON(document).size(); },
      [&] {
        const std::unique_ptr<char[]> buffer(new char[escapedSize]);
        char* out = buffer.get();
        for (const char c : text) {
          if (c == '\n') {
            std::memcpy(out, "\\u000a", 6);
            out += 6;
          } else {
            *out++ = c;
          }
        }
        sResult = static_cast<size_t>(out - buffer.get());
      },
      10);
}

}  // namespace

int main() {
  std::mt19937 random(7);
  std::uniform_real_distribution<double> spread(-100, 100);
  std::vector<double> calculated(10000), measured, counted;
  for (double& number : calculated) number = spread(random);
  for (double number : calculated) measured.push_back(std::round(number * 1000) / 1000);
  for (double number : calculated) counted.push_back(std::round(number));
  Compare("calculated numbers", calculated);
  Compare("measurements of 3 decimals", measured);
  Compare("whole numbers", counted);
  CompareDocument(calculated);
}
