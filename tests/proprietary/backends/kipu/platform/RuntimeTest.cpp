#include <gmock/gmock.h>

#include <cstring>
#include <filesystem>
#include <fstream>

#include "host/platform/LogRecords.h"
#include "host/platform/Properties.h"
#include "proprietary/backends/kipu/platform/Buffers.h"
#include "proprietary/backends/kipu/platform/Runtime.h"
#include "tests/support/KipuRuntime.h"
#include "tests/support/SecondProcess.h"

namespace quiren::kipu {
namespace {

constexpr char kLibrary[] = "libkipu_runtime_pub.vyk.so";

// The next two tests only run in processes that find no runtime library, or one without entry
// points. CallsFailWithoutTheLibraryOrTheEntryPoint starts them.
class KipuRuntimeProcess : public testing::Test {
 protected:
  // Returns what was written to the standard error stream since the call of CaptureStderr.
  std::string TakeErrors() { return testing::internal::GetCapturedStderr(); }
};

TEST_F(KipuRuntimeProcess, DISABLED_WithoutLibrary) {
  // clGetPlatformIDs writes two lines.
  testing::internal::CaptureStderr();
  uint32_t count = 7;
  EXPECT_EQ(clGetPlatformIDs(/*capacity=*/0, /*platforms=*/nullptr, &count), kInvalidOperation);
  EXPECT_EQ(count, 7);
  const std::string first = TakeErrors();
  EXPECT_THAT(first, testing::StartsWith("kipu_runtime_api error: dlopen failed! "));
  EXPECT_THAT(first, testing::EndsWith("\nkipu_runtime_api error: unable to open function "
                                       "clGetPlatformIDs\n"));

  // Any other function only writes the line about the library.
  testing::internal::CaptureStderr();
  EXPECT_EQ(clCreateContext(nullptr, 0, nullptr, nullptr, nullptr, nullptr), nullptr);
  const std::string second = TakeErrors();
  EXPECT_EQ(std::count(second.begin(), second.end(), '\n'), 1) << second;
}

TEST_F(KipuRuntimeProcess, DISABLED_WithoutEntryPoint) {
  // Every call writes the message, not only the first one.
  for (int i = 0; i < 2; ++i) {
    testing::internal::CaptureStderr();
    EXPECT_EQ(clFinalizeBatchVYK(nullptr), kInvalidOperation);
    EXPECT_EQ(TakeErrors(), "kipu_runtime_api error: unable to open function clFinalizeBatchVYK\n");
  }
}

// Runs the two tests above in second processes, where the runtime's library is replaced.
TEST(KipuRuntime, CallsFailWithoutTheLibraryOrTheEntryPoint) {
  if (!test::ReplacedLibrary::kWorks) GTEST_SKIP();
  {
    const test::ReplacedLibrary missing(kLibrary);
    EXPECT_TRUE(test::PassInSecondProcess("*WithoutLibrary"));
  }
  // libsync.so stands in for the runtime's library, but has none of its functions.
  const test::ReplacedLibrary other(kLibrary, QUIREN_TEST_LIBRARIES "/libsync.so");
  EXPECT_TRUE(test::PassInSecondProcess("*WithoutEntryPoint"));
}

// The compiler may use a percentage of L1 for its buffers, and a fixed number of bytes of L2. Both
// come from settings, which have their default values here.
TEST(KipuRuntime, CapacitiesOfL1AndL2ComeFromSettings) {
  DeviceLimits limits = test::OpenKipu();
  ASSERT_TRUE(limits.device);
  limits.l1Size = 262144;

  // It isn't known yet how much of L1 the runtime needs itself: 75 % (KIPUL1MemHeuristic).
  EXPECT_EQ(KIPURuntimeConfig::Create(limits, /*reservedL1=*/0)->l1Capacity, 262144 * 75 / 100);
  // The runtime needs 62144 bytes: 95 % of the rest (KIPUCMOHeuristic).
  EXPECT_EQ(KIPURuntimeConfig::Create(limits, /*reservedL1=*/62144)->l1Capacity,
            (262144 - 62144) * 95 / 100);
  // The runtime needs more than there is.
  EXPECT_EQ(KIPURuntimeConfig::Create(limits, /*reservedL1=*/262145)->l1Capacity, 0);

  // The default of KIPUL2MemSize.
  EXPECT_EQ(KIPURuntimeConfig::Create(limits, /*reservedL1=*/0)->l2Capacity, 1048576);
}

// Creates a buffer, and a second one that is a part of it. Checks what the functions of Buffers.h
// tell about them, and that both have the same memory.
TEST(KipuRuntime, BuffersKnowTheirNamesAndParents) {
  const auto config = KIPURuntimeConfig::Create(test::OpenKipu(), /*reservedL1=*/0);
  ASSERT_TRUE(config);
  Status status = 0;
  const Buffer whole =
      Own(clCreateBufferVYK(config->context.get(), kScratchBuffer, 4096, nullptr, &status, "TT_1"));
  const BufferRegion region = {.origin = 256, .size = 1024};
  const Buffer part = Own(clCreateSubBufferVYK(whole.get(), kScratchBuffer, kCreateByRegion,
                                               &region, &status, "TT_1_0_x"));
  ASSERT_TRUE(whole && part);

  // The part knows its own name and that of the whole buffer. For an object in L1, GetParentName
  // always returns an empty text.
  for (const auto& [level, name, parent] :
       {std::tuple(MemoryObject::kDram, "TT_1_0_x", "TT_1"), {MemoryObject::kL1, "TT_1_0_x", ""}}) {
    const MemoryObject object = MakeMemoryObject(level, 1024, part);
    EXPECT_EQ(GetBufferName(object), name);
    EXPECT_EQ(GetParentName(object), parent);
  }
  EXPECT_EQ(GetParentName(MakeMemoryObject(MemoryObject::kDram, 4096, whole)), "");
  EXPECT_EQ(GetBufferOffset(part), region.origin);

  // What is written to the part must also be seen in the whole buffer.
  void* mapped = MapCLBuffer(*config, part, 1024);
  ASSERT_TRUE(mapped);
  std::memset(mapped, 7, 1024);
  EXPECT_TRUE(UnMapCLBuffer(*config, part, mapped));
  auto* all = static_cast<uint8_t*>(MapCLBuffer(*config, whole, 4096));
  ASSERT_TRUE(all);
  const uint8_t* begin = all + region.origin;
  EXPECT_EQ(std::count(begin, begin + region.size, 7), 1024);
  EXPECT_TRUE(UnMapCLBuffer(*config, whole, all));

  // Names with "_DUMP_PPIN_" mark buffers that developers can look at.
  EXPECT_TRUE(HasDumpMark("TT_7_DUMP_PPIN_3") && !HasDumpMark("TT_7_DUMP"));
}

}  // namespace
}  // namespace quiren::kipu
