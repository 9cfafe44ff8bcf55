/*
 * Pins down how values convert, print and share their contents. Scalars convert without an
 * exception, containers are handles to shared contents, and a missing index or a key that is no
 * string yields undefined rather than an error.
 */
#include "src/host/Var.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

using pp::Var;
using pp::VarArray;
using pp::VarArrayBuffer;
using pp::VarDictionary;

TEST(Var, ConvertsWithoutFailing) {
  // A value is not converted across kinds: -7 isn't true, true isn't 1 and the string 1 is no
  // number. Doubles are cut towards zero, -2.9 to -2, and those beyond int32_t stop at its limits.
  struct {
    Var value;
    bool asBool;
    int32_t asInt;
    double asDouble;
    std::string asString, debug;
  } cases[] = {
      {Var(), false, 0, 0, "", "Var(UNDEFINED)"},
      {Var::kNull, false, 0, 0, "", "Var(NULL)"},
      {true, true, 0, 0, "", "Var(true)"},
      {-7, false, -7, -7, "", "Var(-7)"},
      {2.9, false, 2, 2.9, "", "Var(2.9)"},
      {-2.9, false, -2, -2.9, "", "Var(-2.9)"},
      {1250000.0, false, 1250000, 1250000, "", "Var(1.25e+06)"},
      {1e300, false, std::numeric_limits<int32_t>::max(), 1e300, "", "Var(1e+300)"},
      {-1e300, false, std::numeric_limits<int32_t>::min(), -1e300, "", "Var(-1e+300)"},
      {"1", false, 0, 0, "1", "Var<'1'>"},
      {VarDictionary(), false, 0, 0, "", "Var(DICTIONARY)"},
      {VarArray(), false, 0, 0, "", "Var(ARRAY)"},
      {VarArrayBuffer(), false, 0, 0, "", "Var(ARRAY_BUFFER)"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.debug);
    EXPECT_EQ(c.value.AsBool(), c.asBool);
    EXPECT_EQ(c.value.AsInt(), c.asInt);
    EXPECT_EQ(c.value.AsDouble(), c.asDouble);
    EXPECT_EQ(c.value.AsString(), c.asString);
    EXPECT_EQ(c.value.DebugString(), c.debug);
  }
  // NaN stands apart from the table, because it is not equal to itself and the check of AsDouble
  // would fail.
  EXPECT_EQ(Var(std::nan("")).AsInt(), 0);
}

TEST(Var, SharesContainersAndCopiesTheRest) {
  VarDictionary dictionary;
  VarDictionary(Var(dictionary)).Set("key", 1);
  EXPECT_EQ(dictionary.Get("key").AsInt(), 1);

  VarArrayBuffer buffer(4);
  static_cast<uint8_t*>(VarArrayBuffer(Var(buffer)).Map())[3] = 9;
  EXPECT_EQ(static_cast<uint8_t*>(buffer.Map())[3], 9);
  EXPECT_EQ(static_cast<uint8_t*>(buffer.Map())[0], 0);

  const VarArray array;
  // A Var of another kind gives a new dictionary of its own, so Set leaves the array alone.
  VarDictionary unrelated{Var(array)};
  unrelated.Set("key", 1);
  EXPECT_EQ(array.GetLength(), 0u);
}

TEST(VarDictionary, FindsEntriesByStringKeysInByteOrder) {
  VarDictionary dictionary;
  for (const char* key : {"b", "a", "B", "1"}) EXPECT_TRUE(dictionary.Set(key, key));
  EXPECT_TRUE(dictionary.Set("a", "new"));
  EXPECT_FALSE(dictionary.Set(Var(1), "by number"));
  EXPECT_TRUE(dictionary.Get(Var(1)).is_undefined());
  EXPECT_EQ(dictionary.Get(Var("a")).AsString(), "new");
  dictionary.Delete("1");
  EXPECT_FALSE(dictionary.HasKey("1"));

  const VarArray keys = dictionary.GetKeys();
  ASSERT_EQ(keys.GetLength(), 3u);
  // Capitals come before small letters in byte order, hence B, a, b.
  EXPECT_EQ(keys.Get(0).AsString() + keys.Get(1).AsString() + keys.Get(2).AsString(), "Bab");
}

TEST(VarDictionary, DebugStringExpandsNestedDictionaries) {
  VarDictionary inner, outer;
  inner.Set("x", "y");
  outer.Set("a", 1);
  outer.Set("b", inner);
  // The indent stays at two spaces in the nested dictionary too. The nested text ends with its own
  // line feed and the outer entry adds another, hence the empty line.
  EXPECT_EQ(outer.DebugString(),
            "Var(DICTIONARY)---- begin ----\n"
            "  a: Var(1)\n"
            "  b: Var(DICTIONARY)---- begin ----\n"
            "  x: Var<'y'>\n"
            "Var(DICTIONARY)---- end ----\n"
            "\n"
            "Var(DICTIONARY)---- end ----\n");
}

TEST(VarArray, KeepsHolesAndLength) {
  VarArray array;
  array.Set(5, "x");
  EXPECT_EQ(array.GetLength(), 6u);
  EXPECT_TRUE(array.Get(4).is_undefined());
  EXPECT_EQ(array.Get(5).AsString(), "x");
  EXPECT_TRUE(array.Get(6).is_undefined());

  // Shrinking drops x for good: growing back to 6 gives holes, and Append then goes to index 6,
  // behind them.
  array.SetLength(2);
  array.SetLength(6);
  EXPECT_EQ(array.GetLength(), 6u);
  EXPECT_TRUE(array.Get(5).is_undefined());
  array.Append("y");
  EXPECT_EQ(array.Get(6).AsString(), "y");
}
