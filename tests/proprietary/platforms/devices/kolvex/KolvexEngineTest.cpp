#include <sys/mman.h>

#include "common/FileDescriptor.h"
#include "host/soc/Soc.h"
#include "proprietary/platforms/devices/kolvex/KolvexEngine.h"
#include "qir/serialization/CompiledResult.h"
#include "tests/runtime/RuntimeFixture.h"

namespace quiren::platforms::kolvex::V2_0 {
namespace {

namespace soc = host::soc;
using dla::BufferType;
using dla::MemoryAffinity;
using testing::ElementsAre;
using testing::HasSubstr;

// Allocates buffers through KolvexEngine, which manages the memory of all accelerators that the
// second generation of Kolvex runs.
class KolvexEngineTest : public testing::Test {
 protected:
  uint64_t Allocate(uint64_t size, BufferType type) {
    return engine->Allocate(size, type, MemoryAffinity::kDram, nullptr);
  }
  // Allocates a buffer of `result` that should be in L1, the fast memory on the chip. Returns its
  // offset in L1, or std::nullopt if it is in DRAM, or couldn't be allocated. With the group 255,
  // all results share the buffer. With another one, such as 254, it belongs to `result`.
  std::optional<uint64_t> AllocateInL1(dla::CompiledResult& result, uint64_t size,
                                       uint8_t group = 254) {
    dla::BufferRecord& record = result.mMemoryMap.mBufferMap.emplace_back();
    record.targetSize = size;
    record.bufferType = BufferType::kTemporary;
    record.memoryAffinity = MemoryAffinity::kL1;
    record.addrGroupId.mGroupId = group;
    record.handle = engine->Allocate(record, &result);
    record.mapped = record.handle != dla::kNoHandle;
    if (!record.mapped || engine->GetHostPtr(record.handle)) return std::nullopt;
    return engine->GetDevBufferRef(record.handle) - l1Address_;
  }

  const std::unique_ptr<Runtime> runtime = Runtime::CreateDefault();
  const std::unique_ptr<KolvexEngine> engine = KolvexEngine::Create(&runtime->GetSettings());

