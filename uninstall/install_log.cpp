// The log that the installer shares. It is root's, so a shell writes it; what varies is handed to
// that as parameters, never as a piece of the script.
#include <sstream>

#include "common/text.h"
#include "uninstall/uninstaller.h"

namespace uninstall {
namespace {

constexpr char kLogs[] = "/Library/Logs/";

constexpr char kAppend[] = R"(mkdir -p "$1" && printf '%s\n' "$2" >> "$1/install.log")";

constexpr char kAdopt[] = R"(old="$1/install.log" new="$2/install.log"
[ -f "$old" ] && [ ! -L "$old" ] || exit 0
if mkdir -p "$2" && touch "$new" && cat "$old" "$new" > "$new.adopt" && mv -f "$new.adopt" "$new"
then
  chmod 644 "$new"; rm -f "$old"; rmdir "$1" 2> /dev/null
  echo moved
else
  rm -f "$new.adopt"
  exit 1
fi)";

}  // namespace

void uninstaller::appendInstallLog(const std::string& text) {
  const std::tm time = now();
  char stamp[32] = "";
  std::strftime(stamp, sizeof stamp, "%Y-%m-%dT%H:%M:%S%z", &time);
  run.RunQuiet(AsRoot({"/bin/sh", "-c", kAppend, "sh", kLogs + p.App,
                       "[" + std::string(stamp) + "] uninstall.tool: " + text}));
}

// Earlier versions kept it under the SDK's name.
void uninstaller::adoptOldInstallLog() {
  if (p.App == p.SDK) return;
  const std::string old = kLogs + p.SDK;
  const Outcome outcome = run.Run(AsRoot({"/bin/sh", "-c", kAdopt, "sh", old, kLogs + p.App}));
  if (!outcome.ok()) {
    appendInstallLog("옛 설치 기록 " + old + "/install.log 를 옮기지 못했다 -- 그대로 둔다 (" +
                     outcome.error + ")");
  } else if (Trimmed(outcome.output) == "moved") {
    appendInstallLog("[설치 기록 옮김] " + old + "/install.log 의 내용을 이 파일 앞에 붙였다");
  }
}

std::string firewallRemoveLogLine(const std::string& path, const Outcome& outcome) {
  std::string line =
      "방화벽 규칙 지우기 " + path + (outcome.ok() ? ": rc=0" : ": 실패(" + outcome.error + ")");
  std::istringstream output(outcome.output);
  const char* separator = " · ";
  for (std::string word; output >> word; separator = " ") line += separator + word;
  return line;
}

}  // namespace uninstall
