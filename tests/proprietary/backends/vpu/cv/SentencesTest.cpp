#include <fmt/ranges.h>
#include <gmock/gmock.h>

#include "host/platform/LogRecords.h"
#include "proprietary/backends/vpu/cv/CvEngine.h"
#include "tests/support/CvExamples.h"
#include "tests/support/CvNetwork.h"

// The messages that say why the DSP can't run an operation on images. Callers look for these
// sentences, so their misspelt words, such as "squm_flag", are also expected here.
//
// Most tests change the examples of CvExamples.h, which also explains the parameters. Most examples
// have an image of 640 x 480 pixels. Tensors are written as in LayerText.h: "u8a[1,480,640,1]" has
// UInt8 elements, and "->" stands between the inputs and the outputs.

namespace quiren::vpu {
namespace {

using test::CvExample;
using test::FindCvExample;

// The size of the smaller bank of the DSP's memory, in bytes, on a chip that the compiler doesn't
// know.
constexpr uint32_t kDefaultBankSize = 101040;

// Returns why the DSP can't run the operation `name`, or an empty text if it can. `parameters` is a
// JSON object. `bank` is the size of the smaller bank of the DSP's memory.
std::string FindErrorOf(const std::string& name, const std::string& tensors,
                        const std::string& parameters, uint32_t bank = kDefaultBankSize) {
  qir::Context context;
  qir::GraphBuilder builder(*context.GetModule().AddGraph());
  auto& layer = *test::MakeLayer<qir::CVCommonLayer>(builder, tensors);
  layer.opName = name;
  layer.customData.assign(parameters.begin(), parameters.end());
  return FindCvError(layer, bank);
}

// Returns why the DSP can't run the example of the operation `name` after some changes, or an empty
// text if it can. `changes` are parameters that replace those of the example, and `tensors`
// replaces its tensors unless it is empty.
std::string FindError(const std::string& name, const std::string& changes,
                      const std::string& tensors = "") {
  const CvExample& example = FindCvExample(name);
  return FindErrorOf(name, tensors.empty() ? example.tensors : tensors,
                     "{" + example.parameters + (changes.empty() ? "" : ", ") + changes + "}");
}

TEST(CvSentencesTest, ExamplesAreAccepted) {
  const test::CvMachine machine;
  for (const CvExample& example : test::kCvExamples) {
    EXPECT_EQ(FindError(example.name, /*changes=*/""), "") << example.name;
  }
}

// Each case replaces some parameters of an example, mostly by values that the DSP doesn't support.
// The error must name all of these.
TEST(CvSentencesTest, WrongParametersAreNamed) {
  const test::CvMachine machine;

  // Parameters and errors that several cases share. A step is the distance between two rows in
  // memory. For most operations, it must be the width of the image.
  const std::string steps = R"("src_step": 1, "dst_step": 2, )";
  const std::string windows = "Unsupported kernel size: 7x7. Unsupported opencv border type: 0. ";
  const std::string morphology =
      steps + R"("cn": 2, "anchor_x": 0, "anchor_y": 1, "iterations": 2, "kernel_width": 7,
                 "border_type": 2, "border_value": 3.0, "kernel_height": 7)";
  const std::string morphologyError =
      "cn = 2 is not supported. anchor_x = 0 is not supported. anchor_y = 1 is not supported. "
      "iterations = 2 is not supported. src_step: 1 should equal to width: 640. "
      "dst_step: 2 should equal to width: 640. Unsupported kernel size: 7x7. "
      "Unsupported opencv border type: 2. border_value = 3 is not supported. ";
  const std::string warp =
      steps + R"("interpolation": 2, "borderType": 1, "borderValueC2": 1.0, "borderValueC4": 2.5)";
  const std::string warpError =
      "src_step: 1 should be equal to src_width: 640. "
      "dst_step: 2 should be equal to dst_width: 320. "
      "Unsupported opencv interpolationflag type: 2. Unsupported opencv border type: 1. "
      "borderValueC2 = 1 is not supported. borderValueC4 = 2.5 is not supported. ";
  const std::string differences = R"("src1_step": 1, "src2_step": 2, "dst_step": 3)";
  const std::string differencesError =
      "src1_step: 1 should be equal to width: 640. src2_step: 2 should be equal to width: 640. "
      "dst_step: 3 should be equal to width: 640. ";

