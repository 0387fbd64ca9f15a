#include "connectors/microsoft365/usage_report.h"

#include <algorithm>
#include <charconv>

#include "common/text.h"

namespace SHAREPOINT {
namespace {

using Row = std::vector<std::string>;

// A comma between quotes, as in an owner's name "Doe, Jane", parts no columns.
Row Columns(std::string_view line) {
  Row columns(1);
  bool quoted = false;
  for (const char byte : line) {
    if (byte == '"') {
      quoted = !quoted;
    } else if (byte == ',' && !quoted) {
      columns.emplace_back();
    } else if (byte != '\r') {
      columns.back() += byte;
    }
  }
  return columns;
}

unsigned long long NumberIn(const Row& row, const Row& header, std::string_view title) {
  const size_t index = std::ranges::find(header, title) - header.begin();
  unsigned long long number = 0;
  if (index < std::min(row.size(), header.size())) {
    std::from_chars(row[index].data(), row[index].data() + row[index].size(), number);
  }
  return number;
}

}  // namespace

Usage ParseUsageReport(std::string_view report) {
  const std::vector<std::string> lines = tokenize(report, '\n');
  Usage usage;
  if (lines.empty()) return usage;
  const Row header = Columns(lines[0]);
  for (size_t line = 1; line < lines.size(); ++line) {
    const Row site = Columns(lines[line]);
    usage.total += NumberIn(site, header, "Storage Allocated (Byte)");
    usage.used += NumberIn(site, header, "Storage Used (Byte)");
  }
  return usage;
}

}  // namespace SHAREPOINT
