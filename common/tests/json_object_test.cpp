#include "common/json_object.h"

#include <gmock/gmock.h>

#include "tests/support/support.h"

namespace {

AERROR Thrown(const std::function<void()>& action) {
  try {
    action();
  } catch (AERROR code) {
    return code;
  }
  return AERROR::SUCCESS;
}

TEST(JsonObject, WritesCompactSortedAscii) {
  JsonObject json;
  json.Insert("b", "é\n");
  json.Insert("a", size_t{1} << 63);
  json["c"].Insert("on", true);
  json["list"].InsertArrayItem("x");
  json["list"].InsertArrayItem(json["c"]);
  EXPECT_EQ(json.ToText(),
            R"({"a":9223372036854775808,"b":"\u00e9\n","c":{"on":true},"list":["x",{"on":true}]})");
}

TEST(JsonObject, ViewsShareTheTreeAndAssignmentsDoNot) {
  JsonObject json(R"({"a":{"b":1}})");
  JsonObject view = json["a"], copy_of_view = view, assigned;
  assigned = view;
  copy_of_view.Insert("b", 2);
  EXPECT_EQ(json.NumberAt("/a/b"), 2);
  EXPECT_EQ(assigned.NumberAt("b"), 1);
  json = json["a"];
  json.Insert("self", json);
  EXPECT_EQ(json.ToText(), R"({"b":2,"self":{"b":2}})");
}

TEST(JsonObject, Converts) {
  const JsonObject json(R"({"n":4294967297,"real":2.9,"yes":true} // comment)");
  std::string text;
  text = json["n"];
  const time_t wide = json["n"];
  EXPECT_EQ(text, "4294967297");
  EXPECT_EQ(wide, 4294967297);
  EXPECT_EQ(int{json["n"]}, 1);
  EXPECT_EQ(int{json["real"]}, 2);
  EXPECT_FALSE(bool{json["missing"]});
  EXPECT_FALSE(json.HasObject("missing"));
}

TEST(JsonObject, EveryFailureIsAResultCode) {
  JsonObject json(R"({"text":"1","list":[]})");
  EXPECT_EQ(Thrown([] { JsonObject(""); }), AERROR::JSON_PARSE_FAILED);
  EXPECT_EQ(Thrown([] { JsonObject(std::string(100000, '[')); }), AERROR::JSON_PARSE_FAILED);
  EXPECT_EQ(Thrown([&] { json.GetObject("/no/such"); }), AERROR::ACCESS_VIOLATION);
  EXPECT_EQ(Thrown([&] { json.HasObject("text/below"); }), AERROR::JSON_ERROR);
  EXPECT_EQ(Thrown([&] { json["list"]["name"]; }), AERROR::JSON_ERROR);
  EXPECT_EQ(Thrown([&] { json.Insert("n", int{json["text"]}); }), AERROR::JSON_ERROR);
  EXPECT_EQ(Thrown([&] { json.Insert(nullptr, 1); }), AERROR::JSON_NO_NAME);
}

TEST(JsonObject, LenientReadersTakeAnything) {
  const JsonObject json(R"({"size":"12","list":[1,2],"null":null,"huge":1e99})");
  EXPECT_EQ(json.NumberAt("size"), 12);
  EXPECT_EQ(json.ItemsAt("list").size(), 2u);
  for (const char* odd : {"list", "list/x", "null", "missing"}) {
    EXPECT_EQ(json.TextAt(odd, "-"), "-") << odd;
    EXPECT_EQ(json.NumberAt(odd, -1), -1) << odd;
    EXPECT_TRUE(json.BoolAt(odd, true)) << odd;
  }
  EXPECT_EQ(json.NumberAt("huge", -1), -1);
}

TEST(JsonObject, BytesThatAreNoUtf8CostNoOtherLetter) {
  JsonObject names, json;
  names.InsertArrayItem("caf\xE9.txt");
  names.InsertArrayItem("café");
  json.Insert("\xFFk", names);
  EXPECT_EQ(json.ToText(), R"({"\ufffdk":["caf\ufffd.txt","caf\u00e9"]})");
}

}  // namespace
