#include "ui/protocols/protocol_loader.h"

#include "common/aerror.h"
#include "common/control/result_codes.h"
#include "common/module_loader.h"
#include "common/protocol.h"
#include "common/protocol_table.h"
#include "ui/ffi/channel_support.h"
#include "ui/ffi/library_loader.h"
#include "ui/log/ts_log.h"
#include "ui/protocols/protocol_catalog.h"
#include "ui/state/worker.h"

namespace ui {
namespace {

struct Exports {
  int auth_code = -1;
  std::optional<QString> auth_fields, opt_fields;
};

Exports ReadSchema(const std::string& type, bool bridged) {
  ModuleLoadDiag diag;
  const std::unique_ptr<Module> module = FindModule(type, diag);
  if (!module) {
    const QString path =
        TsLibraryPaths::macLibraryPath(std::string(ModuleOfProtocol(type)).c_str());
    throw std::runtime_error("프로토콜 플러그인 (" + path.toStdString() + "): " + diag.step + " " +
                             diag.detail);
  }

  Exports exports;
  if (const auto ask = module->Find<plugin_abi::GetAuthType>("GetAuthType")) {
    exports.auth_code = ask();
  }
  if (bridged) {
    if (const auto fill = module->Find<int(const char*, char*, int*)>("GetAuthFieldsForType")) {
      exports.auth_fields = readFields(std::bind_front(fill, type.c_str()));
    }
  } else if (const auto fill = module->Find<plugin_abi::GetAuthFields>("GetAuthFields")) {
    exports.auth_fields = readFields(fill);
  }
  if (const auto fill = module->Find<plugin_abi::GetOptFields>("GetOptFields")) {
    exports.opt_fields = readFields(fill);
  }
  return exports;
}

QString SizeOf(const std::optional<QString>& text) {
  return QString::number(text ? text->size() : -1) + "B";
}

}  // namespace

PtAuth ptAuthFromCode(int code) {
  using enum PtAuth;
  return code == 0   ? none
         : code == 1 ? oauthV1
         : code == 2 ? oauthV2
         : code == 4 ? custom
                     : unknown;
}

const char* nameOf(PtAuth auth) {
  constexpr const char* kNames[] = {"none", "oauthV1", "oauthV2", "custom", "unknown"};
  return kNames[static_cast<int>(auth)];
}

ProtocolLoadException::ProtocolLoadException(const QString& type, const QString& message,
                                             std::exception_ptr cause)
    : std::runtime_error(("ProtocolLoadException(" + type + "): " + message +
                          (cause ? "\n  원인: " + ErrorText(cause) : ""))
                             .toStdString()),
      type(type),
      cause(cause) {}

std::optional<QString> readFields(const std::function<int(char*, int*)>& fill) {
  constexpr int kFirstCapacity = 65536;
  std::string buffer(kFirstCapacity, '\0');
  int length = kFirstCapacity;
  int result = fill(buffer.data(), &length);
  if (result == static_cast<int>(AERROR::INSUFFICIENT_BUFFER) ||
      result == ret_code::kBufferTooSmall) {
    if (length <= kFirstCapacity) length = 2 * kFirstCapacity;
    buffer.assign(length, '\0');
    result = fill(buffer.data(), &length);
  }
  if (result != 0 || length <= 0) return std::nullopt;
  return QString::fromStdString(buffer.substr(0, length));
}

Task<ProtocolRawSchema> loadProtocolSchema(QString type) {
  const QString module = std::string(ModuleOfProtocol(type.toStdString())).c_str();
  if (module.isEmpty()) {
    throw ProtocolLoadException(type, "매핑표에 없는 프로토콜이다 (protocol_catalog)");
  }
  const Stopwatch watch;
  Exports exports;
  try {
    auto job = [type] { return ReadSchema(type.toStdString(), isRcloneBackend(type)); };
    exports = co_await RunOnWorker(std::move(job));
  } catch (...) {
    const QString path = TsLibraryPaths::macLibraryPath(module);
    TsLog::e("ffi", "폼 스키마 로드 실패 type=" + type + " path=" + path, std::current_exception());
    throw ProtocolLoadException(type, "폼 스키마를 읽지 못했다", std::current_exception());
  }
  ProtocolRawSchema schema{ptAuthFromCode(exports.auth_code), exports.auth_fields,
                           exports.opt_fields};
  if (schema.auth == PtAuth::unknown) {
    TsLog::d("ffi", "폼 스키마: 모르는 GetAuthType type=" + type +
                        " code=" + QString::number(exports.auth_code));
  }
  TsLog::d("ffi", "폼 스키마 로드 type=" + type + " module=" + module +
                      " auth=" + nameOf(schema.auth) + " authFields=" + SizeOf(schema.authFields) +
                      " optFields=" + SizeOf(schema.optFields) + watch.note());
  co_return schema;
}

Task<ProtocolSchemas> loadProtocolSchemas(QString type, QString productName,
                                          FormTranslator translator) {
  const ProtocolRawSchema raw = co_await loadProtocolSchema(type);
  const auto parse = [&](const std::optional<QString>& text,
                         const char* name) -> std::shared_ptr<const ProtocolForm> {
    if (!text) return nullptr;
    try {
      return std::make_shared<ProtocolForm>(parseProtocolForm(*text, productName, translator));
    } catch (const FormFormatException& error) {
      TsLog::w("ui", "폼 스키마 파싱 실패 type=" + type + " form=" + name, error);
      return nullptr;
    }
  };
  ProtocolSchemas schemas{raw.auth, parse(raw.authFields, "auth"), parse(raw.optFields, "options")};
  co_return schemas;
}

}  // namespace ui
