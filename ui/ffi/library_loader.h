// The native libraries of the bundle, opened by path. Any thread; opening reads the disk.
#pragma once

#include <QString>
#include <optional>
#include <stdexcept>

namespace ui {

struct TsLibraryPaths {
  static QString frameworksFolder();
  // The "lib<stem>.<number>.dylib" with the highest number; without one, a path that doesn't exist.
  static QString macLibraryPath(const QString& stem, const QString& folder = frameworksFolder());
};

// Its text is a report of several lines, with a diagnosis.
class TsLibraryLoadException : public std::runtime_error {
 public:
  // `cause` is the dynamic loader's text; there is none when the file is missing.
  TsLibraryLoadException(QString path, QString purpose, std::optional<QString> cause);

  bool existed() const { return cause.has_value(); }

  const QString path;
  const QString purpose;
  const std::optional<QString> cause;
};

std::optional<int> windowsErrorCodeOf(const QString& text);

// An open library. It is never closed.
class TsLibrary {
 public:
  explicit TsLibrary(void* handle) : handle_(handle) {}

  void* find(const char* symbol) const;    // Null when it has none.
  void* lookup(const char* symbol) const;  // Throws std::runtime_error when it has none.

 private:
  void* handle_;
};

// A function of a library, looked up when it is called: a missing one fails only that call.
template <class Signature>
class NativeFunction {
 public:
  NativeFunction(TsLibrary library, const char* symbol) : library_(library), symbol_(symbol) {}

  template <class... Arguments>
  auto operator()(Arguments... arguments) const {
    return reinterpret_cast<Signature*>(library_.lookup(symbol_))(arguments...);
  }

 private:
  TsLibrary library_;
  const char* symbol_;
};

// These throw TsLibraryLoadException.
TsLibrary openTsLibrary(const QString& path, const QString& purpose);
TsLibrary openTsAgentDll();
TsLibrary openTs3Api();
void probeTsLibraries();

}  // namespace ui
