#include <gmock/gmock.h>

#include "common/json_of.h"
#include "platform/user_socket.h"
#include "ui/helper/helper_language.h"
#include "ui/helper/helper_transport.h"
#include "ui/instance/tests/stranger.h"
#include "ui/log/tests/log_capture.h"
#include "ui/state/tests/loop.h"
#include "ui/state/worker.h"

namespace ui {
namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::ThrowsMessage;

std::string frame(const char* json) { return encodeHelperFrame(JsonObject(json)); }

TEST(HelperWire, FramesAreBigEndianUtf16) {
  EXPECT_EQ(frame(R"({"op":"show"})").substr(0, 10), "\0\0\0\x1a\0{\0\"\0o"s);
  HelperFrameDecoder decoder;
  EXPECT_TRUE(decoder.add("\0\0\0\4\xd8\x3d\xde"s).isEmpty());
  EXPECT_EQ(decoder.add("\0"s + "\0\0\0\0"s + "\0\0\0\2\0a\0"s), (QStringList{"😀", "", "a"}));
}

TEST(HelperWire, ALengthMustBeEvenAndWithinTheLimit) {
  EXPECT_EQ(HelperFrameDecoder().add("\0\x10\0\0"s + std::string(1 << 20, 'a')).size(), 1);
  EXPECT_THAT([] { HelperFrameDecoder().add("\0\x10\0\1"s); },
              ThrowsMessage<HelperFrameError>(HasSubstr("1048577 가 상한")));
  EXPECT_THAT([] { HelperFrameDecoder().add("\0\0\0\7"s); },
              ThrowsMessage<HelperFrameError>(HasSubstr("홀수")));
}

class HelperTransportTest : public testing::Test {
 protected:
  HelperServerHandle serve() {
    return {path_, [this](const QString& op, const JsonObject&) {
              ops_.push_back(op);
              return std::nullopt;
            }};
  }
  void send(const std::string& bytes) {
    EXPECT_TRUE(platform::SendAll(platform::ConnectToOwnUser(path_, 1s).get(), bytes, 1s));
  }

  const std::string path_ = "/tmp/transport";
  std::vector<QString> ops_;
};

TEST_F(HelperTransportTest, ALeftOverFileIsReplacedAndALiveServerIsNot) {
  serve();
  const HelperServerHandle server = serve();
  EXPECT_THROW(serve(), HelperSocketBusy);
  send(frame(R"({"op":"a"})") + frame(R"({"op":"b","more":1})"));
  ASSERT_TRUE(test::RunUntil([&] { return ops_.size() == 2; }));
  EXPECT_THAT(ops_, ElementsAre("a", "b"));
}

TEST_F(HelperTransportTest, BadRequestsAndOtherUsersAreDropped) {
  const LogCapture log;
  const HelperServerHandle server = serve();
  for (const std::string& bad : {"\0\0\0\7"s, "\0\0\0\2\0x"s, frame("[]"), frame(R"({"op":1})")}) {
    send(bad);
  }
  const auto stranger = [path = path_] {
    return test::sendAsStranger(path, R"(b'\0\0\0\x1e' + '{"op":"logout"}'.encode('utf-16-be'))");
  };
  EXPECT_EQ(test::await(runOnWorker(stranger)), "");
  send(frame(R"({"op":"good"})"));
  ASSERT_TRUE(test::RunUntil([&] { return !ops_.empty(); }));
  EXPECT_THAT(ops_, ElementsAre("good"));
  EXPECT_EQ(log.count("[WARNING ]"), 4);
}

TEST_F(HelperTransportTest, NothingIsSentToAnotherUsersSocket) {
  ASSERT_TRUE(test::listenAsStranger("/tmp/squatted"));
  EXPECT_THROW(HelperConnection("/tmp/squatted"), std::system_error);
}

TEST(HelperLanguage, TheTextsAreInTheWindowsLanguage) {
  EXPECT_EQ(helperL10n(Locale{"iw"}).localeName(), "he");
  EXPECT_EQ(helperL10n(Locale{"zh", "Hant"}).localeName(), "zh_Hant");
  EXPECT_EQ(helperL10n(Locale{"pt"}).localeName(), "en");
}

TEST(HelperLanguage, TranslationsAreCopiedWhenTheirSizeDiffers) {
  const test::TempDir from, to;
  for (const char* name : {"same.qm", "other.qm", "new.qm", "a.ts", "sub.qm/a.qm"}) {
    test::WriteFile(from / name, "new");
  }
  test::WriteFile(to / "same.qm", "old");
  test::WriteFile(to / "other.qm", "older");
  EXPECT_EQ(syncHelperTranslations(from.path().c_str(), to.path().c_str()), 2);
  EXPECT_EQ(test::Shell("cd " + to.path() + "; grep '' *").output,
            "new.qm:new\nother.qm:new\nsame.qm:old\n");
  EXPECT_FALSE(bundledHelperTranslationsDir("/a/tests/Tessara3"));
}

}  // namespace
}  // namespace ui
