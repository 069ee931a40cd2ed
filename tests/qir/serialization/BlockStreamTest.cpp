#include <gmock/gmock.h>

#include <map>
#include <memory>
#include <string>

#include "qir/serialization/BinaryReader.h"
#include "qir/serialization/BlockStreamWriter.h"
#include "qir/serialization/SectionRecord.h"

namespace quiren {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

// Two records whose fields QUIREN_STORED names, so that they can be stored.
struct Point {
  int32_t x = 0;
  uint8_t y = 0;
  bool operator==(const Point&) const = default;
  QUIREN_STORED(x, y)
};

struct Drawing {
  std::string name;
  std::vector<uint32_t> sizes;
  std::vector<Point> points;
  std::map<uint32_t, std::unique_ptr<Point>> byId;
  QUIREN_STORED(name, sizes, points, byId)
};

using Bytes = std::vector<uint8_t>;

// A block begins with the length of its contents, 4 bytes, then come the contents. Those of a list
// begin with the number of its elements, 8 bytes.
TEST(BlockStreamWriter, EveryValueIsABlock) {
  EXPECT_EQ(ToBytes(uint64_t{5}), (Bytes{8, 0, 0, 0, 5, 0, 0, 0, 0, 0, 0, 0}));
  EXPECT_EQ(ToBytes(Point{-2, 7}), (Bytes{13, 0, 0, 0,                         // the point
                                          4, 0, 0, 0, 0xFE, 0xFF, 0xFF, 0xFF,  // x
                                          1, 0, 0, 0, 7}));                    // y
  EXPECT_EQ(ToBytes(std::vector<Point>{}), (Bytes{8, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}));
  EXPECT_EQ(ToBytes(std::vector<uint32_t>{1, 224, 224, 3}).size(), 4u + 8 + 4 * sizeof(uint32_t));
  EXPECT_EQ(ToBytes(std::string("ab")), (Bytes{10, 0, 0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 'a', 'b'}));
}

// Each block begins with the length of its contents, in four bytes.
TEST(BlockStreamWriter, AppendsNestedBlocksToABuffer) {
  Bytes bytes = {9};
  BlockStreamWriter writer(bytes);
  writer.BeginBlock();
  writer.BeginBlock();
  writer.WriteU8(0x2A);
  writer.EndBlock();
  writer.EndBlock();
  EXPECT_EQ(bytes, (Bytes{9,           // from before
                          5, 0, 0, 0,  // the outer block
                          1, 0, 0, 0,  // the inner block
                          0x2A}));
}

// A Drawing in its stored form.
class StoredDrawing : public testing::Test {
 protected:
  StoredDrawing() {
    Drawing drawing{"house", {1, 2, 3}, {{1, 2}, {-3, 4}}, {}};
    drawing.byId[6] = std::make_unique<Point>(Point{7, 8});
    drawing.byId[5] = std::make_unique<Point>(Point{9, 10});
    bytes_ = ToBytes(drawing);
  }
  Bytes bytes_;
};

TEST_F(StoredDrawing, IsReadBackCompletely) {
  const auto drawing = FromBytes<Drawing>(bytes_);
  ASSERT_TRUE(drawing);
  EXPECT_EQ(drawing->name, "house");
  EXPECT_THAT(drawing->sizes, ElementsAre(1, 2, 3));
  EXPECT_THAT(drawing->points, ElementsAre(Point{1, 2}, Point{-3, 4}));
  EXPECT_THAT(drawing->byId, ElementsAre(Pair(5, testing::Pointee(Point{9, 10})),
                                         Pair(6, testing::Pointee(Point{7, 8}))));
  EXPECT_EQ(ToBytes(*drawing), bytes_);
}

TEST_F(StoredDrawing, CantBeReadIfItsEndIsMissing) {
  for (size_t size = 0; size < bytes_.size(); ++size) {
    EXPECT_FALSE(FromBytes<Drawing>(std::span(bytes_).first(size))) << size;
  }
}

// Changes every byte in turn. A count or length that is larger than the remaining bytes must not
// lead beyond them, or to a large allocation.
TEST_F(StoredDrawing, CanBeReadWithAnyWrongByteWithoutACrash) {
  for (size_t i = 0; i < bytes_.size(); ++i) {
    Bytes damaged = bytes_;
    damaged[i] = 0xFF;
    FromBytes<Drawing>(damaged);
  }

  // The highest byte of the name's length, which has eight bytes and stands behind the lengths of
  // two blocks: the drawing and its name.
  Bytes wrongLength = bytes_;
  wrongLength[4 + 4 + 7] = 0x80;
  EXPECT_FALSE(FromBytes<Drawing>(wrongLength));
}

// The reader calls a hook with each field. The hook can end the reading, as valid or not.
TEST_F(StoredDrawing, AHookCanEndTheReading) {
  std::vector<std::string> names;
  // Reads up to the field `last`, which the hook declares as `valid` or not. Returns whether the
  // reader is valid then.
  const auto read = [&](std::string_view last, bool valid) {
    names.clear();
    BinaryReader reader(bytes_, [&](std::string_view name, const void*) {
      names.emplace_back(name);
      return BinaryReader::HookAnswer{.valid = valid || name != last, .goOn = name != last};
    });
    Drawing drawing;
    reader.Read(drawing);
    EXPECT_EQ(drawing.name, "house");
    EXPECT_THAT(drawing.points, IsEmpty());
    return reader.valid();
  };
  EXPECT_TRUE(read("sizes", /*valid=*/true));
  EXPECT_THAT(names, ElementsAre("name", "sizes"));
  EXPECT_FALSE(read("name", /*valid=*/false));
}

// The lowest 12 bits of the header are the same for all sections. The tag follows.
TEST(SectionRecord, HasItsTagInTheHeader) {
  const SectionRecord section(3000, {1, 2});
  EXPECT_EQ(section.mHeader, 3000u << 12 | 0x5EC);
  EXPECT_EQ(section.GetTag(), 3000u);
}

}  // namespace
}  // namespace quiren
