#include <gmock/gmock.h>

#include <QDateTime>

#include "common/aerror.h"
#include "tests/support/support.h"
#include "ui/log/file_log_sink.h"
#include "ui/log/log_path.h"
#include "ui/log/redactor.h"
#include "ui/log/tests/log_capture.h"

namespace ui {
namespace {

using testing::HasSubstr;
using testing::Not;

LogRecord record(TsLogLevel level, const QString& message) {
  return {std::chrono::system_clock::now(), level, "app", message};
}

TEST(Redactor, MasksTheValuesOfSensitiveKeysOnly) {
  const std::pair<const char*, const char*> cases[] = {
      {R"({"cmd":"a","password" : "p\"w","n":1})", R"({"cmd":"a","password" : "***","n":1})"},
      {R"({"x":"{\"token\":\"a\\\"b\",\"n\":1}"})", R"({"x":"{\"token\":\"***\",\"n\":1}"})"},
      {R"("{\\\"pwd\\\":\\\"a\\\"}")", R"("{\\\"pwd\\\":\\\"***\\\"}")"},
      {R"("connect_info":{"a":{"b":"}"},"user":"u"},"n":1)", R"("connect_info":***,"n":1)"},
      {R"(\"settings\":[\"]\",[1]],\"n\":1)", R"(\"settings\":***,\"n\":1)"},
      {"TOKEN=abc next", "TOKEN=*** next"},
      {"user=kim&id=7", "user=***&id=7"},
      {"secret: 'a b' c", "secret: '***' c"},
      {R"("owner":"never closed)", R"("owner":"***")"},
      {"mytoken=a my_user=b token word", "mytoken=a my_user=b token word"},
  };
  for (const auto& [text, masked] : cases) EXPECT_EQ(redactSensitive(text).toStdString(), masked);
}

TEST(Redactor, MasksInATextThatWasCutInsideACharacter) {
  const QString cut = QString("token=abc 😀").chopped(1) + " more";
  EXPECT_THAT(redactSensitive(cut).toStdString(), Not(HasSubstr("abc")));
}

TEST(LogRecord, HasFixedColumnsAndALineForEachFrame) {
  const QDateTime time(QDate(2025, 3, 7), QTime(9, 5, 2, 41));
  const LogRecord record{
      std::chrono::system_clock::time_point(std::chrono::milliseconds(time.toMSecsSinceEpoch())),
      TsLogLevel::warning,
      "app",
      "text",
      "why",
      " #0 a\n \n#1 b"};
  EXPECT_EQ(formatLogRecord(record).join('\n').toStdString(),
            "[2025/03/07 09:05:02.041] [WARNING ] [app     ] text | why\n"
            "[2025/03/07 09:05:02.041] [WARNING ] [app     ]    #0 a\n"
            "[2025/03/07 09:05:02.041] [WARNING ] [app     ]   #1 b");
}

TEST(TsLog, DropsLowLevelsMasksErrorsAndOutlivesABrokenSink) {
  struct Broken : LogSink {
    void write(const LogRecord&) override { throw 1; }
    void close() override { throw 1; }
  };
  const LogCapture log(*parseTsLogLevel(" Warning "));
  TsLog::addSink(std::make_shared<Broken>());
  TsLog::m("app", "quiet");
  TsLog::w("app", "loud", std::runtime_error("token=abc"));
  TsLog::e("app", "code", std::make_exception_ptr(AERROR::JSON_ERROR));
  EXPECT_FALSE(log.has("quiet"));
  EXPECT_TRUE(log.has("loud | token=***\n"));
  EXPECT_TRUE(log.has("JSON_ERROR"));
  EXPECT_FALSE(parseTsLogLevel("loud"));
}

TEST(FileLogSink, WritesErrorsAtOnceAndTheRestSoon) {
  const test::TempDir folder;
  const std::string path = folder / "new/ui.log";
  FileLogSink sink(path.c_str());
  sink.write(record(TsLogLevel::message, "first"));
  sink.write(record(TsLogLevel::error, "second"));
  EXPECT_THAT(test::ReadFile(path), testing::ContainsRegex("first\n.*second\n"));
  sink.write(record(TsLogLevel::message, "third"));
  EXPECT_TRUE(test::Eventually([&] { return test::ReadFile(path).ends_with("third\n"); }));
  sink.write(record(TsLogLevel::message, "last"));
  sink.close();
  sink.write(record(TsLogLevel::error, "late"));
  EXPECT_TRUE(test::ReadFile(path).ends_with("last\n"));
}

TEST(FileLogSink, RotatesThroughFiveOlderFiles) {
  const test::TempDir folder;
  const std::string path = folder / "ui.log";
  FileLogSink sink(path.c_str(), 10);  // Every line is larger than that.
  for (int i = 0; i < 8; ++i) sink.write(record(TsLogLevel::error, "line" + QString::number(i)));
  EXPECT_TRUE(test::ReadFile(path).ends_with("line7\n"));
  EXPECT_TRUE(test::ReadFile(path + ".0").ends_with("line6\n"));
  EXPECT_TRUE(test::ReadFile(path + ".4").ends_with("line2\n"));
  EXPECT_FALSE(test::Exists(path + ".5"));
}

TEST(FileLogSink, TellsOnlyItsFirstFailure) {
  testing::internal::CaptureStderr();
  FileLogSink sink("/proc/none/ui.log");
  sink.write(record(TsLogLevel::error, "a"));
  sink.write(record(TsLogLevel::error, "b"));
  EXPECT_EQ(QString::fromStdString(testing::internal::GetCapturedStderr()).count("[TsLog]"), 1);
}

TEST(LogPath, NamesThePopUpsFileAfterTheMainOne) {
  EXPECT_EQ(uploadPopupLogFile("/a/b.log"), "/a/b_popup.log");
  EXPECT_EQ(uploadPopupLogFile("/a/b"), "/a/b_popup");
  EXPECT_FALSE(uploadPopupLogFile(std::nullopt));
}

}  // namespace

}  // namespace ui
