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

// A file that accelerators have mapped.
struct SharedFile {
  SharedFile() : file(memfd_create("shared", MFD_CLOEXEC)) {
    EXPECT_EQ(ftruncate(file.Get(), 4096), 0);
    block = host::soc::Import(file.Get());
  }
  ~SharedFile() { host::soc::Release(block.host); }
  // Returns a byte of the file as devices see it.
  uint8_t& OfDevice(uint32_t offset) const {
    return *host::soc::Memory().At(block.address + offset, 1);
  }

  util::FileDescriptor file;
  host::soc::Block block;
};

TEST(CpuAccessTest, CpuAndDevicesSeeEachOthersWrites) {
  const SharedFile files[2];
  const int descriptors[] = {files[0].file.Get(), files[1].file.Get()};
  for (const SharedFile& shared : files) shared.block.host[0] = 1;
  {
    const CpuAccess access(descriptors);
    for (const SharedFile& shared : files) {
      EXPECT_EQ(shared.OfDevice(0), 1);
      shared.block.host[100] = 2;
      shared.OfDevice(200) = 3;
    }
  }
  for (const SharedFile& shared : files) {
    EXPECT_EQ(shared.OfDevice(100), 2);
    EXPECT_EQ(shared.block.host[200], 3);
  }
}

TEST(CpuAccessTest, EndsOnlyWhatHasBegun) {
  const SharedFile shared;
  const int descriptors[] = {shared.file.Get(), 1 << 20};
  host::TakeLogTexts();
  {
    const CpuAccess access(descriptors);
  }
  EXPECT_THAT(host::TakeLogTexts(),
              testing::ElementsAre("ERROR: DmabufHeapCpuSyncStart failed: -22"));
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
  shared.OfDevice(0) = 1;
  const auto access = [&](int times) {
    for (int i = 0; i < times; ++i) const CpuAccess access(descriptors);
  };
  // Without descriptors, the library can't be opened. After many failures, CpuAccess tries that
  // only once in 20 calls.
  rlimit before;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &before), 0);
  const rlimit none = {0, before.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  access(50);
  setrlimit(RLIMIT_NOFILE, &before);
  EXPECT_EQ(shared.block.host[0], 0);
  access(20);
  EXPECT_EQ(shared.block.host[0], 1);
}

}  // namespace
}  // namespace quiren