  const struct {
    const char* name;
    std::string changes, error;
  } kCases[] = {
      {"qcv_GaussianBlur",
       steps + R"("margin_left": 1, "margin_bottom": 2, "sigmaX": 1.5, "sigmaY": 2,
                  "ksize_width": 7, "ksize_height": 7, "border_type": 0)",
       "margin_left = 1 is not supported. margin_bottom = 2 is not supported. "
       "sigmaX = 1.5 is not supported. sigmaY = 2 is not supported. "
       "src_step: 1 should equal to width: 640. dst_step: 2 should equal to width: 640. " +
           windows},
      // These parameters may be given if they have their defaults.
      {"qcv_GaussianBlur", R"("sigmaX": 0.0, "margin_left": 0)", ""},
      {"qcv_MedianBlur", steps + R"("ksize": 7)",
       "src_step: 1 should be equal to width: 640. dst_step: 2 should be equal to width: 640. "
       "Unsupported kernel size: 7x7. "},
      {"qcv_Dilate", morphology, morphologyError},
      {"qcv_Erode", morphology, morphologyError},
      // Defaults, as above.
      {"qcv_Dilate", R"("anchor_x": -1, "anchor_y": -1, "iterations": 1, "border_value": 0)", ""},
      {"qcv_Sobel",
       steps + R"("scale": 2.0, "delta": 1.0, "dx": 0, "dy": 2, "margin_top": 1, "ksize": 7,
                  "border_type": 0)",
       "margin_top = 1 is not supported. dx = 0 is not supported. dy = 2 is not supported. "
       "scale = 2 is not supported. delta = 1 is not supported. "
       "src_step: 1 should equal to width: 640. dst_step: 2 should equal to width: 640. " +
           windows},
      {"qcv_Canny", steps + R"("L2gradient": true, "ksize": 4)",
       "src_step: 1 should be equal to width: 640. dst_step: 2 should be equal to width: 640. "
       "Unsupported ksize: 4. Unsupported opencv L2Gradient: true. "},
      {"qcv_BoxFilter",
       steps + R"("normalize": true, "ksize_width": 7, "ksize_height": 7, "border_type": 0,
                  "margin_right": 2, "anchor_x": -1, "anchor_y": 0)",
       "src_step should be equal to width: 640. dst_step should be equal to width: 640. "
       "Unsupported opencv src_depth: 0, dst_depth: 2, normalize: true" +
           windows + "margin_right = 2 is not supported. anchor_y = 0 is not supported. "},
      {"qcv_BilateralFilter",
       steps + R"("sigma_color": 0.0, "sigma_space": -1, "diameter": 7, "border_type": 0)",
       "Not support sigmaRange smaller than sqrtf(FLT_MIN): 0. "
       "Not support sigmaSpace smaller than sqrtf(FLT_MIN): -1. "
       "src_step: 1 should equal to width: 640. dst_step: 2 should equal to width: 640. " +
           windows},
      {"qcv_CalcHist",
       R"("channel": 1, "lowerBound": 0.5, "upperBound": 255, "uniform": false,
          "accumulate": true)",
       "Unsupported channel index: 1. Unsupported lowerBound: 0.5. Unsupported upperBound: 255. "
       "uniform = false is not supported. accumulate = true is not supported. "},
      // Defaults, as above.
      {"qcv_CalcHist", R"("uniform": true, "accumulate": false)", ""},
      {"qcv_Integral",
       R"("src_step": 1, "sum_step": 2, "sum_flag": false, "sqsum_flag": true, "tilted_flag": true,
          "sqsum_step": 640, "tilted_step": 1)",
       "src_step: 1 should be equal to width: 640. "
       "sum_step: 2 should be equal to (width + 1): 641. "
       "VPU Only supports sum mode now. sum_flag: false"
       "VPU Only supports sum mode now. squm_flag: true"
       "VPU Only supports sum mode now. tilted_flag: true"
       "sqsum_step = 640 is not supported. tilted_step = 1 is not supported. "},
      {"qcv_CellBasedSumExtract", R"("src_step": 1, "sum_step": 81)",
       "src_step: 1 should be equal to width: 641. "
       "sum_step: 81 should be equal to ((width - 1) / cell_width): 80. "},
      {"qcv_CellBasedSum", R"("src_step": 1, "sum_step": 81)",
       "src_step: 1 should be equal to width: 640. "
       "sum_step: 81 should be equal to (width / cell_width): 80. "},
      {"qcv_ConnectedComponent", steps + R"("connectivity": 6)",
       "src_step: 1 should equal to src_width: 640. dst_step: 2 should equal to src_width: 640. "
       "Unsupported connectivity: 6. "},
      {"qcv_Threshold", steps + R"("maxval": 200, "type": 0)",
       "src_step: 1 should be equal to width: 640. dst_step: 2 should be equal to width: 640. "
       "Unsupported type: 0. maxval: 200 should be equal to maximum value of U8: 255. "},
      {"qcv_CornerHarris", steps + R"("blockSize": 28, "ksize": 9, "border_type": 0, "k": -0.5)",
       "src_step: 1 should be equal to width: 640. dst_step: 2 should be equal to width: 640. "
       "Unsupported ksize: 9 for srcDepth: 0, dstDepth: 4. "
       "Unsupported blockSize: 28 for srcDepth: 0, dstDepth: 4. "
       "Unsupported opencv border type: 0. Unsupported k: -0.5. "},
      {"qcv_PyrDown", steps + R"("dst_width": 319, "dst_height": 1, "ksize": 7, "border_type": 0)",
       "dst_width = 319 != (src_width + 1) >> 1 is not supported. "
       "dst_height = 1 != (src_height + 1) >> 1 is not supported. "
       "src_step: 1 should equal to src_width: 640. "
       "dst_step: 2 should equal to (src_width + 1) >> 1: 320. " +
           windows},
      {"qcv_PyrUp", steps + R"("dst_width": 1, "dst_height": 3, "ksize": 3, "border_type": 0)",
       "dst_width = 1 != src_width * 2 is not supported. "
       "dst_height = 3 != src_height * 2 is not supported. "
       "src_step: 1 should equal to src_width: 640. dst_step: 2 should equal to dst_width: 1280. "
       "Unsupported kernel size: 3x3. Unsupported opencv border type: 0. "},
      {"qcv_Resize", steps + R"("inv_scale_x": 0.4999, "inv_scale_y": 2, "interpolation": -1)",
       "src_step: 1 should be equal to src_width: 640. "
       "dst_step: 2 should be equal to dst_width: 320. "
       "inv_scale_x = 0.4999 is not supported. dst_width = 320, src_width = 640. "
       "inv_scale_y = 2 is not supported. dst_height = 240, src_height = 480. "
       "Unsupported opencv interpolationflag type: -1. "},
      {"qcv_RotateImage", R"("src_step": 1, "dst_step": 640)",
       "src_step: 1 should be equal to src_width: 640. "
       "dst_step: 640 should be equal to src_height: 480 for code: 0. "},
      {"qcv_WarpAffine", warp, warpError},
      {"qcv_WarpPerspective", warp, warpError},
      {"qcv_UVResize",
       R"("src_width": 322, "dst_width": 161, "inv_scale_x": 1, "inv_scale_y": 0.5,
          "interpolation": 0)",
       "src_step: 320 is smaller than src_width: 322. dst_step: 160 is smaller than dst_width: "
       "161. "
       "inv_scale_x = 1 is not supported. dst_width = 161, src_width = 322. "
       "Unsupported opencv interpolationflag type: 0. "},
      // `cvtMode` stands for a conversion and a colour standard. The message calls the DSP's number
      // for the standard "spec".
      {"qcv_RGB2YUV420p", R"("src_step": 642, "dst_step": 638, "cvtMode": 2)",
       "src_step: 642 should be equal to width: 640. "
       "dst_step: 638 should be greater than or equal to width: 640. "
       "Unsupported cvtMode : 2 of qcv_RGB2YUV420p for spec : 1. "},
      // There is no mode 12, so the number for its standard is -1, which is shown as unsigned.
      {"qcv_YUV420p2RGB", R"("src_step": 638, "dst_step": 642, "cvtMode": 12)",
       "src_step: 638 should be greater than or equal to width: 640. "
       "dst_step: 642 should be equal to width: 640. "
       "Unsupported cvtMode : 12 of qcv_YUV420p2RGB for spec : 4294967295. "},
      // The example has four channels. Mode 2 is for three.
      {"qcv_RGB2YUV420sp", R"("cvtMode": 2)", "Unsupported number of channels: 4 for cvtMode: 2. "},
      {"qcv_RGB2YUV420sp", R"("cvtMode": 7)",
       "Unsupported cvtMode : 7 of qcv_RGB2YUV420sp for spec : 0. "},
      {"qcv_YUV420sp2RGB", R"("cvtMode": 10)",
       "Unsupported cvtMode : 10 of qcv_YUV420sp2RGB for spec : 255. "},
      {"qcv_YUV420sp2RGB", R"("cvtMode": 6, "width": 641)",
       "src_step: 640 should be greater than or equal to width: 641. "
       "dst_step: 640 should be greater than or equal to width: 641. "
       "Unsupported number of channels: 4 for cvtMode: 6. "
       "Unsupported width: 641, must be an even value. "},
      {"qcv_CalcOpticalFlowPyrLK",
       R"("flags": 1, "src_step": 1, "border_type": 0, "win_width": 30, "win_height": 1)",
       "flags = 1 is not supported. src_step: 1 should equal to width: 640. "
       "Unsupported opencv border type: 0. "
       "Not support window width outside range [2, 29]: 30. "
       "Not support window height outside range [2, 29]: 1. "},
      {"qcv_Absdiff", differences, differencesError},
      {"qcv_ImageDiff", differences, differencesError},
  };
  for (const auto& test : kCases) {
    EXPECT_EQ(FindError(test.name, test.changes), test.error) << test.name;
  }
}

