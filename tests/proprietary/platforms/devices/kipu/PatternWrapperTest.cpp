#include <gmock/gmock.h>

#include <cstring>
#include <filesystem>
#include <fstream>

#include "proprietary/backends/kipu/platform/Buffers.h"
#include "proprietary/platforms/devices/kipu/PatternWrapper.h"
#include "tests/support/KipuRuntime.h"

namespace quiren::platforms::kipu_dev {
namespace {

using namespace quiren::kipu;  // NOLINT: all of it is about the KIPU

// A pattern is a recording of commands for the KIPU, the chip's vector processor. The KIPU's player
// library runs it. These tests record one with two copies, and run it through a PatternWrapper.
class PatternWrapperTest : public testing::Test {
 protected:
  // Returns a buffer that the pattern's commands can use. `size` is in bytes.
  Buffer MakeBuffer(uint64_t flags, uint32_t size, const char* name) {
    Status status = 0;
    return Own(clCreateBufferVYK(config->context.get(), flags, size, nullptr, &status, name));
  }
  // Records a copy of `size` bytes, which waits for the command that `wait` belongs to.
  BatchEvent Copy(const Buffer& from, const Buffer& to, uint32_t size, const BatchEvent& wait) {
    const uint32_t origin[4] = {}, region[4] = {size, 1, 1, 1};
    CopyRectCommand command;
    command.source = from.get();
    command.target = to.get();
    command.sourceOrigin = command.targetOrigin = origin;
    command.region = region;
    command.sourceRowPitch = command.targetRowPitch = size;
    ClBatchEvent *waits[] = {wait.get()}, *done = nullptr;
    EXPECT_EQ(clBatchCopyBufferAdvanceVYK(config->batch.get(), kCopyRect, &command, wait ? 1 : 0,
                                          wait ? waits : nullptr, &done, "copy"),
              kSuccess);
    return Own(done);
  }
  // Returns a pattern that copies 16 bytes from the argument "GI_0" to "GO_1", through another
  // buffer. That one has a name by which DumpTempBuffers recognises buffers that developers want to
  // see.
  std::vector<uint8_t> MakePattern() {
    const Buffer input = MakeBuffer(kOperandBuffer, 16, "GI_0"),
                 between = MakeBuffer(kScratchBuffer, 16, "TT_2_DUMP_TILE_a/../b"),
                 output = MakeBuffer(kOperandBuffer, 16, "GO_1");
    Copy(between, output, 16, Copy(input, between, 16, nullptr));
    return test::FinishPattern(*config);
  }

