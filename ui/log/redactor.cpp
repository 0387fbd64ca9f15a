#include "ui/log/redactor.h"

#include <QRegularExpression>

namespace ui {
namespace {

// Group 1 is the key's opening quote with its escapes, which must close it as well.
constexpr char kKeyPattern[] =
    R"((?<![A-Za-z0-9_\\])((?:\\*")?)()"
    "token|access_token|refresh_token|password|passwd|pwd|secret|client_secret|serial|api_key|"
    "owner|guid|device_guid|session|session_key|ov_session_key|connect_info|protocol_info|"
    "userpassword|keyfile_passphrase|passphrase|secret_key|access_key|access_id|account_id|"
    "application_key|sso|guard|user|device_id|bearer_token|private_key|otp_secret_key|"
    "api_password|pass|user_token|ovuser_token|rclone_session|item_settings|settings|ret_string|"
    "authorizationtoken|reply_to|email|user_info"
    R"()\1(\s*[:=]\s*))";

// One value in a text whose quotes are escaped with `depth` backslashes.
class Value {
 public:
  Value(const QString& text, int start, int depth) : text_(text), start_(start), depth_(depth) {}

  int end() const {
    if (opensEscapedString(start_)) return endOfEscapedString(start_);
    if (isQuote(start_)) return endOfQuoted(start_);
    if (at(start_) == '[') return endOfBrackets('[', ']');
    if (at(start_) == '{') return endOfBrackets('{', '}');
    int end = start_;
    while (end < text_.size() && !QLatin1String(" \t\n\r,;}])&").contains(text_[end])) ++end;
    return end;
  }

  QString mask() const {
    QString quote;
    if (opensEscapedString(start_)) quote = text_.mid(start_, depth_ + 1);
    if (depth_ == 0 && isQuote(start_)) quote = at(start_);
    return quote + "***" + quote;
  }

 private:
  QChar at(int position) const { return position < text_.size() ? text_[position] : QChar(); }
  bool isQuote(int position) const { return at(position) == '"' || at(position) == '\''; }

  bool isEscapedQuote(int position) const {
    if (at(position) != '"') return false;
    int first = position;
    while (first > 0 && text_[first - 1] == '\\') --first;
    return position - first == depth_;
  }

  bool opensEscapedString(int position) const {
    return depth_ > 0 && at(position) == '\\' && isEscapedQuote(position + depth_);
  }

  int endOfEscapedString(int opening) const {
    for (int i = opening + depth_ + 1; i < text_.size(); ++i) {
      if (isEscapedQuote(i)) return i + 1;
    }
    return text_.size();
  }

  int endOfQuoted(int opening) const {
    for (int i = opening + 1; i < text_.size(); ++i) {
      if (text_[i] == text_[opening]) return i + 1;
      if (text_[i] == '\\') ++i;
    }
    return text_.size();
  }

  int endOfBrackets(char opening, char closing) const {
    int level = 0;
    for (int i = start_; i < text_.size();) {
      if (opensEscapedString(i)) {
        i = endOfEscapedString(i);
      } else if (depth_ == 0 && isQuote(i)) {
        i = endOfQuoted(i);
      } else {
        level += (text_[i] == opening) - (text_[i] == closing);
        ++i;
        if (level == 0) return i;
      }
    }
    return text_.size();
  }

  const QString& text_;
  const int start_;
  const int depth_;
};

}  // namespace

QString redactSensitive(const QString& text) {
  static const auto* const keys =
      new QRegularExpression(kKeyPattern, QRegularExpression::CaseInsensitiveOption);
  // A text cut inside a surrogate pair would match nothing at all, and so keep its secrets.
  const QString whole = QStringView(text).isValidUtf16() ? text : QString::fromUtf8(text.toUtf8());
  QString result;
  int done = 0;
  for (auto matches = keys->globalMatch(whole); matches.hasNext();) {
    const QRegularExpressionMatch match = matches.next();
    if (match.capturedStart() < done) continue;
    const Value value(whole, match.capturedEnd(), match.capturedRef(1).count('\\'));
    result += whole.midRef(done, match.capturedEnd() - done) + value.mask();
    done = value.end();
  }
  return done == 0 ? text : result + whole.midRef(done);
}

}  // namespace ui
