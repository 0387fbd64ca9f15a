#include "fileview/forms/url_widget.h"

#include <QLabel>
#include <QLineEdit>
#include <QUrl>

#include "widgets/kit/form.h"

namespace {

constexpr int kNoPort = -1;
constexpr int kLastPort = 65535;
constexpr char kAfterScheme[] = "://";

}  // namespace

struct URLWidgetData : OVUIData {
  using OVUIData::OVUIData;

  void setupUi(QWidget* widget) {
    using namespace form;
    Begin(widget, "URLWidget", {478, 26});
    widget->setWindowTitle("URLWidget");
    url_label = PlainLabel("url_label");
    url_label->setText("URL");
    fullurl = Make<QLineEdit>("fullurl");
    fullurl->setAccessibleName("URL");
    QLabel* port_label = PlainLabel("port_label");
    port_label->setText(URLWidget::tr("Port"));
    port = Make<QLineEdit>("port");
    port->setAccessibleName(port_label->text());
    port->setMaxLength(5);
    port->setMaximumWidth(60);
    port->setSizePolicy(QSizePolicy::Maximum, QSizePolicy::Fixed);
    Fill(widget,
         Row("horizontalLayout_2",
             {Row("horizontalLayout", {url_label, fullurl, port_label, port})}),
         0);
  }

  void ShowScheme() { url_label->setText(url.scheme() + kAfterScheme); }

  // Without a host there would be only ":80" to show, and what is typed behind it would be lost.
  void ShowAddress() {
    const QString text = url.toDisplayString();
    if (!url.host().isEmpty()) fullurl->setText(text.section(kAfterScheme, 1));
  }

  // What is no port counts as 0, so that the attempt fails instead of going elsewhere.
  void TakePortField() {
    const int typed = port->text().toInt();
    url.setPort(typed >= kNoPort && typed <= kLastPort ? typed : 0);
  }

  QLabel* url_label;
  QLineEdit* fullurl;
  QLineEdit* port;
  QUrl url;
  int default_port = kNoPort;
  int implied_port = kNoPort;  // Of an edited address that names none.
};

URLWidget::URLWidget(QWidget* parent) : QWidget(parent), data_(new URLWidgetData(this)) {
  d().setupUi(this);
  connect(d().fullurl, &QLineEdit::textEdited, data_, [this] { OnAddressEdited(); });
  connect(d().port, &QLineEdit::textEdited, data_, [this] {
    d().TakePortField();
    if (d().url.host().isEmpty()) d().implied_port = d().url.port();  // The address is yet to come.
    d().ShowAddress();
  });
}

URLWidgetData& URLWidget::d() const { return RecordOf<URLWidgetData>(data_); }

QString URLWidget::protocolScheme() const { return d().url.scheme(); }

QString URLWidget::url() const { return d().url.toString(); }

int URLWidget::port() const { return d().url.port(d().default_port); }

QString URLWidget::fullurl() {
  d().TakePortField();
  return d().url.toDisplayString();
}

void URLWidget::setProtocolScheme(QString scheme) {
  d().url.setScheme(scheme);
  d().ShowScheme();
}

void URLWidget::setUrl(QString url) {
  d().url = QUrl(url, QUrl::TolerantMode);
  d().implied_port = d().url.port();
  if (url.contains(kAfterScheme)) d().fullurl->clear();
  d().ShowAddress();
  d().port->setText(QString::number(d().url.port()));
  d().ShowScheme();
}

void URLWidget::setPort(int port) {
  d().default_port = d().implied_port = port;
  d().port->setText(QString::number(port));
  d().TakePortField();
  d().ShowAddress();
}

void URLWidget::OnAddressEdited() {
  const QString scheme = protocolScheme();
  const QString rest = d().fullurl->text();
  d().url = QUrl((scheme.isEmpty() ? "//" : scheme + kAfterScheme) + rest, QUrl::TolerantMode);
  setProtocolScheme(scheme);
  d().port->setText(QString::number(d().url.port(d().implied_port)));
  emit urlChanged();
}

void URLWidget::focusInEvent(QFocusEvent*) { d().fullurl->setFocus(Qt::OtherFocusReason); }