  const std::optional<KIPURuntimeConfig> config = KIPURuntimeConfig::Create(test::OpenKipu(), 0);
  const std::shared_ptr<const KIPUEngineBinding> engine = KIPUEngineBinding::Open(nullptr);
  const std::unique_ptr<const KIPUPlayer> player = KIPUPlayer::Open(nullptr);
};

// Runs the pattern, which copies its input to its output, with memory that the test provides.
TEST_F(PatternWrapperTest, APatternRunsOnTheMemoryOfItsArguments) {
  // The player library may number arguments as it likes. Here, the first one gets the number 7. For
  // that, two functions of the library are replaced: one that tells the numbers, and one that gets
  // them back. `original` is static because the new functions can't capture variables.
  static constexpr uint32_t kFirst = 7;
  static PlayerFunctions original;
  original = *player;
  auto& functions = const_cast<KIPUPlayer&>(*player);
  functions.kipu_player_getPatternInfo = [](PlayerPattern* pattern, uint32_t item, uint32_t size,
                                            void* value, uint32_t* sizeOut) {
    const int32_t status = original.kipu_player_getPatternInfo(pattern, item, size, value, sizeOut);
    auto* numbers = static_cast<uint32_t*>(item == kArgumentIndices ? value : nullptr);
    for (uint32_t i = 0; numbers && i < size / sizeof(uint32_t); ++i) numbers[i] += kFirst;
    return status;
  };
  functions.kipu_player_setPatternInfo = [](PlayerPattern* pattern, uint32_t argument,
                                            uint32_t size, const EngineMemoryRecord* record) {
    return original.kipu_player_setPatternInfo(pattern, argument - kFirst, size, record);
  };

  // In the compiled network, the buffers have the ids 7 to 9. The pattern has no argument "GO_2".
  const std::vector<uint8_t> bytes = MakePattern();
  const auto wrapper = PatternWrapper::Create(*player, engine, bytes.data(), bytes.size(),
                                              {{7, "GI_0"}, {8, "GO_1"}, {9, "GO_2"}});
  ASSERT_TRUE(wrapper);
  EXPECT_TRUE(wrapper->HasArgument(8));
  EXPECT_FALSE(wrapper->HasArgument(9));

  // Run the pattern. The text has 16 bytes, with the 0 at its end.
  const auto input = KIPUMemory::Allocate(engine, 16), output = KIPUMemory::Allocate(engine, 16),
             other = KIPUMemory::Allocate(engine, 16);
  std::memcpy(input->GetHost(), "fifteen letters", 16);
  ASSERT_TRUE(wrapper->SetIOBuffer(7, *input) && wrapper->SetIOBuffer(8, *output));
  ASSERT_TRUE(input->Flush() && wrapper->Play() && output->Invalidate());
  EXPECT_STREQ(reinterpret_cast<char*>(output->GetHost()), "fifteen letters");

  // Run it again with other memory for the output.
  ASSERT_TRUE(wrapper->PatchIOInfo(8, *other) && wrapper->Play() && other->Invalidate());
  EXPECT_STREQ(reinterpret_cast<char*>(other->GetHost()), "fifteen letters");

  // There is no argument for the buffer 9, so it can't get memory.
  EXPECT_FALSE(wrapper->SetIOBuffer(9, *input) || wrapper->PatchIOInfo(9, *input));

  // Write the buffer between the two copies to a file, as developers can. The file gets the
  // buffer's name, in which "/" is replaced.
  const std::string folder = testing::TempDir() + "kipu-dumps-" + std::to_string(getpid()) + "/";
  std::filesystem::create_directory(folder);
  wrapper->DumpTempBuffers(folder);
  std::ostringstream dump;
  dump << std::ifstream(folder + "DUMP_TILE_a_.._b.bin").rdbuf();
  EXPECT_EQ(dump.str(), std::string("fifteen letters", 16));
  std::filesystem::remove_all(folder);
}

TEST_F(PatternWrapperTest, RefusesAPatternThatCantRun) {
  const std::vector<uint8_t> bytes = MakePattern();
  // Returns whether a wrapper accepts the first `size` bytes of the pattern, if the network's input
  // has the name `input`. `memory` is the library that allocates the buffer between the two copies.
  const auto isAccepted = [&](const auto& memory, size_t size, const char* input) {
    return PatternWrapper::Create(*player, memory, bytes.data(), size, {{7, input}, {8, "GO_1"}}) !=
           nullptr;
  };
  EXPECT_TRUE(isAccepted(engine, bytes.size(), "GI_0"));
  // The second half of the pattern is missing.
  EXPECT_FALSE(isAccepted(engine, bytes.size() / 2, "GI_0"));
  // The pattern's argument "GI_0" would get no memory.
  EXPECT_FALSE(isAccepted(engine, bytes.size(), "GI_1"));
  // Without the library, the buffer between the two copies can't be allocated.
  EXPECT_FALSE(isAccepted(std::shared_ptr<const KIPUEngineBinding>(), bytes.size(), "GI_0"));
}

// The player library tells the kinds, numbers and sizes of a pattern's arguments in three lists,
// which have a uint32_t for each argument. This pattern has several: its input, its output, and the
// buffer in between. So if one of the lists has a single element, the pattern must be refused.
TEST_F(PatternWrapperTest, ShortListsOfArgumentsAreRefused) {
  const std::vector<uint8_t> bytes = MakePattern();

  // Replace the library's function that returns the lists. The new one shortens the list
  // `shortened`, and asks the old one for all others. Both variables are static because the new
  // function can't capture any.
  static uint32_t shortened;
  auto& functions = const_cast<KIPUPlayer&>(*player);
  static decltype(functions.kipu_player_getPatternInfo) ask;
  ask = functions.kipu_player_getPatternInfo;
  functions.kipu_player_getPatternInfo = [](PlayerPattern* pattern, uint32_t item, uint32_t size,
                                            void* value, uint32_t* sizeOut) {
    if (item != shortened) return ask(pattern, item, size, value, sizeOut);
    if (sizeOut) *sizeOut = sizeof(uint32_t);  // a single element
    if (value) std::memset(value, 0, size);
    return 0;
  };

  for (shortened = kArgumentKinds; shortened <= kArgumentSizes; ++shortened) {
    EXPECT_FALSE(PatternWrapper::Create(*player, engine, bytes.data(), bytes.size(),
                                        {{7, "GI_0"}, {8, "GO_1"}}))
        << shortened;
  }
}

}  // namespace
}  // namespace quiren::platforms::kipu_dev
