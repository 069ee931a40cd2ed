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

  bool Play() {
    using namespace platforms::kipu_dev;  // NOLINT: only here
    std::map<uint32_t, std::string> names;
    for (size_t i = 0; i < buffers.size(); ++i) names[i] = "GI_" + std::to_string(i);
    const Bytes pattern = test::FinishPattern(*config);
    static const auto player = KIPUPlayer::Open(nullptr);
    static const auto engine = KIPUEngineBinding::Open(nullptr);
    const auto wrapper =
        PatternWrapper::Create(*player, engine, pattern.data(), pattern.size(), names);
    if (!wrapper) return false;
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
  std::vector<std::string> names;
  TileCommands commands{*config->batch, memory, &names};
  std::vector<Bytes> buffers;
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

TEST_F(TileCommandsTest, DimensionsWithoutGapsAreMerged) {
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
  const Id from = AddBuffer(Bytes(128)), to = AddBuffer(Bytes(64));
  auto copy =
      MakeCopy(from, {1, 4, 4, 8}, {0, 1, 0, 0}, to, {1, 2, 4, 8}, {0, 0, 0, 0}, {1, 2, 4, 8}, 1);
  EXPECT_TRUE(commands.Emit(copy, {}));
  EXPECT_THAT(
      seen, ElementsAre(ElementsAre(2), ElementsAre(64, 1, 1, 1), ElementsAre(32, 0, 0, 0),
                        ElementsAre(0, 0, 0, 0), ElementsAre(128, 128, 0), ElementsAre(64, 64, 0)));
  // The KIPU's own copy unit only copies between buffers of less than 64 MB.
  copy = MakeCopy(from, {1024, 65536}, {0, 0}, to, {1024, 65536}, {0, 0}, {1024, 65536}, 1);
  EXPECT_TRUE(commands.Emit(copy, {}));
  EXPECT_THAT(seen[0], ElementsAre(1));
  EXPECT_THAT(seen[1], ElementsAre(65536, 1024, 1, 1));
  clBatchCopyBufferAdvanceVYK.Redirect(original);
}

TEST_F(TileCommandsTest, CopiesMoveEachElementOfABlock) {
  std::mt19937 random(1);
  const auto draw = [&](int32_t low, int32_t high) {
    return std::uniform_int_distribution(low, high)(random);
  };
  struct Copied {
    Id target;
    Bytes expected;
  };
  std::vector<Copied> copies;
  for (int i = 0; i < 500; ++i) {
    const size_t rank = draw(1, 4);
    const uint32_t elementBytes = 1 << draw(0, 2);
    Shape block, pitches[2] = {}, offsets[2] = {};
    for (size_t d = 0; d < rank; ++d) {
      block.push_back(draw(1, 5));
      for (int side : {0, 1}) {
        const int32_t before = draw(0, 2) / 2, after = draw(0, 2) / 2;
        offsets[side].push_back(before);
        pitches[side].push_back(before + block[d] + after);
      }
    }
    // Skips copies from three channels to four, which have a test of their own.
    if (rank == 4 && pitches[0][3] == 3 && pitches[1][3] == 4) continue;
    Bytes from(GetVolume(pitches[0]) * elementBytes), to(GetVolume(pitches[1]) * elementBytes);
    for (uint8_t& byte : from) byte = draw(0, 255);
    Bytes expected = to;
    ForEachPosition(block, [&](const Shape& position) {
      std::memcpy(&expected[GetIndex(pitches[1], Add(offsets[1], position)) * elementBytes],
                  &from[GetIndex(pitches[0], Add(offsets[0], position)) * elementBytes],
                  elementBytes);
    });
    const Id source = AddBuffer(std::move(from)), target = AddBuffer(std::move(to));
    auto copy = MakeCopy(source, pitches[0], offsets[0], target, pitches[1], offsets[1], block,
                         elementBytes);
    ASSERT_TRUE(commands.Emit(copy, {}));
    copies.push_back({target, std::move(expected)});
  }
  ASSERT_TRUE(Play());
  for (const Copied& copy : copies) ASSERT_EQ(buffers[copy.target], copy.expected);
}

TEST_F(TileCommandsTest, PixelsCanGetAFourthChannel) {
  for (const uint32_t elementBytes : {1, 2, 4}) {
    Bytes from(3 * 4 * 3 * elementBytes);
    std::iota(from.begin(), from.end(), 1);
    const Id source = AddBuffer(from), target = AddBuffer(Bytes(4 * 5 * 4 * elementBytes, 255));
    auto copy = MakeCopy(source, {1, 3, 4, 3}, {0, 1, 1, 0}, target, {1, 4, 5, 4}, {0, 2, 1, 0},
                         {1, 2, 3, 3}, elementBytes);
    ASSERT_TRUE(commands.Emit(copy, {}));
  }
  ASSERT_TRUE(Play());
  for (int i = 0; i < 3; ++i) {
    const uint32_t elementBytes = 1 << i;
    const Bytes &from = buffers[2 * i], &to = buffers[2 * i + 1];
    Bytes expected(to.size(), 255);
    ForEachPosition({2, 3, 4}, [&](const Shape& position) {
      uint8_t* pixel = &expected[GetIndex({4, 5, 4}, Add({2, 1, 0}, position)) * elementBytes];
      std::memset(pixel, 0, elementBytes);
      if (position[2] == 3) return;
      std::memcpy(pixel, &from[GetIndex({3, 4, 3}, Add({1, 1, 0}, position)) * elementBytes],
                  elementBytes);
    });
    EXPECT_EQ(to, expected) << elementBytes;
  }
}

// Describes the fill of a border in a buffer of the extents `pitch`, which has only the data and
// the border.
PadOp MakePad(Id handle, uint32_t mode, uint32_t elementBytes, const Shape& pitch,
              const Borders& padding) {
  PadOp pad;
  pad.name = "j";
  pad.handle = handle;
  pad.padMode = mode;
  pad.elementBytes = elementBytes;
  pad.pitch = pad.regionShape = pitch;
  pad.dataOffset = Shape(pitch.size());
  pad.padding = padding;
  return pad;
}

TEST_F(TileCommandsTest, BordersCanRepeatTheDataNextToThem) {
  constexpr std::string_view kData = "???abcdef???";
  const std::pair<uint32_t, std::string_view> cases[] = {{2, "aaaabcdeffff"},
                                                         {3, "cbaabcdeffed"},
                                                         {4, "dcbabcdefedc"},
                                                         {5, "dcbabcdeffff"},
                                                         {6, "bababcdefefe"}};
  for (const auto& [mode, expected] : cases) {
    const Id id = AddBuffer(Bytes(kData.begin(), kData.end()));
    PadOp pad = MakePad(id, mode, 1, {1, 12}, {{0, 0}, {3, 3}});
    ASSERT_TRUE(commands.Emit(pad, {}));
  }
  ASSERT_TRUE(Play());
  for (size_t i = 0; i < std::size(cases); ++i) {
    EXPECT_EQ(std::string(buffers[i].begin(), buffers[i].end()), cases[i].second);
  }
  EXPECT_EQ(names[0], "j_D1_L0");
  EXPECT_EQ(names[5], "j_D1_R2");
}

TEST_F(TileCommandsTest, BordersCanBeFilledWithOneElement) {
  struct Case {
    uint32_t mode, elementBytes;
    int32_t value;  // of the mode
  };
  constexpr Case kCases[] = {{0, 1, 7},  {0, 2, 0x3C00}, {0, 4, 0x3F800000}, {1, 1, 128},
                             {1, 1, -3}, {1, 2, -1},     {1, 4, -1}};
  const Shape region = {1, 5, 4, 2};
  for (const auto& [mode, elementBytes, value] : kCases) {
    const Id id = AddBuffer(Bytes(6 * 5 * 2 * elementBytes, 99));
    PadOp pad = MakePad(id, mode, elementBytes, {1, 6, 5, 2}, {{0, 0}, {2, 1}, {1, 0}, {0, 0}});
    pad.regionShape = region;
    pad.dataOffset = {0, 1, 1, 0};
    (mode == 0 ? pad.padValue : pad.quant.zeroPoints[0]) = value;
    ASSERT_TRUE(commands.Emit(pad, {}));
  }
  ASSERT_TRUE(Play());
  for (size_t i = 0; i < std::size(kCases); ++i) {
    const uint32_t elementBytes = kCases[i].elementBytes;
    Bytes expected(buffers[i].size(), 99);
    ForEachPosition(region, [&](const Shape& position) {
      const bool isBorder = position[1] < 2 || position[1] == 4 || position[2] == 0;
      const uint32_t element = GetIndex({1, 6, 5, 2}, Add({0, 1, 1, 0}, position));
      if (isBorder) std::memcpy(&expected[element * elementBytes], &kCases[i].value, elementBytes);
    });
    EXPECT_EQ(buffers[i], expected) << i;
  }
  EXPECT_EQ(names[0], "j_D1_L_SZ_1x2x4x2");
}

TEST_F(TileCommandsTest, UnsupportedCopiesAndFillsFail) {
  const Id id = AddBuffer(Bytes(64));
  const auto copy = [&](const Shape& pitch, const Shape& block) {
    DmaCopyOp op =
        MakeCopy(id, pitch, Shape(pitch.size()), id, pitch, Shape(pitch.size()), block, 1);
    return commands.Emit(op, {});
  };
  const auto fill = [&](uint32_t mode, uint32_t elementBytes, bool perChannel,
                        const Borders& padding = {{1, 1}}) {
    PadOp pad = MakePad(id, mode, elementBytes, {4}, padding);
    pad.quant.perChannel = perChannel;
    return commands.Emit(pad, {});
  };
  EXPECT_FALSE(copy({2, 2, 2, 2, 2}, {1, 1, 1, 1, 1}));
  EXPECT_FALSE(copy({2, 2}, {1}));
  EXPECT_FALSE(fill(7, 1, false));
  EXPECT_FALSE(fill(0, 8, false));
  EXPECT_FALSE(fill(1, 1, true));
  EXPECT_TRUE(fill(3, 1, false));
  EXPECT_FALSE(fill(3, 1, false, {{3, 0}}));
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
