#include <gmock/gmock.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstring>

#include "common/FileDescriptor.h"
#include "host/platform/LogRecords.h"
#include "host/soc/Soc.h"
#include "proprietary/backends/kipu/platform/KIPUMemoryMgr.h"
#include "quiren/proprietary/kolvex/TransitDescriptor.h"
#include "tests/support/KipuRuntime.h"

namespace quiren::platforms::kipu_dev {
namespace {

using namespace quiren::kipu;  // NOLINT: all of it is about the KIPU
using dla::BufferType;
using dla::MemoryAffinity;
using testing::ElementsAre;

class KIPUMemoryMgrTest : public testing::Test {
 protected:
  // Creates a file that consists of `blocks` blocks of 4096 bytes. All bytes of the first block are
  // 1, those of the second are 2, and so on. Returns the file's descriptor.
  static int MakeFile(uint32_t blocks) {
    const int fd = memfd_create("memory", 0);
    for (uint32_t i = 0; i < blocks; ++i) {
      const std::vector<char> block(4096, static_cast<char>(i + 1));
      EXPECT_EQ(write(fd, block.data(), block.size()), 4096);
    }
    return fd;
  }
  uint64_t Allocate(uint64_t size, BufferType type) {
    return manager.Allocate(size, type, MemoryAffinity::kDram, nullptr);
  }
  // Lets the buffer `handle` use a range of a caller's file as its memory: `size` bytes from
  // `offset` on. Returns false if the buffer can't be used at all.
  bool Import(uint64_t handle, int fd, uint32_t offset, uint32_t size) {
    IoBufferDescriptor file;
    file.fd = fd;
    file.offset = offset;
    file.length = size;
    return manager.HintFrontendBuffer(handle, nullptr, &file, sizeof(file));
  }

