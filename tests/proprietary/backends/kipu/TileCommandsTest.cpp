#include <gmock/gmock.h>

#include <cstring>
#include <numeric>
#include <random>

#include "host/platform/LogRecords.h"
#include "host/platform/Properties.h"
#include "proprietary/backends/kipu/MemCtrl.h"
#include "proprietary/backends/kipu/TileCommands.h"
#include "proprietary/backends/kipu/platform/Buffers.h"
#include "proprietary/platforms/devices/kipu/PatternWrapper.h"
#include "tests/support/KipuRuntime.h"

namespace quiren::kipu {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using Bytes = std::vector<uint8_t>;

uint32_t GetVolume(const Shape& shape) {
  return std::accumulate(shape.begin(), shape.end(), 1u, std::multiplies<>());
}

// Calls `visit` with each position in a block.
template <class Visit>
void ForEachPosition(const Shape& block, const Visit& visit) {
  Shape position(block.size());
  for (uint32_t i = 0; i < GetVolume(block); ++i) {
    uint32_t rest = i;
    for (size_t d = block.size(); d-- > 0; rest /= block[d]) position[d] = rest % block[d];
    visit(position);
  }
}

// Returns the index of the element at `position` in a buffer with the extents `pitch`.
uint32_t GetIndex(const Shape& pitch, const Shape& position) {
  uint32_t index = 0;
  for (size_t d = 0; d < pitch.size(); ++d) index = index * pitch[d] + position[d];
  return index;
}

Shape Add(Shape a, const Shape& b) {
  for (size_t d = 0; d < a.size(); ++d) a[d] += b[d];
  return a;
}

// Fills buffers, records commands in a batch, and plays them on the simulated KIPU.
class TileCommandsTest : public testing::Test {
 protected:
  TileCommandsTest() { host::TakeLogRecords(); }
  ~TileCommandsTest() override { host::ResetSystemProperties(); }

  // Adds a buffer with the content `bytes`. Returns its id, which is also its index in `buffers`.
  Id AddBuffer(Bytes bytes) {
    const Id id = buffers.size();
    Status status = 0;
    const Buffer buffer =
        Own(clCreateBufferVYK(config->context.get(), kOperandBuffer, bytes.size(), nullptr, &status,
                              ("GI_" + std::to_string(id)).c_str()));
    memory.SetMemoryObject(id, MakeMemoryObject(MemoryObject::kDram, bytes.size(), buffer));
    buffers.push_back(std::move(bytes));
    return id;
  }

  // Runs all recorded commands on the content of `buffers`, which then has the results. Returns
  // false on failure.
  bool Play() {
    using namespace platforms::kipu_dev;  // NOLINT: only here

    // Load the commands as a pattern, whose arguments have the names of the buffers.
    std::map<uint32_t, std::string> names;
    for (size_t i = 0; i < buffers.size(); ++i) names[i] = "GI_" + std::to_string(i);
    const Bytes pattern = test::FinishPattern(*config);
    static const auto player = KIPUPlayer::Open(nullptr);
    static const auto engine = KIPUEngineBinding::Open(nullptr);
    const auto wrapper =
        PatternWrapper::Create(*player, engine, pattern.data(), pattern.size(), names);
    if (!wrapper) return false;

    // Copy the buffers to the KIPU's memory, run the pattern, and copy them back.
    std::vector<std::shared_ptr<const KIPUMemory>> places;
    for (size_t i = 0; i < buffers.size(); ++i) {
      places.push_back(KIPUMemory::Allocate(engine, buffers[i].size()));
      std::memcpy(places[i]->GetHost(), buffers[i].data(), buffers[i].size());
      if (!places[i]->Flush()) return false;
      if (wrapper->HasArgument(i) && !wrapper->SetIOBuffer(i, *places[i])) return false;
    }
    if (!wrapper->Play()) return false;
    for (size_t i = 0; i < buffers.size(); ++i) {
      if (!places[i]->Invalidate()) return false;
      std::memcpy(buffers[i].data(), places[i]->GetHost(), buffers[i].size());
    }
    return true;
  }

