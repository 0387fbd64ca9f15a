#include "ui/ffi/library_loader.h"

#include <gmock/gmock.h>

#include "tests/support/support.h"
#include "ui/state/tests/loop.h"

namespace ui {
namespace {

using testing::HasSubstr;
using testing::ThrowsMessage;

TEST(LibraryPaths, TakesTheHighestNumberOfExactlyThatStem) {
  const test::TempDir folder;
  for (const char* name : {"liba+b.1.dylib", "liba+b.10.dylib", "liba+b.9.dylib", "libaab.11.dylib",
                           "liba+b.12.dylib.sig", "libc.dylib"}) {
    test::WriteFile(folder / name, "");
  }
  const QString path = folder.path().c_str();
  EXPECT_EQ(TsLibraryPaths::macLibraryPath("a+b", path), path + "/liba+b.10.dylib");
  EXPECT_EQ(TsLibraryPaths::macLibraryPath("c", path), path + "/libc.<major>.dylib");
  EXPECT_EQ(TsLibraryPaths::macLibraryPath("c", "/none"), "/none/libc.<major>.dylib");
}

TEST(LibraryLoader, TellsAMissingFileFromOneThatIsRefused) {
  const test::TempDir folder;
  const auto open = [&] { openTsLibrary((folder / "lib").c_str(), "libx"); };
  EXPECT_THAT(open, ThrowsMessage<TsLibraryLoadException>(HasSubstr("파일 존재: 아니오")));
  test::WriteFile(folder / "lib", "no library");
  EXPECT_THAT(open, ThrowsMessage<TsLibraryLoadException>(
                        HasSubstr("파일 존재: 예\n  원인: " + folder / "lib")));
  EXPECT_THAT(TsLibraryLoadException("p", "x", "error code 193").what(), HasSubstr("BAD_EXE"));
}

TEST(LibraryLoader, AMissingFunctionFailsOnlyItsCall) {
  const NativeFunction<int()> missing(openTs3Api(), "TS3_NONE");
  EXPECT_THAT(missing, ThrowsMessage<std::runtime_error>(HasSubstr("TS3_NONE")));
}

}  // namespace
}  // namespace ui
