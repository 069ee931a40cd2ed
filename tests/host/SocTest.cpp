// The simulated memory that all accelerators share, and the list of their simulators.

#include <gmock/gmock.h>
#include <sys/mman.h>

#include <cstring>

#include "common/FileDescriptor.h"
#include "host/platform/LogRecords.h"
#include "host/soc/Soc.h"

namespace quiren::host::soc {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

TEST(SocMemory, AnAccessMustLieInASingleBlock) {
  // Memory::At finds a part of a block by its device address, and Find a block by its host address.
  const Block first = Allocate(100), second = Allocate(5000);
  const Memory memory;
  EXPECT_EQ(memory.At(first.address, 100), first.host);
  EXPECT_EQ(memory.At(second.address + 4999, 1), second.host + 4999);
  EXPECT_EQ(second.host[4999], 0);
  EXPECT_EQ(Find(second.host + 4999).address, second.address);
  EXPECT_EQ(Find(second.host + 5000).host, nullptr);

  // Accesses that don't lie in a single block are refused and logged.
  TakeLogTexts();  // removes earlier texts
  for (const auto& [address, size] : std::vector<std::pair<uint32_t, uint64_t>>{
           {first.address, 101},         // reaches beyond the block's end
           {first.address + 100, 1},     // lies behind the block, on its last page
           {second.address - 1, 2},      // begins in front of a block
           {first.address, ~0ull - 10},  // would wrap around at the last address
           {0, 1}}) {                    // no block begins so low
    EXPECT_EQ(memory.At(address, size), nullptr) << address;
    EXPECT_THAT(TakeLogTexts(), ElementsAre(HasSubstr("don't lie in any block")));
  }

  // A released block can't be accessed any more, and a new one gets another address.
  Release(first.host);
  EXPECT_EQ(memory.At(first.address, 1), nullptr);
  EXPECT_NE(Allocate(100).address, first.address) << "a stale address would lead to new data";
  Release(second.host);
}

TEST(SocMemory, ReusesTheAddressesOfReleasedBlocks) {
  // Together, these 20 blocks are larger than the range of 32-bit addresses, so later ones need the
  // addresses of earlier ones. But none may get the address of `kept`, which isn't released.
  constexpr uint64_t kBlockSize = uint64_t{1} << 29;
  const Block kept = Allocate(1);
  for (int i = 0; i < 20; ++i) {
    const Block block = Allocate(kBlockSize);
    ASSERT_NE(block.host, nullptr) << i;
    EXPECT_TRUE(block.address > kept.address || block.address + block.size < kept.address);
    Release(block.host);
  }
  Release(kept.host);
}

// A sub-command, which is a piece of work for one accelerator, can have a block of its own at a
// device address where other sub-commands find a shared block.
TEST(SocMemory, ASubCommandsOwnMemoryHidesSharedMemoryAtTheSameAddress) {
  const Block shared = Allocate(64), other = Allocate(64);
  // The own block has the device address of `shared`, but the contents of `other`.
  const Memory memory({other.host, shared.address, 64});
  EXPECT_EQ(memory.At(shared.address + 8, 8), other.host + 8);
  EXPECT_EQ(memory.At(other.address, 8), other.host);
  Release(shared.host);
  Release(other.host);
}

// Maps a file twice. As on a chip with caches, the accelerators see what the host has written only
// after Synchronize, and the other way round. But then they see it in both blocks.
TEST(SocMemory, ImportsOfAFileShareItsContentsOnceSynchronised) {
  const util::FileDescriptor file(memfd_create("test", MFD_CLOEXEC));
  EXPECT_EQ(Import(file.Get()).host, nullptr) << "an empty file";
  ASSERT_EQ(ftruncate(file.Get(), 6000), 0);
  const Block first = Import(file.Get()), second = Import(file.Get());
  EXPECT_EQ(first.size, 6000);

  // The accelerators read from the second block what the host has written to the first one, even
  // after the first one was released.
  std::strcpy(reinterpret_cast<char*>(first.host + 5000), "here");
  EXPECT_STRNE(reinterpret_cast<char*>(Memory().At(second.address + 5000, 5)), "here");
  EXPECT_TRUE(Synchronize(first.host, /*toDevice=*/true));
  Release(first.host);
  char* const seen = reinterpret_cast<char*>(Memory().At(second.address + 5000, 6));
  EXPECT_STREQ(seen, "here");

  // The accelerators write, and the host reads.
  std::strcpy(seen, "there");
  SynchronizeFile(file.Get(), /*toDevice=*/false);
  EXPECT_STREQ(reinterpret_cast<char*>(second.host + 5000), "there");
  Release(second.host);

  EXPECT_EQ(Import(-1).host, nullptr) << "no file";
}

// A cache passes on whole lines of 64 bytes. So if host and device have both written to a line,
// synchronising it overwrites what the receiving side has written there.
TEST(SocMemory, SynchronisingPassesOnTheLinesThatWereWritten) {
  const Block block = Allocate(200, /*isCached=*/true);
  uint8_t *const host = block.host, *const device = Memory().At(block.address, 200);
  // Both sides write to the first line. Only the device writes to the second line, and only the
  // host to the last one.
  host[0] = host[199] = 1;
  device[1] = device[64] = 2;

  // The host's first and last line reach the device, and overwrite device[1]. Any address in the
  // block stands for the whole block.
  EXPECT_TRUE(Synchronize(host + 100, /*toDevice=*/true));
  EXPECT_THAT((std::vector{device[0], device[1], device[64], device[199]}),
              ElementsAre(1, 0, 2, 1));
  EXPECT_EQ(host[64], 0);

  // The device's second line reaches the host.
  EXPECT_TRUE(Synchronize(host + 100, /*toDevice=*/false));
  EXPECT_THAT((std::vector{host[0], host[1], host[64], host[199]}), ElementsAre(1, 0, 2, 1));

  Release(host);
  EXPECT_FALSE(Synchronize(host, /*toDevice=*/true)) << "the block was released";
}

// A simulator that refuses all sub-commands.
struct RefusingSimulator : Simulator {
  std::unique_ptr<Job> Start(const SubCommand&) override { return nullptr; }
};

TEST(SocSimulators, ASimulatorCanBeReplacedAndAnUnknownTypeIsLogged) {
  RefusingSimulator simulator;
  SetSimulator(AcceleratorType::kKipu, &simulator);
  EXPECT_EQ(FindSimulator(AcceleratorType::kKipu), &simulator);
  SetSimulator(AcceleratorType::kKipu, nullptr);  // restores the usual one

  TakeLogTexts();
  EXPECT_EQ(FindSimulator(AcceleratorType{5}), nullptr);
  EXPECT_THAT(TakeLogTexts(), ElementsAre(HasSubstr("no accelerator of type 5")));
}

}  // namespace
}  // namespace quiren::host::soc