// Replaces each tensor of the examples by a vector of two Int8 elements, which no example takes.
// The error must have the messages of all checks that fail, in their order.
TEST(CvSentencesTest, AllWrongTensorsAreNamed) {
  const test::CvMachine machine;

  // Return the message about the extents of input or output `i`.
  const auto input = [](const char* extents, uint32_t i = 0) {
    return fmt::format("Dimensions of input[{}] should be <1 x {}>. ", i, extents);
  };
  const auto output = [](const char* extents, uint32_t i = 0) {
    return fmt::format("Dimensions of output[{}] should be <1 x {}>. ", i, extents);
  };
  // Returns the messages about an input of qcv_RGB2YUV420sp or qcv_YUV420sp2RGB. These inputs may
  // have more rows than the image.
  const auto inputWithMinHeight = [](uint32_t i, uint32_t channels, uint32_t height) {
    return fmt::format(
        "Channel of input[{0}] should be {1}. Width of input[{0}] should be 640. "
        "Height of input[{0}] should be at least {2}. ",
        i, channels, height);
  };

  // Extents of the whole image, of an image with half its width and height, and of 100 points with
  // two coordinates each.
  const char *whole = "480 x 640 x 1", *half = "240 x 320 x 1", *points = "1 x 1 x 200";
  const std::string same = input(whole) + output(whole);

  // Messages about the types. The numbers of depths and types are those that the example declares,
  // such as 0 for UInt8.
  const std::string depth = "I/O tensor dataType should correspond to depth: 0. ";
  const std::string currentDepth = "I/O tensor dataType does not match current depth:0 ";
  const std::string type = "I/O tensor dataType should correspond to src_type: 0. ";
  const std::string mask = "Mask dataType should be Floa32. ";
  const std::string source = "Input tensor dataType should correspond to src_depth: 0. ";
  const std::string result = "Output tensor dataType should correspond to ";
  const std::map<std::string, std::string> kErrors = {
      {"qcv_GaussianBlur", currentDepth + same},
      {"qcv_MedianBlur", depth + same},
      // 11 is DataType::Int8, the type of the wrong tensors.
      {"qcv_Sobel",
       "Input tensor dataType should be same as json: 11 "
       "Output tensor dataType should be same as json: 11 " +
           same + output(whole, 1)},
      {"qcv_Canny", source + result + "dst_depth: 0. " + same},
      {"qcv_Dilate", currentDepth + same},
      {"qcv_Erode", currentDepth + same},
      {"qcv_Integral", "Input tensor dataType should correspond to depth: 0. " + result +
                           "sdepth: 4. " + input(whole) + output("481 x 641 x 1")},
      {"qcv_BoxFilter", source + result + "dst_depth: 2. " + same},
      {"qcv_BilateralFilter", currentDepth + same},
      {"qcv_CalcHist", source + result + "dst_depth: 4. " + input(whole) + output("1 x 256 x 1")},
      {"qcv_PyrDown", currentDepth + input(whole) + output(half)},
      {"qcv_PyrUp", currentDepth + input(whole) + output("960 x 1280 x 1")},
      {"qcv_Resize", type + input(whole) + output(half)},
      {"qcv_WarpAffine", type + mask + input(whole) + output(half) + input("2 x 3 x 1", 1)},
      {"qcv_WarpPerspective", type + mask + input(whole) + output(half) + input("3 x 3 x 1", 1)},
      {"qcv_CornerHarris",
       "Input tensor dataType: 11 should correspond to src_depth: 0. "
       "Output tensor dataType: 11 should correspond to dst_depth: 4. " +
           same},
      {"qcv_RGB2YUV420p",
       depth + input("480 x 640 x 3") + output(whole) + output(half, 1) + output(half, 2)},
      {"qcv_RGB2YUV420sp", depth + inputWithMinHeight(0, /*channels=*/4, 480) + output(whole) +
                               output("240 x 640 x 1", 1)},
      {"qcv_YUV420p2RGB",
       depth + input(whole) + input(half, 1) + input(half, 2) + output("480 x 640 x 3")},
      {"qcv_YUV420sp2RGB", depth + inputWithMinHeight(0, /*channels=*/1, 480) +
                               inputWithMinHeight(1, /*channels=*/1, 240) +
                               output("480 x 640 x 4")},
      {"qcv_CalcOpticalFlowPyrLK", "Input tensor dataType does not match current depth:0 " +
                                       input(whole) + input(whole, 2) + input(points, 4) +
                                       output(points) + input(half, 1) + input(half, 3) +
                                       "Elements of points should have 4 bytes: Int8. "
                                       "Elements of points should have 4 bytes: Int8. "
                                       "output[1] should have a byte for each of the 100 points: "
                                       "2. "},
      {"qcv_Absdiff", input(whole) + input(whole, 1) + output(whole)},
      {"qcv_ImageDiff", input(whole) + input(whole, 1) + output(whole)},
      {"qcv_ConnectedComponent",
       "Input tensor dataType does not match current src_depth:0 "
       "Output tensor dataType does not match current dst_depth:2 " +
           same},
      {"qcv_Threshold", depth + same},
      {"qcv_CellBasedSumExtract", "Input tensor dataType should correspond to src_depth: 4. " +
                                      result + "sum_depth: 4. " + input("481 x 641 x 1") +
                                      output("60 x 80 x 1")},
      {"qcv_CellBasedSum",
       source + result + "sum_depth: 4. " + input(whole) + output("60 x 80 x 1")},
      {"qcv_RotateImage", depth + input(whole) + output("640 x 480 x 1")},
      {"qcv_UVResize", type + input("240 x 320 x 2") + output("120 x 160 x 2")},
  };

  for (const CvExample& example : test::kCvExamples) {
    // Write as many vectors as the example has inputs and outputs, such as "i8a[2]x1 -> i8a[2]x2".
    std::string tensors;
    qir::Context context;
    const size_t arrow = example.tensors.find("->");
    for (const std::string& side :
         {example.tensors.substr(0, arrow), example.tensors.substr(arrow + 2)}) {
      const size_t count = test::ParseTensors(context, side).size();
      tensors += fmt::format("{}i8a[2]x{}", tensors.empty() ? "" : " -> ", count);
    }
    EXPECT_EQ(FindError(example.name, "", tensors), kErrors.at(example.name)) << example.name;
  }
}

