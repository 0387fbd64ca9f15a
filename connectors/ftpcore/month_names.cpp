#include "connectors/ftpcore/month_names.h"

#include <string>
#include <unordered_map>

#include "common/text.h"

namespace _FTP {
namespace {

// The odd ones are Russian and Polish names whose bytes some server has taken for Latin-1.
constexpr std::string_view kNamesOfMonth[] = {
    "jan jän janv gen ene sty ÿíâ tammi sau",
    "feb féb fév fev févr fevr fbro lut ôåâ helmi vas febr",
    "mar mrz mär märz mars mrs mzo ìàð mrt maalis kov márc",
    "apr avr avril ab abr kwi àïð huhti bal ápr",
    "may mai mag maj ìàé mei touko maí geg máj",
    "jun june juni juin giu cze èþí kesä jún bir",
    "jul july juli juil jui lug lip èþë heinä júl lie",
    "aug aoû août aout ago agto sie àâã elo avg ág rgp",
    "sep sept set sbre wrz ñåí syys rgs szept",
    "oct okt ott obre paź paz pa¼ paÅº pa\u009f îêò out loka spa",
    "nov nbre lis íîÿ marras nóv lap",
    "dec dez déc dic dbre gru äåê joulu des grd",
};

std::unordered_map<std::string, int> MakeTable() {
  std::unordered_map<std::string, int> table;
  int month = 0;
  for (const std::string_view names : kNamesOfMonth) {
    ++month;
    for (const std::string& name : tokenize(names, ' ')) {
      table.emplace(name, month);
      // Some servers glue the month's number to its name, counted from 1 or from 0.
      for (const int number : {month, month - 1}) {
        table.emplace(name + string_format("%02d", number), month);
        table.emplace(name + std::to_string(number % 10), month);
      }
    }
  }
  return table;
}

}  // namespace

std::optional<int> MonthByName(std::string_view word) {
  static const std::unordered_map<std::string, int> table = MakeTable();
  if (word.ends_with('.')) word.remove_suffix(1);
  const auto found = table.find(AsciiLower(word));
  if (found == table.end()) return std::nullopt;
  return found->second;
}

}  // namespace _FTP
