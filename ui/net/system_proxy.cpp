#include "ui/net/system_proxy.h"

#include <QFileInfo>
#include <QHash>
#include <QRegularExpression>

#include "platform/process.h"
#include "ui/net/proxy_rules.h"
#include "ui/state/worker.h"

namespace ui {

Task<std::optional<SystemProxy>> readSystemProxy() {
  return runOnWorker([]() -> std::optional<SystemProxy> {
    constexpr char kTool[] = "/usr/sbin/scutil";
    if (!QFileInfo::exists(kTool)) return std::nullopt;
    const platform::ToolResult result = platform::RunTool(
        kTool, {"--proxy"}, platform::kNoToolTimeout, {}, platform::Streams::kOutputOnly);
    if (result.status < 0) throw std::runtime_error("scutil could not be started");
    if (result.status != 0) return std::nullopt;
    return parseScutilProxy(QString::fromStdString(result.output));
  });
}

std::optional<SystemProxy> parseScutilProxy(const QString& text) {
  const QRegularExpression exception(R"(^\d+\s*:\s*(.+)$)"), setting(R"(^(\w+)\s*:\s*(.+)$)");
  SystemProxy proxy;
  QHash<QString, QString> values;
  bool in_exceptions = false;
  for (const QString& untrimmed : text.split('\n')) {
    const QString line = untrimmed.trimmed();
    if (line.startsWith("ExceptionsList")) {
      in_exceptions = true;
    } else if (in_exceptions) {
      in_exceptions = line != "}";
      if (const auto match = exception.match(line); match.hasMatch()) {
        proxy.bypass << match.captured(1);
      }
    } else if (const auto match = setting.match(line); match.hasMatch()) {
      values[match.captured(1)] = match.captured(2);
    }
  }
  const auto proxy_of = [&](const QString& scheme) -> std::optional<QString> {
    bool has_port = false;
    const int port = values[scheme + "Port"].toInt(&has_port);
    const QString host = values[scheme + "Proxy"];
    if (values[scheme + "Enable"] != "1" || host.isEmpty() || !has_port) return std::nullopt;
    return hostPort(host, port);
  };
  proxy.http = proxy_of("HTTP");
  proxy.https = proxy_of("HTTPS");
  return proxy.http || proxy.https ? std::optional(proxy) : std::nullopt;
}

}  // namespace ui
