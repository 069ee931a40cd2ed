#include <gmock/gmock.h>

#include "api/DeviceTable.h"
#include "api/InterfaceFrame.h"
#include "host/platform/LogRecords.h"
#include "runtime/ExecutionOptions.h"
#include "tests/api/Surroundings.h"

namespace quiren {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(LibraryFunctions, TellVersionAndTimeouts) {
  QuirenVersion version = {};
  EXPECT_EQ(Quiren_getVersion(&version), 0);
  EXPECT_EQ(std::vector({version.major, version.minor, version.patch}),
            (std::vector<uint8_t>{5, 1, 2}));
  EXPECT_EQ(Quiren_getVersion(nullptr), QUIREN_UNEXPECTED_NULL);

  // 2 and 15 seconds, in nanoseconds.
  EXPECT_EQ(Quiren_getDefaultLoopTimeout(), 2'000'000'000u);
  EXPECT_EQ(Quiren_getMaximumLoopTimeout(), 15'000'000'000u);
}

TEST(LibraryFunctions, TellNumberAndNamesOfDevices) {
  uint32_t count = 99;
  ASSERT_EQ(Quiren_getDeviceCount(&count), 0);
  EXPECT_EQ(count, 0u);  // this machine only has a CPU, which isn't a device

  // So there is no device 0, and the call leaves `device` as it was.
  QuirenDevice* const before = reinterpret_cast<QuirenDevice*>(&count);
  QuirenDevice* device = before;
  host::TakeLogTexts();
  EXPECT_EQ(Quiren_getDevice(count, &device), QUIREN_BAD_DATA);
  EXPECT_EQ(device, before);

  const QuirenDevice gpu = {"vyk-gpu", "GPU"};
  const char* text = nullptr;
  EXPECT_EQ(QuirenDevice_getName(&gpu, &text), 0);
  EXPECT_STREQ(text, "vyk-gpu");
  EXPECT_EQ(QuirenDevice_getDescription(&gpu, &text), 0);
  EXPECT_STREQ(text, "GPU");
  EXPECT_EQ(QuirenDevice_getDescription(nullptr, &text), QUIREN_UNEXPECTED_NULL);

  // The second text is from QuirenDevice_getDescription, although it names another function.
  EXPECT_THAT(host::TakeLogTexts(), ElementsAre("ERROR: Quiren_getDevice passed an invalid device "
                                                "index",
                                                "ERROR: QuirenDevice_getName passed a nullptr"));
}

// A device can stand for several compile targets. Its description is the first of them that the
// machine has, in the order of api/DeviceTable.cpp.
TEST(DeviceTable, TheFirstTargetDescribesADevice) {
  const struct {
    const char* devices;             // those of the machine's configuration
    std::vector<std::string> table;  // the name and the description of each device for callers
  } cases[] = {
      // "vyk-dsp" stands for the KIPU and for a VPU with a floating-point unit, in this order.
      {R"({"ZUNA": {"version": 2001000}, "GPU": {}, "KIPU": {},
           "VPU": {"attributes": {"fpu": true}}})",
       {"vyk-zuna ZUNA_2_1", "vyk-dsp KIPU", "vyk-gpu GPU"}},
      // Callers can't choose the CPU or EDMA, the copy engine, so these aren't in the table.
      {R"({"NEON": {}, "EDMA": {"version": 2000000}})", {}},
  };
  for (const auto& [devices, expected] : cases) {
    const test::Machine machine(fmt::format(R"({{"devices": {}}})", devices));
    std::vector<std::string> table;
    for (const QuirenDevice& device : BuildDeviceTable()) {
      table.push_back(device.name + " " + device.description);
    }
    EXPECT_EQ(table, expected);
  }
}

// CallExported runs the code of a function of the interface, here called "f". The caller's C code
// can't handle exceptions, so it gets a result code instead.
TEST(InterfaceFrame, NoExceptionGetsOut) {
  EXPECT_EQ(CallExported("f", []() -> QuirenResultCode { throw std::bad_alloc(); }),
            QUIREN_OUT_OF_MEMORY);
  EXPECT_EQ(CallExported("f", []() -> QuirenResultCode { throw std::runtime_error("no"); }),
            QUIREN_OP_FAILED);
}

// The status word of an inference has a bit for each thing that went wrong.
TEST(InterfaceFrame, StatusBitsBecomeResults) {
  EXPECT_EQ(StatusToResultCode(kStatusTimeout | kStatusOutputTooSmall),
            QUIREN_OUTPUT_INSUFFICIENT_SIZE);
  EXPECT_EQ(StatusToResultCode(kStatusTimeout), QUIREN_MISSED_DEADLINE);
  EXPECT_EQ(StatusToResultCode(4), QUIREN_OP_FAILED);  // 4 is kStatusFencedRunFailed
}

TEST(Extensions, TheOnlyOneIsFoundByItsExactName) {
  bool supported = false;
  EXPECT_EQ(QuirenDevice_getExtensionSupport("com.orbavine.general_operation", &supported), 0);
  EXPECT_TRUE(supported);
  EXPECT_EQ(QuirenDevice_getExtensionSupport("com.orbavine.General_operation", &supported), 0);
  EXPECT_FALSE(supported);  // because of the capital letter

  host::TakeLogTexts();
  EXPECT_EQ(QuirenDevice_getExtensionSupport(nullptr, &supported), QUIREN_UNEXPECTED_NULL);
  EXPECT_THAT(host::TakeLogTexts(), IsEmpty());
}

}  // namespace
}  // namespace quiren
