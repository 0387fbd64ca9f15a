#include "widgets/dialogs/flat_about.h"

#include <QApplication>
#include <QLabel>
#include <QTextBrowser>

#include "widgets/kit/form.h"

namespace {

struct FlatAboutData : OVUIData {
  explicit FlatAboutData(QWidget* about) : OVUIData(about) {
    using namespace form;
    Begin(about, "FlatAbout", {707, 435});
    QLabel* logo = IconLabel("logo", 64);
    logo->setPixmap(QApplication::windowIcon().pixmap(64, 64));
    name = PlainLabel("name");
    name->setProperty("title", true);
    copyright = PlainLabel("copyright");
    version = Make<QLabel>("version");
    version->setProperty("bold", true);
    version->setOpenExternalLinks(true);
    auto* webview = Make<QTextBrowser>("webview");
    webview->setOpenExternalLinks(true);
    auto* open_source = Make<QLabel>("open_source");
    open_source->setOpenExternalLinks(true);

    auto* head =
        Row("horizontalLayout", {logo, Column("verticalLayout_4", {name, copyright, version})}, 15);
    auto* rows = Column("verticalLayout",
                        {head, Gap(0, 20), Row("horizontalLayout_3", {webview}), Gap(0, 20),
                         Row("horizontalLayout_4", {GrowingRight(), open_source})});
    Fill(about, Column("verticalLayout_2", {rows}));
    retranslateUi(about);
  }

  void retranslateUi(QWidget* about) {
    about->setWindowTitle(FlatAbout::tr("ABOUT"));
    name->setText(QApplication::applicationName());
    copyright->setText(FlatAbout::tr("Copyright © %1. All rights reserved.").arg(RIGHTS_HOLDER));
    version->setText(FlatAbout::tr("Version %1").arg(QApplication::applicationVersion()));
  }

  QLabel* name;
  QLabel* copyright;
  QLabel* version;
};

}  // namespace

FlatAbout::FlatAbout(QWidget* parent, Qt::WindowFlags flags)
    : QDialog(parent, flags), data_(new FlatAboutData(this)) {}

void FlatAbout::changeEvent(QEvent* event) {
  if (event->type() == QEvent::LanguageChange) {
    RecordOf<FlatAboutData>(data_).retranslateUi(this);
    TranslateUI();
  }
  QDialog::changeEvent(event);
}

void FlatAbout::paintEvent(QPaintEvent*) { form::PaintStyled(this); }

FlatAboutContent::FlatAboutContent(QWidget* parent)
    : FlatBaseContent(FLATBASE_NONE, parent), data_(new FlatAboutData(this)) {}

void FlatAboutContent::changeEvent(QEvent* event) {
  if (event->type() == QEvent::LanguageChange) {
    RecordOf<FlatAboutData>(data_).retranslateUi(this);
    emit titleChanged();
    TranslateUI();
  }
  FlatBaseContent::changeEvent(event);
}
