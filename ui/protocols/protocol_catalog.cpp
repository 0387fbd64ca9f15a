#include "ui/protocols/protocol_catalog.h"

#include <QFileInfo>
#include <QRegularExpression>

#include "common/protocol_table.h"
#include "ui/ffi/library_loader.h"

namespace ui {

std::optional<ProtocolNotice> protocolNoticeOf(const QString& type) {
  return type == "pikpak" ? std::optional(ProtocolNotice::pikpakPassword) : std::nullopt;
}

bool isRcloneBackend(const QString& type) {
  return ModuleOfProtocol(type.toStdString()) == "rclone_bridge";
}

QString hideBackendName(const QString& text, const QString& replacement) {
  static const QRegularExpression address(
      R"([a-zA-Z][a-zA-Z0-9+.\-]*://\S+|[a-zA-Z0-9\-]+(?:\.[a-zA-Z0-9\-]+)+(?:/\S*)?)");
  static const QRegularExpression word(R"(\brclone\b)", QRegularExpression::CaseInsensitiveOption);
  QString result;
  int done = 0;
  for (auto tokens = address.globalMatch(text); tokens.hasNext();) {
    const QRegularExpressionMatch token = tokens.next();
    result += text.mid(done, token.capturedStart() - done).split(word).join(replacement);
    result += token.captured();
    done = token.capturedEnd();
  }
  return result + text.mid(done).split(word).join(replacement);
}

bool isProtocolInstalled(const QString& type) {
  const std::string module(ModuleOfProtocol(type.toStdString()));
  return !module.empty() && QFileInfo::exists(TsLibraryPaths::macLibraryPath(module.c_str()));
}

}  // namespace ui
