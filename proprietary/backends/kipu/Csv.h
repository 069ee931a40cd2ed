#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Reads and writes tables as comma-separated text, for files that developers read and write. Fields
// aren't quoted, so they can't contain a comma or a line break. A field can hold a list of numbers,
// separated by blanks.

namespace quiren::kipu {

using CsvTable = std::vector<std::vector<std::string>>;

// Appends the file's rows to `table`. Returns false if the file can't be opened.
bool ReadCsv(const std::string& path, CsvTable& table);
// Writes nothing if the file can't be opened, for instance because its directory doesn't exist.
void WriteCsv(const std::string& path, const CsvTable& table);

// Removes the blanks at both ends. A text that consists of blanks stays as it is.
std::string_view TrimBlanks(std::string_view text);

// Returns std::nullopt if an entry of the list isn't a 32-bit number.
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
// {{1, 2}, {3, 4}} becomes "1 2 3 4".
std::string JoinPairs(const std::vector<std::pair<int32_t, int32_t>>& pairs);

// Returns what the path of each written file begins with: a folder, including the slash at its end.
std::string GetKipuLogTmpPath();

}  // namespace quiren::kipu
