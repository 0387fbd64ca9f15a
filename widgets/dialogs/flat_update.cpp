#include "widgets/dialogs/flat_update.h"

#include <QApplication>
#include <QCheckBox>
#include <QLabel>
#include <QPushButton>
#include <QTextBrowser>
#include <mutex>
#include <optional>

#include "agent/tscore/tscore.h"
#include "common/guarded.h"
#include "widgets/kit/form.h"
#include "widgets/kit/gui_thread.h"
#include "widgets/kit/web_address.h"
#include "widgets/log_tag.h"
#include "widgets/ovui.h"
#include "widgets/ovui_curl.h"

namespace {

struct Ui_FlatUpdate {
  QLabel* title;
  QLabel* desc;
  QLabel* reltitle;
  QTextBrowser* releasenotes;
  QCheckBox* autoupdate;
  QPushButton* skip;
  QPushButton* remind;
  QPushButton* install;

  void setupUi(QDialog* dialog) {
    using namespace form;
    Begin(dialog, "FlatUpdate", {707, 435});
    QLabel* logo = IconLabel("logo", 64);
    logo->setPixmap(QApplication::windowIcon().pixmap(64, 64));
    title = PlainLabel("title");
    title->setProperty("title", true);
    desc = PlainLabel("desc");
    desc->setWordWrap(true);
    reltitle = PlainLabel("reltitle");
    reltitle->setProperty("bold", true);
    releasenotes = Make<QTextBrowser>("releasenotes");
    releasenotes->setOpenLinks(false);
    QObject::connect(releasenotes, &QTextBrowser::anchorClicked, &OpenWebAddress);
    autoupdate = Make<QCheckBox>("autoupdate");
    skip = Make<QPushButton>("skip");
    remind = Make<QPushButton>("remind");
    install = Make<QPushButton>("install");
    for (QPushButton* button : {skip, remind, install}) button->setAutoDefault(false);

    auto* text = Column("verticalLayout_3",
                        {title, desc, reltitle, releasenotes, autoupdate, Divider("line"),
                         Row("horizontalLayout_2", {skip, remind, install})});
    auto* row =
        Row("horizontalLayout", {Column("verticalLayout_5", {logo, GrowingDown()}), text}, 15);
    Fill(dialog, Column("verticalLayout_2", {Column("verticalLayout", {row})}));
    install->setDefault(true);
  }

  void retranslateUi(QDialog* dialog, const QString& new_version) {
    const QString name = QApplication::applicationName();
    dialog->setWindowTitle(FlatUpdate::tr("%1 Update").arg(name));
    title->setText(QApplication::tr("A new version of %1 is available!").arg(name));
    desc->setText(
        QApplication::tr("%1 %2 is now available - you have %3. Would you like to download it now?")
            .arg(name, new_version, QApplication::applicationVersion()));
    reltitle->setText(FlatUpdate::tr("Release Note:"));
    autoupdate->setText(
        FlatUpdate::tr("Automatically download and install updated version in the future"));
    skip->setText(FlatUpdate::tr("SKIP THIS VERSION"));
    remind->setText(FlatUpdate::tr("REMIND ME LATER"));
    install->setText(FlatUpdate::tr("INSTALL UPDATE"));
  }
};

QString WithMarkerImages(QString notes) {
  constexpr struct {
    const char *kind, *word, *image;
  } kMarkers[] = {{"success", "NEW", "new"},
                  {"info", "IMPROVEMENTS", "improvements"},
                  {"danger", "FIXED", "fixed"}};
  for (const auto& [kind, word, image] : kMarkers) {
    notes.replace(QString(R"(<span class="label label-%1">%2</span>)").arg(kind, word),
                  QString(R"(<img src=":/ovui/%1.png"/>)").arg(image));
  }
  return notes;
}

std::optional<QString> FetchReleaseNotes(const std::string& address, bool beta) {
  QUrl url(QString::fromStdString(address));
  if (!IsWebAddress(url)) return std::nullopt;
  url.setQuery(url.query() +
               QString("&app=%1&os=%2&osver=%3")
                   .arg(QApplication::applicationName(), TSCore::GetUpdateOS().c_str(),
                        TSCore::GetOSVersion().c_str()) +
               (beta ? "&beta=yes" : "") + (IsDarkMode() ? "&theme=dark" : ""));
  OVUICurl curl;
  curl.SetServerURL(url.toEncoded().toStdString());
  const _CURLRTN answer = curl.PerformGet();
  if (!answer.Succeeded()) return std::nullopt;
  return WithMarkerImages(std::string(answer.Body()).c_str());
}

}  // namespace

