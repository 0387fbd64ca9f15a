// Asks a connector's library how it signs in, and for its two forms.
#pragma once

#include <memory>

#include "ui/protocols/form_schema.h"
#include "ui/state/task.h"

namespace ui {

enum class PtAuth { none, oauthV1, oauthV2, custom, unknown };
PtAuth ptAuthFromCode(int code);
const char* nameOf(PtAuth auth);
inline bool isOAuth(PtAuth auth) { return auth == PtAuth::oauthV1 || auth == PtAuth::oauthV2; }

struct ProtocolRawSchema {
  PtAuth auth = PtAuth::unknown;
  std::optional<QString> authFields;
  std::optional<QString> optFields;
};

class ProtocolLoadException : public std::runtime_error {
 public:
  ProtocolLoadException(const QString& type, const QString& message,
                        std::exception_ptr cause = nullptr);

  const QString type;
  const std::exception_ptr cause;
};

// On a worker. Only a library with an intact signature is loaded. Throws ProtocolLoadException.
Task<ProtocolRawSchema> loadProtocolSchema(QString type);

// A form is null when the connector has none, or one that can't be read.
struct ProtocolSchemas {
  PtAuth authType = PtAuth::unknown;
  std::shared_ptr<const ProtocolForm> authForm;
  std::shared_ptr<const ProtocolForm> optionsForm;
};

// Throws ProtocolLoadException.
Task<ProtocolSchemas> loadProtocolSchemas(QString type, QString productName,
                                          FormTranslator translator);

// That, in the user's language.
using ProtocolSchemaLoader = std::function<Task<ProtocolSchemas>(QString type)>;

}  // namespace ui
