// How office programs, their documents and their owner files ("~$report.docx") are recognised.
#pragma once

#include <string>
#include <string_view>

namespace MSOfficeHelper {

// Case is ignored in process names, except by IsFSKitProcess.
bool IsWordProcess(std::string_view process);
bool IsExcelProcess(std::string_view process);
bool IsPowerPointProcess(std::string_view process);
bool IsOfficeProcess(std::string_view process);
bool IsHwpProcess(std::string_view process);
bool IsShellProcess(std::string_view process);
bool IsFSKitProcess(std::string_view process);

bool IsWordFileExt(std::string_view name);
bool IsExcelFileExt(std::string_view name);
bool IsPowerPointFileExt(std::string_view name);
bool IsOfficeFileExt(std::string_view name);
bool HasNoExts(std::string_view name);
bool IsOfficeFileWithProcess(std::string_view name, std::string_view process);  // Any, by any.
// The program is the one that such a document belongs to.
bool IsDocumentOfProcess(std::string_view name, std::string_view process);

// An owner file: the last component begins with "~$" and has an Office extension.
bool IsOfficeTempFilePrefix(std::string_view path);
bool IsOfficeTempFileWithProcess(std::string_view path, std::string_view process);
// The process has just completed its owner file, which has a fixed size.
bool IsOfficeLockFileWrite(std::string_view process, std::string_view path, long long size);

// A document's owner file has "~$" in front of its name, or in place of its first letters.
enum class OwnerName { kWhole, kWithoutTwo, kWithoutSix };
// Empty when the path is too short for that form.
std::string GetOfficeTempFileName(std::string_view path, OwnerName kind);

}  // namespace MSOfficeHelper

// The name ends in ".tmp", in any case.
bool HasTmpExtension(std::string_view name);
