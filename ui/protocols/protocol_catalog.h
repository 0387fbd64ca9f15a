// What the interface knows of the storage types beyond common/protocol_table.h.
#pragma once

#include <QString>
#include <optional>

namespace ui {

// What stands above a sign-in form.
enum class ProtocolNotice { pikpakPassword };
std::optional<ProtocolNotice> protocolNoticeOf(const QString& type);

// Whether the outside bridge library serves the type.
bool isRcloneBackend(const QString& type);

// Replaces the bridge's name where it is a word of its own, and no part of an address or file name.
QString hideBackendName(const QString& text, const QString& replacement);

// Whether the bundle holds the type's library. Reads the disk.
bool isProtocolInstalled(const QString& type);

}  // namespace ui
