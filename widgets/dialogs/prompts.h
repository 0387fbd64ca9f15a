// Modal prompts for a secret that was not stored. An empty title or label keeps the usual one.
// `Retrieve` gives the answers as UTF-8; when the prompt is cancelled it returns false and leaves
// them as they were. GUI thread only.
#pragma once

#include <QDialog>
#include <string>

#include "widgets/ovui_data.h"

class TS_VISIBLE OVPassphrase : public QDialog {
  Q_OBJECT

 public:
  static bool Retrieve(QWidget* parent, QString title, QString text, std::string& passphrase);

  OVPassphrase(QString title, QString text, QWidget* parent = nullptr);

  QString passphrase() const;

 private:
  OVUIData* const data_;
};

class TS_VISIBLE OVUserPassword : public QDialog {
  Q_OBJECT

 public:
  static bool Retrieve(QWidget* parent, QString user_label, QString password_label,
                       std::string& user, std::string& password);

  OVUserPassword(QString user_label, QString password_label, QWidget* parent = nullptr);

  QString user() const;
  QString password() const;

 private:
  OVUIData* const data_;
};
