// Builds a widget's form: named controls in named layouts, written in the order they stand on the
// screen. Style sheets, the dynamic help and hosts find controls by these names.
//
//   form::Fill(dialog, form::Column("column", {label = form::Make<QLabel>("label"), buttons}));
#pragma once

#include <QBoxLayout>
#include <QEasingCurve>
#include <QIcon>
#include <QLocale>
#include <QVariant>
#include <QWidget>
#include <initializer_list>
#include <utility>
#include <variant>

class QFrame;
class QLabel;

namespace form {

inline constexpr int kSpacing = 6;
inline constexpr int kMargin = 11;

// The layout that takes the object, or the parent among `arguments`, owns it.
template <class T, class... Arguments>
T* Make(const char* name, Arguments&&... arguments) {
  auto* object = new T(std::forward<Arguments>(arguments)...);
  object->setObjectName(name);
  return object;
}

using Item = std::variant<QWidget*, QLayout*, QSpacerItem*>;

// Both without margins.
QVBoxLayout* Column(const char* name, std::initializer_list<Item> items, int spacing = kSpacing);
QHBoxLayout* Row(const char* name, std::initializer_list<Item> items, int spacing = kSpacing);

// Gives `widget` its layout, with that margin on all sides. Returns `widget`.
QWidget* Fill(QWidget* widget, QLayout* layout, int margin = kMargin);

QSpacerItem* Gap(int width, int height);
QSpacerItem* GrowingRight(int width = 40, int height = 0);
QSpacerItem* GrowingDown(int width = 0, int height = 0);

QFrame* Divider(const char* name);     // A sunken horizontal line.
QLabel* PlainLabel(const char* name);  // Never takes its text for markup.
QLabel* IconLabel(const char* name, int side);

// `text` with places at which a label can wrap a word that is too long for it, such as a file name.
QString Wrappable(QString text);
// The same for a label that guesses whether its text is markup: it shows as it stands.
QString Literally(const QString& text);

// The first step of every form: its name, unless the widget has one, and its designed size.
void Begin(QWidget* widget, const char* name, QSize size);

void DropShadow(QWidget* widget, int blur_radius, int offset);

// Takes a property from its present value to `end`, in place of an animation that still runs.
void Animate(QWidget* widget, const char* property, const QVariant& end, int ms,
             QEasingCurve::Type curve);

// Lets a subclass of a plain widget show the background and border that the style sheets give it.
void PaintStyled(QWidget* widget);

}  // namespace form
