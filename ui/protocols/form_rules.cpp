#include "ui/protocols/form_rules.h"

#include <QRegularExpression>
#include <algorithm>

#include "ui/log/ts_log.h"
#include "ui/protocols/form_url.h"
#include "ui/util/log_words.h"

namespace ui {
namespace {

using Match = QRegularExpressionMatch;

struct Patterns {
  QRegularExpression functionHead{R"(function\s+([A-Za-z_$][\w$]*)\s*\([^)]*\)\s*\{)"};
  QRegularExpression handlerName{R"(^on_(.+?)_(stateChanged_int|clicked|urlChanged)$)"};
  QRegularExpression findChildVar{R"x(var\s+(\w+)\s*=\s*ui\.findChild\(\s*"([^"]*)"\s*\))x"};
  QRegularExpression checkedAssign{R"((\w+)\.checked\s*=\s*(true|false))"};
  QRegularExpression schemeAssign{R"((\w+)\.scheme\s*=\s*")"};
  QRegularExpression enabledAssign{R"((\w+)\.enabled\s*=\s*([^;]+);)"};
  QRegularExpression varChecked{R"(^(\w+)\.checked$)"};
  QRegularExpression findChildInline{R"x(^ui\.findChild\(\s*"([^"]*)"\s*\)\.checked$)x"};
  QRegularExpression ifChecked{R"(if\s*\(\s*(\w+)\.checked\s*\))"};
  QRegularExpression setCheckedCall{R"((\w+)\.setChecked\(\s*(true|false)\s*\))"};
  QRegularExpression placeholderAssign{R"((\w+)\.placeholderText\s*=)"};
};

const Patterns& patterns() {
  static const Patterns all;
  return all;
}

std::vector<Match> matchesRule(const QRegularExpression& pattern, const QString& text) {
  std::vector<Match> all;
  for (auto matches = pattern.globalMatch(text); matches.hasNext();) all.push_back(matches.next());
  return all;
}

void note(const QString& line) { TsLog::d("ui", "폼 규칙: " + line); }

// What stands between the brace at `index` and the one that closes it.
std::optional<QString> blockAt(const QString& text, int index) {
  if (index < 0 || index >= text.size() || text[index] != '{') return std::nullopt;
  for (int i = index, depth = 0; i < text.size(); ++i) {
    if (text[i] == '{') ++depth;
    if (text[i] == '}' && --depth == 0) return text.mid(index + 1, i - index - 1);
  }
  return std::nullopt;
}

struct Branches {
  QString then, otherwise;
};

std::optional<Branches> ifElse(const QString& body, int from) {
  const int open = body.indexOf('{', from);
  const std::optional<QString> then = blockAt(body, open);
  if (!then) return std::nullopt;
  const int word = body.indexOf("else", open + then->size() + 2);
  return Branches{*then, word < 0 ? "" : blockAt(body, body.indexOf('{', word)).value_or("")};
}

// The handler of one control's signal.
class Handler {
 public:
  Handler(QString control, QString body, FormRules& rules)
      : control_(std::move(control)), body_(std::move(body)), rules_(rules) {
    for (const Match& match : matchesRule(patterns().findChildVar, body_)) {
      variables_[match.captured(1)] = match.captured(2);
    }
  }

  void parse(const QString& signal) {
    if (signal == "urlChanged") return parseUrlChange();
    if (!parseSchemeSwitch() && !parseDirectEnabling()) parseIfElse(signal);
  }

 private:
  // The control that the match's variable stands for.
  std::optional<QString> keyOf(const Match& match) const {
    const auto found = variables_.find(match.captured(1));
    return found == variables_.end() ? std::nullopt : std::optional(found->second);
  }

  std::optional<QString> otherKeyOf(const Match& match) const {
    return keyOf(match) == control_ ? std::nullopt : keyOf(match);
  }

  void add(FormRule::Kind kind, const QString& target, bool value = false) {
    const FormRule rule{kind, control_, target, value};
    if (std::ranges::find(rules_, rule) == rules_.end()) rules_.push_back(rule);
    found_ = true;
  }

  void skip(const char* why, const QString& more = QString()) const {
    note(why + (" source=" + control_) + more);
  }

  void parseUrlChange() {
    for (const Match& match : matchesRule(patterns().checkedAssign, body_)) {
      if (const auto key = keyOf(match)) add(FormRule::SyncUrlParts, *key);
    }
    if (!found_) skip("urlChanged 핸들러를 해석하지 못했다");
  }

  bool parseSchemeSwitch() {
    const Match match = patterns().schemeAssign.match(body_);
    if (!match.hasMatch()) return false;
    const auto key = keyOf(match);
    key ? add(FormRule::SyncUrlParts, *key) : skip("scheme 을 바꾸는 대상을 못 찾았다");
    return true;
  }

  std::optional<QString> conditionOf(const QString& expression) const {
    const Match variable = patterns().varChecked.match(expression);
    if (variable.hasMatch()) return keyOf(variable);
    const Match direct = patterns().findChildInline.match(expression);
    return direct.hasMatch() ? std::optional(direct.captured(1)) : std::nullopt;
  }

  bool parseDirectEnabling() {
    for (const Match& match : matchesRule(patterns().enabledAssign, body_)) {
      const auto key = otherKeyOf(match);
      if (key && conditionOf(match.captured(2)) == control_) add(FormRule::SetEnabled, *key);
    }
    return found_;
  }

  void parseIfElse(const QString& signal) {
    const QString stays = " (필드는 활성으로 남는다)";
    const Match condition = patterns().ifChecked.match(body_);
    if (!condition.hasMatch()) return skip("조건을 못 찾아 건너뛴다", " event=" + signal + stays);
    if (keyOf(condition) != control_) {
      return skip("조건 변수를 컨트롤로 풀지 못했다", " var=" + condition.captured(1) + stays);
    }
    const std::optional<Branches> branches = ifElse(body_, condition.capturedEnd());
    if (!branches) return skip("분기를 못 읽었다");

    for (const Match& match : matchesRule(patterns().enabledAssign, branches->then)) {
      const auto key = otherKeyOf(match);
      if (key && match.captured(2) == "true") {
        add(FormRule::SetEnabled, *key);
      } else if (key) {
        skip("반전 enabled 는 해석하지 않는다",
             " target=" + *key + " rhs=" + match.captured(2) + " (칸은 활성으로 남는다)");
      }
    }
    for (const Match& match : matchesRule(patterns().setCheckedCall, branches->otherwise)) {
      const auto key = otherKeyOf(match);
      if (key) add(FormRule::SetChecked, *key, match.captured(2) == "true");
    }
    skipAll(patterns().setCheckedCall, branches->then,
            "켜지는 분기의 setChecked 는 해석하지 않는다");
    skipAll(patterns().placeholderAssign, body_, "placeholderText 변경은 해석하지 않는다");
  }

  void skipAll(const QRegularExpression& pattern, const QString& text, const char* why) const {
    for (const Match& match : matchesRule(pattern, text)) {
      skip(why, " target=" + keyOf(match).value_or(match.captured(1)));
    }
  }

  const QString control_, body_;
  FormRules& rules_;
  std::map<QString, QString> variables_;
  bool found_ = false;
};

}  // namespace

QString FormRule::toString() const {
  if (kind == SyncUrlParts) return "SyncUrlParts(" + source + " ↔ " + target + ")";
  if (kind == SetEnabled) return "SetEnabled(" + source + " → " + target + ")";
  return "SetChecked(" + source + " → " + target + " = " + boolText(value) + ")";
}

FormRules parseFormRules(const QString& script) {
  FormRules rules;
  for (const Match& head : matchesRule(patterns().functionHead, script)) {
    const QString name = head.captured(1);
    const std::optional<QString> body = blockAt(script, head.capturedEnd() - 1);
    const Match handler = patterns().handlerName.match(name);
    if (!body) {
      note("함수 본문을 못 읽었다 name=" + name);
    } else if (handler.hasMatch()) {
      Handler(handler.captured(1), *body, rules).parse(handler.captured(2));
    } else {
      note("모르는 이벤트 시그니처라 건너뛴다 name=" + name +
           " (다루는 것: stateChanged_int · clicked · urlChanged)");
    }
  }
  return rules;
}

FormValues applyRules(const FormRules& rules, FormValues values, const QString& changedKey) {
  for (const FormRule& rule : rules) {
    if (rule.source != changedKey) continue;
    const FormValue source = valueAt(values, rule.source);
    if (rule.kind == FormRule::SetChecked && source != FormValue(true)) {
      values[rule.target] = rule.value;
    }
    if (rule.kind != FormRule::SyncUrlParts) continue;
    if (const auto* secure = std::get_if<bool>(&source)) {
      const FormUrl url = parseFormUrl(textFormOf(valueAt(values, rule.target)));
      values[rule.target] = formatFormUrl(withSsl(url, *secure));
    } else if (const auto* text = std::get_if<QString>(&source)) {
      values[rule.target] = parseFormUrl(*text).scheme.endsWith('s');
    }
  }
  return values;
}

std::map<QString, QString> enabledSources(const FormRules& rules) {
  std::map<QString, QString> sources;
  for (const FormRule& rule : rules) {
    if (rule.kind == FormRule::SetEnabled) sources[rule.target] = rule.source;
  }
  return sources;
}

}  // namespace ui
