#include "ui/ffi/library_loader.h"

#include <dlfcn.h>

#include <QFileInfo>
#include <QRegularExpression>
#include <filesystem>

#include "common/path.h"
#include "platform/process.h"

namespace ui {
namespace {

QStringList diagnosis(const QString& cause) {
  const std::optional<int> code = windowsErrorCodeOf(cause);
  if (code == 193) {
    return {
        "  진단: ERROR_BAD_EXE_FORMAT(193) — 아키텍처 불일치. x64 프로세스가 x86 DLL 을 "
        "열었습니다(루트의 tsagentdll.dll 은 ts3cmd 용 x86 입니다).",
        "  조치: x64\\ 폴더에 x64 빌드(step 0 산출)가 있는지 확인하세요."};
  }
  if (code == 126) {
    return {
        "  진단: ERROR_MOD_NOT_FOUND(126) — 파일은 있으나 의존 DLL(libzmq.dll · jsoncpp.dll · "
        "VC 런타임)을 못 찾았습니다.",
        "  조치: 의존 DLL 이 같은 x64\\ 폴더에 있는지 확인하세요 "
        "(scripts/win_release/link_dev_libs.ps1)."};
  }
  if (cause.contains("@executable_path")) {
    return {
        "  진단: 의존 dylib 이 @executable_path/../Frameworks/ 로 참조됩니다. 이 경로는 실행 "
        "파일 기준으로 풀리므로, 실행 파일 옆 Frameworks 에 의존 dylib 이 함께 있어야 합니다.",
        "  조치: 앱 번들에 의존 dylib 을 동봉하세요 (phase 17 패키징). UI 툴킷의 테스트 호스트 "
        "안에서는 이 라이브러리를 로드할 수 없습니다."};
  }
  return {"  조치: 아키텍처(arm64/x86_64) 일치 · 코드 서명 · 의존 라이브러리를 확인하세요."};
}

std::string report(const QString& path, const QString& purpose,
                   const std::optional<QString>& cause) {
  QStringList lines{purpose + " 를 로드하지 못했습니다.", "  경로: " + path};
  if (cause) {
    lines << "  파일 존재: 예"
          << "  원인: " + *cause << diagnosis(*cause);
  } else {
    lines << "  파일 존재: 아니오"
          << "  원인: 해당 경로에 파일이 없습니다."
          << "  조치: 앱 번들의 Frameworks 에 동봉됐는지 확인하세요 (" +
                 TsLibraryPaths::frameworksFolder() + " — 개발은 scripts/link_dev_frameworks.sh).";
  }
  return lines.join('\n').toStdString();
}

}  // namespace

QString TsLibraryPaths::frameworksFolder() {
  return QString::fromStdString(ParentPath(ParentPath(platform::ExecutablePath()))) + "/Frameworks";
}

QString TsLibraryPaths::macLibraryPath(const QString& stem, const QString& folder) {
  const QRegularExpression pattern("^lib" + QRegularExpression::escape(stem) +
                                   "\\.([0-9]+)\\.dylib\\z");
  const QString none = folder + "/lib" + stem + ".<major>.dylib";
  QString best = none;
  long long highest = -1;
  try {
    for (const auto& entry : std::filesystem::directory_iterator(folder.toStdString())) {
      const QString name = QString::fromStdString(entry.path().filename());
      bool numbered = false;
      const long long number = pattern.match(name).captured(1).toLongLong(&numbered);
      if (!numbered || number <= highest) continue;
      highest = number;
      best = folder + "/" + name;
    }
  } catch (const std::filesystem::filesystem_error&) {
    return none;
  }
  return best;
}

TsLibraryLoadException::TsLibraryLoadException(QString path, QString purpose,
                                               std::optional<QString> cause)
    : std::runtime_error(report(path, purpose, cause)),
      path(std::move(path)),
      purpose(std::move(purpose)),
      cause(std::move(cause)) {}

std::optional<int> windowsErrorCodeOf(const QString& text) {
  bool found = false;
  const int code = QRegularExpression("error code (\\d+)").match(text).captured(1).toInt(&found);
  return found ? std::optional(code) : std::nullopt;
}

void* TsLibrary::find(const char* symbol) const { return dlsym(handle_, symbol); }

void* TsLibrary::lookup(const char* symbol) const {
  if (void* address = find(symbol)) return address;
  throw std::runtime_error(std::string("Failed to look up the symbol ") + symbol);
}

TsLibrary openTsLibrary(const QString& path, const QString& purpose) {
  if (!QFileInfo(path).isFile()) throw TsLibraryLoadException(path, purpose, std::nullopt);
  void* handle = dlopen(path.toStdString().c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!handle) throw TsLibraryLoadException(path, purpose, QString(dlerror()));
  return TsLibrary(handle);
}

TsLibrary openTsAgentDll() {
  return openTsLibrary(TsLibraryPaths::macLibraryPath("tsagentdll"),
                       "libtsagentdll (채널 A — tsagent 통신)");
}

TsLibrary openTs3Api() {
  return openTsLibrary(TsLibraryPaths::macLibraryPath("ts3api"),
                       "libts3api (채널 B — ts3svc 직결)");
}

void probeTsLibraries() {
  openTsAgentDll();
  openTs3Api();
}

}  // namespace ui
