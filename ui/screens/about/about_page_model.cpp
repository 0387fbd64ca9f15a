#include "ui/screens/about/about_page_model.h"

#include "ui/about/update_dialog.h"
#include "ui/auth/auth_api.h"
#include "ui/desktop/desktop.h"
#include "ui/l10n/localization_scope.h"
#include "ui/shell/tone.h"
#include "ui/shell/unopened_place.h"

namespace ui {
namespace {

constexpr int kShownNotes = 3;

ReleaseItemView itemView(ReleaseNoteKind kind, const QString& text, const AppLocalizations& texts) {
  switch (kind) {
    case ReleaseNoteKind::added:
      return {texts.aboutReleaseKindAdded(), tone::kSuccess, text};
    case ReleaseNoteKind::improved:
      return {texts.aboutReleaseKindImproved(), tone::kBrand, text};
    case ReleaseNoteKind::fixed:
      return {texts.aboutReleaseKindFixed(), tone::kDanger, text};
    default:
      return {texts.aboutReleaseKindEtc(), tone::kMuted, text};
  }
}

ReleaseNoteView noteView(const ReleaseNote& note, const AppLocalizations& texts) {
  std::vector<ReleaseItemView> items;
  for (const auto& [kind, lines] : note.sections) {
    for (const QString& line : lines) items.push_back(itemView(kind, line, texts));
  }
  return {.key = aboutReleaseNoteKey(note.version),
          .version = note.version,
          .beta = note.beta,
          .meta = texts.aboutReleaseBuild(note.buildText(), note.releasedAt),
          .summary = note.summary.value_or(""),
          .items = toVariantList(items)};
}

}  // namespace

QString aboutReleaseNoteKey(const QString& version) { return "about.releaseNote." + version; }

AboutPageModel::AboutPageModel(Needs needs) : needs_(needs) {
  needs_.check.follow(this, [this] {
    needs_.check.ask();
    emit checkChanged();
  });
  needs_.history.watch(this, &AboutPageModel::notesChanged);
  needs_.history.ask();
  connect(&needs_.l10n, &LocalizationScope::changed, this, &AboutPageModel::checkChanged);
}

QString AboutPageModel::version() const { return kAppVersion; }

UpdateCheckResult AboutPageModel::checkResult() const {
  return needs_.check.state().value.value_or(UpdateUnknown());
}

UpdateLineView AboutPageModel::updateLine() const {
  const AppLocalizations& texts = needs_.l10n.texts();
  const UpdateCheckResult result = checkResult();
  if (const auto* offer = std::get_if<UpdateOffer>(&result)) {
    return {.key = "about.updateAvailable",
            .text = texts.aboutUpdateAvailable(offer->latest, offer->current),
            .offer = true,
            .beta = offer->beta};
  }
  if (std::holds_alternative<UpdateUnknown>(result)) return {};
  return {.key = "about.upToDate", .text = texts.aboutUpToDate()};
}

QVariantList AboutPageModel::notes() const {
  const std::optional<ReleaseHistory>& history = needs_.history.state().value;
  if (!history) return {};
  QVariantList shown;
  for (const ReleaseNote& note : history->notes) {
    if (shown.size() == kShownNotes) break;
    shown << QVariant::fromValue(noteView(note, needs_.l10n.texts()));
  }
  return shown;
}

bool AboutPageModel::moreNotes() const {
  const std::optional<ReleaseHistory>& history = needs_.history.state().value;
  return history && history->notes.size() > kShownNotes;
}

void AboutPageModel::download() const {
  const UpdateCheckResult result = checkResult();
  if (const auto* offer = std::get_if<UpdateOffer>(&result)) {
    spawn(startUpdateDownload(needs_.desktop, *offer, needs_.dialogs, needs_.l10n.texts()));
  }
}

void AboutPageModel::openLicenses() const {
  const AppLocalizations& texts = needs_.l10n.texts();
  const QString url = needs_.flavor.ssoServer + "/license/";
  spawn(tellPlaceUnlessOpened(needs_.desktop.openExternalUrl(url), url, texts.aboutOpenSource(),
                              needs_.dialogs, texts));
}

void AboutPageModel::openAllNotes() const {
  const std::optional<ReleaseHistory>& history = needs_.history.state().value;
  if (history)
    spawn(openReleaseNotes(needs_.desktop, history->url, needs_.dialogs, needs_.l10n.texts()));
}

}  // namespace ui
