#include <gmock/gmock.h>

#include <cstring>

#include "ui/l10n/locale.h"
#include "ui/log/tests/log_capture.h"
#include "ui/protocols/form_translations.h"
#include "ui/protocols/form_url.h"
#include "ui/protocols/protocol_catalog.h"
#include "ui/protocols/protocol_info.h"
#include "ui/protocols/protocol_loader.h"
#include "ui/state/tests/loop.h"

namespace ui {
namespace {

ProtocolSchemas load(const char* type, const char* language = "en") {
  return test::await(loadProtocolSchemas(type, "Tessara3", formTranslatorFor(Locale{language})));
}

std::string described(const FormRules& rules) {
  QStringList lines;
  for (const FormRule& rule : rules) lines << rule.toString();
  return lines.join(' ').toStdString();
}

TEST(ShippedForms, GiveTheirRules) {
  constexpr int kNoForm = -1;
  const struct {
    const char* type;
    PtAuth auth;
    int authRules, optionRules;
  } kCases[] = {
      {"ftp", PtAuth::custom, 6, 0},           {"dav", PtAuth::custom, 4, 0},
      {"swift", PtAuth::custom, 4, 0},         {"sftp", PtAuth::custom, 3, 2},
      {"backblazeb2", PtAuth::custom, 2, 0},   {"meganz", PtAuth::custom, 2, 0},
      {"gdrive", PtAuth::oauthV2, kNoForm, 1}, {"localdisk", PtAuth::none, kNoForm, kNoForm}};
  const auto count = [](const auto& form) { return form ? std::ssize(form->rules) : kNoForm; };
  for (const auto& expected : kCases) {
    SCOPED_TRACE(expected.type);
    const ProtocolSchemas schemas = load(expected.type);
    EXPECT_EQ(schemas.authType, expected.auth);
    EXPECT_EQ(count(schemas.authForm), expected.authRules);
    EXPECT_EQ(count(schemas.optionsForm), expected.optionRules);
  }
}

TEST(ShippedForms, FtpKeepsItsAddressAndItsBoxesInStep) {
  const auto form = load("ftp").authForm;
  FormValues values = initialFormValues(*form);
  EXPECT_EQ(values["url"], FormValue("ftp://:21"));
  const auto change = [&](const char* key, FormValue value) {
    values[key] = value;
    values = applyRules(form->rules, values, key);
  };
  change("url", "ftp://host:21/dir");
  change("ssl", true);
  EXPECT_EQ(values["url"], FormValue("ftps://host:990/dir"));
  change("url", "ftp://host:2121");
  EXPECT_EQ(values["ssl"], FormValue(false));
  change("anonymous", true);
  change("saveuserpassword", true);
  EXPECT_EQ(values["anonymous"], FormValue(true));
  change("saveuserpassword", false);
  EXPECT_EQ(values["anonymous"], FormValue(false));
}

TEST(ShippedForms, AreTranslatedButStoreEnglishValues) {
  const ProtocolSchemas schemas = load("ftp", "ko");
  for (const auto& form : {schemas.authForm, schemas.optionsForm}) {
    EXPECT_EQ(initialFormValues(*form),
              initialFormValues(form == schemas.authForm ? *load("ftp").authForm
                                                         : *load("ftp").optionsForm));
  }
  for (const ProtocolField& field : schemas.authForm->fields()) {
    EXPECT_NE(field.text, "Use SSL/TLS");
    EXPECT_NE(field.text, "Save user and password ");
  }
  EXPECT_EQ(formTranslationLocaleOf({"zh", "", "hk"}), "zh_Hant");
  EXPECT_EQ(formTranslationLocaleOf({"zh", "", "SG"}), "zh");
  EXPECT_EQ(formTranslationLocaleOf({"iw"}), "he");
  EXPECT_FALSE(formTranslatorFor({"xx"}));
}

TEST(ProtocolLoader, RefusesWhatIsUnknownOrNotShipped) {
  for (const char* type : {"nonsense", "s3", "koofr"}) {
    EXPECT_FALSE(isProtocolInstalled(type)) << type;
    EXPECT_THROW(load(type), ProtocolLoadException) << type;
  }
  EXPECT_TRUE(isProtocolInstalled("ftps"));
}

TEST(FormSchema, OrdersFlattensAndSkipsWhatItCannotUse) {
  const ProtocolForm form = parseProtocolForm(R"({"order": ["z", "gone", "z", 4], "events": 3,
      "a": {"type": "group"},
      "z": {"type": "group", "text": "About rclone", "order": ["n", "inner"], "controls": {
        "n": {"type": "edit", "default": 7, "enable": 0, "validator": {"type": "integer"}},
        "inner": {"type": "group", "text": "Inner", "controls": {
          "r": {"type": "radio", "value_id": "pick", "default": true, "enable": false}}},
        "slider": {"type": "slider"}, "bare": "text"}}})",
                                              "Ours");
  ASSERT_EQ(form.groups.size(), 2);
  EXPECT_EQ(form.groups[0].text, "About Ours");
  const auto fields = form.fields();
  ASSERT_EQ(fields.size(), 2);
  EXPECT_TRUE(fields[0].enabled);
  EXPECT_FALSE(fields[1].enabled);
  EXPECT_EQ(fields[1].subgroup, "Inner");
  EXPECT_EQ(initialFormValues(form), (FormValues{{"n", "7"}, {"pick", "r"}}));
  for (const char* typed : {"", "1.5", "ten"}) {
    EXPECT_EQ(withReadableNumbers(form, {{"n", typed}}), (FormValues{{"n", "7"}}));
  }
  EXPECT_THROW(parseProtocolForm("[]", "Ours"), FormFormatException);
  EXPECT_THROW(parseProtocolForm("{", "Ours"), FormFormatException);
}