// Adds an image to either the inputs or the outputs of each example.
TEST(CvSentencesTest, ATensorTooManyIsRefused) {
  const test::CvMachine machine;
  for (const CvExample& example : test::kCvExamples) {
    SCOPED_TRACE(example.name);
    // Returns the error if the text of the tensors has one more image at `position`.
    const auto findErrorWithImageAt = [&](size_t position) {
      std::string tensors = example.tensors;
      return FindError(example.name, /*changes=*/"",
                       tensors.insert(position, " " + test::kPicture));
    };
    const size_t endOfInputs = example.tensors.find(" ->"), endOfOutputs = example.tensors.size();
    EXPECT_THAT(findErrorWithImageAt(endOfInputs), testing::HasSubstr("numInputs"));
    EXPECT_THAT(findErrorWithImageAt(endOfOutputs), testing::HasSubstr("numOutputs"));
  }
}

// Each case replaces the tensors of an example, and some of its parameters. The error must name
// what is wrong, and nothing else.
TEST(CvSentencesTest, OnlyWrongTensorsAndParametersAreNamed) {
  const test::CvMachine machine;
  const std::string image = "u8a[1,480,640,1]", matrix = "f32[1,2,3,1]";
  const struct {
    const char* name;
    std::string tensors;
    const char *changes, *error;
  } kCases[] = {
      {"qcv_Absdiff", image + " " + image + " " + image + " -> u8a[1,480,1,1]", "",
       "Should have 2 inputs, but get numInputs: 3. "
       "Dimensions of output[0] should be <1 x 480 x 640 x 1>. "},
      {"qcv_Absdiff", image + " " + image + " -> i16s[1,480,640,1]", R"("src1_step": 1280)",
       "src1_step: 1280 should be equal to width: 640. "
       "I/O tensor dataType combination is not supported. "},
      {"qcv_Absdiff", image + " -> " + image, "", "Should have 2 inputs, but get numInputs: 1. "},
      {"qcv_GaussianBlur", image + " -> i8a[1,480,640,1]", "",
       "I/O tensor dataType does not match current depth:0 "},
      {"qcv_GaussianBlur", image + "x2 -> " + image + "x2", "",
       "Should have 1 input, numInputs(): 2. Should have 1 output, numOutputs(): 2. "},
      // The messages of some operations have the tensor's type as a number: 21 is DataType::UInt8.
      {"qcv_Sobel", image + " -> i16s[1,480,640,1]", R"("src_depth": 3)",
       "Should have 2 outputs, numOutputs(): 1. "
       "Input tensor dataType should be same as json: 21 "},
      {"qcv_Sobel", image + " -> i16s[1,480,640,1] " + image, "",
       "Output tensor dataType should be same as json: 21 "},
      {"qcv_ConnectedComponent", image + " -> " + image, "",
       "Output tensor dataType does not match current dst_depth:2 "},
      {"qcv_CornerHarris", image + " -> " + image, "",
       "Output tensor dataType: 21 should correspond to dst_depth: 4. "},
      {"qcv_WarpPerspective", image + " f16[1,2,3,1] -> u8a[1,240,320,1]", "",
       "Mask dataType should be Floa32. Dimensions of input[1] should be <1 x 3 x 3 x 1>. "},
      {"qcv_WarpAffine", image + " -> u8a[1,240,320,1]", "",
       "Should have 2 inputs, but get numInputs: 1. "},
      // If the cells have no width, the check must not divide by it.
      {"qcv_CellBasedSum", image + " -> i32[1,60,80,1]", R"("cell_width": 0)",
       "Dimensions of output[0] should be <1 x 60 x 0 x 1>. "},
      {"qcv_CellBasedSum", "u8a[1,481,641,1] -> i32[1,60,80,1]",
       R"("width": 641, "height": 481, "src_step": 641)",
       "width: 641 should be divisble by cell_width: 8. "
       "height: 481 should be divisble by cell_height: 8. "},
      {"qcv_CellBasedSumExtract", "i32[1,482,642,1] -> i32[1,60,80,1]",
       R"("width": 642, "height": 482, "src_step": 642)",
       "(width - 1): 641 should be divisble by cell_width: 8. "
       "(height - 1): 481 should be divisble by cell_height: 8. "},
      {"qcv_CalcHist", image + " -> i32[1,2,128,1]", R"("dim": 2, "histSize": 128)",
       "Unsupported dim: 2. Unsupported histSize: 128. "},
      {"qcv_Threshold", "i16s[1,480,640,1] -> i16s[1,480,640,1]", R"("depth": 3, "maxval": 255)",
       "maxval: 255 should be equal to maximum value of S16: 32767. "},
      // The DSP's record has no room for a negative border, which only matters for images of 16
      // bits. A dilation doesn't need the border if it is the smallest number.
      {"qcv_Erode", "i16s[1,480,640,1] -> i16s[1,480,640,1]", R"("depth": 3, "border_value": -100)",
       "border_value = -100 is not supported. "},
      {"qcv_Dilate", "i16s[1,480,640,1] -> i16s[1,480,640,1]",
       R"("depth": 3, "border_type": 0, "border_value": -100)",
       "border_value = -100 is not supported. "},
      {"qcv_Erode", test::kSameSize, R"("border_value": -100)", ""},
      {"qcv_Dilate", "i16s[1,480,640,1] -> i16s[1,480,640,1]",
       R"("depth": 3, "border_type": 0, "border_value": -32768)", ""},
      // The DSP supports these sizes only if the result has 32 bits.
      {"qcv_CornerHarris", image + " -> i16s[1,480,640,1]",
       R"("dst_depth": 3, "ksize": 5, "blockSize": 7)",
       "Unsupported ksize: 5 for srcDepth: 0, dstDepth: 3. "
       "Unsupported blockSize: 7 for srcDepth: 0, dstDepth: 3. "},
      // A result of 16 bits is only possible for an image of 8 bits.
      {"qcv_CornerHarris", "i16s[1,480,640,1] -> i16s[1,480,640,1]",
       R"("src_depth": 3, "dst_depth": 3, "ksize": 9)",
       "Unsupported opencv dstDepth: 3 for srcDepth: 3. "},
      {"qcv_Sobel", image + " -> " + image + "x2", R"("dst_depth": 0)",
       "Unsupported opencv dst_depth type: 0. "},
      // Half a turn doesn't change the width. The example's `dst_step` is for a quarter turn.
      {"qcv_RotateImage", test::kSameSize, R"("rotate_code": 1)",
       "dst_step: 480 should be equal to src_width: 640 for code: 1. "},
      {"qcv_RotateImage", test::kSameSize, R"("rotate_code": 3)", "Unsupported rotate_code: 3. "},
      {"qcv_WarpAffine", "i8a[1,480,640,1] " + matrix + " -> i8a[1,240,320,1]", R"("src_type": 1)",
       "Unsupported opencv src_data type: 1. "},
      {"qcv_UVResize", "u8a[1,240,321,17] -> u8a[1,120,161,17]",
       R"("src_step": 321, "dst_step": 161, "cn": 17)",
       "src_step % 2 != 0 : 321. dst_step % 2 != 0 : 161. Unsupported channel number: 17. "},
      {"qcv_RGB2YUV420p", "u8a[1,480,640,4] -> " + image + " u8a[1,240,320,1]x2", R"("rgbCn": 4)",
       "Unsupported number of channels: 4. "},
      // A tensor with five dimensions isn't an image, so all of its extents count as 0.
      {"qcv_RGB2YUV420sp", "u8a[?,1,480,640,4] -> " + image + " u8a[1,240,640,1]", "",
       "Channel of input[0] should be 4. Width of input[0] should be 640. "
       "Height of input[0] should be at least 480. "},
      // The tensor must have all rows of the image.
      {"qcv_YUV420sp2RGB", "u8a[1,479,640,1] u8a[1,239,640,1] -> u8a[1,480,640,4]", "",
       "Height of input[0] should be at least 480. Height of input[1] should be at least 240. "},
      {"qcv_RGB2YUV420p", "u8a[1,480,640,3] -> " + image + " u8a[1,240,320,1]", "",
       "Should have 3 output, but get numOutputs: 2. "},
      // The messages of this operation show -1 as an unsigned number.
      {"qcv_ConnectedComponent", image + " -> u16a[1,480,640,1]", R"("src_depth": -1)",
       "Input tensor dataType does not match current src_depth:4294967295 "},
      // If the number of inputs is wrong, those that exist are checked nevertheless.
      {"qcv_CalcOpticalFlowPyrLK",
       "u8a[1,480,639,1] u8a[1,240,320,1] " + image +
           " i16s[1,240,320,1] f32[1,1,1,200] -> f32[1,1,1,200] u8a[1,1,1,100]",
       "",
       "The number of inputs should be: 6, numInputs: 5. "
       "Input tensor dataType does not match current depth:0 "
       "Dimensions of input[0] should be <1 x 480 x 640 x 1>. "},
      // A wrong number of levels doesn't make the check read behind the inputs. The operation needs
      // 2 * levels + 2 inputs: all levels of two images, and two more tensors. The number of levels
      // is clamped to 2147483647, the largest int32_t.
      {"qcv_CalcOpticalFlowPyrLK", image + "x3 -> f32[1,1,1,200] u8a[1,1,1,100]",
       R"("num_pryLevels": 1e99)",
       "The number of inputs should be: 4294967296, numInputs: 3. "
       "Dimensions of input[1] should be <1 x 240 x 320 x 1>. "
       "Dimensions of input[2] should be <1 x 120 x 160 x 1>. "},
      {"qcv_CalcOpticalFlowPyrLK",
       image + " " + image + " u8a[1,1,1,200] " + image + " -> f32[1,1,1,200] u8a[1,1,1,100]",
       R"("num_pryLevels": 1)", "Elements of points should have 4 bytes: UInt8. "},
      {"qcv_CalcOpticalFlowPyrLK", image + "x2 f32[1,1,1,200]x2 -> f32[1,1,1,200] u8a[1,1,1,99]",
       R"("num_pryLevels": 1)", "output[1] should have a byte for each of the 100 points: 99. "},
  };
  for (const auto& test : kCases) {
    EXPECT_EQ(FindError(test.name, test.changes, test.tensors), test.error) << test.name;
  }
}

