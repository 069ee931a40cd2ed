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
  std::string TakeErrors() { return testing::internal::GetCapturedStderr(); }
};

TEST_F(KipuRuntimeProcess, DISABLED_WithoutLibrary) {
  testing::internal::CaptureStderr();
  uint32_t count = 7;
  EXPECT_EQ(clGetPlatformIDs(0, nullptr, &count), kInvalidOperation);
  EXPECT_EQ(count, 7);
  const std::string first = TakeErrors();
  EXPECT_THAT(first, testing::StartsWith("kipu_runtime_api error: dlopen failed! "));
  EXPECT_THAT(first, testing::EndsWith("\nkipu_runtime_api error: unable to open function "
                                       "clGetPlatformIDs\n"));
  testing::internal::CaptureStderr();
  EXPECT_EQ(clCreateContext(nullptr, 0, nullptr, nullptr, nullptr, nullptr), nullptr);
  const std::string second = TakeErrors();
  EXPECT_EQ(std::count(second.begin(), second.end(), '\n'), 1) << second;
}

TEST_F(KipuRuntimeProcess, DISABLED_WithoutEntryPoint) {
  for (int i = 0; i < 2; ++i) {
    testing::internal::CaptureStderr();
    EXPECT_EQ(clFinalizeBatchVYK(nullptr), kInvalidOperation);
    EXPECT_EQ(TakeErrors(), "kipu_runtime_api error: unable to open function clFinalizeBatchVYK\n");
  }
}

TEST(KipuRuntime, CallsFailWithoutTheLibraryOrTheEntryPoint) {
  if (!test::ReplacedLibrary::kWorks) GTEST_SKIP();
  {
    const test::ReplacedLibrary missing(kLibrary);
    EXPECT_TRUE(test::PassInSecondProcess("*WithoutLibrary"));
  }
  // Any other library lacks all of its entry points.
  const test::ReplacedLibrary other(kLibrary, QUIREN_TEST_LIBRARIES "/libsync.so");
  EXPECT_TRUE(test::PassInSecondProcess("*WithoutEntryPoint"));
}

TEST(KipuRuntime, PlansWithTheShareOfL1ThatTheKeysAllow) {
  DeviceLimits limits = test::OpenKipu();
  ASSERT_TRUE(limits.device);
  limits.l1Size = 262144;
  EXPECT_EQ(KIPURuntimeConfig::Create(limits, 0)->l1Capacity, 196608);
  EXPECT_EQ(KIPURuntimeConfig::Create(limits, 62144)->l1Capacity, 190000);
  EXPECT_EQ(KIPURuntimeConfig::Create(limits, 262145)->l1Capacity, 0);
  EXPECT_EQ(KIPURuntimeConfig::Create(limits, 0)->l2Capacity, 1048576);
}

TEST(KipuRuntime, BuffersKnowTheirNamesAndParents) {
  const auto config = KIPURuntimeConfig::Create(test::OpenKipu(), 0);
  ASSERT_TRUE(config);
  Status status = 0;
  const Buffer whole =
      Own(clCreateBufferVYK(config->context.get(), kScratchBuffer, 4096, nullptr, &status, "TT_1"));
  const BufferRegion region = {256, 1024};
  const Buffer part = Own(clCreateSubBufferVYK(whole.get(), kScratchBuffer, kCreateByRegion,
                                               &region, &status, "TT_1_0_x"));
  ASSERT_TRUE(whole && part);
  for (const auto& [level, name, parent] :
       {std::tuple(MemoryObject::kDram, "TT_1_0_x", "TT_1"), {MemoryObject::kL1, "TT_1_0_x", ""}}) {
    const MemoryObject object = MakeMemoryObject(level, 1024, part);
    EXPECT_EQ(GetBufferName(object), name);
    EXPECT_EQ(GetParentName(object), parent);
  }
  EXPECT_EQ(GetParentName(MakeMemoryObject(MemoryObject::kDram, 4096, whole)), "");
  EXPECT_EQ(GetBufferOffset(part), 256);

  // What is written to the part must also be seen in the whole buffer.
  void* mapped = MapCLBuffer(*config, part, 1024);
  ASSERT_TRUE(mapped);
  std::memset(mapped, 7, 1024);
  EXPECT_TRUE(UnMapCLBuffer(*config, part, mapped));
  auto* all = static_cast<uint8_t*>(MapCLBuffer(*config, whole, 4096));
  ASSERT_TRUE(all);
  EXPECT_EQ(std::count(all + 256, all + 1280, 7), 1024);
  EXPECT_TRUE(UnMapCLBuffer(*config, whole, all));
  EXPECT_TRUE(HasDumpMark("TT_7_DUMP_PPIN_3") && !HasDumpMark("TT_7_DUMP"));
}

}  // namespace
}  // namespace quiren::kipu