TEST(FormRules, GoOnAfterWhatIsNotUnderstood) {
  const LogCapture log;
  const FormRules rules = parseFormRules(R"(
      function on_a_textChanged() {}
      function on_b_clicked() { var b = ui.findChild("b"); var t = ui.findChild("t");
        if (b.checked) { t.enabled = true ; stranger.enabled = true; } else { t.setChecked(true); } }
      function on_open_clicked() { {
      function on_c_clicked() { var t = ui.findChild("t");
        t.enabled = ui.findChild("c").checked; t.enabled = ui.findChild("c").checked; })");
  EXPECT_EQ(described(rules), "SetChecked(b → t = true) SetEnabled(c → t)");
  EXPECT_TRUE(log.has("함수 본문을 못 읽었다 name=on_open_clicked"));
  EXPECT_TRUE(log.has("반전 enabled 는 해석하지 않는다 source=b target=t"));
}

TEST(FormUrl, TakesAPastedAddressWithoutGivingUpItsSecurity) {
  const char* const kCases[][3] = {{"http://:80", "https://host/dav", "https://host:443/dav"},
                                   {"http://:80", " HTTPS://host:80", "https://host:80"},
                                   {"http://old:8080", "https://host", "https://host:8080"},
                                   {"https://old:443", "http://host/a:1", "https://host:443/a:1"},
                                   {"ftp://:21", "ftps://host", "ftps://host:990"},
                                   {"ftp://:21", "https://host:8/p", "ftp://host:8/p"},
                                   {"sftp://:22", "[::1]:2222", "sftp://[::1]:2222"},
                                   {"://", "dav://host", "dav://host"}};
  for (const auto& [before, pasted, after] : kCases) {
    EXPECT_EQ(formatFormUrl(withAddressOf(parseFormUrl(before), pasted)).toStdString(), after);
  }
}

TEST(ProtocolCatalog, HidesTheBridgesNameOnlyAsAWord) {
  EXPECT_EQ(hideBackendName("Rclone: rclones my_rclone rclone.conf https://x/rclone RCLONE", "T"),
            "T: rclones my_rclone rclone.conf https://x/rclone T");
}

TEST(ProtocolInfo, KeepsThePidAndTheNewestTokens) {
  const JsonObject stored(R"({"pid": "p", "access_token": "a0", "n": 1})");
  const JsonObject sign_in(R"({"results": {"access_token": "a1"}})");
  const auto saved = [&](std::optional<JsonObject> result, const char* edited) {
    return protocolInfoForSave(result, stored, JsonObject(edited)).ToText();
  };
  EXPECT_EQ(saved(sign_in, R"({"pid": "q", "access_token": "a2"})"),
            R"({"access_token":"a2","n":1,"pid":"p"})");
  EXPECT_EQ(saved(sign_in, R"({"refresh_token": ""})"), R"({"access_token":"a1","n":1,"pid":"p"})");
  EXPECT_EQ(saved(std::nullopt, R"({"access_token": ""})"), stored.ToText());
  EXPECT_FALSE(protocolInfoChangedForCancel(stored, JsonObject(R"({"n": "1", "session_key": 2})")));
  EXPECT_TRUE(protocolInfoChangedForCancel(stored, JsonObject(R"({"other": "x"})")));
}

}  // namespace
}  // namespace ui
