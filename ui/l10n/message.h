// One text in ICU's message syntax, parsed: `{name}`, `{count, plural, one {…} other {…}}` and
// `{when, date, ::yMd}`.
//
// ICU only parses. Its own formatter would group digits, use the locale's minus sign, and pass over
// the one form in a language that has no plural.
#pragma once

#include <QDateTime>
#include <QString>
#include <memory>
#include <span>
#include <variant>
#include <vector>

namespace ui {

struct MessageArgument {
  const char* name;
  std::variant<QString, qint64, QDateTime> value;
};

// How one locale counts and writes dates. Thread-safe.
class LocaleRules {
 public:
  explicit LocaleRules(const QString& locale_name);
  ~LocaleRules();

  // "zero", "one", "two", "few", "many" or "other".
  QString pluralCategory(qint64 count) const;
  // In local time; empty for an invalid time.
  QString formatTime(const QDateTime& time, const QString& skeleton) const;

 private:
  struct Icu;
  const std::unique_ptr<Icu> icu_;
};

class Message {
 public:
  // A piece is a literal text, or inserts an argument, or chooses among forms by an argument.
  struct Piece {
    QString literal;
    QString argument;
    QString skeleton;  // Of a date or time.
    std::vector<std::pair<QString, Message>> forms;
  };

  // Throws std::invalid_argument when the text is malformed.
  static Message parse(const QString& text);

  explicit Message(std::vector<Piece> pieces) : pieces_(std::move(pieces)) {}

  // Arguments are inserted whole and never read as syntax. Throws std::invalid_argument when one
  // that the text names is not given.
  QString format(std::span<const MessageArgument> arguments, const LocaleRules& rules) const;

  const std::vector<Piece>& pieces() const { return pieces_; }

 private:
  std::vector<Piece> pieces_;
};

}  // namespace ui
