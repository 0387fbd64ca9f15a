#include "ui/drives/drive_menu.h"

namespace ui {

const char* nameOf(DriveAction action) {
  constexpr const char* kNames[] = {"open", "disconnect", "browse", "connect",
                                    "log",  "retry",      "more"};
  return kNames[static_cast<int>(action)];
}

const char* nameOf(DriveMenuAction action) {
  constexpr const char* kNames[] = {"open", "publish",   "republish", "unpublish",
                                    "edit", "duplicate", "delete",    "log"};
  return kNames[static_cast<int>(action)];
}

std::vector<DriveAction> driveActionsFor(DriveState state, bool failed, bool isLocal) {
  using enum DriveAction;
  std::vector<DriveAction> actions;
  const auto offer = [&](DriveAction action, bool applies) {
    if (applies) actions.push_back(action);
  };
  offer(browse, !isLocal);
  offer(open, state == DriveState::connected);
  offer(disconnect, state == DriveState::connected);
  offer(connect, state == DriveState::disconnected && !failed);
  offer(log, state == DriveState::disconnected && failed);
  offer(retry, state == DriveState::disconnected && failed);
  offer(more, true);
  return actions;
}

std::vector<std::optional<DriveMenuAction>> driveMenuActions(const Drive& drive,
                                                             const AccountRole& role) {
  using enum DriveMenuAction;
  std::vector<std::optional<DriveMenuAction>> entries;
  const auto offer = [&](DriveMenuAction action, bool applies) {
    if (applies) entries.push_back(action);
  };
  const auto end_group = [&] {
    if (!entries.empty() && entries.back()) entries.emplace_back();
  };
  const bool team = drive.itemType == DriveItemType::team;
  const bool publishes = team && role.maintainer;
  const bool manages = !team || !role.multiUser || role.maintainer;

  offer(open, drive.state == DriveState::connected);
  end_group();
  offer(publish, publishes && !drive.isPublished);
  offer(republish, publishes && drive.isPublished && drive.teamModified);
  offer(unpublish, publishes && drive.isPublished && drive.canUnpublish());
  end_group();
  offer(edit, true);
  offer(duplicate, manages && !(team && drive.isPublished));
  offer(remove, manages && drive.state == DriveState::disconnected && !drive.isPublished);
  end_group();
  offer(log, true);
  return entries;
}

}  // namespace ui
