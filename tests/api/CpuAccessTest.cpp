#include <gmock/gmock.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include "api/CpuAccess.h"
#include "common/FileDescriptor.h"
#include "host/platform/LogRecords.h"
#include "host/soc/Soc.h"
#include "tests/support/SecondProcess.h"

namespace quiren {
namespace {

// A file in memory that the CPU and the accelerators ("devices") have mapped. As on a chip, neither
// side sees what the other one writes until the CPU's caches are synchronised. A CpuAccess does
// that when it begins and when it ends.
//
// The CPU finds the bytes of the file at `block.host`, and GetDeviceByte returns them as devices
// see them.
struct SharedFile {
  SharedFile() : file(memfd_create("shared", MFD_CLOEXEC)) {
    EXPECT_EQ(ftruncate(file.Get(), 4096), 0);
    block = host::soc::Import(file.Get());
  }
  ~SharedFile() { host::soc::Release(block.host); }
  uint8_t& GetDeviceByte(uint32_t offset) const {
    return *host::soc::Memory().At(block.address + offset, /*size=*/1);
  }

  util::FileDescriptor file;
  host::soc::Block block;
};

TEST(CpuAccessTest, CpuAndDevicesSeeEachOthersWrites) {
  const SharedFile files[2];
  const int descriptors[] = {files[0].file.Get(), files[1].file.Get()};

  // What the CPU has written before the access must reach the devices when the access begins. What
  // both sides write during the access must reach the other side when it ends. Each write is in
  // another cache line, which has 64 bytes.
  for (const SharedFile& shared : files) shared.block.host[0] = 1;
  {
    const CpuAccess access(descriptors);
    for (const SharedFile& shared : files) {
      EXPECT_EQ(shared.GetDeviceByte(0), 1);
      shared.block.host[100] = 2;
      shared.GetDeviceByte(200) = 3;
    }
  }
  for (const SharedFile& shared : files) {
    EXPECT_EQ(shared.GetDeviceByte(100), 2);
    EXPECT_EQ(shared.block.host[200], 3);
  }
}

// The access to the second file can't begin, because its descriptor isn't open. So CpuAccess
// mustn't end it either: that would log another error.
TEST(CpuAccessTest, EndsOnlyWhatHasBegun) {
  constexpr int kClosed = 1 << 20;
  const SharedFile shared;
  const int descriptors[] = {shared.file.Get(), kClosed};
  host::TakeLogTexts();
  {
    const CpuAccess access(descriptors);
  }
  EXPECT_THAT(host::TakeLogTexts(),
              testing::ElementsAre("ERROR: DmabufHeapCpuSyncStart failed: -22"));  // -EINVAL
}

// Runs the next test in a second process, where nothing has opened the platform's library before.
TEST(CpuAccessTest, SeesDevicesAgainAfterALongShortageOfDescriptors) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "UndefinedBehaviorSanitizer needs descriptors for its own checks";
#endif
  EXPECT_TRUE(test::PassInSecondProcess("CpuAccessTest.DISABLED_OutlastsAShortage"));
}

TEST(CpuAccessTest, DISABLED_OutlastsAShortage) {
  const SharedFile shared;
  const int descriptors[] = {shared.file.Get()};
  shared.GetDeviceByte(0) = 1;  // the CPU doesn't see it yet
  // Begins and ends an access, `times` times.
  const auto access = [&](int times) {
    for (int i = 0; i < times; ++i) const CpuAccess access(descriptors);
  };

  // Let the process open no more files. Then the platform's library, which synchronises the caches,
  // can't be opened. After many failures, CpuAccess tries that only once in 20 calls.
  rlimit before;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &before), 0);
  const rlimit none = {0, before.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  access(/*times=*/50);
  setrlimit(RLIMIT_NOFILE, &before);
  EXPECT_EQ(shared.block.host[0], 0);

  // One of the next 20 calls tries again, and now succeeds.
  access(/*times=*/20);
  EXPECT_EQ(shared.block.host[0], 1);
}

}  // namespace
}  // namespace quiren
