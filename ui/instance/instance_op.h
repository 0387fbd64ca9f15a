// What a later start may ask of the running instance, and its form on the instance socket.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace ui {

struct InstanceOp {
  enum class Kind { show, quit, fileLockList };

  const char* name() const;
  bool operator==(const InstanceOp&) const = default;

  Kind kind;
  std::string path;  // Of a file-lock list; never empty there.
};

struct InstanceShow : InstanceOp {
  InstanceShow() : InstanceOp{Kind::show} {}
};
struct InstanceQuit : InstanceOp {
  InstanceQuit() : InstanceOp{Kind::quit} {}
};
struct InstanceFileLockList : InstanceOp {
  explicit InstanceFileLockList(std::string path)
      : InstanceOp{Kind::fileLockList, std::move(path)} {}
};

// One line, without its line feed.
std::string encodeInstanceOp(const InstanceOp& op);
std::optional<InstanceOp> decodeInstanceOp(std::string_view line);

// "/tmp/<product>_<USER>_INST", while no other user has taken it.
std::string instanceSocketName(const std::string& product = "Tessara3");

}  // namespace ui
