#include <gmock/gmock.h>

#include <cstring>

#include "qir/serialization/MemoryMap.h"

namespace quiren::dla {
namespace {

using testing::Each;
using testing::ElementsAre;

// A binding that shifts the lower 32 bits of an address right, and writes them into the lowest
// `targetWidth` bits of a word of 2^sizeCode bytes. With a width of 0, it ORs them into the word.
Binding MakeBitField(uint32_t sizeCode, uint32_t shiftRight, uint32_t targetWidth) {
  Binding binding;
  binding.mAttrs.mValue =
      sizeCode | 1 << 4 | shiftRight << 8 | uint64_t{32} << 24 | uint64_t{targetWidth} << 40;
  return binding;
}

// Writes the address 0x12345670 into a word of 0xA5 bytes, and clears what a binding can write.
TEST(Binding, WritesAllOfAnAddressOrSomeOfItsBits) {
  const struct {
    Binding binding;
    uint64_t expected, cleared;
  } cases[] = {
      {Binding(0, 7, 0), 0xA5A5A5A5A5A5A570, 0xA5A5A5A5A5A5A500},
      {Binding(2, 7, 2), 0xA5A512345670A5A5, 0xA5A500000000A5A5},
      {Binding(0, 7, 3, -0x70), 0x0000000012345600, 0},
      {MakeBitField(2, 4, 28), 0xA5A5A5A5A1234567, 0xA5A5A5A5A0000000},
      {MakeBitField(3, 4, 0), 0xA5A5A5A5A5A5A5A5 | 0x1234567, 0xA5A5A5A5A5A5A5A5},
  };
  for (const auto& [binding, expected, cleared] : cases) {
    uint64_t code = 0xA5A5A5A5A5A5A5A5;
    binding.Apply(reinterpret_cast<uint8_t*>(&code), 0x12345670);
    EXPECT_EQ(code, expected) << std::hex << code;
    code = 0xA5A5A5A5A5A5A5A5;
    binding.Clear(reinterpret_cast<uint8_t*>(&code));
    EXPECT_EQ(code, cleared) << std::hex << code;
  }
}

// The code has the addresses of three objects. The first one's buffer stays in place, the second
// one's is bound again each time, and the third one's has no memory yet.
TEST(MemoryMap, BindsABufferOnceOrEachTimeOrWhenItHasMemory) {
  std::vector<BufferRecord> buffers(3);
  for (uint32_t i = 0; i < 3; ++i) {
    buffers[i].id = i;
    buffers[i].handle = 0x1000 * (i + 1);
    buffers[i].mapped = i != 2;
    buffers[i].alwaysRebind = i == 1;
  }
  std::map<uint64_t, ObjectEntry> objects;
  for (uint32_t i = 0; i < 3; ++i) objects[i] = {.objSize = 4, .offsetInBuffer = 8, .bufferId = i};
  MemoryMap map = MemoryMap::Build(objects, buffers);

  BindingList bindings;
  for (uint32_t i = 0; i < 3; ++i) bindings.Add(4 * i, i, 2);
  uint32_t code[3] = {};
  // Shows what a call writes into the code, which is cleared before.
  const auto run = [&] {
    std::memset(code, 0, sizeof(code));
    map.MapBuffers(bindings, reinterpret_cast<uint8_t*>(code),
                   [](uint64_t handle) { return handle; });
  };
  run();
  EXPECT_THAT(code, ElementsAre(0x1008, 0x2008, 0));
  EXPECT_EQ(bindings.mNumPending, 2u);
  run();
  EXPECT_THAT(code, ElementsAre(0, 0x2008, 0));
  map.mBufferMap[2].mapped = true;
  run();
  EXPECT_THAT(code, ElementsAre(0, 0x2008, 0x3008));
  run();
  EXPECT_THAT(code, ElementsAre(0, 0x2008, 0));
  bindings.Add(0, 0, 2);
  run();
  EXPECT_THAT(code, ElementsAre(0x1008, 0x2008, 0));
}

// The code has two addresses in each of three buffers, in reverse order.
TEST(MemoryMap, MapMovedBuffersWritesOnlyAddressesThatHaveChanged) {
  MemoryMap map;
  BindingList bindings;
  for (uint32_t i = 0; i < 3; ++i) {
    map.AddBuffer(0x18, BufferType::kTemporary, MemoryAffinity::kDram, 0, i);
    map.mObjectMap.push_back(MemoryObject::MakeRaw(i, 4, i));
    bindings.Add(8 * i, 2 - i, 2);
    bindings.Add(8 * i + 4, 2 - i, 2, 4);
  }
  map.mBufferMap[2].mapped = false;
  map.mObjectMap[1].offsetInBuffer = 0x10;
  uint64_t addresses[] = {0x100, 0x200, 0x300};
  uint32_t code[6] = {}, copyOfCode[6] = {};
  const auto run = [&](uint32_t* to) {
    std::fill_n(to, 6, 0);
    map.MapMovedBuffers(bindings, reinterpret_cast<uint8_t*>(to),
                        [&](uint64_t handle) { return addresses[handle]; });
  };
  run(code);
  EXPECT_THAT(code, ElementsAre(0, 0, 0x210, 0x214, 0x100, 0x104));
  run(code);
  EXPECT_THAT(code, Each(0));
  addresses[1] = 0x280;
  run(code);
  EXPECT_THAT(code, ElementsAre(0, 0, 0x290, 0x294, 0, 0));
  map.mBufferMap[2].mapped = true;
  run(code);
  EXPECT_THAT(code, ElementsAre(0x300, 0x304, 0, 0, 0, 0));
  run(copyOfCode);
  EXPECT_THAT(copyOfCode, ElementsAre(0x300, 0x304, 0x290, 0x294, 0x100, 0x104));

  // MapBuffers writes other addresses, so all have to be written again.
  map.MapBuffers(bindings, reinterpret_cast<uint8_t*>(copyOfCode), [](uint64_t) { return 0; });
  run(copyOfCode);
  EXPECT_THAT(copyOfCode, ElementsAre(0x300, 0x304, 0x290, 0x294, 0x100, 0x104));
}

TEST(MemoryMap, KeepsObjectsSortedAndBufferIdsUnique) {
  MemoryMap map;
  map.AddCodeObject(9, 16, kNoHandle);
  EXPECT_EQ(map.AddBuffer(4, BufferType::kStatic, MemoryAffinity::kDram, 0, 5), 1u);
  EXPECT_EQ(map.AddBuffer(4, BufferType::kStatic, MemoryAffinity::kDram, 0, 5), 2u);
  map.AddCodeObject(3, 32, 5);
  EXPECT_EQ(map.FindBufferIndexById(3), 3u);
  EXPECT_EQ(map.mObjectMap[0].objId, 3u);
  const BufferRecord& code = map.GetBufferOfObject(9);
  EXPECT_EQ(code.targetSize, 16u);
  EXPECT_EQ(code.bufferType, BufferType::kCode);
  EXPECT_FALSE(code.mapped);
  EXPECT_TRUE(map.GetBufferOfObject(3).mapped);
  EXPECT_EQ(map.FindObject(4), nullptr);

  MemoryMap other;
  EXPECT_EQ(other.AddBuffer(4, BufferType::kStatic, MemoryAffinity::kDram, 0, 5), 1u);
  other.AddCodeObject(3, 32, 5);
  EXPECT_EQ(other.GetBufferOfObject(3).id, 2u);
}

// The caller sees Float32, but the memory holds Float16.
TEST(MemoryObject, ThePaddedSizeCountsElementsAndPaddingInTheirTypeInMemory) {
  MemoryObject object(1, 0, 0, 0, {2, 5, 7, 3}, qir::DataType::Float32, qir::DataType::Float16);
  EXPECT_EQ(object.GetPaddedSize(), 2 * 5 * 7 * 3 * 2u);
  object.pitch.mStrides = {16, 16 * 8, 16 * 8 * 6};
  EXPECT_EQ(object.GetPaddedDimensions(), (qir::Dimensions{2, 6, 8, 16}));
  EXPECT_EQ(object.GetPaddedSize(), 2 * 6 * 8 * 16 * 2u);
  EXPECT_EQ(
      MemoryObject(1, 0, 0, 0, {1, 10}, qir::DataType::Int8, qir::DataType::Int8).GetPaddedSize(),
      10u);
}

TEST(MemoryObject, ThePaddedExtentsComeFromTheStridesIfThereAreAny) {
  MemoryObject object(1, 0, 0, 0, {1, 5, 7, 16}, qir::DataType::Int8, qir::DataType::Int8);
  EXPECT_EQ(object.GetPaddedWHC(), (PaddedWHC{7, 5, 16}));
  object.pitch.mStrides = {32, 32 * 9, 32 * 9 * 6};
  EXPECT_EQ(object.GetPaddedWHC(), (PaddedWHC{9, 6, 32}));
  EXPECT_EQ(MemoryObject::MakeRaw(1, 8, 0).GetPaddedWHC(), PaddedWHC());
}

}  // namespace
}  // namespace quiren::dla
