#include "filesystem/base/office_rules.h"

#include <algorithm>
#include <initializer_list>

#include "common/text.h"
#include "filesystem/base/exact_path.h"

namespace {

constexpr std::string_view kOwnerPrefix = "~$";
constexpr long long kWordOwnerFileSize = 162;
constexpr long long kOtherOwnerFileSize = 165;

bool HasExtension(std::string_view name, std::initializer_list<std::string_view> extensions) {
  const size_t dot = name.rfind('.');
  return dot != name.npos && std::ranges::any_of(extensions, [&](std::string_view extension) {
           return EqualsIgnoreCase(name.substr(dot + 1), extension);
         });
}

}  // namespace

bool HasTmpExtension(std::string_view name) { return HasExtension(name, {"tmp"}); }

namespace MSOfficeHelper {

bool IsWordProcess(std::string_view process) { return EqualsIgnoreCase(process, "microsoft word"); }

bool IsExcelProcess(std::string_view process) {
  return EqualsIgnoreCase(process, "microsoft excel");
}

bool IsPowerPointProcess(std::string_view process) {
  return EqualsIgnoreCase(process, "microsoft powerpoint");
}

bool IsOfficeProcess(std::string_view process) {
  return IsWordProcess(process) || IsExcelProcess(process) || IsPowerPointProcess(process);
}

bool IsHwpProcess(std::string_view process) { return process == "한컴오피스 한글"; }
bool IsShellProcess(std::string_view process) { return EqualsIgnoreCase(process, "finder"); }
bool IsFSKitProcess(std::string_view process) { return process == "fskit"; }

bool IsWordFileExt(std::string_view name) {
  return HasExtension(name, {"doc", "dot", "wbk", "docx", "docm", "dotx", "dotm", "docb"});
}

bool IsExcelFileExt(std::string_view name) {
  return HasExtension(name, {"xls", "xlt", "xlm", "xlsx", "xlsm", "xltx", "xltm", "xlsb", "xla",
                             "xlam", "xll", "xlw"});
}

bool IsPowerPointFileExt(std::string_view name) {
  return HasExtension(name, {"ppt", "pot", "pps", "pptx", "pptm", "potx", "potm", "ppam", "ppsx",
                             "ppsm", "sldx", "sldm"});
}

bool IsOfficeFileExt(std::string_view name) {
  return IsWordFileExt(name) || IsExcelFileExt(name) || IsPowerPointFileExt(name);
}

bool HasNoExts(std::string_view name) { return name.find('.') == name.npos; }

bool IsOfficeFileWithProcess(std::string_view name, std::string_view process) {
  return IsOfficeProcess(process) && IsOfficeFileExt(name);
}

bool IsDocumentOfProcess(std::string_view name, std::string_view process) {
  return (IsWordProcess(process) && IsWordFileExt(name)) ||
         (IsPowerPointProcess(process) && IsPowerPointFileExt(name)) ||
         (IsExcelProcess(process) && IsExcelFileExt(name));
}

bool IsOfficeTempFilePrefix(std::string_view path) {
  return GetObjectName(path).starts_with(kOwnerPrefix) && IsOfficeFileExt(path);
}

bool IsOfficeTempFileWithProcess(std::string_view path, std::string_view process) {
  return (IsOfficeProcess(process) || IsFSKitProcess(process)) && IsOfficeTempFilePrefix(path);
}

bool IsOfficeLockFileWrite(std::string_view process, std::string_view path, long long size) {
  return IsOfficeTempFilePrefix(path) &&
         (IsDocumentOfProcess(path, process) || IsFSKitProcess(process)) &&
         size == (IsWordFileExt(path) ? kWordOwnerFileSize : kOtherOwnerFileSize);
}

std::string GetOfficeTempFileName(std::string_view path, OwnerName kind) {
  struct Form {
    size_t letters_dropped;
    size_t shortest;  // Of the whole text with the prefix.
  };
  constexpr Form kForms[] = {{0, 0}, {2, 8}, {6, 12}};
  const Form& form = kForms[static_cast<int>(kind)];
  if (path.size() + kOwnerPrefix.size() < form.shortest) return {};

  const size_t name = path.size() - GetObjectName(path).size();
  return std::string(path).replace(name, form.letters_dropped, kOwnerPrefix);
}

}  // namespace MSOfficeHelper
