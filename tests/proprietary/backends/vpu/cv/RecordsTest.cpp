#include <gmock/gmock.h>

#include "proprietary/backends/vpu/CommandDump.h"
#include "tests/support/CvExamples.h"
#include "tests/support/CvNetwork.h"
#include "tests/support/VpuCommands.h"

// The commands of the examples, byte by byte, and as text.

namespace quiren::vpu {
namespace {

using testing::HasSubstr;

test::VpuCommand Plan(const test::CvExample& example) {
  const test::CvMachine machine;
  const auto set = [&](qir::CVCommonLayer& layer) {
    const std::string text = "{" + example.parameters + "}";
    layer.opName = example.name;
    layer.customData.assign(text.begin(), text.end());
  };
  return test::PlanVpuCommand<qir::CVCommonLayer>(example.tensors, set,
                                                  LocalMemory(70000, 65536, true));
}

std::string Dump(const CommandRecord& record) {
  std::ostringstream text;
  DumpVpuCommand(text, record);
  return text.str();
}

TEST(CvRecordsTest, EveryByte) {
  // W, H, w and h stand for 640, 480, 320 and 240.
  const std::map<std::string, std::string> kRecords = {
      {"qcv_GaussianBlur", "18000000 W H W W 01 01 01 03"},
      {"qcv_MedianBlur", "17000000 W H W W 01 01 00"},
      {"qcv_Sobel", "1A000000 W H W W 01 02 01 00 03 00"},
      {"qcv_Canny", "23000000 H W W W 02 00 01 00 00 01 32000000 96000000 01"},
      {"qcv_Dilate", "27000000 W H W W 00000000 00000000 00000000 00000000 01 00 02"},
      {"qcv_Erode", "27000000 W H W W FF000000 00000000 00000000 00000000 01 01 01"},
      {"qcv_Integral", "15000000 W H W 81020000 01"},
      {"qcv_BoxFilter", "19000000 W H W W 01 02 01 00 02"},
      {"qcv_BilateralFilter", "20000000 W H W W 0000F041 00002040 01 01 05 02"},
      {"qcv_CalcHist", "19000000 W H 00010000 01 00000000 00008043"},
      {"qcv_PyrDown", "18000000 W H W w 01 01 01 03"},
      {"qcv_PyrUp", "18000000 W H W 00050000 01 01 01 03"},
      {"qcv_Resize", "1F000000 W W H w w h 01 01 01"},
      {"qcv_WarpAffine", "30000000 W W H w w h 01 01 01 01 0000FE42 00000000 00000000 00000000"},
      {"qcv_WarpPerspective",
       "30000000 W W H w w h 01 01 01 00 00000000 00000000 00000000 00000000"},
      {"qcv_CornerHarris", "1E000000 W H W W 01 04 01 03 03 CDCC4C3E 03"},
      {"qcv_RGB2YUV420p", "1C000000 W H W W w 01 03 00 00"},
      {"qcv_RGB2YUV420sp", "1C000000 W H W W W 01 04 06 FF"},
      {"qcv_YUV420p2RGB", "1C000000 W H W W w 01 03 02 01"},
      {"qcv_YUV420sp2RGB", "1C000000 W H W W W 01 04 08 FF"},
      {"qcv_CalcOpticalFlowPyrLK",
       "28000000 W H W 64000000 15000000 15000000 6F12833A 0AD7233C 1E 01 03 02"},
      {"qcv_Absdiff", "19000000 W H W W W 01"},
      {"qcv_ImageDiff", "24000000 W H W W W 00000000 00000000 01000000"},
      {"qcv_ConnectedComponent", "15000000 W H W W 01"},
      {"qcv_Threshold", "24000000 W H W W 01 01 00 64000000 00000000 FF000000 02"},
      {"qcv_CellBasedSumExtract",
       "25000000 81020000 E1010000 81020000 50000000 01 08000000 08000000 04000000 04000000"},
      {"qcv_RotateImage", "1D000000 W W H H H W 00"},
      {"qcv_UVResize",
       "28000000 01000000 h w 02000000 78000000 A0000000 00000000 00000000 80CA0000 80CA0000 "
       "80CA0000 00320000 80FC0000 80FC0000 02000000 00000000 00000000 00000000 00000000 "
       "00000000 00 w A0000000"}};
  const std::map<char, std::string> kExtents = {
      {'W', "80020000"}, {'H', "E0010000"}, {'w', "40010000"}, {'h', "F0000000"}};
  for (const test::CvExample& example : test::kCvExamples) {
    const auto row = kRecords.find(example.name);
    if (row == kRecords.end()) continue;  // it becomes two commands
    SCOPED_TRACE(example.name);
    const test::VpuCommand command = Plan(example);
    EXPECT_EQ(command.failure, "");
    EXPECT_EQ(command.record.opType, OpType::BUILTIN_CV_OP);
    EXPECT_EQ(command.record.opVersion, 0x200);
    const auto operation = command.Get<CvOperation>();
    EXPECT_EQ(uint32_t{operation.bankSizes[0]}, 70000u);
    EXPECT_EQ(uint32_t{operation.bankSizes[1]}, 65536u);
    EXPECT_EQ(uint16_t{operation.version}, 0x100);
    std::string expected, bytes;
    for (const char digit : row->second) {
      const auto extent = kExtents.find(digit);
      if (digit != ' ')
        expected += extent == kExtents.end() ? std::string(1, digit) : extent->second;
    }
    expected.resize(2 * sizeof operation.params, '0');
    for (const uint8_t byte : operation.params) bytes += fmt::format("{:02X}", byte);
    EXPECT_EQ(bytes, expected);
  }
}

TEST(CvRecordsTest, Dump) {
  for (const test::CvExample& example : test::kCvExamples) {
    if (example.name != std::string("qcv_CalcOpticalFlowPyrLK")) continue;
    EXPECT_THAT(Dump(Plan(example).record), HasSubstr(R"(
CV OP type: 20
Bank size: {70000, 65536}
lkpyrdown_params->structSize = 40
lkpyrdown_params->width = 640
lkpyrdown_params->height = 480
lkpyrdown_params->srcPitch = 640
lkpyrdown_params->numPoints = 100
lkpyrdown_params->criteria_epsilon = 0.010000
lkpyrdown_params->minEigThreshold = 0.001000
lkpyrdown_params->winWidth = 21
lkpyrdown_params->winHeight = 21
lkpyrdown_params->maxIters = 30
lkpyrdown_params->elemSize = 1
lkpyrdown_params->borderType = 3
lkpyrdown_params->numPryLevels = 2
Unset outputs)"));
  }
  const auto dump = [](uint32_t type, const auto& params) {
    CvOperation operation;
    operation.type = type;
    std::memcpy(operation.params, &params, sizeof params);
    CommandRecord record;
    record.opType = OpType::BUILTIN_CV_OP;
    record.Set(operation);
    return Dump(record);
  };
  ThresholdParams threshold;
  threshold.threshold = threshold.width = -1;
  EXPECT_THAT(dump(26, threshold), HasSubstr("threshold_params->width = 4294967295\n"));
  EXPECT_THAT(dump(26, threshold), HasSubstr("threshold_params->threshold = -1\n"));
  EXPECT_THAT(dump(28, threshold), HasSubstr("Bank size: {0, 0}\nUnset outputs"));
  for (const uint32_t type : {21u, 22u, 31u, 0xFFFFFFFFu}) {
    EXPECT_THAT(dump(type, threshold), HasSubstr("Bank size: {0, 0}\nUnsupported CV OP\n"));
  }
}

TEST(CvRecordsTest, FailuresAreLogged) {
  testing::internal::CaptureStderr();
  EXPECT_EQ(Plan({"qcv_Scharr", "u8a[1,2,2,1] -> u8a[1,2,2,1]", ""}).failure,
            "CV OP: Fail to build command for qcv_Scharr");
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              HasSubstr("ERROR: CV OP: Unimplemented OP: qcv_Scharr\n"));
}

}  // namespace
}  // namespace quiren::vpu
