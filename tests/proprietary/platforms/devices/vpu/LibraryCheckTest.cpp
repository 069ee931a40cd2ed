#include <gmock/gmock.h>

#include "host/platform/LogRecords.h"
#include "proprietary/platforms/devices/vpu/LibraryCheck.h"
#include "proprietary/platforms/devices/vpu/XrpStatus.h"

namespace quiren::platforms::vpu {
namespace {

using quiren::vpu::CommandRecord;
using quiren::vpu::VPUCompiledOptions;
using quiren::vpu::VPUOpInfo;
using quiren::vpu::xrp::AlgorithmInfo;
using testing::Contains;
using testing::ElementsAre;
using testing::StartsWith;

// Before a network runs on the VPU, a DSP, the device checks whether the DSP's own library supports
// it. Returns what that library says about itself.
AlgorithmInfo MakeInfo() {
  return {.format = 9,
          .runsCustomOperations = 1,
          .hasFpu = 1,
          .bankCount = 2,
          .banksAreContiguous = 1,
          .freeBytes = {1000, 1000},
          .version = 21450301,
          .lowestCompilerVersion = 21450301,
          .operationSize = 456,
          .parameterSize = 256,
          .inputCount = 32,
          .outputCount = 32};
}

// Returns the options of a compiled network that needs all that the library has.
VPUCompiledOptions MakeOptions() {
  return {.flags = VPUCompiledOptions::kBankContiguous | VPUCompiledOptions::kFpu |
                   VPUCompiledOptions::kHasCustomLayer,
          .bankFreeSpace = {1000, 1000},
          // The bytes of the parameters, the number of inputs and the number of outputs that a
          // command has room for.
          .recordLimits = {256, 32, 32}};
}

// In each case, one property of the library is different. `fits` tells whether networks can run
// nevertheless, and `line` is in the log.
TEST(LibraryCheck, NamesWhatTheLibraryLacks) {
  const struct {
    void (*change)(AlgorithmInfo& info);
    bool fits;
    const char* line;
  } cases[] = {
      {[](AlgorithmInfo&) {}, true,
       "INFO: quirenVpuVersion 21450301 is compatible with vpuAlgoVersion 21450301"},
      {[](AlgorithmInfo& info) { info.hasFpu = 0; }, false,
       "ERROR: VPU library does not support FPU while the model is compiled with FPU"},
      {[](AlgorithmInfo& info) { info.operationSize = 455; }, false,
       "ERROR: VPU library has smaller XtensaOperationSize than VPU backend"},
      {[](AlgorithmInfo& info) { info.inputCount = 31; }, false,
       "ERROR: VPU library has less input number than VPU backend"},
      {[](AlgorithmInfo& info) { info.outputCount = 31; }, false,
       "ERROR: VPU library has less output number than VPU backend"},
      {[](AlgorithmInfo& info) { info.parameterSize = 255; }, true,
       "WARNING: VPU library has param size = 255 while VPU backend has param size = 256"},
      {[](AlgorithmInfo& info) { info.banksAreContiguous = 0; }, false,
       "ERROR: XtensaDriver: VPU library's bank contiguous = 0 while VPU backend's bank "
       "contiguous = 1"},
      {[](AlgorithmInfo& info) { info.bankCount = 1; }, false,
       "ERROR: XtensaDriver: VPU library's bank number = 1 while VPU backend's bank number = 2"},
      {[](AlgorithmInfo& info) { info.freeBytes[0] = 999; }, false,
       "ERROR: XtensaDriver: DMEM0 freeSpace is 999 smaller than the freespace defined in vpu "
       "options 1000"},
      {[](AlgorithmInfo& info) { info.freeBytes[1] = 999; }, false,
       "ERROR: XtensaDriver: DMEM1 freeSpace is 999 smaller than the freespace defined in vpu "
       "options 1000"},
      {[](AlgorithmInfo& info) { info.runsCustomOperations = 0; }, false,
       "ERROR: VPU library customInfo is zero while options.HasCustomLayer() is true."},
      {[](AlgorithmInfo& info) { info.version = 1; }, true,
       "WARNING: quirenVpuVersion21450301 is NOT compatible with vpuAlgoVersion 1"},
  };
  for (const auto& [change, fits, line] : cases) {
    AlgorithmInfo info = MakeInfo();
    change(info);
    host::TakeLogTexts();
    EXPECT_EQ(CheckVpuLibraryInfo(info, MakeOptions()), fits) << line;
    EXPECT_THAT(host::TakeLogTexts(), Contains(line));
  }

  // With an older format, the versions of library and compiler aren't compared. The line about them
  // is missing in the log, which only has one about custom operations.
  AlgorithmInfo info = MakeInfo();
  info.format = 8;
  host::TakeLogTexts();
  EXPECT_TRUE(CheckVpuLibraryInfo(info, MakeOptions()));
  EXPECT_EQ(host::TakeLogTexts().size(), 1u);
}

// The high byte of a version, the major number, must be the same in the network and in the library.
// The low byte may differ.
TEST(LibraryCheck, ComparesVersionsOfOperations) {
  const struct {
    uint16_t type;              // an OpType
    uint16_t network, library;  // the operation's version in each of them
    bool fits;
    const char* line;
  } cases[] = {
      {4, 0x100, 0x200, false, "ERROR: OP RELU major version mismatch (1 != 2). "},
      {15002, 0x101, 0x100, true, "WARNING: OP BUILTIN_CV_OP minor version mismatch (1 != 0). "},
      // The DSP answers with 0xFF00 or more if its library lacks an operation.
      {62, 0x100, 0xFF05, false,
       "ERROR: DLA has op which is not defined in Vpu algo. OpName = XFL_RSQRT_QUANT"},
      // The compiler doesn't know this operation, either: the last one is 62.
      {63, 0x100, 0xFFFF, false,
       "ERROR: DLA has op which is not defined in Vpu algo. OpName = Unknown_63"},
      // This is no operation, but a question to the DSP.
      {10001, 0x100, 0x100, false, "ERROR: DLA has invalid op enum = 10001"},
  };
  for (const auto& [type, network, library, fits, line] : cases) {
    host::TakeLogTexts();
    EXPECT_EQ(CheckVpuOpVersions({{{type, network}}}, {{{type, library}}}), fits) << line;
    EXPECT_THAT(host::TakeLogTexts(), ElementsAre(line));
  }

  // 15001 is an operation from a plug-in of the caller.
  EXPECT_TRUE(CheckVpuOpVersions({{{15001, 0x100}}}, {}))
      << "the DSP's library doesn't know plug-ins";
}

// CheckVpuLibrary asks the DSP two questions: about its library, and about the versions of the
// network's operations. The second answer is a status, here `versionResult`, and the
// versions come back in the question's records.
TEST(LibraryCheck, AsksTheDsp) {
  uint32_t versionResult = 0;
  // The size of each question and of the room for its answer, in bytes.
  std::vector<std::pair<size_t, size_t>> questions;
  // Answers in place of the DSP. It has version 256 of all operations.
  const auto answer = [&](std::string_view, std::span<CommandRecord> records,
                          std::span<uint8_t> output) {
    questions.emplace_back(records.size_bytes(), output.size());
    if (output.size() == sizeof(AlgorithmInfo)) {
      const AlgorithmInfo info = MakeInfo();
      std::memcpy(output.data(), &info, sizeof(info));
      return true;
    }
    std::memcpy(output.data(), &versionResult, sizeof(versionResult));
    for (CommandRecord& record : records) {
      auto question = record.Get<quiren::vpu::xrp::OperationInfo>();
      EXPECT_EQ(question.version, 0xFFFF);  // not set yet
      question.version = 256;
      record.Set(question);
    }
    return true;
  };
  const DspConnection dsp = {/*source=*/"source", /*driverStatusText=*/" status = 0", answer};
  const VPUCompiledOptions options = MakeOptions();
  const VPUOpInfo operations = {{{4, 256}, {5, 256}, {15002, 256}}};

  // A command has 456 bytes. The first question is one command, and its answer an AlgorithmInfo of
  // 112 bytes. The second question has a command for each of the three operations: 3 * 456 = 1368.
  // Its answer is the status.
  EXPECT_TRUE(CheckVpuLibrary(&options, &operations, dsp));
  EXPECT_THAT(questions, ElementsAre(std::pair(456, 112), std::pair(1368, 4)));

  // A network can lack the list of its operations, but not its options.
  EXPECT_TRUE(CheckVpuLibrary(&options, nullptr, dsp));
  EXPECT_FALSE(CheckVpuLibrary(nullptr, &operations, dsp));

  // The library has 1000 free bytes in this bank. And if there is a list of operations, it mustn't
  // be empty.
  VPUCompiledOptions larger = options;
  larger.bankFreeSpace[0] = 1001;
  EXPECT_FALSE(CheckVpuLibrary(&larger, &operations, dsp));
  const VPUOpInfo none;
  EXPECT_FALSE(CheckVpuLibrary(&options, &none, dsp));

  // The status 21 says that the DSP lacks an operation. But only the versions decide, and here they
  // show that the DSP has all three.
  versionResult = 21;
  EXPECT_TRUE(CheckVpuLibrary(&options, &operations, dsp));

  // 14 is an error, which the log describes.
  versionResult = 14;
  host::TakeLogTexts();
  EXPECT_FALSE(CheckVpuLibrary(&options, &operations, dsp));
  const std::vector<std::string> texts = host::TakeLogTexts();
  EXPECT_THAT(texts, Contains(StartsWith("ERROR: source")));
  EXPECT_THAT(texts, Contains("ERROR: Result = 14 status = 0"));
  EXPECT_THAT(texts, Contains("ERROR: Device Error: One of required arguments is NULL"));
}

// Both functions return a text for a number. The last status with a text is 5. The last errors with
// texts are 22 and, in a second range that begins with 1024, 1028.
TEST(XrpStatus, HasTexts) {
  EXPECT_EQ(DescribeStatus(3), "memory error");
  EXPECT_EQ(DescribeStatus(5), "command error");
  EXPECT_EQ(DescribeStatus(7), "unknown error");
  EXPECT_EQ(DescribeDeviceError(22), "Cv op version is mismatched");
  EXPECT_EQ(DescribeDeviceError(23), "Unknown error");
  EXPECT_EQ(DescribeDeviceError(1026), "Tracked object is lost");
  EXPECT_EQ(DescribeDeviceError(1029), "Unknown error");
}

}  // namespace
}  // namespace quiren::platforms::vpu