 private:
  const uint64_t l1Address_ = engine->GetSession()->GetInfo(
      engine->GetSession()->AllocateL1(), quiren::kolvex::MemoryInfo::kDeviceAddress);
};

// Constants are collected, and get their memory together in FinalizeAllocation: as parts of one
// block, which consists of whole pages of 4096 bytes. Each part begins at a multiple of 256 bytes.
TEST_F(KolvexEngineTest, ConstantsShareABlock) {
  const uint64_t first = Allocate(100, BufferType::kStatic);
  const uint64_t second = Allocate(300, BufferType::kStatic);
  EXPECT_EQ(engine->GetHostPtr(first), nullptr);
  ASSERT_TRUE(engine->FinalizeAllocation());
  const soc::Block block = soc::Find(engine->GetHostPtr(first));
  EXPECT_EQ(block.size, 4096);
  EXPECT_EQ(engine->GetHostPtr(first), block.host);
  EXPECT_EQ(engine->GetHostPtr(second), block.host + 256);
  EXPECT_EQ(engine->GetDevBufferRef(second), block.address + 256);
  EXPECT_TRUE(engine->FlushStaticPools());

  // The block is freed when the last of the two constants is released.
  engine->Release(first);
  EXPECT_NE(soc::Find(block.host).host, nullptr);
  engine->Release(second);
  EXPECT_EQ(soc::Find(block.host).host, nullptr);
}

// Compiled results run one after another, so each can use all of L1. Within a result, each buffer
// begins behind those before it, at a multiple of 256 bytes.
TEST_F(KolvexEngineTest, EachResultHasL1ForItself) {
  constexpr uint64_t kAll = 16 << 20;  // the size of L1 in bytes
  dla::CompiledResult result, other, sharing;
  EXPECT_EQ(AllocateInL1(result, 100), 0u);
  EXPECT_EQ(AllocateInL1(result, 300), 256u);
  EXPECT_EQ(AllocateInL1(other, 100), 0u);

  // A buffer as large as L1 may overlap the result's other buffers. Any other buffer must not, and
  // those of 100 and 300 bytes end at 256 + 300. So one that leaves 500 bytes free doesn't fit.
  EXPECT_EQ(AllocateInL1(result, kAll), 0u) << "overlaps the others";
  EXPECT_EQ(AllocateInL1(result, kAll - 500), std::nullopt);
  EXPECT_TRUE(result.mMemoryMap.mBufferMap.back().mapped) << "there is no room in L1, but in DRAM";

  // Buffers of group 255 are shared by several results. They must be at the same offset for all,
  // which is 0. `other` already has a buffer there, so it can't use a shared one. DRAM is no
  // replacement.
  EXPECT_EQ(AllocateInL1(sharing, 100, 255), 0u);
  EXPECT_EQ(AllocateInL1(sharing, 100), 256u);
  EXPECT_EQ(AllocateInL1(other, 100, 255), std::nullopt);
  EXPECT_FALSE(other.mMemoryMap.mBufferMap.back().mapped);
}

// A program can reserve memory on the chip itself, and pass it to the runtime as a file, by two
// options. Then buffers in L1 must lie in this file.
TEST_F(KolvexEngineTest, UsesReservedMemoryAsL1) {
  const util::FileDescriptor file(memfd_create("reserved", MFD_CLOEXEC));
  ASSERT_EQ(ftruncate(file.Get(), 8192), 0);

  // Create a runtime with these options, and an engine that reads them from the runtime's settings.
  const std::vector<std::string> options = {"test", "--import-tcm-fd", std::to_string(file.Get()),
                                            "--import-tcm-size", "8192"};
  const auto runtimeWithFile = Runtime::CreateFromOptions(options);
  const auto engineWithFile = KolvexEngine::Create(&runtimeWithFile->GetSettings());

  // The CPU has no address for a buffer in L1.
  const dla::CompiledResult result;
  const uint64_t buffer =
      engineWithFile->Allocate(5000, BufferType::kTemporary, MemoryAffinity::kL1, &result);
  EXPECT_EQ(engineWithFile->GetHostPtr(buffer), nullptr);

  // Write the last byte of the buffer as an accelerator would, by its device address. The file must
  // then have this byte.
  uint8_t* const memory = soc::Memory().At(engineWithFile->GetDevBufferRef(buffer), 5000);
  ASSERT_NE(memory, nullptr);
  memory[4999] = 7;
  soc::SynchronizeFile(file.Get(), /*toDevice=*/false);
  uint8_t byte = 0;
  ASSERT_EQ(pread(file.Get(), &byte, 1, 4999), 1);
  EXPECT_EQ(byte, 7);
}

// If a caller's input or output is in a file of shared memory, accelerators use that memory itself
// instead of a copy. But they can't if it begins at an unsuitable offset: that of an input must be
// a multiple of 128 bytes, and that of an output a multiple of 16.
TEST_F(KolvexEngineTest, UsesFilesWithSuitableOffsets) {
  const util::FileDescriptor file(memfd_create("buffers", MFD_CLOEXEC));
  ASSERT_EQ(ftruncate(file.Get(), 8192), 0);
  const struct {
    BufferType type;
    uint32_t offset;
    bool isUsed;
  } cases[] = {{BufferType::kInput, 16, false},
               {BufferType::kInput, 128, true},
               {BufferType::kOutput, 16, true},
               {BufferType::kOutput, 8, false},
               {BufferType::kInput, 8192, false}};  // the file ends there
  for (const auto& [type, offset, isUsed] : cases) {
    const uint64_t buffer = Allocate(64, type);
    uint8_t* const ownMemory = engine->GetHostPtr(buffer);
    const IoBufferDescriptor descriptor = {.length = 64, .fd = file.Get(), .offset = offset};
    EXPECT_TRUE(engine->HintFrontendBuffer(buffer, nullptr, &descriptor, sizeof(descriptor)));
    EXPECT_EQ(engine->IsION(buffer), isUsed) << offset;
    EXPECT_EQ(engine->GetHostPtr(buffer) == ownMemory, !isUsed) << offset;
    // The engine can replace its own memory by a larger one, but not that of the caller.
    EXPECT_EQ(engine->ReallocateBuffer(buffer, 5000), !isUsed) << offset;

    // Without a file, the buffer goes back to its own memory.
    EXPECT_TRUE(engine->HintFrontendBuffer(buffer, nullptr, nullptr, 64));
    EXPECT_FALSE(engine->IsION(buffer));
  }
}

// The CPU can't access buffers in L1, and accelerators get no address of a buffer with code. Each
// wrong call logs an error.
TEST_F(KolvexEngineTest, LogsWhatABufferCantDo) {
  dla::CompiledResult result;
  AllocateInL1(result, 100);
  const uint64_t inL1 = result.mMemoryMap.mBufferMap[0].handle;
  const uint64_t code = Allocate(100, BufferType::kCode);
  host::TakeLogTexts();
  EXPECT_EQ(engine->GetDevBufferRef(code), 0u);
  EXPECT_FALSE(engine->SyncBuffer(inL1));
  EXPECT_FALSE(engine->InvalidateBuffer(inL1));
  EXPECT_FALSE(engine->ReallocateBuffer(inL1, 200));
  // There is one text for each call, in the same order. The texts name other functions than
  // those that were called.
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("ERROR: KolvexBuffer::GetDeviceVA() should never be called.",
                          "ERROR: KolvexBuffer::Flush() should never be called.",
                          "ERROR: KolvexBuffer::Invalidate() should never be called.",
                          "ERROR: KolvexBuffer::GetAlign() should never be called."));

  // Accelerators have addresses of 32 bits, so there is no room for 8 GB.
  EXPECT_EQ(Allocate(uint64_t{1} << 33, BufferType::kTemporary), dla::kNoHandle);
  EXPECT_THAT(host::TakeLogTexts().back(), HasSubstr("Kolvex failed to allocate data buffer"));
}

}  // namespace
}  // namespace quiren::platforms::kolvex::V2_0
