#pragma once

#include <QString>
#include <array>

class QCheckBox;
class QHBoxLayout;
class QLabel;
class QLineEdit;
class QPushButton;
class QWidget;

// The controls of the sign-in page.
struct Ui_OVLogin {
  void setupUi(QWidget* page);
  void retranslateUi();

  QHBoxLayout* logo_row;
  QLabel* logo_gif;
  QLabel* logo;
  QLineEdit* email;
  QLineEdit* password;
  QCheckBox* remember;
  QPushButton* login;
  QLabel* label;
  std::array<QPushButton*, 4> social;  // Each is named after its provider.
  QPushButton* cancelButton;
};
