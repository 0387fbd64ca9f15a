// What the tests of uploads on a mounted drive share.
#pragma once

#include "filesystem/tests/drive_fixture.h"

namespace test {

class UploadTest : public DriveTest {
 protected:
  // With these, whatever waits for a held upload gives up almost at once.
  static DriveOptions Impatient() { return {.ini = "upload_drain_timeout=150"}; }

  // Larger than the piece that has moved when the server holds an upload.
  static std::string Document(unsigned seed) { return RandomBytes(300'000 + seed, seed); }

  // Writes the file and returns once its upload stands at the gate; later ones pass.
  std::shared_ptr<Gate> WriteAndHold(const std::string& path, const std::string& content) {
    const std::shared_ptr<Gate> gate = server->Hold(Op::kUpload, path, 1);
    WriteFile(drive / path, content);
    EXPECT_TRUE(gate->WaitForArrival()) << path;
    return gate;
  }

  // The server takes that many uploads, and from then on answers nothing about those files.
  void FallSilentAfterUploads(int count, const std::string& path = CallScript::kAnyPath) {
    server->FailAfterDoing(Op::kUpload, AERROR::TIMEDOUT, count, path);
    server->OnCall(Op::kInfo, [this](const Call& call) {
      return server->Count(Op::kUpload, call.path) > 0 ? AERROR::TIMEDOUT : AERROR::SUCCESS;
    });
  }

  void AwaitUploadings(int count) {
    EXPECT_TRUE(Eventually([&] { return drive->CountUploadings() == count; }));
  }

  // Once all is done the server holds exactly this, and the drive shows it.
  void ExpectEverywhere(const Tree& expected) {
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(Summary(server->Content()), Summary(expected));
    EXPECT_EQ(Summary(ReadTree(drive.path())), Summary(expected));
  }

  std::vector<AERROR> EndsOf(const std::string& path) {
    return drive.events().ResultsOf(Event::kEndUpload, path);
  }
  // The errno; 0 when it succeeded.
  int Rename(const std::string& from, const std::string& to) {
    return ErrnoOf(rename((drive / from).c_str(), (drive / to).c_str()));
  }
  int Unlink(const std::string& path) { return ErrnoOf(unlink((drive / path).c_str())); }

  // Long contents as their size and hash, so that a difference can be read.
  static Tree Summary(Tree tree) {
    constexpr size_t kReadable = 40;
    for (auto& [path, content] : tree) {
      if (content.size() <= kReadable) continue;
      content =
          std::to_string(content.size()) + "#" + std::to_string(std::hash<std::string>()(content));
    }
    return tree;
  }
};

}  // namespace test