// Changes the examples that have "cn": 1, the number of channels: sets "cn" to 2, and gives all
// tensors a second channel.
TEST(CvSentencesTest, ASecondChannelIsRefused) {
  const test::CvMachine machine;
  for (const CvExample& example : test::kCvExamples) {
    const std::string name = example.name;
    if (example.parameters.find(R"("cn": 1)") == std::string::npos) continue;
    // The tensors of these operations must have one channel whatever "cn" is, so the error would be
    // about their extents.
    if (name == "qcv_Dilate" || name == "qcv_Erode") continue;

    // Replace the last extent of each tensor, the channels.
    std::string tensors = example.tensors;
    for (size_t i = 0; (i = tensors.find(",1]", i)) != std::string::npos;) tensors[i + 1] = '2';
    EXPECT_EQ(FindError(name, R"("cn": 2)", tensors), "Unsupported number of channels: 2. ")
        << name;
  }
}

TEST(CvSentencesTest, TilesMustFit) {
  const test::CvMachine machine;
  const CvExample& example = FindCvExample("qcv_UVResize");

  // The DSP computes at least one row and one channel of the result at a time. For that, it needs
  // three rows of the image in its memory, which take more than 3 * 320 bytes.
  EXPECT_EQ(FindErrorOf(example.name, example.tensors, "{" + example.parameters + "}",
                        /*bank=*/600),
            "ResizeBilinear: TileSetup fails. ");
}

