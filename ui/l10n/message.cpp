#include "ui/l10n/message.h"

#include <unicode/datefmt.h>
#include <unicode/messagepattern.h>
#include <unicode/plurrule.h>
#include <unicode/timezone.h>

#include <algorithm>
#include <map>
#include <mutex>
#include <stdexcept>

namespace ui {
namespace {

icu::UnicodeString toIcu(const QString& text) {
  return {reinterpret_cast<const char16_t*>(text.utf16()), text.size()};
}

QString fromIcu(const icu::UnicodeString& text) {
  return QString::fromUtf16(text.getBuffer(), text.length());
}

[[noreturn]] void fail(const QString& what) { throw std::invalid_argument(what.toStdString()); }

Message readMessage(const icu::MessagePattern& pattern, int start);

// The argument whose opening brace is the part at `start`.
Message::Piece readArgument(const icu::MessagePattern& pattern, int start) {
  const auto text_of = [&](int part) {
    return fromIcu(pattern.getSubstring(pattern.getPart(part)));
  };
  const int end = pattern.getLimitPartIndex(start);
  const UMessagePatternArgType type = pattern.getPart(start).getArgType();
  Message::Piece piece{.argument = text_of(start + 1)};
  if (type == UMSGPAT_ARG_TYPE_PLURAL) {
    for (int form = start + 2; form < end; form = pattern.getLimitPartIndex(form + 1) + 1) {
      if (pattern.getPartType(form + 1) != UMSGPAT_PART_TYPE_MSG_START)
        fail("only plural categories choose a form of " + piece.argument);
      piece.forms.emplace_back(text_of(form), readMessage(pattern, form + 1));
    }
  } else if (type == UMSGPAT_ARG_TYPE_SIMPLE && start + 3 < end) {
    piece.skeleton = text_of(start + 3).section("::", 1);
  } else if (type != UMSGPAT_ARG_TYPE_NONE) {
    fail("unknown kind of argument " + piece.argument);
  }
  return piece;
}

// The message, or form of one, that opens with the part at `start`.
Message readMessage(const icu::MessagePattern& pattern, int start) {
  std::vector<Message::Piece> pieces;
  const int end = pattern.getLimitPartIndex(start);
  int written = pattern.getPart(start).getLimit();
  for (int index = start + 1; index <= end; ++index) {
    const icu::MessagePattern::Part& part = pattern.getPart(index);
    if (part.getType() == UMSGPAT_PART_TYPE_REPLACE_NUMBER) continue;  // "#" is a plain character.
    if (part.getIndex() > written) {
      pieces.push_back(
          {fromIcu(pattern.getPatternString().tempSubStringBetween(written, part.getIndex()))});
    }
    if (part.getType() == UMSGPAT_PART_TYPE_ARG_START) {
      pieces.push_back(readArgument(pattern, index));
      index = pattern.getLimitPartIndex(index);
    }
    written = pattern.getPart(index).getLimit();
  }
  return Message(std::move(pieces));
}

const Message& chooseForm(const Message::Piece& piece, qint64 count, const LocaleRules& rules) {
  const auto form = [&](const QString& category) -> const Message* {
    for (const auto& [name, message] : piece.forms) {
      if (name == category) return &message;
    }
    return nullptr;
  };
  const Message* chosen = count == 0 ? form("zero") : count == 1 ? form("one") : nullptr;
  if (!chosen) {
    const QString category = rules.pluralCategory(count);
    chosen = form(category == "two" ? "few" : category);
  }
  return chosen ? *chosen : *form("other");  // The parser insists on that one.
}

}  // namespace

struct LocaleRules::Icu {
  icu::Locale locale;
  std::unique_ptr<icu::PluralRules> plural;
  std::mutex mutex;
  // By skeleton. Made on first use: most screens show no date, and making one takes milliseconds.
  std::map<QString, std::unique_ptr<icu::DateFormat>> dates;
};

LocaleRules::LocaleRules(const QString& locale_name) : icu_(std::make_unique<Icu>()) {
  UErrorCode error = U_ZERO_ERROR;
  icu_->locale = icu::Locale(locale_name.toUtf8().constData());
  icu_->plural.reset(icu::PluralRules::forLocale(icu_->locale, error));
  if (U_FAILURE(error)) fail("no plural rules for " + locale_name);
}

LocaleRules::~LocaleRules() = default;

QString LocaleRules::pluralCategory(qint64 count) const {
  return fromIcu(icu_->plural->select(static_cast<double>(count)));
}

QString LocaleRules::formatTime(const QDateTime& time, const QString& skeleton) const {
  if (!time.isValid()) return {};
  const std::lock_guard lock(icu_->mutex);
  std::unique_ptr<icu::DateFormat>& format = icu_->dates[skeleton];
  if (!format) {
    UErrorCode error = U_ZERO_ERROR;
    format.reset(icu::DateFormat::createInstanceForSkeleton(toIcu(skeleton), icu_->locale, error));
    if (!format) fail("no date format " + skeleton);
    // Qt applies the zone: ICU reads it once and would miss a change.
    format->setTimeZone(*icu::TimeZone::getGMT());
  }
  const qint64 wall_clock = time.toMSecsSinceEpoch() + time.toLocalTime().offsetFromUtc() * 1000LL;
  icu::UnicodeString text;
  return fromIcu(format->format(static_cast<UDate>(wall_clock), text));
}

Message Message::parse(const QString& text) {
  UErrorCode error = U_ZERO_ERROR;
  const icu::MessagePattern pattern(toIcu(text), nullptr, error);
  if (U_FAILURE(error)) fail("malformed message: " + text);
  return readMessage(pattern, 0);
}

QString Message::format(std::span<const MessageArgument> arguments,
                        const LocaleRules& rules) const {
  QString text;
  for (const Piece& piece : pieces_) {
    if (piece.argument.isEmpty()) {
      text += piece.literal;
      continue;
    }
    const auto argument = std::ranges::find_if(arguments, [&](const MessageArgument& given) {
      return piece.argument == QLatin1String(given.name);
    });
    if (argument == arguments.end()) fail("no argument " + piece.argument);
    if (const auto* number = std::get_if<qint64>(&argument->value)) {
      text += piece.forms.empty() ? QString::number(*number)
                                  : chooseForm(piece, *number, rules).format(arguments, rules);
    } else if (const auto* time = std::get_if<QDateTime>(&argument->value)) {
      text += rules.formatTime(*time, piece.skeleton);
    } else {
      text += std::get<QString>(argument->value);
    }
  }
  return text;
}

}  // namespace ui
