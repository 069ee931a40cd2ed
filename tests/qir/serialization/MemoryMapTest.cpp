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
  constexpr uint64_t kSourceWidth = 32;  // how many bits of the address are used
  Binding binding;
  // BindingAttrs tells at which bit each of these fields begins.
  binding.mAttrs.mValue = sizeCode | BindingAttrs::kBitField << 4 | shiftRight << 8 |
                          kSourceWidth << 24 | uint64_t{targetWidth} << 40;
  return binding;
}

// Each binding writes the address 0x12345670 into 8 bytes of code, which are all 0xA5 before.
// `expected` is the code after that. `cleared` is the code after Clear, which sets the bits to 0
// that the binding can write.
TEST(Binding, WritesAllOfAnAddressOrSomeOfItsBits) {
  constexpr uint64_t kObject = 7;  // the id of the object whose address is written
  constexpr uint32_t k8Bits = 0;
  const struct {
    Binding binding;
    uint64_t expected, cleared;
  } cases[] = {
      // The lowest byte of the address
      {Binding(/*offset=*/0, kObject, k8Bits), 0xA5A5A5A5A5A5A570, 0xA5A5A5A5A5A5A500},
      // Its lower 4 bytes, at offset 2 in the code
      {Binding(/*offset=*/2, kObject, Binding::k32Bits), 0xA5A512345670A5A5, 0xA5A500000000A5A5},
      // All 8 bytes of an address that is 0x70 lower
      {Binding(/*offset=*/0, kObject, Binding::k64Bits, /*offsetInObject=*/-0x70),
       0x0000000012345600, 0},
      // The address in units of 16 bytes. The upper 4 bits of the 32-bit word stay as they are.
      {MakeBitField(Binding::k32Bits, /*shiftRight=*/4, /*targetWidth=*/28), 0xA5A5A5A5A1234567,
       0xA5A5A5A5A0000000},
      // Without a width, no bits are cleared before the address is written.
      {MakeBitField(Binding::k64Bits, /*shiftRight=*/4, /*targetWidth=*/0),
       0xA5A5A5A5A5A5A5A5 | 0x1234567, 0xA5A5A5A5A5A5A5A5},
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

// The code needs the addresses of three objects, each of which has a buffer of its own. Buffer 0
// stays in place, so its address is written only once. Buffer 1 may move, so its address is written
// each time. Buffer 2 has no memory yet, so its address is written later.
TEST(MemoryMap, BindsABufferOnceOrEachTimeOrWhenItHasMemory) {
  std::vector<BufferRecord> buffers(3);
  for (uint32_t i = 0; i < 3; ++i) {
    buffers[i].id = i;
    buffers[i].handle = 0x1000 * (i + 1);  // also its address, see `run`
    buffers[i].mapped = i != 2;
    buffers[i].alwaysRebind = i == 1;
  }
  std::map<uint64_t, ObjectEntry> objects;
  for (uint32_t i = 0; i < 3; ++i) objects[i] = {.objSize = 4, .offsetInBuffer = 8, .bufferId = i};
  MemoryMap map = MemoryMap::Build(objects, buffers);

  BindingList bindings;
  for (uint32_t i = 0; i < 3; ++i) bindings.Add(/*offset=*/4 * i, /*objId=*/i, Binding::k32Bits);
  uint32_t code[3] = {};
  // Clears the code and calls MapBuffers. The code then has only what this call has written.
  const auto run = [&] {
    std::memset(code, 0, sizeof(code));
    map.MapBuffers(bindings, reinterpret_cast<uint8_t*>(code),
                   [](uint64_t handle) { return handle; });
  };
  // An object's address is that of its buffer, such as 0x1000, plus the object's offset of 8.
  run();
  EXPECT_THAT(code, ElementsAre(0x1008, 0x2008, 0));
  EXPECT_EQ(bindings.mNumPending, 2u) << "only the binding to buffer 0 is done";
  run();
  EXPECT_THAT(code, ElementsAre(0, 0x2008, 0));

  // Now buffer 2 has memory, too. Its address is written once.
  map.mBufferMap[2].mapped = true;
  run();
  EXPECT_THAT(code, ElementsAre(0, 0x2008, 0x3008));
  run();
  EXPECT_THAT(code, ElementsAre(0, 0x2008, 0));

  // A new binding is applied, although its buffer was bound before.
  bindings.Add(/*offset=*/0, /*objId=*/0, Binding::k32Bits);
  run();
  EXPECT_THAT(code, ElementsAre(0x1008, 0x2008, 0));
}

// Each of three buffers has one object. The code needs two addresses in each buffer: that of the
// object, and the one 4 bytes behind it. Those in buffer 2 come first, and those in buffer 0 last.
TEST(MemoryMap, MapMovedBuffersWritesOnlyAddressesThatHaveChanged) {
  MemoryMap map;
  BindingList bindings;
  for (uint32_t i = 0; i < 3; ++i) {
    map.AddBuffer(/*size=*/0x18, BufferType::kTemporary, MemoryAffinity::kDram, /*addressGroup=*/0,
                  /*handle=*/i);
    map.mObjectMap.push_back(MemoryObject::MakeRaw(/*id=*/i, /*size=*/4, /*buffer=*/i));
    bindings.Add(/*offset=*/8 * i, /*objId=*/2 - i, Binding::k32Bits);
    bindings.Add(/*offset=*/8 * i + 4, /*objId=*/2 - i, Binding::k32Bits, /*offsetInObject=*/4);
  }
  map.mBufferMap[2].mapped = false;  // has no memory yet
  map.mObjectMap[1].offsetInBuffer = 0x10;
  uint64_t addresses[] = {0x100, 0x200, 0x300};  // of the buffers
  uint32_t code[6] = {}, copyOfCode[6] = {};
  // Clears the code at `to` and calls MapMovedBuffers. The code then has only what this call has
  // written.
  const auto run = [&](uint32_t* to) {
    std::fill_n(to, 6, 0);
    map.MapMovedBuffers(bindings, reinterpret_cast<uint8_t*>(to),
                        [&](uint64_t handle) { return addresses[handle]; });
  };
  run(code);
  EXPECT_THAT(code, ElementsAre(0, 0, 0x210, 0x214, 0x100, 0x104));
  run(code);
  EXPECT_THAT(code, Each(0)) << "no buffer has moved";

  // Buffer 1 moves, and then buffer 2 gets memory.
  addresses[1] = 0x280;
  run(code);
  EXPECT_THAT(code, ElementsAre(0, 0, 0x290, 0x294, 0, 0));
  map.mBufferMap[2].mapped = true;
  run(code);
  EXPECT_THAT(code, ElementsAre(0x300, 0x304, 0, 0, 0, 0));

  // Other code has no addresses yet, so all are written.
  run(copyOfCode);
  EXPECT_THAT(copyOfCode, ElementsAre(0x300, 0x304, 0x290, 0x294, 0x100, 0x104));

  // MapBuffers writes other addresses, so all have to be written again.
  map.MapBuffers(bindings, reinterpret_cast<uint8_t*>(copyOfCode), [](uint64_t) { return 0; });
  run(copyOfCode);
  EXPECT_THAT(copyOfCode, ElementsAre(0x300, 0x304, 0x290, 0x294, 0x100, 0x104));
}

// AddCodeObject adds an object and a buffer for it. AddBuffer adds only a buffer, and returns its
// id.
TEST(MemoryMap, KeepsObjectsSortedAndBufferIdsUnique) {
  constexpr uint64_t kHandle = 5;
  const auto addBuffer = [](MemoryMap& map) {
    return map.AddBuffer(/*size=*/4, BufferType::kStatic, MemoryAffinity::kDram, /*addressGroup=*/0,
                         kHandle);
  };
  MemoryMap map;
  map.AddCodeObject(/*id=*/9, /*size=*/16, kNoHandle);  // its buffer gets the id 0
  EXPECT_EQ(addBuffer(map), 1u);
  EXPECT_EQ(addBuffer(map), 2u);
  map.AddCodeObject(/*id=*/3, /*size=*/32, kHandle);
  EXPECT_EQ(map.FindBufferIndexById(3), 3u);
  EXPECT_EQ(map.mObjectMap[0].objId, 3u) << "object 3 must come before object 9";

  // Only a buffer with a handle has memory.
  const BufferRecord& code = map.GetBufferOfObject(9);
  EXPECT_EQ(code.targetSize, 16u);
  EXPECT_EQ(code.bufferType, BufferType::kCode);
  EXPECT_FALSE(code.mapped);
  EXPECT_TRUE(map.GetBufferOfObject(3).mapped);
  EXPECT_EQ(map.FindObject(4), nullptr);

  // The buffer of a code object normally gets its position as its id. Here that is 1, which the
  // first buffer has already.
  MemoryMap other;
  EXPECT_EQ(addBuffer(other), 1u);
  other.AddCodeObject(/*id=*/3, /*size=*/32, kHandle);
  EXPECT_EQ(other.GetBufferOfObject(3).id, 2u);
}

// The caller sees Float32, but the memory holds Float16, with 2 bytes for each element.
TEST(MemoryObject, ThePaddedSizeCountsElementsAndPaddingInTheirTypeInMemory) {
  MemoryObject object(1, 0, 0, 0, {2, 5, 7, 3}, qir::DataType::Float32, qir::DataType::Float16);
  EXPECT_EQ(object.GetPaddedSize(), 2 * 5 * 7 * 3 * 2u);

  // The strides pad an image of 5 x 7 pixels with 3 channels to 6 x 8 pixels with 16 channels.
  object.pitch.mStrides = {16, 16 * 8, 16 * 8 * 6};
  EXPECT_EQ(object.GetPaddedDimensions(), (qir::Dimensions{2, 6, 8, 16}));
  EXPECT_EQ(object.GetPaddedSize(), 2 * 6 * 8 * 16 * 2u);

  // Without strides, there is no padding.
  EXPECT_EQ(
      MemoryObject(1, 0, 0, 0, {1, 10}, qir::DataType::Int8, qir::DataType::Int8).GetPaddedSize(),
      10u);
}

// GetPaddedWHC returns width, height and channels. The strides are the distances, in elements, from
// one pixel, row and image to the next.
TEST(MemoryObject, ThePaddedExtentsComeFromTheStridesIfThereAreAny) {
  MemoryObject object(1, 0, 0, 0, {1, 5, 7, 16}, qir::DataType::Int8, qir::DataType::Int8);
  EXPECT_EQ(object.GetPaddedWHC(), (PaddedWHC{7, 5, 16}));
  object.pitch.mStrides = {32, 32 * 9, 32 * 9 * 6};
  EXPECT_EQ(object.GetPaddedWHC(), (PaddedWHC{9, 6, 32}));

  // Without strides, an object needs four extents. This one has only its size.
  EXPECT_EQ(MemoryObject::MakeRaw(/*id=*/1, /*size=*/8, /*buffer=*/0).GetPaddedWHC(), PaddedWHC());
}

}  // namespace
}  // namespace quiren::dla
