#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "proprietary/backends/kipu/Csv.h"

namespace quiren::kipu {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Developers write such files by hand, so the reader forgives blanks around fields, a comma at the
// end of a row, and the line ends of Windows.
TEST(Csv, ReadsAndWritesTables) {
  const std::string path = testing::TempDir() + "kipu-" + std::to_string(getpid()) + ".csv";
  std::ofstream(path) << " OP Index , Tile Shape,\r\na,,b\n\n   ,x y \n";
  CsvTable table;
  ASSERT_TRUE(ReadCsv(path, table));
  // The empty line becomes an empty row. A field that consists of blanks keeps them.
  EXPECT_THAT(table, ElementsAre(ElementsAre("OP Index", "Tile Shape"), ElementsAre("a", "", "b"),
                                 IsEmpty(), ElementsAre("   ", "x y")));
  std::filesystem::remove(path);
  EXPECT_FALSE(ReadCsv(path, table));  // the file doesn't exist any more

  WriteCsv(path, {{"a", "b"}, {}, {"c"}});
  std::ostringstream text;
  text << std::ifstream(path).rdbuf();
  EXPECT_EQ(text.str(), "a,b\n\nc\n");
  std::filesystem::remove(path);
}

TEST(Csv, ListsOfNumbersAreReadAsTheyAreWritten) {
  EXPECT_EQ(JoinInts(std::vector<int32_t>{-4, 7}), "-4 7");
  EXPECT_EQ(JoinPairs({{0, 1}, {2, 0}}), "0 1 2 0");
  EXPECT_THAT(ParseIntList("-4  7 ").value(), ElementsAre(-4, 7));
  EXPECT_THAT(ParseIntList("  ").value(), IsEmpty());
  // Texts with anything but 32-bit numbers and blanks are refused.
  for (const char* text : {"NA", "1 x", "1x", "4000000000", "1,2"}) {
    EXPECT_FALSE(ParseIntList(text)) << text;
  }
}

}  // namespace
}  // namespace quiren::kipu
