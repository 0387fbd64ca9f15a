#include "ui/screens/drives/drive_rows.h"

#include <gtest/gtest.h>

#include "tests/support/qt_support.h"
#include "ui/l10n/app_localizations.h"

namespace ui {
namespace {

using enum DriveState;

const AppLocalizations& englishTexts() {
  static const AppLocalizations texts = lookupAppLocalizations({"en"});
  return texts;
}

QString lines(const DriveList& drives, const QString& query, const QStringList& recent) {
  QStringList lines;
  for (const DriveRowItem& item : buildDriveRows(drives, query, recent)) {
    lines << (item.drive ? item.drive->name
                         : '[' + driveHeaderOf(item, englishTexts()).header + ']');
  }
  return lines.join(' ');
}

template <class Entries>
QString wordsOf(const Entries& entries) {
  QStringList words;
  for (const auto& entry : entries) {
    if constexpr (requires { entry.startsGroup; }) {
      if (entry.startsGroup) words << "|";
    }
    words << entry.key.section('.', -1);
  }
  return words.join(' ');
}

TEST(DriveRows, AreGroupedSortedAndSearched) {
  DriveList drives;
  for (const char* name : {"b", "alpha", "Alpha", "Web", "e", "f", "g", "h"}) {
    drives.push_back({.id = name, .name = name, .type = "sftp"});
  }
  drives[0].state = disconnecting;
  drives[4].state = connected;
  drives[5].type = "webdav";
  const QStringList recent = {"#h", "#e", "#gone", "#g"};
  EXPECT_EQ(lines(drives, "", recent),
            "[Mounted 1] e [Unmounting 1] b [Not mounted 6] Alpha alpha f g h Web");
  drives.push_back({.id = "i", .name = "i", .state = connecting});
  EXPECT_EQ(lines(drives, " ", recent),
            "[Mounted 1] e [Mounting 1] i [Unmounting 1] b [Recently used 2] h g "
            "[Not mounted 4] Alpha alpha f Web");
  EXPECT_EQ(lines(drives, " WEB ", recent), "[Not mounted 2] f Web");
}

TEST(DriveRows, ShowStateFailureAndButtons) {
  MountFailure unmount = MountFailure::backend(-5);
  unmount.ofUnmount = true;
  const MountFailure copy{.code = 7, .command = "add_drive", .kind = MountFailureKind::command};
  const struct {
    DriveState state;
    std::optional<MountFailure> failure;
    const char* shown;
  } cases[] = {
      {disconnected, {}, "Not mounted; WebDAV · ann; browse connect"},
      {connecting, {}, "Mounting; WebDAV · ann; browse"},
      {connected, {}, "Mounted; WebDAV · ann; browse open disconnect"},
      {disconnecting, {}, "Unmounting; WebDAV · ann; browse"},
      {disconnected, MountFailure::backend(-1), "Failed; Access Denied.; browse log retry"},
      {connecting, MountFailure::backend(-3), "Mounting; Connection error.; browse"},
      {connected, unmount, "Mounted; Could not unmount. Mount Error.; browse open disconnect"},
      {connected, copy, "Mounted; Could not duplicate the drive. (code 7); browse open disconnect"},
  };
  for (const auto& [state, failure, shown] : cases) {
    const DriveRowView row = driveRowOf({.type = "dav", .state = state, .accountLabel = "ann"},
                                        {failure}, englishTexts());
    EXPECT_EQ(row.status + "; " + row.subtitle + "; " + wordsOf(row.buttons), shown);
  }
  EXPECT_EQ(wordsOf(driveRowOf({.isLocal = true}, {}, englishTexts()).buttons), "connect");
  const DriveFacts refused{.failure = copy, .signInRefused = true};
  EXPECT_EQ(
      driveRowOf({.state = connected}, refused, englishTexts()).subtitle,
      "Could not duplicate the drive. (code 7)\n" + englishTexts().mountErrorSignInRejected());
}

TEST(DriveRows, ATeamDriveSaysWhatIsToBeDone) {
  Drive drive{.itemType = DriveItemType::team, .teamModified = true};
  const auto told = [&](AccountRole role) {
    return driveRowOf(drive, {.role = role}, englishTexts()).actionNeeded;
  };
  const AccountRole maintainer{.multiUser = true, .maintainer = true}, member{.multiUser = true};
  EXPECT_EQ(told(maintainer), "Publish");
  drive.isPublished = true;
  EXPECT_EQ(told(maintainer), "Settings changed after publishing — publish again");
  EXPECT_EQ(told(member), "Set up your credentials before mounting");
  drive.teamModified = false;
  EXPECT_EQ(told(maintainer), "");
}

TEST(DriveRows, TheMostTellingPartOfAFailureIsShown) {
  const AppLocalizations& texts = englishTexts();
  const auto with_reason = [](int code) {
    MountFailure failure = MountFailure::backend(code, "said");
    failure.reason = FskitMountFailureReason::mountTimeout;
    return failure;
  };
  MountFailure unregistered = with_reason(-110);
  unregistered.extensionNotRegistered = true;
  const std::pair<MountFailure, QString> cases[] = {
      {with_reason(-18), texts.mountErrorServerCertInvalid()},
      {with_reason(-110), texts.mountErrorFskitDisabled("Tessara")},
      {unregistered, texts.fskitNotRegisteredBody("Tessara")},
      {with_reason(-5), texts.mountErrorMountTimeout()},
      {MountFailure::backend(-5, "said"), "said"},
      {MountFailure::backend(-7), "No available drive letter."},
      {MountFailure::backend(-100), "Tessara is not initialized."},
      {MountFailure::backend(-9), "Mount failed (code -9)."},
      {MountFailure::of(MountFailureKind::transport), texts.mountFailedNoResponse()},
      {MountFailure::of(MountFailureKind::busy), texts.mountBusy()},
  };
  for (const auto& [failure, text] : cases) EXPECT_EQ(mountFailureText(texts, failure), text);
  EXPECT_EQ(mountFailureText(texts, with_reason(-18), "sftp"), hostKeyText(texts));
  const DriveFacts facts{.failure = with_reason(-5), .localDiskUnsupported = true};
  EXPECT_EQ(driveRowOf({.type = "localdisk"}, facts, texts).subtitle,
            texts.localDiskUnsupportedBody());
  EXPECT_EQ(driveRowOf({.type = "dav"}, facts, texts).failureTooltip,
            texts.mountErrorMountTimeout() + "\n\nsaid");
}

TEST(DriveRows, TheMenuFollowsStateAndRole) {
  constexpr auto team = DriveItemType::team;
  constexpr AccountRole alone{}, member{true, false}, maintainer{true, true};
  const Drive changed{.itemType = team, .isPublished = true, .teamModified = true};
  const std::tuple<Drive, AccountRole, const char*> cases[] = {
      {{.state = connected}, alone, "open | edit duplicate | log"},
      {{}, member, "edit duplicate delete | log"},
      {{.itemType = team}, maintainer, "publish | edit duplicate delete | log"},
      {changed, maintainer, "republish unpublish | edit | log"},
      {changed, member, "edit | log"},
      {{.state = connected, .itemType = team, .isPublished = true, .teamCanUnpublish = false},
       maintainer,
       "open | edit | log"},
  };
  for (const auto& [drive, role, menu] : cases) {
    EXPECT_EQ(wordsOf(driveRowOf(drive, {.role = role}, englishTexts()).menu), menu);
  }
}

TEST(DriveRows, TheGaugeTellsTheFreeSpaceOfANearlyEmptyDrive) {
  constexpr qint64 kGB = 1 << 30;
  EXPECT_EQ(quotaOf({50 * kGB, 1000 * kGB}, englishTexts()),
            (QuotaView{"950 / 1000 GB", 0.95, "warning"}));
  EXPECT_EQ(quotaOf({2018 * kGB, 2048 * kGB}, englishTexts()).text, "2 TB free");
  EXPECT_EQ(quotaOf({5, 0}, englishTexts()), (QuotaView{"0 B free", 0, "brand"}));
}

}  // namespace
}  // namespace ui
