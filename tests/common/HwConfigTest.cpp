#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdio>
#include <fstream>

#include "common/HwConfig.h"
#include "common/UtilsLibrary.h"
#include "host/platform/LogRecords.h"

namespace quiren {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

class HwConfigTest : public testing::Test {
 protected:
  // Makes `document` the device configuration of this process.
  void Load(const std::string& document) {
    std::ofstream(path_) << document;
    setenv("QUIREN_HOST_DEVICES", path_.c_str(), 1);
    HwConfig::LoadDeviceConfiguration();
  }
  void TearDown() override {
    std::remove(path_.c_str());
    unsetenv("QUIREN_HOST_DEVICES");
    HwConfig::LoadDeviceConfiguration();
  }

 private:
  const std::string path_ = testing::TempDir() + "devices-" + std::to_string(getpid()) + ".json";
};

// Returns the ZUNA versions that the loaded configuration has, such as "2.1 ".
std::string ZunaVersions() {
  std::string versions;
  if (HwConfig::HasZuna10()) versions += "1.0 ";
  if (HwConfig::HasZuna15()) versions += "1.5 ";
  if (HwConfig::HasZuna17()) versions += "1.7 ";
  if (HwConfig::HasZuna20()) versions += "2.0 ";
  if (HwConfig::HasZuna21()) versions += "2.1 ";
  if (HwConfig::HasZuna30()) versions += "3.0 ";
  return versions;
}

TEST_F(HwConfigTest, AMachineWithoutAConfigurationHasOnlyItsCpu) {
  EXPECT_TRUE(HwConfig::HasNeon());  // NEON is the CPU
  EXPECT_TRUE(HwConfig::HasDeviceVersion("NEON", 1, 0));
  EXPECT_FALSE(HwConfig::HasGpu());
}

// The device configuration writes version 2.1 as 2001000. HwConfig knows ZUNA 1.5, 1.7, 2.0, 2.1
// and 3.0. For another version, "compatibility" says which of these can take its place.
TEST_F(HwConfigTest, AnUnknownVersionCountsAsTheLowestKnownOneItIsCompatibleWith) {
  const struct {
    const char* zuna;
    const char* versions;
  } cases[] = {
      {R"({"version": 2001000})", "2.1 "},
      // Version 2.5, compatible with 2.0 to 3.0
      {R"({"version": 2500000, "compatibility": {"min_version": 2000000, "max_version": 3000000}})",
       "2.0 "},
      // Version 1.0, compatible with 1.0 to 1.6
      {R"({"version": 1000000, "compatibility": {"min_version": 1000000, "max_version": 1006000}})",
       "1.5 "},
      {R"({"version": 2500000})", ""},  // isn't compatible with any
      {R"("2.1")", ""},                 // a text instead of an object with "version"
  };
  for (const auto& c : cases) {
    Load(R"({"devices": {"ZUNA": )" + std::string(c.zuna) + "}}");
    EXPECT_EQ(ZunaVersions(), c.versions) << c.zuna;
  }
}

// A VPU with a floating-point unit is a target of its own, so HasVpu is false for it.
TEST_F(HwConfigTest, AVpuHasAFloatingPointUnitIfItsAttributesSaySo) {
  Load(R"({"devices": {"VPU": {"attributes": {"fpu": true, "cv-support": true}}, "IMG": null}})");
  EXPECT_TRUE(HwConfig::HasVpuFpu() && HwConfig::HasCvSupport());
  EXPECT_FALSE(HwConfig::HasVpu());
  EXPECT_TRUE(HwConfig::HasImg());  // it is listed, which suffices

  // The attribute "fpu" only counts if it is a Boolean, and not a number.
  Load(R"({"devices": {"VPU": {"attributes": {"fpu": 1}, "amount": 2.0}}})");
  EXPECT_TRUE(HwConfig::HasVpu());
  EXPECT_FALSE(HwConfig::HasVpuFpu() || HwConfig::HasCvSupport());

  // GetInt returns 0 for an entry that doesn't exist, or is negative.
  EXPECT_EQ(HwConfig::GetInt({"devices", "VPU", "amount"}), 2);
  EXPECT_EQ(HwConfig::GetInt({"devices", "VPU", "amount", "more"}), 0);
  Load(R"({"global": {"tcm_size_kb": -512}})");
  EXPECT_EQ(HwConfig::GetInt({"global", "tcm_size_kb"}), 0);
}

// Version 2999999 counts as 2. Unless "kolvex_present" is true, the version is 0.
TEST_F(HwConfigTest, TheKolvexVersionIsItsMajorNumber) {
  Load(R"({"global": {"kolvex_present": true, "kolvex_version": 2999999}})");
  EXPECT_TRUE(HwConfig::IsKolvexV2());
  Load(R"({"global": {"kolvex_present": false, "kolvex_version": 2000000}})");
  EXPECT_EQ(HwConfig::GetKolvexVersion(), 0);
}

TEST_F(HwConfigTest, ABrokenDocumentMeansNoDevices) {
  host::TakeLogTexts();

  // The text ends too early, so it is no JSON.
  Load(R"({"devices": {"NEON": )");
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre(StartsWith("ERROR: Device configuration parsing error: ")));
  EXPECT_FALSE(HwConfig::HasNeon());

