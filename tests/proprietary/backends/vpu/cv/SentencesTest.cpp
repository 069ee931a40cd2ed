#include <gmock/gmock.h>

#include "proprietary/backends/vpu/cv/CvEngine.h"
#include "tests/support/CvExamples.h"
#include "tests/support/CvNetwork.h"

// What is said against operations on pictures. Callers look for these sentences.

namespace quiren::vpu {
namespace {

using test::CvExample;

const CvExample& FindExample(const std::string& name) {
  for (const CvExample& example : test::kCvExamples) {
    if (example.name == name) return example;
  }
  throw std::invalid_argument(name);
}

std::string FindErrorOf(const std::string& name, const std::string& tensors,
                        const std::string& parameters, uint32_t bank = 101040) {
  qir::Context context;
  qir::GraphBuilder builder(*context.GetModule().AddGraph());
  auto& layer = *test::MakeLayer<qir::CVCommonLayer>(builder, tensors);
  layer.opName = name;
  layer.customData.assign(parameters.begin(), parameters.end());
  return FindCvError(layer, bank);
}

// `changes` are members of the JSON object that win over those of the example.
std::string FindError(const std::string& name, const std::string& changes,
                      const std::string& tensors = "") {
  const CvExample& example = FindExample(name);
  return FindErrorOf(name, tensors.empty() ? example.tensors : tensors,
                     "{" + example.parameters + (changes.empty() ? "" : ", ") + changes + "}");
}

TEST(CvSentencesTest, NothingIsSaidAgainstTheExamples) {
  const test::CvMachine machine;
  for (const CvExample& example : test::kCvExamples) {
    EXPECT_EQ(FindError(example.name, ""), "") << example.name;
  }
}

TEST(CvSentencesTest, Parameters) {
  const test::CvMachine machine;
  const struct {
    const char *name, *changes, *error;
  } kCases[] = {
      {"qcv_GaussianBlur", R"("ksize_width": 7, "ksize_height": 7, "sigmaX": 1.5, "src_step": 641)",
       "sigmaX = 1.5 is not supported. src_step: 641 should equal to width: 640. "
       "Unsupported kernel size: 7x7. "},
      {"qcv_GaussianBlur", R"("sigmaX": 0.0, "margin_left": 0)", ""},
      {"qcv_MedianBlur", R"("ksize": 7, "dst_step": 2)",
       "dst_step: 2 should be equal to width: 640. Unsupported kernel size: 7x7. "},
      {"qcv_Dilate", R"("anchor_x": 0, "anchor_y": -1, "iterations": 2, "border_value": 3.0)",
       "anchor_x = 0 is not supported. iterations = 2 is not supported. "
       "border_value = 3 is not supported. "},
      {"qcv_Sobel", R"("scale": 2.0, "delta": 1.0, "dx": 0, "margin_top": 1, "ksize": 7)",
       "margin_top = 1 is not supported. dx = 0 is not supported. scale = 2 is not supported. "
       "delta = 1 is not supported. Unsupported kernel size: 7x7. "},
      {"qcv_Canny", R"("L2gradient": true, "ksize": 4, "cn": 1)",
       "Unsupported ksize: 4. Unsupported opencv L2Gradient: true. "},
      {"qcv_BoxFilter", R"("src_step": 4, "normalize": true, "margin_top": 2, "anchor_x": -1)",
       "src_step should be equal to width: 640. "
       "Unsupported opencv src_depth: 0, dst_depth: 2, normalize: truemargin_top = 2 is not "
       "supported. "},
      {"qcv_BilateralFilter", R"("sigma_color": 0.0, "diameter": 7, "border_type": 0)",
       "Not support sigmaRange smaller than sqrtf(FLT_MIN): 0. Unsupported kernel size: 7x7. "
       "Unsupported opencv border type: 0. "},
      {"qcv_CalcHist", R"("uniform": false, "accumulate": false, "upperBound": 255)",
       "Unsupported upperBound: 255. uniform = false is not supported. "},
      {"qcv_Integral", R"("sum_flag": false, "sqsum_flag": true, "sqsum_step": 0)",
       "VPU Only supports sum mode now. sum_flag: false"
       "VPU Only supports sum mode now. squm_flag: true"},
      {"qcv_CellBasedSumExtract", R"("sum_step": 81)",
       "sum_step: 81 should be equal to ((width - 1) / cell_width): 80. "},
      {"qcv_CellBasedSum", R"("sum_step": 81)",
       "sum_step: 81 should be equal to (width / cell_width): 80. "},
      {"qcv_ConnectedComponent", R"("connectivity": 6, "src_step": 1)",
       "src_step: 1 should equal to src_width: 640. Unsupported connectivity: 6. "},
      {"qcv_Threshold", R"("maxval": 200, "type": 0)",
       "Unsupported type: 0. maxval: 200 should be equal to maximum value of U8: 255. "},
      {"qcv_CornerHarris", R"("blockSize": 28, "ksize": 9)",
       "Unsupported ksize: 9 for srcDepth: 0, dstDepth: 4. "
       "Unsupported blockSize: 28 for srcDepth: 0, dstDepth: 4. "},
      {"qcv_PyrDown", R"("dst_width": 319, "dst_step": 1, "ksize": 7)",
       "dst_width = 319 != (src_width + 1) >> 1 is not supported. "
       "dst_step: 1 should equal to (src_width + 1) >> 1: 320. Unsupported kernel size: 7x7. "},
      {"qcv_PyrUp", R"("dst_height": 1, "dst_step": 641, "ksize": 3)",
       "dst_height = 1 != src_height * 2 is not supported. "
       "dst_step: 641 should equal to dst_width: 1280. Unsupported kernel size: 3x3. "},
      {"qcv_Resize", R"("inv_scale_x": 0.4999, "inv_scale_y": 0.5, "interpolation": -1)",
       "inv_scale_x = 0.4999 is not supported. dst_width = 320, src_width = 640. "
       "Unsupported opencv interpolationflag type: -1. "},
      {"qcv_RotateImage", R"("dst_step": 640)",
       "dst_step: 640 should be equal to src_height: 480 for code: 0. "},
      {"qcv_WarpAffine", R"("borderType": 1, "borderValueC2": 1.0, "interpolation": 2)",
       "Unsupported opencv interpolationflag type: 2. Unsupported opencv border type: 1. "
       "borderValueC2 = 1 is not supported. "},
      {"qcv_UVResize", R"("src_width": 322, "interpolation": 0)",
       "src_step: 320 is smaller than src_width: 322. "
       "Unsupported opencv interpolationflag type: 0. "},
      {"qcv_RGB2YUV420p", R"("cvtMode": 2)",
       "Unsupported cvtMode : 2 of qcv_RGB2YUV420p for spec : 1. "},
      {"qcv_RGB2YUV420p", R"("src_step": 642)", "src_step: 642 should be equal to width: 640. "},
      {"qcv_YUV420sp2RGB", R"("cvtMode": 6, "width": 641)",
       "src_step: 640 should be greater than or equal to width: 641. "
       "dst_step: 640 should be greater than or equal to width: 641. "
       "Unsupported number of channels: 4 for cvtMode: 6. "
       "Unsupported width: 641, must be an even value. "},
      {"qcv_CalcOpticalFlowPyrLK", R"("flags": 1, "win_width": 30, "win_height": 2)",
       "flags = 1 is not supported. Not support window width outside range [2, 29]: 30. "},
  };
  for (const auto& test : kCases) {
    EXPECT_EQ(FindError(test.name, test.changes), test.error) << test.name;
  }
}

TEST(CvSentencesTest, Tensors) {
  const test::CvMachine machine;
  const std::string picture = "u8a[1,480,640,1]", matrix = "f32[1,2,3,1]";
  const struct {
    const char* name;
    std::string tensors;
    const char *changes, *error;
  } kCases[] = {
      {"qcv_Absdiff", picture + " " + picture + " " + picture + " -> u8a[1,480,1,1]", "",
       "Should have 2 inputs, but get numInputs: 3. "
       "Dimensions of output[0] should be <1 x 480 x 640 x 1>. "},
      {"qcv_Absdiff", picture + " " + picture + " -> i16s[1,480,640,1]", R"("src1_step": 1280)",
       "src1_step: 1280 should be equal to width: 640. "
       "I/O tensor dataType combination is not supported. "},
      {"qcv_Absdiff", picture + " -> " + picture, "",
       "Should have 2 inputs, but get numInputs: 1. "},
      {"qcv_GaussianBlur", picture + " -> i8a[1,480,640,1]", "",
       "I/O tensor dataType does not match current depth:0 "},
      {"qcv_GaussianBlur", picture + "x2 -> " + picture + "x2", "",
       "Should have 1 input, numInputs(): 2. Should have 1 output, numOutputs(): 2. "},
      {"qcv_Sobel", picture + " -> i16s[1,480,640,1]", R"("src_depth": 3)",
       "Should have 2 outputs, numOutputs(): 1. "
       "Input tensor dataType should be same as json: 21 "},
      {"qcv_Sobel", picture + " -> i16s[1,480,640,1] " + picture, "",
       "Output tensor dataType should be same as json: 21 "},
      {"qcv_ConnectedComponent", picture + " -> " + picture, "",
       "Output tensor dataType does not match current dst_depth:2 "},
      {"qcv_CornerHarris", picture + " -> " + picture, "",
       "Output tensor dataType: 21 should correspond to dst_depth: 4. "},
      {"qcv_WarpPerspective", picture + " f16[1,2,3,1] -> u8a[1,240,320,1]", "",
       "Mask dataType should be Floa32. Dimensions of input[1] should be <1 x 3 x 3 x 1>. "},
      {"qcv_CellBasedSum", picture + " -> i32[1,60,80,1]", R"("cell_width": 0)",
       "Dimensions of output[0] should be <1 x 60 x 0 x 1>. "},
      // Rows that are read must be there.
      {"qcv_YUV420sp2RGB", "u8a[1,479,640,1] u8a[1,239,640,1] -> u8a[1,480,640,4]", "",
       "Height of input[0] should be at least 480. Height of input[1] should be at least 240. "},
      {"qcv_RGB2YUV420p", "u8a[1,480,640,3] -> " + picture + " u8a[1,240,320,1]", "",
       "Should have 3 output, but get numOutputs: 2. "},
      // No number from the parameters leads behind the inputs.
      {"qcv_CalcOpticalFlowPyrLK", picture + "x3 -> f32[1,1,1,200] u8a[1,1,1,100]",
       R"("num_pryLevels": 1e99)", "The number of inputs should be: 4294967296, numInputs: 3. "},
      {"qcv_CalcOpticalFlowPyrLK",
       picture + " " + picture + " u8a[1,1,1,200] " + picture + " -> f32[1,1,1,200] u8a[1,1,1,100]",
       R"("num_pryLevels": 1)", "Elements of points should have 4 bytes: UInt8. "},
  };
  for (const auto& test : kCases) {
    EXPECT_EQ(FindError(test.name, test.changes, test.tensors), test.error) << test.name;
  }
}

TEST(CvSentencesTest, TilesMustFit) {
  const test::CvMachine machine;
  const CvExample& example = FindExample("qcv_UVResize");
  EXPECT_EQ(FindErrorOf(example.name, example.tensors, "{" + example.parameters + "}", 600),
            "ResizeBilinear: TileSetup fails. ");
}

TEST(CvSentencesTest, ParametersThatCantBeRead) {
  const std::string tensors = FindExample("qcv_Threshold").tensors;
  const auto findError = [&](const std::string& name, const std::string& parameters) {
    testing::internal::CaptureStderr();
    const std::string error = FindErrorOf(name, tensors, parameters);
    return testing::internal::GetCapturedStderr() + error;
  };
  EXPECT_THAT(findError("qcv_Threshold", "{}"),
              testing::HasSubstr("due to CV support is disabled"));
  const test::CvMachine machine;
  using testing::AllOf;
  using testing::HasSubstr;
  EXPECT_THAT(findError("qcv_Scharr", "{}"),
              AllOf(HasSubstr("ERROR: CVEngineFactory: unsupported CV OP: qcv_Scharr\n"),
                    HasSubstr("Unimplemented CV OP qcv_Scharr")));
  EXPECT_THAT(findError("qcv_Threshold", ""),
              HasSubstr("ERROR: InitJson: empty custom op data storage\n"));
  EXPECT_THAT(findError("qcv_Threshold", R"({"width": )"),
              HasSubstr("ERROR: qcv_Threshold: json parameters parsing error: "));
  EXPECT_THAT(findError("qcv_Threshold", R"({"width": 640, "cn": "1", "type": 3, "depth": 0,
                                             "src_step": 640, "dst_step": 640})"),
              AllOf(HasSubstr("qcv_Threshold: Missing mandatory parameter height\n"),
                    HasSubstr("qcv_Threshold: Missing mandatory parameter thresh\n"),
                    HasSubstr("Failed to verify CV json OP parameters. ")));
  // Whatever follows a 0 isn't part of the text.
  const std::string text = "{" + FindExample("qcv_Threshold").parameters + "}";
  EXPECT_EQ(FindErrorOf("qcv_Threshold", tensors, text + std::string("\0}}", 3)), "");
}

}  // namespace
}  // namespace quiren::vpu
