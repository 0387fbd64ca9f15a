#include "ui/instance/instance_op.h"

#include "common/json_of.h"
#include "common/places.h"
#include "common/text.h"

namespace ui {

const char* InstanceOp::name() const {
  if (kind == Kind::fileLockList) return "filelocklist";
  return kind == Kind::show ? "show" : "quit";
}

std::string encodeInstanceOp(const InstanceOp& op) {
  if (op.kind != InstanceOp::Kind::fileLockList) return op.name();
  return JsonOf({{"op", op.name()}, {"path", op.path}}).ToText();
}

std::optional<InstanceOp> decodeInstanceOp(std::string_view line) {
  const std::string text = Trimmed(line);
  if (text == "show") return InstanceShow();
  if (text == "quit") return InstanceQuit();
  const JsonObject request = JsonObject::Parse(text).value_or(JsonObject());
  const auto path = request.Find("path");
  if (request.TextAt("op") != "filelocklist" || !path || !path->IsText() ||
      std::string(*path).empty()) {
    return std::nullopt;
  }
  return InstanceFileLockList(*path);
}

std::string instanceSocketName(const std::string& product) {
  return GetSocketPath(product + "_" + OrEmpty(getenv("USER")) + "_INST");
}

}  // namespace ui
