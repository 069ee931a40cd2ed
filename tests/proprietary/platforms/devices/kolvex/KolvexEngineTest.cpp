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

class KolvexEngineTest : public testing::Test {
 protected:
  uint64_t Allocate(uint64_t size, BufferType type) {
    return engine->Allocate(size, type, MemoryAffinity::kDram, nullptr);
  }
  // The offset on the chip of the result's next buffer; nothing when it lies in plain memory.
  std::optional<uint64_t> AllocateOnChip(dla::CompiledResult& result, uint64_t size,
                                         uint8_t group = 254) {
    dla::BufferRecord& record = result.mMemoryMap.mBufferMap.emplace_back();
    record.targetSize = size;
    record.bufferType = BufferType::kTemporary;
    record.memoryAffinity = MemoryAffinity::kL1;
    record.addrGroupId.mGroupId = group;
    record.handle = engine->Allocate(record, &result);
    record.mapped = record.handle != dla::kNoHandle;
    if (!record.mapped || engine->GetHostPtr(record.handle)) return std::nullopt;
    return engine->GetDevBufferRef(record.handle) - chip_;
  }

  const std::unique_ptr<Runtime> runtime = Runtime::CreateDefault();
  const std::unique_ptr<KolvexEngine> engine = KolvexEngine::Create(&runtime->GetSettings());

 private:
  const uint64_t chip_ = engine->GetSession()->GetInfo(engine->GetSession()->AllocateVlm(),
                                                       quiren::kolvex::MemoryInfo::kDeviceAddress);
};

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
  // The block goes with the last of them.
  engine->Release(first);
  EXPECT_NE(soc::Find(block.host).host, nullptr);
  engine->Release(second);
  EXPECT_EQ(soc::Find(block.host).host, nullptr);
}

TEST_F(KolvexEngineTest, EachResultHasTheChipForItself) {
  constexpr uint64_t kAll = 16 << 20;
  dla::CompiledResult result, other, sharing;
  EXPECT_EQ(AllocateOnChip(result, 100), 0u);
  EXPECT_EQ(AllocateOnChip(result, 300), 256u);
  EXPECT_EQ(AllocateOnChip(other, 100), 0u);
  EXPECT_EQ(AllocateOnChip(result, kAll), 0u) << "below the others";
  EXPECT_EQ(AllocateOnChip(result, kAll - 500), std::nullopt);
  EXPECT_TRUE(result.mMemoryMap.mBufferMap.back().mapped) << "no room, but there is plain memory";

  // What all share has to be at the same place for all, and nowhere else.
  EXPECT_EQ(AllocateOnChip(sharing, 100, 255), 0u);
  EXPECT_EQ(AllocateOnChip(sharing, 100), 256u);
  EXPECT_EQ(AllocateOnChip(other, 100, 255), std::nullopt);
  EXPECT_FALSE(other.mMemoryMap.mBufferMap.back().mapped);
}

// The chip's memory can come from whoever reserved it.
TEST_F(KolvexEngineTest, TakesAReservedMemoryForTheChips) {
  const util::FileDescriptor file(memfd_create("reserved", MFD_CLOEXEC));
  ASSERT_EQ(ftruncate(file.Get(), 8192), 0);
  const std::vector<std::string> options = {"test", "--import-tcm-fd", std::to_string(file.Get()),
                                            "--import-tcm-size", "8192"};
  const auto owner = Runtime::CreateFromOptions(options);
  const auto importing = KolvexEngine::Create(&owner->GetSettings());
  const dla::CompiledResult result;
  const uint64_t buffer =
      importing->Allocate(5000, BufferType::kTemporary, MemoryAffinity::kL1, &result);
  EXPECT_EQ(importing->GetHostPtr(buffer), nullptr);
  uint8_t* const memory = soc::Memory().At(importing->GetDevBufferRef(buffer), 5000);
  ASSERT_NE(memory, nullptr);
  memory[4999] = 7;
  soc::SynchronizeFile(file.Get(), /*toDevice=*/false);
  uint8_t byte = 0;
  ASSERT_EQ(pread(file.Get(), &byte, 1, 4999), 1);
  EXPECT_EQ(byte, 7);
}

TEST_F(KolvexEngineTest, WorksInFilesThatBeginAtTheRightPlace) {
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
               {BufferType::kInput, 8192, false}};
  for (const auto& [type, offset, isUsed] : cases) {
    const uint64_t buffer = Allocate(64, type);
    uint8_t* const own = engine->GetHostPtr(buffer);
    const IoBufferDescriptor descriptor = {.length = 64, .fd = file.Get(), .offset = offset};
    EXPECT_TRUE(engine->HintFrontendBuffer(buffer, nullptr, &descriptor, sizeof(descriptor)));
    EXPECT_EQ(engine->IsION(buffer), isUsed) << offset;
    EXPECT_EQ(engine->GetHostPtr(buffer) == own, !isUsed) << offset;
    EXPECT_EQ(engine->ReallocateBuffer(buffer, 5000), !isUsed) << offset;
    EXPECT_TRUE(engine->HintFrontendBuffer(buffer, nullptr, nullptr, 64));
    EXPECT_FALSE(engine->IsION(buffer));
  }
}

TEST_F(KolvexEngineTest, SaysWhatABufferCantDo) {
  dla::CompiledResult result;
  AllocateOnChip(result, 100);
  const uint64_t onChip = result.mMemoryMap.mBufferMap[0].handle;
  const uint64_t code = Allocate(100, BufferType::kCode);
  host::TakeLogTexts();
  EXPECT_EQ(engine->GetDevBufferRef(code), 0u);
  EXPECT_FALSE(engine->SyncBuffer(onChip));
  EXPECT_FALSE(engine->InvalidateBuffer(onChip));
  EXPECT_FALSE(engine->ReallocateBuffer(onChip, 200));
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("ERROR: KolvexBuffer::GetDeviceVA() should never be called.",
                          "ERROR: KolvexBuffer::Flush() should never be called.",
                          "ERROR: KolvexBuffer::Invalidate() should never be called.",
                          "ERROR: KolvexBuffer::GetAlign() should never be called."));
  EXPECT_EQ(Allocate(uint64_t{1} << 33, BufferType::kTemporary), dla::kNoHandle);
  EXPECT_THAT(host::TakeLogTexts().back(), HasSubstr("Kolvex failed to allocate data buffer"));
}

}  // namespace
}  // namespace quiren::platforms::kolvex::V2_0
