#include "widgets/controls/flat_color_picker.h"

#include <QGridLayout>
#include <QMouseEvent>
#include <QPointer>
#include <QStyle>
#include <algorithm>
#include <memory>

#include "widgets/controls/flat_radio_button.h"
#include "widgets/kit/form.h"

namespace {

constexpr int kSwatchesInRow = 4;

struct FlatColorPickerData : OVUIData {
  using OVUIData::OVUIData;

  QPointer<FlatColorPickerButton> owner;
};

}  // namespace

struct FlatColorPickerButtonData : OVUIData {
  using OVUIData::OVUIData;

  QRgb selected = 0;
  std::deque<QRgb> colors;
  std::unique_ptr<FlatColorPicker> picker;  // The last one opened; as a window it has no parent.
};

FlatColorPickerButton::FlatColorPickerButton(QWidget* parent)
    : QPushButton(" ", parent), data_(new FlatColorPickerButtonData(this)) {
  setFlat(true);
  connect(this, &QPushButton::clicked, this, &FlatColorPickerButton::OnShowPalette);
}

FlatColorPickerButtonData& FlatColorPickerButton::d() const {
  return RecordOf<FlatColorPickerButtonData>(data_);
}

void FlatColorPickerButton::AddColor(QRgb color, bool select) {
  if (std::ranges::count(d().colors, color) == 0) d().colors.push_back(color);
  if (select) OnChangeColor(color);
}

std::deque<QRgb> FlatColorPickerButton::GetColors() const { return d().colors; }

QRgb FlatColorPickerButton::GetSelectedColor() const { return d().selected; }

void FlatColorPickerButton::OnShowPalette() {
  if (d().colors.size() < 2) return;
  d().picker = std::make_unique<FlatColorPicker>(this, nullptr);
  FlatColorPicker* picker = d().picker.get();
  connect(picker, &FlatColorPicker::ColorChanged, this, &FlatColorPickerButton::OnChangeColor);
  picker->move(mapToGlobal(rect().bottomRight()) + QPoint(-picker->width(), 2));
  form::DropShadow(picker, 8, 3);
  picker->raise();
  picker->show();
  picker->setFocus();
}

void FlatColorPickerButton::OnChangeColor(QRgb rgb) {
  d().selected = rgb;
  setStyleSheet(QString("background-color: %1;border: 1px solid %1;").arg(QColor(rgb).name()));
  style()->unpolish(this);
  style()->polish(this);
  update();
}

void FlatColorPickerButton::paintEvent(QPaintEvent* event) {
  form::PaintStyled(this);
  QPushButton::paintEvent(event);
}

FlatColorPicker::FlatColorPicker(QWidget* parent) : FlatColorPicker(nullptr, parent) {}

FlatColorPicker::FlatColorPicker(FlatColorPickerButton* owner, QWidget* parent)
    : QWidget(parent, Qt::Popup | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint),
      data_(new FlatColorPickerData(this)) {
  RecordOf<FlatColorPickerData>(data_).owner = owner;
  form::Begin(this, "FlatColorPicker", {18, 18});
  setFocusPolicy(Qt::StrongFocus);
  setLocale(QLocale(QLocale::English, QLocale::UnitedStates));
  setAttribute(Qt::WA_TranslucentBackground);
  auto* grid = form::Make<QGridLayout>("colors");
  grid->setSpacing(9);
  form::Fill(this, form::Column("verticalLayout_2", {grid}), 9);

  for (QRgb color : owner ? owner->GetColors() : std::deque<QRgb>()) {
    auto* swatch = new FlatRadioButton(this);
    swatch->setProperty("colorslider", true);
    swatch->setProperty("color", color);
    swatch->setText(" ");
    swatch->setAccessibleName(QColor(color).name());
    swatch->setStyleSheet(QString("background-color: %1;").arg(QColor(color).name()));
    swatch->setChecked(color == owner->GetSelectedColor());
    grid->addWidget(swatch, grid->count() / kSwatchesInRow, grid->count() % kSwatchesInRow);
    connect(swatch, &FlatRadioButton::clicked, data_,
            [this, color] { OnChangeColor(static_cast<int>(color)); });
  }
  adjustSize();
}

void FlatColorPicker::OnChangeColor(int rgb) {
  emit ColorChanged(static_cast<QRgb>(rgb));
  Dismiss();
}

void FlatColorPicker::Dismiss() {
  close();
  if (const auto& owner = RecordOf<FlatColorPickerData>(data_).owner) owner->setFocus();
}

void FlatColorPicker::mousePressEvent(QMouseEvent* event) { event->accept(); }

void FlatColorPicker::mouseReleaseEvent(QMouseEvent* event) {
  if (!rect().contains(event->pos())) Dismiss();
}

void FlatColorPicker::focusInEvent(QFocusEvent*) {}

void FlatColorPicker::focusOutEvent(QFocusEvent*) {
  if (isAncestorOf(focusWidget()) && focusWidget() != this) return;  // A swatch has it now.
  if (isVisible() && !rect().contains(mapFromGlobal(QCursor::pos()))) Dismiss();
}

void FlatColorPicker::paintEvent(QPaintEvent*) { form::PaintStyled(this); }
