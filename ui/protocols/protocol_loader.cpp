#include "ui/protocols/protocol_loader.h"

#include "common/module_loader.h"
#include "common/protocol_table.h"
#include "ui/ffi/channel_support.h"
#include "ui/ffi/library_loader.h"
#include "ui/log/ts_log.h"
#include "ui/state/worker.h"

namespace ui {
namespace {

struct Answers {
  int authCode = -1;
  std::optional<QString> authFields, optFields;
};

std::optional<QString> textOf(const std::optional<std::string>& text) {
  return text ? std::optional(QString::fromStdString(*text)) : std::nullopt;
}

Answers askConnector(const std::string& type) {
  ModuleLoadDiag diag;
  const std::unique_ptr<ConnectorLibrary> library = FindModule(type, diag);
  if (!library) {
    const QString path =
        TsLibraryPaths::macLibraryPath(std::string(ModuleOfProtocol(type)).c_str());
    throw std::runtime_error("프로토콜 플러그인 (" + path.toStdString() + "): " + diag.step + " " +
                             diag.detail);
  }
  return {library->AuthType().value_or(-1), textOf(library->AuthForm(type)),
          textOf(library->OptionForm())};
}

QString sizeOf(const std::optional<QString>& text) {
  return QString::number(text ? text->size() : -1) + "B";
}

}  // namespace

PtAuth ptAuthFromCode(int code) {
  using enum PtAuth;
  return code == kAuthNone     ? none
         : code == kAuthOAuth1 ? oauthV1
         : code == kAuthOAuth2 ? oauthV2
         : code == kAuthForm   ? custom
                               : unknown;
}

const char* nameOf(PtAuth auth) {
  constexpr const char* kNames[] = {"none", "oauthV1", "oauthV2", "custom", "unknown"};
  return kNames[static_cast<int>(auth)];
}

ProtocolLoadException::ProtocolLoadException(const QString& type, const QString& message,
                                             std::exception_ptr cause)
    : std::runtime_error(("ProtocolLoadException(" + type + "): " + message +
                          (cause ? "\n  원인: " + errorText(cause) : ""))
                             .toStdString()),
      type(type),
      cause(cause) {}

Task<ProtocolRawSchema> loadProtocolSchema(QString type) {
  const QString module = std::string(ModuleOfProtocol(type.toStdString())).c_str();
  if (module.isEmpty()) {
    throw ProtocolLoadException(type, "매핑표에 없는 프로토콜이다 (protocol_catalog)");
  }
  const Stopwatch watch;
  Answers answers;
  try {
    auto job = [type] { return askConnector(type.toStdString()); };
    answers = co_await runOnWorker(std::move(job));
  } catch (...) {
    const QString path = TsLibraryPaths::macLibraryPath(module);
    TsLog::e("ffi", "폼 스키마 로드 실패 type=" + type + " path=" + path, std::current_exception());
    throw ProtocolLoadException(type, "폼 스키마를 읽지 못했다", std::current_exception());
  }
  ProtocolRawSchema schema{ptAuthFromCode(answers.authCode), answers.authFields, answers.optFields};
  if (schema.auth == PtAuth::unknown) {
    TsLog::d("ffi", "폼 스키마: 모르는 GetAuthType type=" + type +
                        " code=" + QString::number(answers.authCode));
  }
  TsLog::d("ffi", "폼 스키마 로드 type=" + type + " module=" + module +
                      " auth=" + nameOf(schema.auth) + " authFields=" + sizeOf(schema.authFields) +
                      " optFields=" + sizeOf(schema.optFields) + watch.note());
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