  const std::optional<KIPURuntimeConfig> config = KIPURuntimeConfig::Create(test::OpenKipu(), 0);
  const NetworkInfo network;
  MemCtrl memory{network, *config};
  std::vector<std::string> names;  // of the recorded commands
  TileCommands commands{*config->batch, memory, &names};
  std::vector<Bytes> buffers;  // the contents of the buffers, by their ids
};

// Describes a copy of the extents `block` from one buffer to another. The pitches are the
// extents of the two buffers, and the offsets tell where the block lies in them.
DmaCopyOp MakeCopy(Id from, const Shape& fromPitch, const Shape& fromOffset, Id to,
                   const Shape& toPitch, const Shape& toOffset, const Shape& block,
                   uint32_t elementBytes) {
  DmaCopyOp copy;
  copy.srcHandle = from;
  copy.dstHandle = to;
  copy.srcPitch = fromPitch;
  copy.dstPitch = toPitch;
  copy.srcOffset = fromOffset;
  copy.dstOffset = toOffset;
  copy.srcShape = copy.dstShape = copy.copyShape = block;
  copy.elementBytes = elementBytes;
  return copy;
}

// A command for a copy has up to four dimensions, and names the unit that copies: the GLSU, which
// is the KIPU's own copy unit, or DMA. This test looks at the commands, and doesn't run them.
TEST_F(TileCommandsTest, CopiesMergeDimensionsAndChooseTheCopyUnit) {
  // Replace the runtime's function that records a command by one that stores its parameters.
  static std::vector<std::vector<uint32_t>> seen;
  seen.clear();
  const auto original =
      clBatchCopyBufferAdvanceVYK.Redirect([](ClBatch*, uint32_t, const void* command, uint32_t,
                                              ClBatchEvent* const*, ClBatchEvent**, const char*) {
        const auto& copy = *static_cast<const CopyRectCommand*>(command);
        const auto list = [](const uint32_t* four) { return std::vector(four, four + 4); };
        seen = {{copy.mode},
                list(copy.region),
                list(copy.sourceOrigin),
                list(copy.targetOrigin),
                {copy.sourceRowPitch, copy.sourceSlicePitch, copy.sourceThirdPitch},
                {copy.targetRowPitch, copy.targetSlicePitch, copy.targetThirdPitch}};
        return Status{kSuccess};
      });

  // Copy the rows 1 and 2 of an image with 4 rows to an image with 2 rows. Whole rows are copied,
  // so they merge into one run of bytes. The outermost dimension isn't merged, since the copy
  // leaves out rows of the source. The third pitch is 0, because only these two dimensions are
  // left.
  constexpr uint32_t kRowBytes = 4 * 8;  // 4 pixels with 8 channels
  const Id from = AddBuffer(Bytes(4 * kRowBytes)), to = AddBuffer(Bytes(2 * kRowBytes));
  auto copy =
      MakeCopy(from, {1, 4, 4, 8}, {0, 1, 0, 0}, to, {1, 2, 4, 8}, {0, 0, 0, 0}, {1, 2, 4, 8},
               /*elementBytes=*/1);
  EXPECT_TRUE(commands.Emit(copy, {}));
  EXPECT_THAT(seen, ElementsAre(/*mode*/ ElementsAre(CopyRectCommand::kByGLSU),
                                /*region*/ ElementsAre(2 * kRowBytes, 1, 1, 1),
                                /*sourceOrigin*/ ElementsAre(1 * kRowBytes, 0, 0, 0),
                                /*targetOrigin*/ ElementsAre(0, 0, 0, 0),
                                /*source pitches*/ ElementsAre(4 * kRowBytes, 4 * kRowBytes, 0),
                                /*target pitches*/ ElementsAre(2 * kRowBytes, 2 * kRowBytes, 0)));

  // The GLSU only copies between buffers of less than 64 MB. This copy describes both buffers as
  // exactly 64 MB large, so DMA copies. The two dimensions aren't merged, since the result would be
  // too large.
  copy = MakeCopy(from, {1024, 65536}, {0, 0}, to, {1024, 65536}, {0, 0}, {1024, 65536},
                  /*elementBytes=*/1);
  EXPECT_TRUE(commands.Emit(copy, {}));
  EXPECT_THAT(/*mode*/ seen[0], ElementsAre(CopyRectCommand::kByDMA));
  EXPECT_THAT(/*region*/ seen[1], ElementsAre(65536, 1024, 1, 1));
  clBatchCopyBufferAdvanceVYK.Redirect(original);
}

// Copies random blocks between buffers that can be larger than the block, and compares each target
// with what a copy element by element gives.
TEST_F(TileCommandsTest, CopiesMoveEachElementOfABlock) {
  std::mt19937 random(1);
  const auto draw = [&](int32_t low, int32_t high) {
    return std::uniform_int_distribution(low, high)(random);
  };
  // Returns how many elements a buffer has in front of the block or behind it: 1 in one of three
  // cases, otherwise 0.
  const auto drawGap = [&] { return draw(0, 2) / 2; };
  struct Copied {
    Id target;
    Bytes expected;
  };
  std::vector<Copied> copies;
  for (int i = 0; i < 500; ++i) {
    // Draw the extents of the block and of both buffers, and where the block begins in each buffer.
    const size_t rank = draw(1, 4);
    const uint32_t elementBytes = 1 << draw(0, 2);  // 1, 2 or 4
    Shape block, sourceExtents, sourceOffset, targetExtents, targetOffset;
    for (size_t d = 0; d < rank; ++d) {
      block.push_back(draw(1, 5));
      for (const auto& [extents, offset] :
           {std::pair(&sourceExtents, &sourceOffset), std::pair(&targetExtents, &targetOffset)}) {
        const int32_t before = drawGap(), after = drawGap();
        offset->push_back(before);
        extents->push_back(before + block[d] + after);
      }
    }
    // Skip copies from three channels to four, which have a test of their own.
    if (rank == 4 && sourceExtents[3] == 3 && targetExtents[3] == 4) continue;

    // Fill the source with random bytes, and compute what the target must hold after the copy.
    Bytes from(GetVolume(sourceExtents) * elementBytes),
        to(GetVolume(targetExtents) * elementBytes);
    for (uint8_t& byte : from) byte = draw(0, 255);
    Bytes expected = to;
    ForEachPosition(block, [&](const Shape& position) {
      std::memcpy(&expected[GetIndex(targetExtents, Add(targetOffset, position)) * elementBytes],
                  &from[GetIndex(sourceExtents, Add(sourceOffset, position)) * elementBytes],
                  elementBytes);
    });

    // Record the copy. All copies run together at the end.
    const Id source = AddBuffer(std::move(from)), target = AddBuffer(std::move(to));
    auto copy = MakeCopy(source, sourceExtents, sourceOffset, target, targetExtents, targetOffset,
                         block, elementBytes);
    ASSERT_TRUE(commands.Emit(copy, {}));
    copies.push_back({target, std::move(expected)});
  }
  ASSERT_TRUE(Play());
  for (const Copied& copy : copies) ASSERT_EQ(buffers[copy.target], copy.expected);
}

// Copies 2 rows of 3 pixels from an image with three channels to an image with four. The fourth
// channel of the copied pixels must become 0, and the rest of the target must keep its content.
TEST_F(TileCommandsTest, PixelsCanGetAFourthChannel) {
  constexpr uint8_t kOld = 255;  // each byte of the target before the copy
  for (const uint32_t elementBytes : {1, 2, 4}) {
    Bytes from(3 * 4 * 3 * elementBytes);  // rows, columns and channels
    std::iota(from.begin(), from.end(), 1);
    const Id source = AddBuffer(from), target = AddBuffer(Bytes(4 * 5 * 4 * elementBytes, kOld));
    auto copy = MakeCopy(source, {1, 3, 4, 3}, {0, 1, 1, 0}, target, {1, 4, 5, 4}, {0, 2, 1, 0},
                         {1, 2, 3, 3}, elementBytes);
    ASSERT_TRUE(commands.Emit(copy, {}));
  }
  ASSERT_TRUE(Play());

  // Each of the three copies has added two buffers: its source, and then its target.
  for (int i = 0; i < 3; ++i) {
    const uint32_t elementBytes = 1 << i;
    const Bytes &from = buffers[2 * i], &to = buffers[2 * i + 1];
    Bytes expected(to.size(), kOld);
    ForEachPosition({2, 3, 4}, [&](const Shape& position) {
      uint8_t* element = &expected[GetIndex({4, 5, 4}, Add({2, 1, 0}, position)) * elementBytes];
      std::memset(element, 0, elementBytes);
      if (position[2] == 3) return;  // the source has no fourth channel
      std::memcpy(element, &from[GetIndex({3, 4, 3}, Add({1, 1, 0}, position)) * elementBytes],
                  elementBytes);
    });
    EXPECT_EQ(to, expected) << elementBytes << " bytes per element";
  }
}

// Describes the fill of a border in a buffer of the extents `pitch`, which has only the data and
// the border. `padding` has the width of the border for each dimension: in front of the data, and
// behind it. `mode` is a PadMode.
PadOp MakePad(Id handle, uint32_t mode, uint32_t elementBytes, const Shape& pitch,
              const Borders& padding) {
  PadOp pad;
  pad.name = "j";  // the names of the commands begin with it
  pad.handle = handle;
  pad.padMode = mode;
  pad.elementBytes = elementBytes;
  pad.pitch = pad.regionShape = pitch;
  pad.dataOffset = Shape(pitch.size());
  pad.padding = padding;
  return pad;
}

// Fills the border around the letters a to f, which is 3 bytes wide on both sides, in each mode
// that repeats the data.
TEST_F(TileCommandsTest, BordersCanRepeatTheDataNextToThem) {
  constexpr std::string_view kData = "???abcdef???";
  const std::pair<uint32_t, std::string_view> cases[] = {{kPadWithEdge, "aaaabcdeffff"},
                                                         {kPadSymmetric, "cbaabcdeffed"},
                                                         {kPadReflected, "dcbabcdefedc"},
                                                         {kPadReflectedStart, "dcbabcdeffff"},
                                                         {kPadAlternating, "bababcdefefe"}};
  for (const auto& [mode, expected] : cases) {
    const Id id = AddBuffer(Bytes(kData.begin(), kData.end()));
    PadOp pad = MakePad(id, mode, /*elementBytes=*/1, {1, 12}, {{0, 0}, {3, 3}});
    ASSERT_TRUE(commands.Emit(pad, {}));
  }
  ASSERT_TRUE(Play());
  for (size_t i = 0; i < std::size(cases); ++i) {
    EXPECT_EQ(std::string(buffers[i].begin(), buffers[i].end()), cases[i].second);
  }

  // Each of the 6 bytes of a border has a command of its own. Its name has the dimension, the side
  // (L in front of the data, R behind it), and the distance from the data, which begins with 0.
  EXPECT_EQ(names[0], "j_D1_L0");
  EXPECT_EQ(names[5], "j_D1_R2");
}

// Fills the border around an image with a given value or with the image's zero point. The data, and
// the part of the buffer outside of the border, must keep their content.
TEST_F(TileCommandsTest, BordersCanBeFilledWithOneElement) {
  struct Case {
    uint32_t mode, elementBytes;
    int32_t value;  // the bits of the given value, or the zero point
  };
  constexpr Case kCases[] = {{kPadWithValue, 1, 7},          {kPadWithValue, 2, 0x3C00},
                             {kPadWithValue, 4, 0x3F800000}, {kPadWithZeroPoint, 1, 128},
                             {kPadWithZeroPoint, 1, -3},     {kPadWithZeroPoint, 2, -1},
                             {kPadWithZeroPoint, 4, -1}};
  constexpr uint8_t kOld = 99;  // each byte of the buffer before the fill

  // The data with its border has 5 rows and 4 columns. It begins at row 1 and column 1 of a buffer
  // with 6 rows and 5 columns. The border has 2 rows above the data, 1 row below it, and 1 column
  // on its left.
  const Shape region = {1, 5, 4, 2};
  for (const auto& [mode, elementBytes, value] : kCases) {
    const Id id = AddBuffer(Bytes(6 * 5 * 2 * elementBytes, kOld));
    PadOp pad = MakePad(id, mode, elementBytes, {1, 6, 5, 2}, {{0, 0}, {2, 1}, {1, 0}, {0, 0}});
    pad.regionShape = region;
    pad.dataOffset = {0, 1, 1, 0};
    (mode == kPadWithValue ? pad.padValue : pad.quant.zeroPoints[0]) = value;
    ASSERT_TRUE(commands.Emit(pad, {}));
  }
  ASSERT_TRUE(Play());

  for (size_t i = 0; i < std::size(kCases); ++i) {
    const uint32_t elementBytes = kCases[i].elementBytes;
    Bytes expected(buffers[i].size(), kOld);
    ForEachPosition(region, [&](const Shape& position) {
      const bool isBorder = position[1] < 2 || position[1] == 4 || position[2] == 0;
      const uint32_t element = GetIndex({1, 6, 5, 2}, Add({0, 1, 1, 0}, position));
      if (isBorder) std::memcpy(&expected[element * elementBytes], &kCases[i].value, elementBytes);
    });
    EXPECT_EQ(buffers[i], expected) << "case " << i;
  }

  // The name of a command has the dimension, the side, and the size of the filled part: here 2 rows
  // above the data, with 4 columns of 2 bytes.
  EXPECT_EQ(names[0], "j_D1_L_SZ_1x2x4x2");
}

TEST_F(TileCommandsTest, UnsupportedCopiesAndFillsFail) {
  const Id id = AddBuffer(Bytes(64));
  // Copies a block within a buffer with the extents `pitch`.
  const auto copy = [&](const Shape& pitch, const Shape& block) {
    DmaCopyOp op = MakeCopy(id, pitch, Shape(pitch.size()), id, pitch, Shape(pitch.size()), block,
                            /*elementBytes=*/1);
    return commands.Emit(op, {});
  };
  // Fills the border in a buffer with 4 elements. By default, the middle 2 of them are data.
  // `perChannel` tells whether each channel has a zero point of its own.
  const auto fill = [&](uint32_t mode, uint32_t elementBytes, bool perChannel,
                        const Borders& padding = {{1, 1}}) {
    PadOp pad = MakePad(id, mode, elementBytes, {4}, padding);
    pad.quant.perChannel = perChannel;
    return commands.Emit(pad, {});
  };

  // A command has only four dimensions, and these five can't be merged, since each has a gap.
  EXPECT_FALSE(copy({2, 2, 2, 2, 2}, {1, 1, 1, 1, 1}));
  // The block must have as many dimensions as the buffer.
  EXPECT_FALSE(copy({2, 2}, {1}));

  // There is no such mode.
  EXPECT_FALSE(fill(kPadModeCount, /*elementBytes=*/1, /*perChannel=*/false));
  // Elements can have 1, 2 or 4 bytes.
  EXPECT_FALSE(fill(kPadWithValue, /*elementBytes=*/8, /*perChannel=*/false));
  // A border is filled with a single zero point.
  EXPECT_FALSE(fill(kPadWithZeroPoint, /*elementBytes=*/1, /*perChannel=*/true));
  // A mirrored border can't be wider than the data. It can have 1 element on each side of 2
  // elements, but not 3 elements in front of a single one.
  EXPECT_TRUE(fill(kPadSymmetric, /*elementBytes=*/1, /*perChannel=*/false));
  EXPECT_FALSE(fill(kPadSymmetric, /*elementBytes=*/1, /*perChannel=*/false, {{3, 0}}));

  // Each failure has logged its reason, in the order of the cases above.
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("ERROR: CopyRectVYK() can supprt dimension within 4 only(5)!",
                          "ERROR: CopyRectVYK: error, in compatible dimension between src 2, dst 2 "
                          "and target 1",
                          "ERROR: [KIPU Backend flow] Not supported padding mode: 7",
                          "ERROR: Fill4DBufferVYK fail: Don't support element size (8) padding.",
                          "ERROR: Fill4DBufferVYK fail: Don't support per channel quant",
                          "ERROR: [KIPU Backend flow] j: a border repeats more than 1 rows"));
}

}  // namespace
}  // namespace quiren::kipu
