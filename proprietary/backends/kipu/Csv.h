#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Functions that read and write tables as comma-separated text, for files that developers read and
// write. Fields aren't quoted, so they mustn't contain a comma or a line break. A field can hold a
// list of numbers, separated by blanks.

namespace quiren::kipu {

using CsvTable = std::vector<std::vector<std::string>>;

// Appends the file's rows to `table`, but leaves out an empty field at the end of a row. Returns
// false if the file can't be opened.
bool ReadCsv(const std::string& path, CsvTable& table);
// Writes the table to a file. Does nothing if the file can't be opened, for instance because its
// folder doesn't exist.
void WriteCsv(const std::string& path, const CsvTable& table);

// Removes the blanks at both ends. A text that consists of blanks stays as it is.
std::string_view TrimBlanks(std::string_view text);

// Returns the numbers in a text such as "1 16 16 32", or std::nullopt if one of them isn't a 32-bit
// number.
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
// Returns all numbers of the pairs as one list: {{1, 2}, {3, 4}} becomes "1 2 3 4".
std::string JoinPairs(const std::vector<std::pair<int32_t, int32_t>>& pairs);

// Returns the folder for files that developers read. It is a setting, which has to end with a
// slash.
std::string GetKipuLogTmpPath();

}  // namespace quiren::kipu
