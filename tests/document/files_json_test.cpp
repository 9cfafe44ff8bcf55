/*
 * Checks the JSON tokenizer and the lookups that work on its result. tokenize_json fills one flat
 * vector with the root first and returns the number of tokens, or a negative value for text it
 * refuses. The lookups take the text along with a token and return pointers into that vector, so
 * it must not change while they are in use. The last test gives the tokenizer huge, deep and
 * broken texts and limits the time it may take.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <ctime>
#include <string>

#include "document/internal/Json.h"
#include "tests/document/TestDocument.h"

namespace {

TEST(Json, FindsMembersAndElements) {
  const char* text = R"({"id": 5, "sid": "5", "deep": {"id": 6, "list": [1, [2, 3], null, true]}, )"
                     R"("last": false, "none": null, "neg": -1, "t": tr})";
  std::vector<JsonToken> tokens;
  ASSERT_GT(udm::tokenize_json(text, &tokens), 0);
  const JsonToken* root = tokens.data();
  // The real size of a token counts itself and all that lies below it, so for the root it is the
  // whole vector.
  EXPECT_EQ(token_real_size(root), tokens.size());

  EXPECT_EQ(json_object_property_as_id(text, root, "id"), 5u);
  EXPECT_EQ(json_object_property_as_id(text, root, "sid"), 5u);
  // -1 turns into the largest id, while a value of the wrong kind, here an object, gives 0.
  EXPECT_EQ(json_object_property_as_id(text, root, "neg"), UINT32_MAX);
  EXPECT_EQ(json_object_property_as_id(text, root, "deep"), 0u);
  EXPECT_EQ(Take(json_object_property_as_string_id(text, root, "id")), "5");
  EXPECT_EQ(Take(json_object_property_as_string_id(text, root, "none")), "(null)");
  EXPECT_EQ(Take(json_object_property_as_string(text, root, "id")), "(null)");
  EXPECT_TRUE(std::isnan(json_object_property_as_double(text, root, "none")));
  EXPECT_TRUE(std::isnan(json_object_property_as_double(text, root, "sid")));
  // The cut-off word tr is accepted and reads as true.
  EXPECT_TRUE(json_object_property_as_bool(text, root, "t"));
  EXPECT_FALSE(json_object_property_as_bool(text, root, "last"));
  // A lookup sees direct members only. This list belongs to "deep", one level down.
  EXPECT_EQ(json_object_property(text, root, "list"), nullptr);
  // Member 1 is "sid". Its quoted 5 is read as a number here, while the lookup by name above gives
  // NaN for the same member.
  EXPECT_EQ(json_object_nth_as_double(text, root, 1), 5.0);
  // The root has seven members, 0 to 6, so 7 is the first index past the end.
  EXPECT_EQ(json_object_nth(text, root, 7), nullptr);

  const JsonToken* list = json_object_property(text, json_object_nth(text, root, 2), "list");
  ASSERT_NE(list, nullptr);
  EXPECT_EQ(list->size, 4u);
  // Seven tokens: the list, 1, the inner list, 2, 3, null and true. `size` above counts just the
  // four direct elements.
  EXPECT_EQ(token_real_size(list), 7u);
  EXPECT_EQ(json_array_nth_as_double(text, list, 0), 1.0);
  EXPECT_TRUE(std::isnan(json_array_nth_as_double(text, list, 1)));
  EXPECT_EQ(json_array_nth_as_double(text, list, 2), 0.0);  // null, as true, is a number here
  EXPECT_EQ(json_array_nth_as_id(text, json_array_nth(text, list, 1), 1), 3u);
  EXPECT_EQ(Take(json_array_nth_as_string_id(text, list, 3)), "true");
  EXPECT_EQ(json_array_nth(text, list, 4), nullptr);
  EXPECT_EQ(json_array_nth(text, list, -1), nullptr);
  EXPECT_EQ(json_array_nth(text, root, 0), nullptr);
}

TEST(Json, CountsTheTokensThatAProgramBuilt) {
  const char* text = R"({"a": [[1, 2], 3], "b": {"c": 4}, "d": 5})";
  std::vector<JsonToken> tokens;
  ASSERT_GT(udm::tokenize_json(text, &tokens), 0);
  const uint32_t all = token_real_size(tokens.data());
  // Clearing the stored sizes imitates tokens that were filled in without them. The size must then
  // be worked out from the tokens themselves.
  for (JsonToken& token : tokens) token.subtree_size = 0;
  const JsonToken* root = tokens.data();
  EXPECT_EQ(token_real_size(root), all);
  // This is the key "a", which counts as a single token without its value.
  EXPECT_EQ(token_real_size(root + 1), 1u);
  // "d" comes last, so finding it means stepping over the nested values of "a" and "b" by the
  // right number of tokens.
  EXPECT_EQ(json_object_property_as_id(text, root, "d"), 5u);
  EXPECT_EQ(json_object_nth_as_double(text, json_object_property(text, root, "b"), 0), 4);
  const JsonToken* list = json_object_property(text, root, "a");
  EXPECT_EQ(json_array_nth_as_double(text, list, 1), 3);
  EXPECT_EQ(json_array_nth(text, list, 2), nullptr);
}

TEST(Json, DecodesEscapes) {
  // The raw string hands the backslashes to the decoder. Two surrogate halves make one character,
  // and the half that stands alone becomes U+FFFD, written as EF BF BD.
  EXPECT_EQ(udm::decode_json_string(R"(\u00b0C \"a\"\/\\ \n \ud83d\ude00 \ud83d!)"),
            "°C \"a\"/\\ \n 😀 \xEF\xBF\xBD!");
}

TEST(Json, AnswersHostileTextSoon) {
  std::vector<JsonToken> tokens;
  std::string many = "{";
  // Each round adds six tokens: "k", its object, "a", the list, 1 and 2. The root, "z" and its
  // value make the three that are added below.
  for (int i = 0; i < 200000; ++i) many += "\"k\":{\"a\":[1,2]},";
  many += "\"z\":1}";
  const std::string deep = std::string(1 << 20, '[') + std::string(1 << 20, ']');
  // An array that is already closed, a long row of colons and words, then 200000 closing brackets
  // with nothing left to close.
  std::string chain = "[]";
  for (int i = 0; i < 200000; ++i) chain += ":a";
  chain.append(200000, ']');
  const std::clock_t start = std::clock();  // of this program, however busy the machine is
  EXPECT_EQ(udm::tokenize_json(many, &tokens), 200000 * 6 + 3);
  EXPECT_LT(udm::tokenize_json(deep, &tokens), 0);
  EXPECT_LT(udm::tokenize_json(chain, &tokens), 0);
  EXPECT_LT(std::clock() - start, 10 * CLOCKS_PER_SEC);
  EXPECT_LT(udm::tokenize_json(R"({"a": [1, 2})", &tokens), 0);
  EXPECT_LT(udm::tokenize_json(R"({"a": "b)", &tokens), 0);
  // A depth of 100 is still accepted, unlike the million levels above.
  EXPECT_EQ(udm::tokenize_json(std::string(100, '[') + std::string(100, ']'), &tokens), 100);
  // Brackets in texts, and in words that a quote doesn't open, are no nesting.
  EXPECT_EQ(udm::tokenize_json("[\"" + std::string(1000, '[') + "\"]", &tokens), 2);
  EXPECT_EQ(udm::tokenize_json("[a\"" + std::string(1000, '[') + "]", &tokens), 2);
}

}  // namespace
