#pragma once

#include <compare>
#include <cstdint>
#include <iosfwd>
#include <limits>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace RQ7IO_sdk {

// A node of a tree of values, arrays and dictionaries. Containers own their elements. A tree has no
// lock: one thread uses it at a time.
class QORProperty {
 public:
  enum class Type { kValue = 1, kArray, kDictionary, kRealArray, kData };
  enum class NumericType { kText, kBool, kInt, kUInt, kReal, kNull };

  virtual ~QORProperty() = default;

  // A deep copy; null for a kind that can't be copied.
  virtual std::unique_ptr<QORProperty> Copy() const { return nullptr; }
  virtual bool Equals(const QORProperty&) const { return false; }
  bool operator==(const QORProperty& other) const { return Equals(other); }
  virtual Type GetType() const = 0;

  // Only a QORValue has anything to say to these.
  virtual NumericType GetNumericType() const { return NumericType::kText; }
  bool IsNumber() const { return GetNumericType() != NumericType::kText; }
  virtual std::string GetString() const { return {}; }
  virtual bool GetBool() const { return false; }
  virtual int32_t GetInt() const { return 0; }
  virtual uint32_t GetUInt() const { return 0; }
  virtual double GetDouble() const { return std::numeric_limits<double>::quiet_NaN(); }

  // ---- offered, but not called here

  // The text is for people and for ParseJSONText. It is not strict JSON: keys are written as they
  // are, and in texts only the quotation mark and the backslash are escaped.
  virtual void StreamJSON(std::ostream& out, size_t indent, bool pretty) const = 0;

  // The indented text of a tree; empty for null.
  static std::string GenerateJSONText(const QORProperty* property);

  // The first property of the text; null when there is none or it is malformed.
  static std::unique_ptr<QORProperty> ParseJSONText(std::string_view text);
};

// One text, truth value or number, or null. Every getter converts, and none fails: what can't be
// read is 0 or false, and what is too large becomes the nearest limit.
class QORValue : public QORProperty {
 public:
  QORValue() = default;  // an empty text
  explicit QORValue(const char* text) { AssignFromString(text); }
  explicit QORValue(bool value) { AssignFromBool(value); }
  explicit QORValue(int32_t value) { AssignFromInt(value); }
  explicit QORValue(double value) { AssignFromDouble(value); }

  void AssignFromString(std::string text) { Assign(NumericType::kText, std::move(text)); }
  void AssignFromBool(bool value) { Assign(NumericType::kBool, value ? "true" : "false"); }
  void AssignFromInt(int32_t value) { Assign(NumericType::kInt, std::to_string(value)); }
  void AssignFromUInt(uint32_t value) { Assign(NumericType::kUInt, std::to_string(value)); }
  void AssignFromDouble(double value);
  void AssignFromValue(const QORValue& other) { *this = other; }
  void SetNULL() { Assign(NumericType::kNull, {}); }

  // Numbers of one numeric type are compared as numbers, everything else by its text.
  bool Equals(const QORProperty& other) const override;
  bool operator>(const QORValue& other) const;

  std::unique_ptr<QORProperty> Copy() const override { return std::make_unique<QORValue>(*this); }
  Type GetType() const override { return Type::kValue; }
  NumericType GetNumericType() const override { return mNumericType; }
  std::string GetString() const override;
  bool GetBool() const override;
  int32_t GetInt() const override;
  uint32_t GetUInt() const override;
  double GetDouble() const override;  // NaN for an empty text
  void StreamJSON(std::ostream& out, size_t indent, bool pretty) const override;

 private:
  void Assign(NumericType type, std::string text);
  bool IsReal() const { return mNumericType == NumericType::kReal; }
  std::partial_ordering Compare(const QORValue& other) const;

  std::string mText;
  NumericType mNumericType = NumericType::kText;
  double mReal = std::numeric_limits<double>::quiet_NaN();
};

class QORArray : public QORProperty {
 public:
  size_t Size() const { return mElements.size(); }
  const QORProperty& At(size_t index) const { return *mElements.at(index); }

  // Null is ignored.
  void PushBack(std::unique_ptr<QORProperty> property);
  void Clear() { mElements.clear(); }

  // Puts copies of the other's elements before the element at `index`, which may be the size.
  void InsertAtIndex(const QORArray& other, size_t index);
  void Append(const QORArray& other) { InsertAtIndex(other, Size()); }
  void AssignFromArray(const QORArray& other);
  void AssignFromArray(QORArray&& other);

  std::unique_ptr<QORProperty> Copy() const override;
  bool Equals(const QORProperty& other) const override;
  Type GetType() const override { return Type::kArray; }
  void StreamJSON(std::ostream& out, size_t indent, bool pretty) const override;

 private:
  std::vector<std::unique_ptr<QORProperty>> CopyElements() const;

  std::vector<std::unique_ptr<QORProperty>> mElements;
};

// Properties in the order of their keys.
class QORDictionary : public QORProperty {
 public:
  size_t Size() const { return mEntries.size(); }

  // Null when the key has no entry.
  const QORProperty* PropForKey(std::string_view key) const;

  // Replaces what the key held; null removes the key.
  void SetPropForKey(const std::string& key, std::unique_ptr<QORProperty> property);
  void AssignFromDictionary(const QORDictionary& other);

  std::unique_ptr<QORProperty> Copy() const override;
  bool Equals(const QORProperty& other) const override;
  Type GetType() const override { return Type::kDictionary; }
  void StreamJSON(std::ostream& out, size_t indent, bool pretty) const override;

 private:
  std::map<std::string, std::unique_ptr<QORProperty>, std::less<>> mEntries;
};

class QORRealArray : public QORProperty {
 public:
  explicit QORRealArray(std::vector<double> values = {}) : mValues(std::move(values)) {}
  const std::vector<double>& Values() const { return mValues; }
  void AssignFromRealArray(const QORRealArray& other) { mValues = other.mValues; }

  std::unique_ptr<QORProperty> Copy() const override;
  bool Equals(const QORProperty& other) const override;
  Type GetType() const override { return Type::kRealArray; }
  void StreamJSON(std::ostream& out, size_t indent, bool pretty) const override;

 private:
  std::vector<double> mValues;
};

// A block of bytes. It is shared, not copied: Copy gives null, and it equals nothing.
class QORDataProperty : public QORProperty {
 public:
  explicit QORDataProperty(std::vector<uint8_t> bytes) : mData(std::move(bytes)) {}
  const std::vector<uint8_t>& Bytes() const { return mData; }

  Type GetType() const override { return Type::kData; }
  void StreamJSON(std::ostream& out, size_t indent, bool pretty) const override;

 private:
  const std::vector<uint8_t> mData;
};

}  // namespace RQ7IO_sdk