  KIPUMemoryMgr manager{nullptr, KIPUEngineBinding::Open(nullptr)};
};

TEST_F(KIPUMemoryMgrTest, ACallersFileIsUsedFromItsOffsetOn) {
  const util::FileDescriptor file(MakeFile(/*blocks=*/2));
  const uint64_t buffer = Allocate(4096, BufferType::kInput);
  const uint8_t* own = manager.GetHostPtr(buffer);
  ASSERT_TRUE(own);

  // Use the second block of the file, in which each byte is 2.
  ASSERT_TRUE(Import(buffer, file.Get(), /*offset=*/4096, /*size=*/4096));
  EXPECT_TRUE(manager.IsION(buffer));  // the buffer uses the file
  EXPECT_EQ(std::count(manager.GetHostPtr(buffer), manager.GetHostPtr(buffer) + 4096, 2), 4096);
  EXPECT_TRUE(manager.SyncBuffer(buffer) && manager.InvalidateBuffer(buffer));

  // The KIPU finds the same bytes at the address that it gets.
  const auto address = static_cast<uint32_t>(manager.GetDevBufferRef(buffer));
  const uint8_t* seen = host::soc::Memory().At(address, 4096);
  ASSERT_TRUE(seen);
  EXPECT_EQ(std::count(seen, seen + 4096, 2), 4096);

  // If the caller names more bytes than the file has, the file isn't used at all.
  ASSERT_TRUE(Import(buffer, file.Get(), /*offset=*/4096, /*size=*/4097));
  EXPECT_FALSE(manager.IsION(buffer));
  std::memset(manager.GetHostPtr(buffer), 9, 4096);
  char byte = 0;
  EXPECT_EQ(pread(file.Get(), &byte, 1, 4096), 1);
  EXPECT_EQ(byte, 2);
}

TEST_F(KIPUMemoryMgrTest, TheNextCallerDoesntChangeTheFileOfTheLastOne) {
  const util::FileDescriptor first(MakeFile(/*blocks=*/1)), third(MakeFile(/*blocks=*/1));
  const uint64_t buffer = Allocate(4096, BufferType::kOutput);
  int moves = 0;  // how often the buffer has got other memory
  manager.SetFrontendCallback(buffer, [&] { return ++moves > 0; });
  const auto write = [&](char value) { std::memset(manager.GetHostPtr(buffer), value, 4096); };
  // Returns the first byte of a file.
  const auto read = [](const util::FileDescriptor& file) {
    char byte = 0;
    return pread(file.Get(), &byte, 1, 0) == 1 ? byte : -1;
  };

  // The first caller provides a file, which the buffer uses.
  ASSERT_TRUE(Import(buffer, first.Get(), /*offset=*/0, /*size=*/4096));
  write(11);

  // The second caller provides ordinary memory, which the KIPU can't use. So the buffer gets memory
  // of its own, and keeps it when such a caller comes again.
  char plain[4096];
  ASSERT_TRUE(manager.HintFrontendBuffer(buffer, plain, nullptr, sizeof(plain)));
  EXPECT_FALSE(manager.IsION(buffer));
  write(12);
  ASSERT_TRUE(manager.HintFrontendBuffer(buffer, plain, nullptr, sizeof(plain)));

  // The third caller provides another file.
  ASSERT_TRUE(Import(buffer, third.Get(), /*offset=*/0, /*size=*/4096));
  write(13);
  EXPECT_EQ(read(first), 11);
  EXPECT_EQ(read(third), 13);
  EXPECT_EQ(moves, 3);  // to the first file, to memory of its own, and to the third file

  // A descriptor of an unknown kind is ignored, so the buffer gets memory of its own again.
  IoBufferDescriptor unknown;
  unknown.kind = 3;
  ASSERT_TRUE(manager.HintFrontendBuffer(buffer, plain, &unknown, sizeof(unknown)));
  write(14);
  EXPECT_EQ(read(third), 13);
}

TEST_F(KIPUMemoryMgrTest, TheDeviceIsToldAgainOfMemoryThatItCouldntTakeOver) {
  const util::FileDescriptor file(MakeFile(/*blocks=*/1));
  const uint64_t buffer = Allocate(4096, BufferType::kInput);
  bool isWorking = true;
  uint64_t knownAddress = 0;  // the last one that the device has taken over
  manager.SetFrontendCallback(buffer, [&] {
    if (isWorking) knownAddress = manager.GetDevBufferRef(buffer);
    return isWorking;
  });
  ASSERT_TRUE(Import(buffer, file.Get(), /*offset=*/0, /*size=*/4096));

  // The next caller provides ordinary memory, so the buffer needs memory of its own. The device
  // only takes over the address at the second attempt.
  char plain[4096];
  isWorking = false;
  EXPECT_FALSE(manager.HintFrontendBuffer(buffer, plain, nullptr, sizeof(plain)));
  isWorking = true;
  EXPECT_TRUE(manager.HintFrontendBuffer(buffer, plain, nullptr, sizeof(plain)));
  EXPECT_EQ(knownAddress, manager.GetDevBufferRef(buffer));
}

TEST_F(KIPUMemoryMgrTest, ABufferCanUseMemoryOfAnotherAccelerator) {
  const uint64_t buffer = Allocate(16, BufferType::kInput);
  char memory[16];
  // Describes the other accelerator's memory. The CPU finds it at `memory`.
  kolvex::KolvexTransit other;
  other.size = 16;
  other.deviceAddress = 0x12345678;
  const IoBufferDescriptor descriptor = other.ToDescriptor();
  ASSERT_TRUE(manager.HintFrontendBuffer(buffer, memory, &descriptor, sizeof(descriptor)));
  EXPECT_EQ(manager.GetHostPtr(buffer), reinterpret_cast<uint8_t*>(memory));
  EXPECT_EQ(manager.GetDevBufferRef(buffer), 0x12345678);
  EXPECT_EQ(manager.GetFrontendMemory(buffer)->GetRecord().size, 16);
  EXPECT_TRUE(manager.SyncBuffer(buffer) && manager.InvalidateBuffer(buffer));
}

TEST_F(KIPUMemoryMgrTest, FailedAllocationsReturnNoHandle) {
  host::TakeLogRecords();  // forgets earlier lines
  // Only a compilation has temporary buffers, and sizes must fit into 32 bits.
  EXPECT_EQ(Allocate(1, BufferType::kTemporary), dla::kNoHandle);
  EXPECT_EQ(Allocate(uint64_t{1} << 32, BufferType::kInput), dla::kNoHandle);

  // Without the engine, the library that allocates memory for the KIPU, inputs can't be allocated.
  // Code buffers can, since they are ordinary memory of the CPU.
  KIPUMemoryMgr withoutEngine(/*settings=*/nullptr, /*engine=*/nullptr);
  const auto allocate = [&](BufferType type) {
    return withoutEngine.Allocate(8, type, MemoryAffinity::kDram, nullptr);
  };
  EXPECT_EQ(allocate(BufferType::kInput), dla::kNoHandle);
  const uint64_t code = allocate(BufferType::kCode);
  ASSERT_TRUE(withoutEngine.GetHostPtr(code));
  EXPECT_EQ(withoutEngine.GetHostPtr(code)[7], 0);  // the last of the 8 bytes

  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("ERROR: [quiren::platforms::kipu_dev::KIPUMemoryMgr] not supported type.",
                          "ERROR: [quiren::platforms::kipu_dev::KIPUMemoryMgr] no buffer has "
                          "4294967296 bytes.",
                          "ERROR: [quiren::platforms::kipu_dev::KIPUMemoryMgr] not supported type "
                          "in host."));