TEST(CvSentencesTest, UnknownOperationsAndUnreadableParametersAreRefused) {
  const std::string tensors = FindCvExample("qcv_Threshold").tensors;

  // Returns the lines that are logged, and then the error.
  const auto findError = [&](const std::string& name, const std::string& parameters) {
    host::TakeLogTexts();  // drops earlier lines
    const std::string error = FindErrorOf(name, tensors, parameters);
    return fmt::format("{}\n{}", fmt::join(host::TakeLogTexts(), "\n"), error);
  };

  // Without a CvMachine, the DSP doesn't support operations on images.
  EXPECT_THAT(findError("qcv_Threshold", "{}"),
              testing::HasSubstr("due to CV support is disabled"));

  const test::CvMachine machine;
  using testing::AllOf;
  using testing::HasSubstr;

  // An operation that the compiler never emits.
  EXPECT_THAT(findError("qcv_Scharr", "{}"),
              AllOf(HasSubstr("ERROR: CVEngineFactory: unsupported CV OP: qcv_Scharr\n"),
                    HasSubstr("Unimplemented CV OP qcv_Scharr")));

  // No parameters, a text that isn't valid JSON, and an object without "height" and "thresh".
  EXPECT_THAT(findError("qcv_Threshold", ""),
              HasSubstr("ERROR: InitJson: empty custom op data storage\n"));
  EXPECT_THAT(findError("qcv_Threshold", R"({"width": )"),
              HasSubstr("ERROR: qcv_Threshold: json parameters parsing error: "));
  EXPECT_THAT(findError("qcv_Threshold", R"({"width": 640, "cn": "1", "type": 3, "depth": 0,
                                             "src_step": 640, "dst_step": 640})"),
              AllOf(HasSubstr("qcv_Threshold: Missing mandatory parameter height\n"),
                    HasSubstr("qcv_Threshold: Missing mandatory parameter thresh\n"),
                    HasSubstr("Failed to verify CV json OP parameters. ")));

  // The text ends at the first zero byte, so the braces behind it do no harm.
  const std::string text = "{" + FindCvExample("qcv_Threshold").parameters + "}";
  EXPECT_EQ(FindErrorOf("qcv_Threshold", tensors, text + std::string("\0}}", 3)), "");
}

}  // namespace
}  // namespace quiren::vpu
