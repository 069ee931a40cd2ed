#include <gmock/gmock.h>
#include <sys/mman.h>
#include <unistd.h>

#include "api/CpuAccess.h"
#include "common/FileDescriptor.h"
#include "host/platform/LogRecords.h"
#include "host/soc/Soc.h"

namespace quiren {
namespace {

// A file that accelerators have mapped.
struct SharedFile {
  SharedFile() : file(memfd_create("shared", MFD_CLOEXEC)) {
    EXPECT_EQ(ftruncate(file.Get(), 4096), 0);
    block = host::soc::Import(file.Get());
  }
  ~SharedFile() { host::soc::Release(block.host); }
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
  { const CpuAccess access(descriptors); }
  EXPECT_THAT(host::TakeLogTexts(),
              testing::ElementsAre("ERROR: DmabufHeapCpuSyncStart failed: -22"));
}

}  // namespace
}  // namespace quiren
