/*
 * Checks the conversions beneath the document: colours, precisions, time units, equations, tags,
 * number lists and values of XML elements. Most tests run through a table of inputs and expected
 * results, with malformed and extreme input next to the ordinary. Where a conversion logs a
 * complaint, a LogLines object holds it, either to inspect it or to keep it out of the output.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <string>

#include "document/internal/Tags.h"
#include "document/internal/Text.h"
#include "document/internal/Xml.h"
#include "tests/document/TestDocument.h"

using udm::Count;
using udm::Tag;

namespace {

std::string Css(const char* text) {
  _QorUdmColor color;
  return qor_udm_color_from_css_string(&color, text) ? Take(qor_udm_color_to_css_string(&color))
                                                     : "refused";
}

}  // namespace

TEST(Colors, InTheDocumentsForm) {
  _QorUdmColor color = {1, 1, 1, 1};
  EXPECT_EQ(Take(qor_udm_color_to_xmbl_string(&color)), "0xffff 0xffff 0xffff");
  // An alpha of 1 is left out of the text; any smaller one adds a second part. 0.5 * 65535 is
  // 32767.5, which is cut to 0x7fff, so reading it back gives slightly less than 0.5.
  color.alpha = 0.5;
  const std::string half = Take(qor_udm_color_to_xmbl_string(&color));
  EXPECT_EQ(half, "0xffff 0xffff 0xffff| 0x7fff 0xffffffff");
  ASSERT_TRUE(qor_udm_color_from_xmbl_string(&color, half.c_str()));
  EXPECT_EQ(color.alpha, 0x7fff / 65535.0);
  // Text without an alpha part sets alpha to 1, replacing the value left from the previous
  // reading. 0x8b8b is 35723.
  ASSERT_TRUE(qor_udm_color_from_xmbl_string(&color, "0x0 0x8b8b 0x4545"));
  EXPECT_EQ(color.green, 35723 / 65535.0);
  EXPECT_EQ(color.alpha, 1);
  const LogLines log;
  EXPECT_FALSE(qor_udm_color_from_xmbl_string(&color, "0x0 0x1"));
  EXPECT_EQ(color.green, 35723 / 65535.0) << "untouched";
}

TEST(Colors, AsStyleSheetsWriteThem) {
  const LogLines log;
  // Short forms double each digit, so "#f80" has 0x88 = 136 for green. A fourth byte is the alpha:
  // 0x80 is 128, and 128 / 255 gives 0.50196. Components above 255 wrap around, 300 - 256 = 44,
  // instead of being refused. Colour names must match in case.
  const struct {
    const char* text;
    const char* expected;
  } cases[] = {
      {"#ff8000", "rgba(255,128,0,1)"},
      {"#f80", "rgba(255,136,0,1)"},
      {"#ff800080", "rgba(255,128,0,0.50196)"},
      {"rgba(10, 20 , 30, 0.25)", "rgba(10,20,30,0.25000)"},
      {"rgb(300,0,0)", "rgba(44,0,0,1)"},
      {"orange", "rgba(255,165,0,1)"},
      {"Orange", "refused"},
      {"#12345", "refused"},
      {"#ggg", "refused"},
      {"rgb", "refused"},
      {"rgb(1,2)", "refused"},
      {"", "refused"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(Css(text), expected) << text;
  // 0.5 * 255 = 127.5 is cut to 127, not rounded, and an alpha that is not a number is written as
  // such.
  const _QorUdmColor odd = {1, 0.5, 0, NAN};
  EXPECT_EQ(Take(qor_udm_color_to_css_string(&odd)), "rgba(255,127,0,nan)");
}

TEST(Colors, OfNewColumnsTakeTurns) {
  // The turn is shared by the whole process, so the first colour depends on what ran before. The
  // test therefore checks only that the ninth call repeats the first.
  const std::string first = get_column_color();
  for (int i = 1; i < 8; ++i) get_column_color();
  EXPECT_EQ(get_column_color(), first);
}

TEST(Precisions, AsFormats) {
  // A precision needs the percent sign, the dot and something to read as a number. Numbers outside
  // the range are accepted but limited: -5 becomes 0 and 999999999 becomes 99. For refused texts
  // the last field is not looked at.
  const struct {
    const char* text;
    bool parses;
    const char* back;
  } cases[] = {{"%.3f", true, "%.3f"},
               {"%.4g", true, "%.4g"},
               {"%.2E", true, "%.2E"},
               {".3f", false, ""},
               {"", false, ""},
               {"%", false, ""},
               {"%.", false, ""},
               {"%.f", false, ""},
               {nullptr, false, ""},
               {"%.-5f", true, "%.0f"},
               {"%.999999999f", true, "%.99f"}};
  for (const auto& [text, parses, back] : cases) {
    _QorUdmPrecision precision;
    EXPECT_EQ(qor_udm_precision_from_str(&precision, text), parses) << text;
    if (parses) {
      EXPECT_EQ(Take(qor_udm_precision_to_str(&precision)), back);
    }
  }
}

TEST(TimeUnits, AsTexts) {
  const LogLines log;
  // "m" does not mean minutes: it is unknown, so it is logged and read as seconds. An empty text
  // gives seconds too.
  const struct {
    const char* text;
    QorUdmTimeUnit unit;
  } cases[] = {{"minutes", kQorUdmTimeUnitMinutes}, {"m", kQorUdmTimeUnitSeconds},
               {"hours", kQorUdmTimeUnitHours},     {"ms", kQorUdmTimeUnitMilliseconds},
               {"s", kQorUdmTimeUnitSeconds},       {"", kQorUdmTimeUnitSeconds}};
  for (const auto& [text, unit] : cases) EXPECT_EQ(qor_udm_time_unit_from_string(text), unit);
  EXPECT_TRUE(log.Contain("Unsupported time unit 'm'"));
  EXPECT_STREQ(qor_udm_time_unit_to_string(kQorUdmTimeUnitMinutes), "min");
  EXPECT_STREQ(qor_udm_time_unit_to_string(QorUdmTimeUnit{9}), "s");
}

TEST(Equations, ByTypeNameAndFormula) {
  EXPECT_STREQ(eq_func_from_type(QorUdmEqType{7}), "%A*%X^2+%B*%X+%C");
  EXPECT_STREQ(eq_func_name_from_type(QorUdmEqType{88}), "BaddexpsubCdotX");
  // A number within the range may still have no formula. That gives a null pointer, as does 89
  // below, which lies past the end and is logged.
  EXPECT_EQ(eq_func_from_type(QorUdmEqType{53}), nullptr);
  EXPECT_STREQ(eq_func_from_type(kQorUdmEqCustom), "CUSTOM");
  EXPECT_EQ(eq_func_type_from_name("derivative()"), 35u);
  EXPECT_EQ(eq_func_type_from_func("%A*exp(-%C*%X)+%B"), 24u);
  EXPECT_EQ(eq_func_type_from_name("CUSTOM"), kQorUdmEqCustom);
  EXPECT_EQ(eq_func_type_from_name(""), kQorUdmEqNone);
  const LogLines log;
  EXPECT_EQ(eq_func_from_type(QorUdmEqType{89}), nullptr);
  EXPECT_TRUE(log.Contain("equation_type 89 is out of range"));
}

TEST(Tags, KeepTheirNumbers) {
  // The numbers run from 0 to 509, the last one checked below. Inserting a tag in the middle would
  // shift those behind it and break the pairs in this table.
  EXPECT_EQ(udm::kTagCount, 510u);
  const struct {
    Tag tag;
    uint32_t id;
  } cases[] = {{Tag::Document, 3},    {Tag::DataSet, 93},
               {Tag::ID, 127},        {Tag::ColumnCells, 162},
               {Tag::DataWorld, 272}, {Tag::UDMFileFormat, 340},
               {Tag::Type, 452},      {Tag::UDMOrigin_TimeStamp, 509}};
  for (const auto& [tag, id] : cases) {
    EXPECT_EQ(static_cast<uint32_t>(tag), id);
    EXPECT_EQ(udm::qor_udm_tag_to_type(udm::tag_name(tag)), tag);
  }
  // The lookup depends on case, as "Document" is a tag.
  EXPECT_EQ(udm::qor_udm_tag_to_type("document"), Tag::NotInTable);
  EXPECT_EQ(udm::qor_udm_tag_to_type(""), Tag::NotInTable);
}

TEST(Lists, AreReadWhateverTheirCountSays) {
  EXPECT_EQ(udm::printf_int_array({7, 9, 12}, Count::kWith), "3 7 9 12");
  EXPECT_EQ(udm::printf_int_array({7, 9, 12}, Count::kWithout), "7 9 12");
  // An empty list still writes its count.
  EXPECT_EQ(udm::printf_int_array({}, Count::kWith), "0");
  // Seventeen significant digits are enough to read the same double back.
  EXPECT_EQ(udm::printf_double_array({0.5, 1.0 / 3}, Count::kWithout), "0.5 0.33333333333333331");

  const LogLines log;
  // The count announces four ids but three follow. Those three are kept and the difference is
  // logged; spaces, tabs and line breaks all separate.
  EXPECT_EQ(udm::parse_id_list("4 7\t9\n12 ", Count::kWith), (std::vector<uint32_t>{7, 9, 12}));
  EXPECT_TRUE(log.Contain("Expected to read 4 ids, only 3 read."));
  // A word that is no number still takes its place in the list, as 0.
  EXPECT_EQ(udm::parse_double_list("0.5 -1e3 x", Count::kWithout),
            (std::vector<double>{0.5, -1000, 0}));
  EXPECT_TRUE(udm::parse_id_list(nullptr, Count::kWith).empty());
}

TEST(Texts, AreReplacedInOnePass) {
  EXPECT_EQ(udm::strrep("%A*%X", {"%A", "%X"}, {"2", "col"}), "2*col");
  // The "%Y" that replaces "%X" is not replaced again, which running the pairs one after the other
  // would do and give "bb".
  EXPECT_EQ(udm::strrep("%X%Y", {"%X", "%Y"}, {"%Y", "b"}), "%Yb");
}

TEST(Elements, ReadAsValues) {
  xmlDocPtr xml = xmlNewDoc(nullptr);
  xmlNodePtr root = udm::new_element(xml, Tag::Document);
  xmlDocSetRootElement(xml, root);
  // Fractions are cut towards zero, and numbers too large stop at the limit. As a flag, only text
  // that reads as zero is false: "word" and the empty text give the number 0 and yet count as
  // true.
  const struct {
    const char* text;
    int32_t number;
    bool flag;
  } cases[] = {{"12.9", 12, true},        {"-3.7", -3, true}, {"word", 0, true},
               {"0", 0, false},           {"", 0, true},      {"1", 1, true},
               {"1e99", INT32_MAX, true}, {"0.0", 0, false}};
  for (const auto& [text, number, flag] : cases) {
    udm::set_tag_string(root, Tag::Type, text);
    EXPECT_EQ(udm::get_tag_int(root, Tag::Type), number) << text;
    EXPECT_EQ(udm::get_tag_bool(root, Tag::Type), flag) << text;
  }
  // A missing element differs from an empty one: it is false as a flag, not a number as a double,
  // and null as a string.
  EXPECT_FALSE(udm::get_tag_bool(root, Tag::Text));
  EXPECT_TRUE(std::isnan(udm::get_tag_double(root, Tag::Text)));
  EXPECT_EQ(udm::get_tag_string(root, Tag::Text), nullptr);

  // The same stored value reads as -1 when signed and as 4294967295 when unsigned.
  udm::set_tag_int(root, Tag::Type, uint32_t{0xFFFFFFFF});
  EXPECT_EQ(udm::get_tag_int(root, Tag::Type), -1);
  EXPECT_EQ(udm::get_tag_uint(root, Tag::Type), 0xFFFFFFFF);
  udm::set_tag_string(root, Tag::Type, std::string(100000, 'x'));
  EXPECT_EQ(Take(udm::get_tag_string(root, Tag::Type)).size(), 100000u);
  // Frees the root as well, since the document has owned it since it was set.
  xmlFreeDoc(xml);
}
