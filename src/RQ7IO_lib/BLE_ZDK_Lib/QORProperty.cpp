/*
 * Implements the property tree: how nodes store, convert, copy, compare and write themselves. A
 * QORValue keeps its content as text, except for a real, which lives in mReal, so its getters
 * first ask which of the two counts. Arrays and dictionaries work by recursion: Copy, Equals and
 * StreamJSON call the same method on their elements. One helper lays out brackets, commas and
 * lines for these and for QORRealArray. ParseJSONText goes the other way and is where the parser's
 * exceptions end.
 */
#include "src/RQ7IO_lib/BLE_ZDK_Lib/QORProperty.h"

#include <algorithm>
#include <cmath>
#include <sstream>
#include <utility>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/GUtils.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/QORJSONParser.h"
#include "src/platform/Numbers.h"

namespace RQ7IO_sdk {
namespace {

template <class Number>
Number ReadLeadingNumber(const std::string& text) {
  // Reads as far as the number goes: "12abc" gives 12. If the text doesn't start with one, the
  // stream stores 0, and a value that is too large becomes the highest limit.
  std::istringstream in(text);
  in.imbue(std::locale::classic());
  Number number = 0;
  in >> number;
  return number;
}

void StartLine(std::ostream& out, size_t indent, bool pretty) {
  if (pretty) out << '\n' << std::string(indent, '\t');
}

// Writes the elements, each on a line of its own and with commas between them, in brackets.
template <class Elements, class WriteElement>
void StreamContainer(std::ostream& out, size_t indent, bool pretty, const char* brackets,
                     const Elements& elements, const WriteElement& writeElement) {
  // In pretty text a container opens on a new line even after a key or at the very start.
  StartLine(out, indent, pretty);
  out << brackets[0];
  bool first = true;
  for (const auto& element : elements) {
    if (!std::exchange(first, false)) out << ',';
    StartLine(out, indent + 1, pretty);
    writeElement(element);
  }
  StartLine(out, indent, pretty);
  out << brackets[1];
}

}  // namespace

std::string QORProperty::GenerateJSONText(const QORProperty* property) {
  std::ostringstream out;
  if (property) property->StreamJSON(out, 0, true);
  return out.str();
}

std::unique_ptr<QORProperty> QORProperty::ParseJSONText(std::string_view text) {
  try {
    return QORJSONParser(text).ExtractProperty();
  } catch (const QORJSONParseException& e) {
    GUtils::Trace(1, std::string("*** Got parse exception ") + e.what());
    return nullptr;
  }
}

void QORValue::Assign(NumericType type, std::string text) {
  mText = std::move(text);
  mNumericType = type;
  // Drops a former real. GetDouble also returns this NaN for null and for an empty text.
  mReal = std::numeric_limits<double>::quiet_NaN();
}

void QORValue::AssignFromDouble(double value) {
  Assign(NumericType::kReal, std::isnan(value) ? "nan" : "");
  mReal = value;
}

std::partial_ordering QORValue::Compare(const QORValue& other) const {
  // Differing types count as text: 10 and 9 as kInt compare as numbers, but 10 as kInt against 9
  // as kUInt is "10" against "9", and "10" sorts lower. NaN is unordered, so a real that holds it
  // isn't even equal to its own copy.
  switch (mNumericType == other.mNumericType ? mNumericType : NumericType::kText) {
    case NumericType::kInt:
    case NumericType::kUInt:
    case NumericType::kReal:
      return GetDouble() <=> other.GetDouble();
    default:  // "true" also follows "false"
      return GetString() <=> other.GetString();
  }
}

bool QORValue::Equals(const QORProperty& other) const {
  const auto* value = dynamic_cast<const QORValue*>(&other);
  return value && std::is_eq(Compare(*value));
}

bool QORValue::operator>(const QORValue& other) const {
  return std::is_gt(Compare(other));
}

std::string QORValue::GetString() const {
  return IsReal() ? qor::FormatDouble(mReal, 6) : mText;
}

bool QORValue::GetBool() const {
  // A real of 0.5 is false, and so is the text "0.5", whose leading integer is 0. NaN fails the
  // comparison and is false too.
  return IsReal() ? std::abs(mReal) >= 1 : mText == "true" || GetUInt() != 0;
}

int32_t QORValue::GetInt() const {
  return IsReal() ? qor::SaturateCast<int32_t>(mReal) : ReadLeadingNumber<int32_t>(mText);
}

uint32_t QORValue::GetUInt() const {
  return IsReal() ? qor::SaturateCast<uint32_t>(std::abs(mReal))
                  : ReadLeadingNumber<uint32_t>(mText);
}

double QORValue::GetDouble() const {
  return IsReal() || mText.empty() ? mReal : qor::ParseDouble(mText);
}

void QORValue::StreamJSON(std::ostream& out, size_t, bool) const {
  if (IsReal()) {
    // JSON has no NaN, so it is written as null and reads back as a null value, not as a real.
    out << (std::isnan(mReal) ? "null" : qor::FormatDouble(mReal, 15));
  } else if (IsNumber()) {
    out << (mNumericType == NumericType::kNull ? "null" : mText);
  } else {
    out << '"';
    for (char c : mText) out << (c == '"' || c == '\\' ? "\\" : "") << c;
    out << '"';
  }
}

void QORArray::PushBack(std::unique_ptr<QORProperty> property) {
  // Keeps null out of mElements, because the other methods dereference the elements without a
  // check.
  if (property) mElements.push_back(std::move(property));
}

std::vector<std::unique_ptr<QORProperty>> QORArray::CopyElements() const {
  QORArray copy;
  // PushBack ignores the null that a QORDataProperty gives for its copy, so the result can be
  // shorter than the original.
  for (const auto& element : mElements) copy.PushBack(element->Copy());
  return std::move(copy.mElements);
}

void QORArray::InsertAtIndex(const QORArray& other, size_t index) {
  if (!GUtils::Assert(index <= Size())) return;
  // The copies are complete before the insertion starts, so `other` may be this array itself.
  auto copies = other.CopyElements();
  mElements.insert(mElements.begin() + static_cast<std::ptrdiff_t>(index),
                   std::make_move_iterator(copies.begin()), std::make_move_iterator(copies.end()));
}

void QORArray::AssignFromArray(const QORArray& other) {
  mElements = other.CopyElements();
}

void QORArray::AssignFromArray(QORArray&& other) {
  // The elements leave `other` before the old ones here are freed, so moving an array into itself
  // keeps them.
  mElements = std::exchange(other.mElements, {});
}

std::unique_ptr<QORProperty> QORArray::Copy() const {
  auto copy = std::make_unique<QORArray>();
  copy->AssignFromArray(*this);
  return copy;
}

bool QORArray::Equals(const QORProperty& other) const {
  const auto* array = dynamic_cast<const QORArray*>(&other);
  return array && std::ranges::equal(mElements, array->mElements,
                                     [](const auto& a, const auto& b) { return a->Equals(*b); });
}

void QORArray::StreamJSON(std::ostream& out, size_t indent, bool pretty) const {
  StreamContainer(out, indent, pretty, "[]", mElements,
                  [&](const auto& element) { element->StreamJSON(out, indent + 1, pretty); });
}

const QORProperty* QORDictionary::PropForKey(std::string_view key) const {
  const auto entry = mEntries.find(key);
  return entry == mEntries.end() ? nullptr : entry->second.get();
}

void QORDictionary::SetPropForKey(const std::string& key, std::unique_ptr<QORProperty> property) {
  if (property) {
    mEntries[key] = std::move(property);
  } else {
    mEntries.erase(key);
  }
}

void QORDictionary::AssignFromDictionary(const QORDictionary& other) {
  QORDictionary copy;  // `other` may be this one or lie inside it
  // A property that can't be copied gives null, for which SetPropForKey makes no entry.
  for (const auto& [key, property] : other.mEntries) copy.SetPropForKey(key, property->Copy());
  mEntries.swap(copy.mEntries);
}

std::unique_ptr<QORProperty> QORDictionary::Copy() const {
  auto copy = std::make_unique<QORDictionary>();
  copy->AssignFromDictionary(*this);
  return copy;
}

bool QORDictionary::Equals(const QORProperty& other) const {
  const auto* dictionary = dynamic_cast<const QORDictionary*>(&other);
  return dictionary &&
         std::ranges::equal(mEntries, dictionary->mEntries, [](const auto& a, const auto& b) {
           // Both maps are sorted by key, so comparing pair by pair works whatever the order of
           // insertion was.
           return a.first == b.first && a.second->Equals(*b.second);
         });
}

void QORDictionary::StreamJSON(std::ostream& out, size_t indent, bool pretty) const {
  StreamContainer(out, indent, pretty, "{}", mEntries, [&](const auto& entry) {
    out << '"' << entry.first << "\": ";
    entry.second->StreamJSON(out, indent + 1, pretty);
  });
}

std::unique_ptr<QORProperty> QORRealArray::Copy() const {
  return std::make_unique<QORRealArray>(mValues);
}

bool QORRealArray::Equals(const QORProperty& other) const {
  const auto* array = dynamic_cast<const QORRealArray*>(&other);
  return array && mValues == array->mValues;
}

void QORRealArray::StreamJSON(std::ostream& out, size_t indent, bool pretty) const {
  // The parameter must be a reference to the element itself, since the last one is recognized by
  // its address.
  StreamContainer(out, indent, pretty, "[]", mValues, [&](const double& value) {
    out << qor::FormatDouble(value, 18);
    if (&value == &mValues.back()) out << ',';  // here the last one has its comma too
  });
}

void QORDataProperty::StreamJSON(std::ostream& out, size_t, bool) const {
  constexpr char kDigits[] = "0123456789ABCDEF";
  out << '"';
  // A space follows bytes 0, 8, 16 and so on: the bytes 1, 2 and 3 come out as "01 0203". Reading
  // this back gives a text, not a block of bytes.
  for (size_t i = 0; i < mData.size(); ++i)
    out << kDigits[mData[i] >> 4] << kDigits[mData[i] & 15] << (i % 8 == 0 ? " " : "");
  out << '"';
}

}  // namespace RQ7IO_sdk