  // These are JSON, but have no object "devices".
  for (const char* document :
       {R"(["devices"])", R"({"device": {"NEON": {}}})", R"({"devices": ["NEON"]})"}) {
    Load(document);
    EXPECT_THAT(host::TakeLogTexts(),
                ElementsAre("WARNING: Device configuration: no object \"devices\""));
    EXPECT_FALSE(HwConfig::HasNeon());
  }

  // The file is missing.
  setenv("QUIREN_HOST_DEVICES", "/no/such/file", 1);
  HwConfig::LoadDeviceConfiguration();
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("ERROR: QUIREN_HOST_DEVICES: can't read /no/such/file",
                          "ERROR: Getting configuration data failed."));
}

TEST_F(HwConfigTest, UnknownDevicesAndVersionsAreLogged) {
  host::TakeLogTexts();

  // Only the versions of ZUNA and EDMA are checked. Version 1 of EDMA is unknown, but compatible
  // with 2000000, which is known.
  Load(R"({"devices": {"NEON": {}, "IMG": {}, "VPU": {"version": 3000000},
                       "EDMA": {"version": 1, "compatibility": {"max_version": 2000000}}}})");
  EXPECT_THAT(host::TakeLogTexts(), IsEmpty());

  // The name "zuna" is misspelt, and the other two devices have no suitable version.
  Load(R"({"devices": {"zuna": {"version": 3000000}, "ZUNA": {"version": 3}, "EDMA": {}}})");
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("WARNING: Device configuration: EDMA has version 0, known are "
                          "2000000 3000000",
                          "WARNING: Device configuration: ZUNA has version 3, known are "
                          "1005000 1007000 2000000 2001000 3000000",
                          "WARNING: Device configuration: there is no device zuna"));
}

TEST(UtilsLibrary, MissingLibrariesAndSymbolsAreLogged) {
  ASSERT_NE(GetUtilsLibrary(), nullptr);
  host::TakeLogTexts();
  EXPECT_EQ(GetUtilsLibrarySymbol("missing"), nullptr);
  // After this failure no library is open, so the next look-up opens the usual one again.
  EXPECT_EQ(OpenUtilsLibrary("libmissing.so"), nullptr);
  EXPECT_NE(GetUtilsLibrarySymbol("queryHwConfigInternal"), nullptr);
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre(StartsWith("unable to open function missing, with error "),
                          StartsWith("unable to open library libmissing.so, with error "),
                          HasSubstr("open library libvelnorautils_v2.vyk.so")));
}

}  // namespace
}  // namespace quiren
