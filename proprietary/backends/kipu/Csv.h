#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Tables as comma-separated text, for files that developers read and write. Fields have no quotes:
// they can hold neither a comma nor a line break. A list of numbers in a field is separated by
// blanks.

namespace quiren::kipu {

using CsvTable = std::vector<std::vector<std::string>>;

// Appends the file's rows. False when it can't be opened.
bool ReadCsv(const std::string& path, CsvTable& table);
// Writes nothing when the file can't be opened, for instance because its directory isn't there.
void WriteCsv(const std::string& path, const CsvTable& table);

// Without blanks at both ends. A text of nothing else stays as it is.
std::string_view TrimBlanks(std::string_view text);

// Nothing when something in the list isn't a 32-bit number.
std::optional<std::vector<int32_t>> ParseIntList(std::string_view text);
template <class Numbers>
std::string JoinInts(const Numbers& numbers, char separator = ' ') {
  std::string text;
  for (const auto number : numbers) {
    if (!text.empty()) text += separator;
    text += std::to_string(number);
  }
  return text;
}
std::string JoinPairs(const std::vector<std::pair<int32_t, int32_t>>& pairs);

// Where such files go. A file's name follows directly.
std::string GetKipuLogTmpPath();

}  // namespace quiren::kipu
