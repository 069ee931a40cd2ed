#include <fmt/ranges.h>
#include <gmock/gmock.h>

#include "host/platform/LogRecords.h"
#include "proprietary/backends/vpu/CommandDump.h"
#include "proprietary/backends/vpu/cv/BilateralTables.h"
#include "tests/support/CvExamples.h"
#include "tests/support/CvNetwork.h"
#include "tests/support/VpuCommands.h"

// The DSP's commands for the examples in CvExamples.h, byte by byte, and as text.

namespace quiren::vpu {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Returns the command for an example, or the reason why there is none.
test::VpuCommand Plan(const test::CvExample& example) {
  const test::CvMachine machine;
  const auto set = [&](qir::CVCommonLayer& layer) {
    const std::string text = "{" + example.parameters + "}";
    layer.opName = example.name;
    layer.customData.assign(text.begin(), text.end());
  };
  return test::PlanVpuCommand<qir::CVCommonLayer>(example.tensors, set,
                                                  LocalMemory(/*bank0=*/70000, /*bank1=*/65536,
                                                              /*isContiguous=*/true));
}

std::string Dump(const CommandRecord& record) {
  std::ostringstream text;
  DumpVpuCommand(text, record);
  return text.str();
}

// A command for an operation on images contains a record with the parameters of this operation. The
// DSP reads it, so each byte must be where CvParameters.def says.
TEST(CvRecordsTest, EachByteOfTheExamplesIsRight) {
  // The expected bytes of each record, in hexadecimal. The spaces separate most of the fields,
  // which have the order of CvParameters.def. Fields with several bytes begin with the lowest one:
  // 18000000 in the first row says that the record has 0x18 bytes. W, H, w and h stand for 640,
  // 480, 320 and 240, also with the lowest byte first.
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
       "28000000 W H W 64000000 15000000 0F000000 6F12833A 0AD7233C 1E 01 03 02"},
      {"qcv_Absdiff", "19000000 W H W W W 01"},
      {"qcv_ImageDiff", "24000000 W H W W W 00000000 00000000 01000000"},
      {"qcv_ConnectedComponent", "15000000 W H W W 01"},
      {"qcv_Threshold", "24000000 W H W W 01 01 00 64000000 00000000 FF000000 02"},
      {"qcv_CellBasedSumExtract",
       "25000000 81020000 E1010000 81020000 50000000 01 08000000 08000000 04000000 04000000"},
      {"qcv_RotateImage", "1D000000 W W H H H W 00"},
      // A tile has 0x28 = 40 rows of the result, which take 40 * 160 * 2 = 0x3200 bytes. The buffer
      // for the image has room for 81 rows, that is, 81 * 320 * 2 = 0xCA80 bytes.
      {"qcv_UVResize",
       "28000000 01000000 h w 02000000 78000000 A0000000 00000000 00000000 80CA0000 80CA0000 "
       "80CA0000 00320000 80FC0000 80FC0000 02000000 00000000 00000000 00000000 00000000 "
       "00000000 00 w A0000000"}};
  const std::map<char, std::string> kExtents = {
      {'W', "80020000"}, {'H', "E0010000"}, {'w', "40010000"}, {'h', "F0000000"}};
  for (const test::CvExample& example : test::kCvExamples) {
    const auto row = kRecords.find(example.name);
    if (row == kRecords.end()) continue;  // qcv_CellBasedSum, which becomes two commands
    SCOPED_TRACE(example.name);

    // Check the general fields of the command. Versions are major * 256 + minor.
    const test::VpuCommand command = Plan(example);
    EXPECT_EQ(command.failure, "");
    EXPECT_EQ(command.record.opType, OpType::BUILTIN_CV_OP);
    EXPECT_EQ(command.record.opVersion, 0x200);
    const auto operation = command.Get<CvOperation>();
    EXPECT_EQ(uint32_t{operation.bankSizes[0]}, 70000u);
    EXPECT_EQ(uint32_t{operation.bankSizes[1]}, 65536u);
    EXPECT_EQ(uint16_t{operation.version}, 0x100);

    // Compare the record of the operation. The bytes behind it are 0.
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

TEST(CvRecordsTest, DumpsShowTheFieldsOfTheOperation) {
  EXPECT_THAT(Dump(Plan(test::FindCvExample("qcv_CalcOpticalFlowPyrLK")).record), HasSubstr(R"(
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
lkpyrdown_params->winHeight = 15
lkpyrdown_params->maxIters = 30
lkpyrdown_params->elemSize = 1
lkpyrdown_params->borderType = 3
lkpyrdown_params->numPryLevels = 2
Unset outputs)"));

  // Returns the dump of a command for the operation with the number `type` in CvOperations.def.
  const auto dump = [](uint32_t type, const auto& params) {
    CvOperation operation;
    operation.type = type;
    std::memcpy(operation.params, &params, sizeof params);
    CommandRecord record;
    record.opType = OpType::BUILTIN_CV_OP;
    record.Set(operation);
    return Dump(record);
  };

  // Dumps show most integers as unsigned numbers, but a threshold as a signed one.
  constexpr uint32_t kThreshold = 26, kCellBasedSum = 28;
  ThresholdParams threshold;
  threshold.threshold = threshold.width = -1;
  EXPECT_THAT(dump(kThreshold, threshold), HasSubstr("threshold_params->width = 4294967295\n"));
  EXPECT_THAT(dump(kThreshold, threshold), HasSubstr("threshold_params->threshold = -1\n"));

  // The DSP has no command for qcv_CellBasedSum, so the dump has no parameters.
  EXPECT_THAT(dump(kCellBasedSum, threshold), HasSubstr("Bank size: {0, 0}\nUnset outputs"));

  // The compiler never emits 21 and 22, and there are no operations with the other two numbers.
  for (const uint32_t type : {21u, 22u, 31u, 0xFFFFFFFFu}) {
    EXPECT_THAT(dump(type, threshold), HasSubstr("Bank size: {0, 0}\nUnsupported CV OP\n"));
  }
}

// Dumps list the fields of a record in an order that tools know, which isn't the one in memory.
TEST(CvRecordsTest, DumpsHaveAnOrderOfTheirOwn) {
  // The beginnings that several records share.
  const std::string size = "structSize width height ", pitches = size + "srcPitch dstPitch ";
  const std::string pyramid =
      "structSize srcWidth srcHeight srcPitch dstPitch elemSize cn kernelType borderType ";
  const std::string counts = "structSize srcWidth srcHeight srcStride dstStride ";
  const std::string turns = "structSize srcPitch srcWidth srcHeight dstPitch dstWidth dstHeight ";

  // The fields of each record, in the order of the dump.
  const std::map<std::string, std::string> kFields = {
      {"absdiff_params", size + "src0_pitch src1_pitch dstPitch elemSize "},
      {"subtract_params",
       size + "src0_pitch src1_pitch dstPitch src0_kernelType src1_kernelType dstKernelType "},
      {"bilateral_params", pitches + "elemSize cn kernelSize borderType sigmaRange sigmaSpace "},
      {"boxfilter_params", pitches + "srcElemSize dstElemSize cn kernelType borderType "},
      {"canny_params",
       "structSize height width srcPitch dstPitch kernelSize cn srcKernelType dstKernelType norm "
       "low_thresh high_thresh "},
      {"histogram_params", size + "histSize histDims lowerBound upperBound "},
      {"cellbasedsum_params", counts + "cn cellWidth cellHeight srcKernelType dstKernelType "},
      {"connected_params", counts + "connectivityType "},
      {"cvtcolor_params", size + "pitchRgb pitchY pitchUV elemSize rgbCn spec mode "},
      {"gaussian_params", pitches + "elemSize cn kernelType borderType "},
      {"median_params", pitches + "elemSize cn kernelType "},
      {"morph_params",
       pitches + "borderValue iterations anchor_x anchor_y elemSize kernelType borderType "},
      {"cornerharris_params",
       pitches + "bytesPerPelSrc bytesPerPelDst cn blockSize kernelSize k_sqrt borderType "},
      {"integral_params", counts + "cn "},
      {"lkpyrdown_params",
       size + "srcPitch numPoints criteria_epsilon minEigThreshold winWidth winHeight maxIters "
              "elemSize borderType numPryLevels "},
      {"pyrdown_params", pyramid},
      {"pyrup_params", pyramid},
      {"resize_params",
       "structSize srcStride srcWidth srcHeight dstStride dstWidth dstHeight elemSize cn "
       "interpolation "},
      {"rotate_params", turns + "degree "},
      {"affine_params", turns +
                            "elemSize cn interpolationType borderType borderValueC1 borderValueC2 "
                            "borderValueC3 borderValueC4 "},
      {"sobel_params", pitches + "srcElemSize dstElemSize cn kernelType borderType "},
      {"threshold_params",
       pitches + "srcElemSize dstElemSize cn threshold minValue maxValue thresholdType "},
      {"rb_params",
       "outputTileHeight workChannels requantMin requantMax zeroPtInput zeroPtOutput "
       "outMultiplier outShift left_shift doRequant srcPitchUV dstPitchUV "},
      {"rbsize_params", "inputN inputH inputW inputC outputH outputW "},
      {"rbbuffer_params",
       "inputBufferOffset0 inputBufferOffset1 inputBufferSize outputBufferOffset0 "
       "outputBufferOffset1 outputBufferSize totalAllocatedSizeInBank0 "
       "totalAllocatedSizeInBank1 "}};

  // Dump the command of each example, and collect the fields of its records. Their lines look like
  // "absdiff_params->width = 640".
  std::set<std::string> seen;  // the records that have occurred
  for (const test::CvExample& example : test::kCvExamples) {
    std::map<std::string, std::string> fields;
    std::istringstream dump(Dump(Plan(example).record));
    for (std::string line; std::getline(dump, line);) {
      const size_t arrow = line.find("->");
      if (arrow == line.npos) continue;
      const std::string record = line.substr(0, arrow);
      fields[record] += line.substr(arrow + 2, line.find(' ') - arrow - 1);  // with the space
    }
    for (const auto& [record, names] : fields) {
      EXPECT_EQ(names, kFields.at(record)) << record;
      seen.insert(record);
    }
  }
  EXPECT_EQ(seen.size(), kFields.size());
}

// The weights of a bilateral filter follow bell curves, e^(-distance^2 / (2 * sigma^2)). The DSP
// reads them from two tables of integers, which BilateralTables.h explains.
TEST(CvRecordsTest, TablesOfTheBilateralFilterHaveItsWeights) {
  // The range table for 8-bit pixels. Entry i belongs to a difference of 4 * i between two pixels,
  // and 1024 stands for 1. For example, entry 5 is 1024 * e^(-20^2 / (2 * 10^2)) = 139.
  const auto bytes = MakeRangeTable(/*elementSize=*/1, /*sigma=*/10);
  EXPECT_THAT((std::vector<int>{bytes[0], bytes[1], bytes[5], bytes[12], bytes[63]}),
              ElementsAre(1024, 945, 139, 0, 0));

  // The range table for 16-bit pixels. Entry 0 is a scale in units of 1/65536: a difference between
  // two pixels, multiplied by it, is the index of the weight. In the other entries, 32768 stands
  // for 1.
  const auto wide = MakeRangeTable(/*elementSize=*/2, /*sigma=*/1000);
  EXPECT_THAT((std::vector<int>{wide[0], wide[1], wide[20], wide[62], wide[63]}),
              ElementsAre(905, 32682, 11492, 1, 0));

  // With a small sigma, the scale would be larger than 1. It becomes the largest number of 16 bits.
  EXPECT_EQ(static_cast<uint16_t>(MakeRangeTable(/*elementSize=*/2, /*sigma=*/10)[0]), 65535);

  // The space table has a weight for each pixel of the window, and their sum is about 65535. These
  // are the second and the third row of 5 x 5 pixels. Pixels that are more than 2 pixels away from
  // the middle have no weight.
  const auto places = MakeSpaceTable(/*diameter=*/5, /*sigma=*/1);
  EXPECT_THAT(std::vector<int>(places.begin() + 5, places.begin() + 15),
              ElementsAre(0, 4432, 7308, 4432, 0,  //
                          1630, 7308, 12049, 7308, 1630));

  // Entry 40 is the middle of 9 x 9 pixels.
  EXPECT_EQ(MakeSpaceTable(/*diameter=*/9, /*sigma=*/2)[40], 3043);

  // The formula would divide by a sigma of 0, so all entries are 0.
  EXPECT_THAT(MakeRangeTable(/*elementSize=*/2, /*sigma=*/0), testing::Each(0));
  EXPECT_THAT(MakeSpaceTable(/*diameter=*/9, /*sigma=*/0), testing::Each(0));
}

// qcv_UVResize computes its result in tiles of several rows, and interpolates each row between two
// rows of the image. A tile's buffer must hold all rows of the image that are read for it, because
// the result lies right behind them in memory.
TEST(CvRecordsTest, TilesOfUvResizeHoldTheRowsThatTheyRead) {
  const test::CvExample& example = test::FindCvExample("qcv_UVResize");

  // The heights of the image and of the result.
  for (const auto& [source, result] : std::initializer_list<std::pair<uint32_t, uint32_t>>{
           {240, 120}, {110, 10}, {120, 240}, {400, 1}}) {
    for (const bool isAligned : {false, true}) {
      SCOPED_TRACE(fmt::format("{} to {}, aligned: {}", source, result, isAligned));

      // Get the command for these heights, and how many rows of the image a tile's buffer holds.
      const std::string changes =
          fmt::format(R"(, "src_height": {}, "dst_height": {}, "align_corners": {})", source,
                      result, isAligned);
      const CvOperation operation =
          Plan({example.name, example.tensors, example.parameters + changes}).Get<CvOperation>();
      UvResizeParams params;
      std::memcpy(&params, operation.params, sizeof params);
      const uint32_t rows = params.inputBufferSize / params.workChannels / params.inputW;

      // The distance in the image between two rows of the result. "align_corners" means that the
      // last row of the result is the last row of the image.
      const double step = !isAligned   ? 1.0 * source / result
                          : result > 1 ? (source - 1.0) / (result - 1)
                                       : 0;

      // For each tile, `first` and `last` are rows of the result, and `top` and `bottom` the first
      // and the last row of the image that it needs. Row `last` is interpolated between the row at
      // `last * step`, rounded down, and the next one, if the image has one more.
      for (uint32_t first = 0; first < result; first += params.outputTileHeight) {
        const uint32_t last = std::min<uint32_t>(first + params.outputTileHeight, result) - 1;
        const uint32_t top = first * step, bottom = std::min<uint32_t>(last * step + 1, source - 1);
        EXPECT_LE(bottom + 1 - top, rows) << "from row " << first;
      }
    }
  }
}

// What happens if a command is made for an operation that the DSP doesn't support. The checks
// before a compilation refuse such layers, so only this test gets so far with them.
TEST(CvRecordsTest, FailuresAreLogged) {
  const struct {
    const char* name;
    const char* changes;  // the parameter that differs from the example
    const char* line;     // the expected error in the log
    bool fails = true;    // if false, there is a command all the same
  } kCases[] = {
      {"qcv_GaussianBlur", R"("depth": 1)", "Unsupported depth 1"},
      {"qcv_GaussianBlur", R"("ksize_width": 3)", "Unknown kernel size 3x5", false},
      {"qcv_GaussianBlur", R"("border_type": 2)", "Unknown opencv border type 2", false},
      {"qcv_MedianBlur", R"("depth": 1)", "Unsupported depth: 1"},
      {"qcv_Dilate", R"("depth": 1)", "Unsupported depth: 1"},
      {"qcv_Sobel", R"("src_depth": 1)", "Invalid src depth type!!"},
      {"qcv_Sobel", R"("dst_depth": 1)", "Invalid dst depth type!!"},
      {"qcv_Canny", R"("src_depth": 1)", "Unknown opencv depth 1", false},
      {"qcv_BoxFilter", R"("src_depth": 1)", "Unsupported srcType: 1"},
      {"qcv_BoxFilter", R"("dst_depth": 4)", "Unsupported dstType: 4"},
      {"qcv_BilateralFilter", R"("depth": 1)", "Unsupported depth 1"},
      {"qcv_PyrDown", R"("depth": 1)", "Invalid src depth type!!"},
      {"qcv_Resize", R"("src_type": 1)", "Unsupported data type: 1"},
      {"qcv_Resize", R"("interpolation": 3)", "Unknown interpolation mode 3", false},
      {"qcv_WarpAffine", R"("src_type": 1)", "Unsupported srcType: 1"},
      {"qcv_CornerHarris", R"("src_depth": 1)", "Unsupported srcDepth: 1"},
      {"qcv_CornerHarris", R"("dst_depth": 1)", "Unsupported dstDepth: 1"},
      {"qcv_RGB2YUV420sp", R"("cvtMode": 12)",
       "Unknown cvtColor spec, qcv_cvtColor_Mode: 12\n"
       "ERROR: Unknown convert mode of qcv_RGB2YUV420sp, cvtMode: 12"},
      {"qcv_CalcOpticalFlowPyrLK", R"("depth": 1)", "Invalid depth type!!"},
      {"qcv_ConnectedComponent", R"("connectivity": 6)", "Notsupported connectivity : 6", false},
      {"qcv_Threshold", R"("depth": 1)", "Unsupported depth: 1"},
      {"qcv_Threshold", R"("type": 0)", "Unknown thresholdType 0\nERROR: Unsupported type: 0"},
      {"qcv_CellBasedSumExtract", R"("src_depth": 0)", "Unsupported src_depth: 0"},
      {"qcv_CellBasedSumExtract", R"("sum_depth": 0)", "Unsupported sum_depth: 0"},
      {"qcv_RotateImage", R"("rotate_code": 3)", "Unknown RotateFlags 3", false},
      {"qcv_UVResize", R"("dst_width": 100000)", "ResizeBilinear: TileSetup fails."},
  };
  for (const auto& test : kCases) {
    const test::CvExample& example = test::FindCvExample(test.name);
    host::TakeLogTexts();
    const std::string failure =
        Plan({test.name, example.tensors, example.parameters + ", " + test.changes}).failure;
    const std::string log = fmt::format("{}\n", fmt::join(host::TakeLogTexts(), "\n"));
    EXPECT_THAT(log, HasSubstr(std::string("ERROR: ") + test.line + "\n"));
    EXPECT_EQ(failure, test.fails ? std::string("CV OP: Fail to build command for ") + test.name
                                  : std::string());
  }

  // The DSP has a number for this operation, but the compiler never emits it.
  host::TakeLogTexts();
  EXPECT_EQ(Plan({"qcv_Scharr", "u8a[1,2,2,1] -> u8a[1,2,2,1]", ""}).failure,
            "CV OP: Fail to build command for qcv_Scharr");
  EXPECT_THAT(host::TakeLogTexts(),
              testing::Contains("ERROR: CV OP: Unimplemented OP: qcv_Scharr"));
}

}  // namespace
}  // namespace quiren::vpu
