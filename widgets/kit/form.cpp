#include "widgets/kit/form.h"

#include <QFrame>
#include <QGraphicsDropShadowEffect>
#include <QLabel>
#include <QPainter>
#include <QPropertyAnimation>
#include <QStyleOption>
#include <QTextDocument>

namespace form {
namespace {

template <class Box>
Box* MakeBox(const char* name, std::initializer_list<Item> items, int spacing) {
  auto* box = Make<Box>(name);
  box->setSpacing(spacing);
  box->setContentsMargins(0, 0, 0, 0);
  for (const Item& item : items) {
    if (auto* widget = std::get_if<QWidget*>(&item)) box->addWidget(*widget);
    if (auto* layout = std::get_if<QLayout*>(&item)) box->addLayout(*layout);
    if (auto* spacer = std::get_if<QSpacerItem*>(&item)) box->addItem(*spacer);
  }
  return box;
}

}  // namespace

QVBoxLayout* Column(const char* name, std::initializer_list<Item> items, int spacing) {
  return MakeBox<QVBoxLayout>(name, items, spacing);
}

QHBoxLayout* Row(const char* name, std::initializer_list<Item> items, int spacing) {
  return MakeBox<QHBoxLayout>(name, items, spacing);
}

QWidget* Fill(QWidget* widget, QLayout* layout, int margin) {
  layout->setContentsMargins(margin, margin, margin, margin);
  widget->setLayout(layout);
  return widget;
}

QSpacerItem* Gap(int width, int height) {
  return new QSpacerItem(width, height, width ? QSizePolicy::Fixed : QSizePolicy::Minimum,
                         height ? QSizePolicy::Fixed : QSizePolicy::Minimum);
}

QSpacerItem* GrowingRight(int width, int height) {
  return new QSpacerItem(width, height, QSizePolicy::Expanding, QSizePolicy::Minimum);
}

QSpacerItem* GrowingDown(int width, int height) {
  return new QSpacerItem(width, height, QSizePolicy::Minimum, QSizePolicy::Expanding);
}

QFrame* Divider(const char* name) {
  auto* line = Make<QFrame>(name);
  line->setFrameStyle(int{QFrame::HLine} | int{QFrame::Sunken});
  return line;
}

QLabel* PlainLabel(const char* name) {
  auto* label = Make<QLabel>(name);
  label->setTextFormat(Qt::PlainText);
  return label;
}

QLabel* IconLabel(const char* name, int side) {
  auto* label = Make<QLabel>(name);
  label->setFixedSize(side, side);
  label->setScaledContents(true);
  return label;
}

QString Wrappable(QString text) {
  constexpr int kLongestWord = 40;
  constexpr QChar kZeroWidthSpace(0x200b);
  int length = 0;
  for (int place = 0; place < text.size(); ++place) {
    const QChar next = text[place];
    if (next.isSpace() || next == '/') length = -1;  // It wraps there by itself.
    if (++length <= kLongestWord || next.isLowSurrogate() || next.isMark()) continue;
    text.insert(place++, kZeroWidthSpace);
    length = 1;
  }
  return text;
}

QString Literally(const QString& text) {
  const QString shown = Wrappable(text);
  return Qt::mightBeRichText(text) ? Qt::convertFromPlainText(shown, Qt::WhiteSpaceNormal) : shown;
}

void Begin(QWidget* widget, const char* name, QSize size) {
  if (widget->objectName().isEmpty()) widget->setObjectName(name);
  widget->resize(size);
}

void DropShadow(QWidget* widget, int blur_radius, int offset) {
  auto* shadow = new QGraphicsDropShadowEffect(widget);
  shadow->setBlurRadius(blur_radius);
  shadow->setOffset(offset);
  widget->setGraphicsEffect(shadow);
}

void Animate(QWidget* widget, const char* property, const QVariant& end, int ms,
             QEasingCurve::Type curve) {
  auto* animation = new QPropertyAnimation(widget, property, widget);
  animation->setEndValue(end);
  animation->setDuration(ms);
  animation->setEasingCurve(curve);
  animation->start(QAbstractAnimation::DeleteWhenStopped);
}

void PaintStyled(QWidget* widget) {
  QStyleOption option;
  option.initFrom(widget);
  QPainter painter(widget);
  painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
  widget->style()->drawPrimitive(QStyle::PE_Widget, &option, &painter, widget);
}

}  // namespace form