struct FlatUpdateData : OVUIData, Ui_FlatUpdate {
  FlatUpdateData(QObject* dialog, TSCore* core) : OVUIData(dialog), core(core) {}

  QString version() const { return QString::fromStdString(info.version); }
  QString download_url() const { return QString::fromStdString(info.download_url); }
  QString skipped() const {
    std::lock_guard lock(mutex);
    return skipped_version;
  }

  TSCore* const core;
  _UPDATEINFO info;
  mutable std::mutex mutex;  // A check reads the skipped version on its own thread.
  QString skipped_version;
};

FlatUpdate::FlatUpdate(TSCore* core, QWidget* parent, Qt::WindowFlags flags)
    : QDialog(parent, flags), data_(new FlatUpdateData(this, core)) {
  d().setupUi(this);
  d().retranslateUi(this, {});

  const auto close_with = [this](DialogCode result) {
    done(result);
    emit autoupdate(d().autoupdate->isChecked());
  };
  connect(d().skip, &QPushButton::clicked, data_, [this, close_with] {
    close_with(Rejected);
    emit skip(d().version());
  });
  connect(d().remind, &QPushButton::clicked, data_, [this, close_with] {
    close_with(Rejected);
    emit remind();
  });
  connect(d().install, &QPushButton::clicked, data_, [this, close_with] {
    close_with(Accepted);
    emit update(d().download_url());
  });
}

FlatUpdateData& FlatUpdate::d() const { return RecordOf<FlatUpdateData>(data_); }

void FlatUpdate::SetSkipVersion(QString version) {
  std::lock_guard lock(d().mutex);
  d().skipped_version = version;
}

void FlatUpdate::CheckUpdate(bool update_to_beta) {
  const QPointer self(this);
  TSCore* const core = d().core;
  const std::string skipped = d().skipped().toStdString();

  std::optional<_UPDATEINFO> info;
  RunGuarded(kLogWidgets, "GetUpdateInfo", [&] { info = core->GetUpdateInfo(update_to_beta); });
  PostTo(self, [info](FlatUpdate& dialog) {
    if (info) dialog.d().info = *info;
    dialog.Announce();
  });

  if (!info || info->version.empty() || info->force_update || info->version == skipped) return;
  if (const auto notes = FetchReleaseNotes(info->release_note_url, update_to_beta))
    PostTo(self, [notes](FlatUpdate& dialog) { dialog.d().releasenotes->setHtml(*notes); });
}

void FlatUpdate::Announce() {
  const QString version = d().version();
  if (!version.isEmpty() && d().info.force_update) {
    emit update(d().download_url());
  } else if (version.isEmpty() || version == d().skipped()) {
    emit latest();
  } else {
    d().retranslateUi(this, version);  // First: the host may run the dialog from its handler.
    emit found(version);
  }
}

void FlatUpdate::changeEvent(QEvent* event) {
  if (event->type() == QEvent::LanguageChange) {
    d().retranslateUi(this, d().version());
    TranslateUI();
  }
  QDialog::changeEvent(event);
}

void FlatUpdate::paintEvent(QPaintEvent*) { form::PaintStyled(this); }
