#pragma once

#include <QWidget>

#include "widgets/ovui_data.h"

struct URLWidgetData;

// The entry for a server's address: its scheme, a field for the rest ("fullurl") and one for the
// port ("port"), which edit one URL from two sides. Form scripts drive it through its properties.
class TS_VISIBLE URLWidget : public QWidget {
  Q_OBJECT
  Q_PROPERTY(QString scheme READ protocolScheme WRITE setProtocolScheme)
  Q_PROPERTY(QString url READ url WRITE setUrl NOTIFY urlChanged)
  Q_PROPERTY(int port READ port WRITE setPort)

 public:
  explicit URLWidget(QWidget* parent = nullptr);

  QString protocolScheme() const;
  QString url() const;
  int port() const;  // The URL's, else the default one.
  // The address to store: with the port that its field shows, where -1 means none, and without a
  // password.
  QString fullurl();

 signals:
  void urlChanged();  // Only when the user edits the address.

 public slots:
  void setProtocolScheme(QString scheme);
  // Its port, or that it has none, outlasts edits that name no other.
  void setUrl(QString url);
  void setPort(int port);  // Also the default one.

 protected:
  void focusInEvent(QFocusEvent* event) override;

 private:
  URLWidgetData& d() const;
  void OnAddressEdited();

  OVUIData* const data_;
};