  // After its release, the handle can't be used any more.
  withoutEngine.Release(code);
  EXPECT_EQ(withoutEngine.GetHostPtr(code), nullptr);
  EXPECT_EQ(withoutEngine.GetDevBufferRef(code), dla::kNoHandle);
  EXPECT_FALSE(withoutEngine.SyncBuffer(code) || withoutEngine.InvalidateBuffer(code) ||
               withoutEngine.IsION(code) ||
               withoutEngine.HintFrontendBuffer(code, nullptr, nullptr, 8));
}

// Names begin with an abbreviation of the buffer's type, such as GI_ for a graph input, and the
// number of the buffer. The flags are those of the KIPU's runtime (BufferFlags).
TEST_F(KIPUMemoryMgrTest, BuffersOfACompilationHaveNamesAndFlagsForTheirUse) {
  const auto config = KIPURuntimeConfig::Create(test::OpenKipu(), /*reservedL1=*/0);
  ASSERT_TRUE(config);
  struct Case {
    BufferType type;
    MemoryAffinity level;
    uint32_t size;
    const char* name;
    uint32_t memoryType;  // a MemoryObject::Level: 1 is L1, 2 is L2, and 3 is DRAM
    uint64_t flags;
  };
  std::vector<uint64_t> handles;
  for (const Case& c : {
           Case{BufferType::kInput, MemoryAffinity::kDram, 64, "GI_0", 3, 0x801},
           Case{BufferType::kOutput, MemoryAffinity::kDram, 64, "GO_1", 3, 0x801},
           Case{BufferType::kStatic, MemoryAffinity::kDram, 64, "ST_2", 3, 1},
           Case{BufferType::kTemporary, MemoryAffinity::kDram, 64, "TT_3", 3, 0x1001},
           Case{BufferType::kTemporary, MemoryAffinity::kL1, 64, "TT_4", 1, 0x200001},
           Case{BufferType::kTemporary, MemoryAffinity::kL2, 64, "TT_5", 2, 0x101001},
       }) {
    const uint64_t handle = manager.Allocate(*config, c.size, c.type, c.level);
    handles.push_back(handle);
    const MemoryObject object = manager.GetMemoryObject(handle);
    EXPECT_EQ(manager.FindBufferName(handle), c.name);
    EXPECT_EQ(GetBufferName(object), c.name);
    EXPECT_EQ(object.memoryType, c.memoryType);
    EXPECT_EQ(GetValue<uint64_t>(clGetMemObjectInfo, object.buffer.get(), kBufferFlags), c.flags);
  }

  // Memory requests get parts of these buffers. Each part has an origin, a size, an access (0: read
  // and write, 1: only write, 2: only read) and a name.
  struct PartCase {
    MemoryObject part;
    // `parent` is the name of the whole buffer. It is empty in L1, and if there is no whole buffer.
    std::string name, parent;
    uint32_t offset;  // in the whole buffer
    uint64_t flags;   // 1, 2 or 4 for the access, and 0x1000 outside of L1
  };
  for (const PartCase& c : {
           // Parts of the buffers in L1 and L2.
           PartCase{manager.AllocateArenaBuffer(*config, handles[4], {16, 32, 0, "a"}), "TT_6_a",
                    "", 16, 1},
           PartCase{manager.AllocateArenaBuffer(*config, handles[5], {16, 32, 1, "b"}), "TT_7_b",
                    "TT_5", 16, 0x1002},
           // Without such a buffer, the request gets one of its own in DRAM.
           PartCase{manager.AllocateArenaBuffer(*config, dla::kNoHandle, {16, 32, 2, "c"}),
                    "TT_8_c", "", 0, 0x1004},
           // A part of the temporary buffer in DRAM, for the second request that uses this buffer.
           PartCase{manager.AllocateSubBuffer(handles[3], /*index=*/1, {8, 32, 0, "d"}), "TT_3_1_d",
                    "TT_3", 8, 0x1001},
       }) {
    EXPECT_EQ(c.part.size, 32);
    EXPECT_EQ(GetBufferName(c.part), c.name);
    EXPECT_EQ(GetParentName(c.part), c.parent);
    EXPECT_EQ(GetBufferOffset(c.part.buffer), c.offset);
    EXPECT_EQ(GetValue<uint64_t>(clGetMemObjectInfo, c.part.buffer.get(), kBufferFlags), c.flags);
  }
  // There is no buffer 99.
  EXPECT_FALSE(manager.AllocateSubBuffer(99, /*index=*/0, {0, 8, 0, ""}).buffer);

  for (const uint64_t handle : handles) manager.Release(handle);
  EXPECT_EQ(manager.CountDeviceBuffers(), 0);
}

}  // namespace
}  // namespace quiren::platforms::kipu_dev
