#include "proprietary/backends/kipu/Csv.h"

#include <algorithm>
#include <charconv>
#include <fstream>

#include "common/TuningKeys.h"

namespace quiren::kipu {

// Appends the rows of a comma-separated file to `table`. Leaves out an empty field at the end of a
// row, and the blanks around each field, unless the field consists of blanks. Returns false if the
// file can't be opened.
bool ReadCsv(const std::string& path, CsvTable& table) {
  std::ifstream file(path);
  if (!file) return false;
  for (std::string line; std::getline(file, line);) {
    std::erase(line, '\r');  // the file may come from Windows
    std::vector<std::string>& row = table.emplace_back();
    for (size_t begin = 0; begin < line.size();) {
      const size_t end = std::min(line.find(',', begin), line.size());
      row.emplace_back(TrimBlanks(std::string_view(line).substr(begin, end - begin)));
      begin = end + 1;
    }
  }
  return true;
}

void WriteCsv(const std::string& path, const CsvTable& table) {
  std::ofstream file(path);
  for (const std::vector<std::string>& row : table) {
    const char* separator = "";
    for (const std::string& field : row) {
      file << separator << field;
      separator = ",";
    }
    file << '\n';
  }
}

std::string_view TrimBlanks(std::string_view text) {
  const size_t first = text.find_first_not_of(' ');
  return first == text.npos ? text : text.substr(first, text.find_last_not_of(' ') - first + 1);
}

// Returns the numbers in a text such as "1 16 16 32". Returns std::nullopt if the text contains
// anything but 32-bit numbers and blanks.
std::optional<std::vector<int32_t>> ParseIntList(std::string_view text) {
  std::vector<int32_t> numbers;
  const char* const end = text.data() + text.size();
  for (const char* position = text.data(); position != end;) {
    if (*position == ' ') {
      ++position;
      continue;
    }
    // A number must end at a blank, or at the end of the text.
    int32_t& number = numbers.emplace_back();
    const auto [next, error] = std::from_chars(position, end, number);
    if (error != std::errc() || (next != end && *next != ' ')) return std::nullopt;
    position = next;
  }
  return numbers;
}

std::string JoinPairs(const std::vector<std::pair<int32_t, int32_t>>& pairs) {
  std::vector<int32_t> numbers;
  for (const auto& [before, after] : pairs) numbers.insert(numbers.end(), {before, after});
  return JoinInts(numbers);
}

std::string GetKipuLogTmpPath() { return tuning::kKIPULogTmpPath.Get(); }

}  // namespace quiren::kipu
