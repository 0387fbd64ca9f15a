// A choice among a few colours. The alpha byte of a colour plays no part. GUI thread only.
#pragma once

#include <QPushButton>
#include <deque>

#include "widgets/ovui_data.h"

struct FlatColorPickerButtonData;

// A button in the selected colour; with two colours or more, a click opens the picker below it.
class TS_VISIBLE FlatColorPickerButton : public QPushButton {
  Q_OBJECT

 public:
  explicit FlatColorPickerButton(QWidget* parent = nullptr);

  void AddColor(QRgb color, bool select = false);  // A colour is offered once.
  std::deque<QRgb> GetColors() const;
  QRgb GetSelectedColor() const;  // 0 until one is selected.

 protected slots:
  void OnShowPalette();
  void OnChangeColor(QRgb rgb);

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  FlatColorPickerButtonData& d() const;

  OVUIData* const data_;
};

// The pop-up with the owner's colours, four to a row. It closes on a choice and on a click outside.
class TS_VISIBLE FlatColorPicker : public QWidget {
  Q_OBJECT

 public:
  FlatColorPicker(FlatColorPickerButton* owner, QWidget* parent);
  explicit FlatColorPicker(QWidget* parent = nullptr);  // Without swatches.

 signals:
  void ColorChanged(QRgb rgb);

 protected slots:
  void OnChangeColor(int rgb);

 protected:
  void mousePressEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void focusInEvent(QFocusEvent* event) override;
  void focusOutEvent(QFocusEvent* event) override;
  void paintEvent(QPaintEvent* event) override;

 private:
  void Dismiss();

  OVUIData* const data_;
};
