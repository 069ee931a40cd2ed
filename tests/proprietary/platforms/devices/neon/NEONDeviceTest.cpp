#include <gmock/gmock.h>

#include "host/platform/LogRecords.h"
#include "proprietary/platforms/devices/neon/NEONDevice.h"
#include "proprietary/platforms/devices/neon/OperationTimes.h"
#include "qir/serialization/CompiledResult.h"
#include "runtime/Runtime.h"

namespace quiren::platforms::neon {
namespace {

using quiren::neon::GetNeonDriverLibrary;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

// Tests the device for NEON, the CPU's vector unit, with a compiled result that only has code.
// Tests can replace functions of the driver library.
class NEONDeviceTest : public testing::Test {
 protected:
  static constexpr uint64_t kCode = 7;  // the id of the code, which can be any number

  // Gives `result` these bytes as its code.
  void SetCode(std::vector<uint8_t> bytes) {
    code_ = std::move(bytes);
    result.mCodeInfoTable.resize(1);
    result.mCodeInfoTable[0].mCodeObjId = kCode;
    result.mStaticData[kCode] = code_;
  }

  quiren::neon::NeonDriverLibrary library = *GetNeonDriverLibrary();
  std::unique_ptr<Runtime> runtime = Runtime::CreateDefault();
  dla::CompiledResult result;

 private:
  std::vector<uint8_t> code_;
};

// The code begins with 8 bytes for the version of the driver library that it was compiled for. The
// driver library compares them with its own version, which is "Neon" and the bytes 20 01 25 20.
TEST_F(NEONDeviceTest, ChecksTheVersion) {
  static int queries;  // how often the device has asked the driver library
  queries = 0;
  library.ValidateCompatibility = [](auto... arguments) {
    ++queries;
    return GetNeonDriverLibrary()->ValidateCompatibility(arguments...);
  };
  NEONDevice device(&runtime->GetSettings(), library);

  // The last byte is missing, so the device doesn't even ask the library.
  SetCode({'N', 'e', 'o', 'n', 0x20, 0x01, 0x25});
  EXPECT_EQ(device.CheckCompatibility(result),
            "current NEON dla file size invalid, may be damaged");
  EXPECT_EQ(queries, 0);

  SetCode({'N', 'e', 'o', 'n', 0x20, 0x01, 0x25, 0x20});
  EXPECT_EQ(device.CheckCompatibility(result), std::nullopt);  // the versions are the same

  // Another version. The log shows both as 64-bit numbers.
  SetCode({0, 0, 0, 0, 0x20, 0, 0, 0});
  EXPECT_EQ(device.CheckCompatibility(result),
            "Current NEON dla version: 137438953472 is not compatible with Neon library version: "
            "2316258822155363662, please use NEON library version: 137438953472 to compatible with "
            "the current dla.");

  // The fifth byte is the bit width: 0x40 is 64, and the library has 0x20, which is 32.
  SetCode({0, 0, 0, 0, 0x40, 0, 0, 0});
  EXPECT_THAT(*device.CheckCompatibility(result),
              testing::StartsWith("Current NEON dla is 64 bit version, Neon library is 32 bit "
                                  "version, please use 64 bit NEON library. Current"));
}

// PreprocessCompiledResult would prepare the result, but isn't called here.
TEST_F(NEONDeviceTest, RunsOnlyWhatItHasPrepared) {
  NEONDevice device(&runtime->GetSettings(), library);
  host::TakeLogRecords();
  EXPECT_FALSE(device.Execute(result, {}, nullptr));
  EXPECT_THAT(host::TakeLogTexts(), Contains(HasSubstr("CompiledResult is not prepared")));
}

// The driver measures the time of each command. Two commands belong to the operation "conv", one to
// no operation, and one to two operations, of which the first gets its time.
TEST(OperationTimes, AreThoseOfTheModelsOperations) {
  OpOriginMap origins;  // for each command: the id and the name of the operations that it computes
  origins.Add(0, {3, "conv"});
  origins.Add(1, {3, "conv"});
  origins.Add(2, {~0u, ""});  // this command belongs to no operation
  origins.Add(3, {5, "pool"});
  origins.Add(3, {6, "relu"});
  origins.Add(9, {6, "relu"});  // this command has no time
  const auto is = [](double time, uint32_t id, const char* name) {
    return testing::FieldsAre(time, id, name);
  };
  // Commands 0 to 3 take 1, 2, 4 and 8 milliseconds, so "conv" takes 1 + 2.
  EXPECT_THAT(CollectOperationTimes(origins, std::vector<double>{1, 2, 4, 8}),
              ElementsAre(is(3, 3, "conv"), is(4, ~0u, ""), is(8, 5, "pool"), is(0, 6, "relu")));
}

}  // namespace
}  // namespace quiren::platforms::neon
