#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <fstream>

#include "common/TuningKeys.h"
#include "host/platform/Properties.h"

namespace quiren {
namespace {

class TuningKeys : public testing::Test {
 protected:
  void TearDown() override {
    for (const char* name : {"VYKNN_VPU_CUSTOM_LIBRARY_PATH", "VYKNN_ENABLE_KOLVEX_CACHE",
                             "VYKNN_KIPU_MIN_AT_NUM", "QUIREN_HOST_PROPERTIES"}) {
      unsetenv(name);
    }
    host::ResetSystemProperties();
  }
};

// The default is "/vendor/lib64". A property with an empty value counts as missing.
TEST_F(TuningKeys, AnEnvironmentVariableGoesBeforeASystemPropertyAndThatBeforeTheDefault) {
  EXPECT_EQ(tuning::kVpuCustomLibraryPath.Get(), "/vendor/lib64");
  host::SetSystemProperty("debug.quiren.runtime.VpuCustomLibraryPath", "");
  EXPECT_EQ(tuning::kVpuCustomLibraryPath.Get(), "/vendor/lib64");
  host::SetSystemProperty("debug.quiren.runtime.VpuCustomLibraryPath", "/property");
  EXPECT_EQ(tuning::kVpuCustomLibraryPath.Get(), "/property");
  setenv("VYKNN_VPU_CUSTOM_LIBRARY_PATH", "/environment", 1);
  EXPECT_EQ(tuning::kVpuCustomLibraryPath.Get(), "/environment");
}

// If the variable is set but empty, the property doesn't count. A text is then empty, and a number
// or flag has its default: 4 for kKIPUMinATNum, and true for kEnableKolvexCache.
TEST_F(TuningKeys, AnEmptyEnvironmentVariableHidesTheProperty) {
  host::SetSystemProperty("debug.quiren.runtime.VpuCustomLibraryPath", "/property");
  host::SetSystemProperty("debug.quiren.runtime.EnableKolvexCache", "no");
  host::SetSystemProperty("debug.quiren.kipu.KIPUMinATNum", "9");
  EXPECT_FALSE(tuning::kEnableKolvexCache.Get());
  EXPECT_EQ(tuning::kKIPUMinATNum.Get(), 9);

  setenv("VYKNN_VPU_CUSTOM_LIBRARY_PATH", "", 1);
  setenv("VYKNN_ENABLE_KOLVEX_CACHE", "", 1);
  setenv("VYKNN_KIPU_MIN_AT_NUM", "", 1);
  EXPECT_EQ(tuning::kVpuCustomLibraryPath.Get(), "");
  EXPECT_TRUE(tuning::kEnableKolvexCache.Get());
  EXPECT_EQ(tuning::kKIPUMinATNum.Get(), 4);
}

TEST_F(TuningKeys, ReadsNumbersAndFlagsFromAnyText) {
  const struct {
    const char* text;
    int64_t number;
  } cases[] = {{"0x10", 16},
               {"0X1f", 31},
               {"010", 10},  // decimal, not octal
               {"12abc", 12},
               {"abc", 0},
               {"-5", 0},                          // negative numbers become 0
               {"1234567890123456789012345", 4}};  // too large for an int64_t: the default, 4
  for (const auto& c : cases) {
    setenv("VYKNN_KIPU_MIN_AT_NUM", c.text, 1);
    EXPECT_EQ(tuning::kKIPUMinATNum.Get(), c.number) << c.text;
  }
  setenv("VYKNN_ENABLE_KOLVEX_CACHE", "FALSE", 1);  // no word for a flag, so the default holds
  EXPECT_TRUE(tuning::kEnableKolvexCache.Get());
}

// Only a phone has system properties. Elsewhere, they can come from the file that the environment
// variable QUIREN_HOST_PROPERTIES names. The first line of the file here is for another property,
// whose name only begins like that of the key.
TEST_F(TuningKeys, PropertiesCanComeFromAFile) {
  const std::string path = testing::TempDir() + "properties-" + std::to_string(getpid());
  std::ofstream(path) << "debug.quiren.kipu.KIPUMinATNumber=1\ndebug.quiren.kipu.KIPUMinATNum=7\n";
  setenv("QUIREN_HOST_PROPERTIES", path.c_str(), 1);
  EXPECT_EQ(tuning::kKIPUMinATNum.Get(), 7);
  std::remove(path.c_str());
}

}  // namespace
}  // namespace quiren
