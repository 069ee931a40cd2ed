#include <gmock/gmock.h>

#include <random>

#include "host/platform/LogRecords.h"
#include "qir/serialization/CompiledResult.h"
#include "runtime/Runtime.h"
#include "tests/support/CvExamples.h"
#include "tests/support/CvNetwork.h"

// What a caller sees of operations on images. They run on the simulated vision DSP.
//
// Texts such as "u8a[1,480,640,1] -> u8a[1,240,320,1]" are the types and extents of an operation's
// inputs and outputs: here, an 8-bit image with 480 rows, 640 columns and one channel becomes a
// smaller one. LayerText.h explains them, and CvExamples.h explains the operations' parameters.

namespace quiren::vpu {
namespace {

using test::CvExample;
using test::Elements;

// Makes an image, points or a matrix for each input of an example. `tensors` is the text of its
// inputs and outputs.
std::vector<Elements> MakeImages(const std::string& tensors) {
  qir::Context context;
  std::vector<Elements> inputs;
  for (const qir::Tensor* tensor :
       test::ParseTensors(context, tensors.substr(0, tensors.find("->")))) {
    const uint32_t size = tensor->shape.GetNumElements();
    if (tensor->shape.type == qir::DataType::Float32) {
      // An example has 100 points. Otherwise, the input is a matrix, here one that changes nothing.
      std::vector<float> values(size);
      constexpr uint32_t kCoordinates = 2 * 100;
      if (size == kCoordinates) {
        for (uint32_t i = 0; i < size; ++i) values[i] = 100 + i;
      } else {
        // Elements 0, 4 and 8 are the diagonal of a matrix with three columns.
        for (uint32_t i = 0; i < size; i += 4) values[i] = 1;
      }
      inputs.push_back(values);
      continue;
    }
    // The pixels change along the rows and the columns, and from one input to the next.
    std::vector<uint8_t> bytes(tensor->shape.GetByteSize());
    for (uint32_t i = 0; i < bytes.size(); ++i)
      bytes[i] = 1 + i % 640 / 3 + i / 2560 + inputs.size();
    inputs.push_back(bytes);
  }
  return inputs;
}

TEST(CvCallerTest, EachOperationRunsOnAnImage) {
  for (const CvExample& example : test::kCvExamples) {
    SCOPED_TRACE(example.name);
    const auto run = [&] {
      return test::RunCv(example.name, example.tensors, example.parameters,
                         MakeImages(example.tensors));
    };
    const auto outputs = run();
    ASSERT_FALSE(outputs.empty()) << "the DSP doesn't support the operation";

    // The operation has computed something: the bytes of its result aren't all the same.
    EXPECT_THAT(outputs[0].bytes, testing::Contains(testing::Ne(outputs[0].bytes[0])));

    // The results stay the same if the debugger runs the network layer by layer.
    const test::Variable debugger("VYKNN_ENABLE_DEBUGGER", "1");
    EXPECT_TRUE(run()[0].bytes == outputs[0].bytes);
  }
}

// Changes the text of an example, so that it is about a square image in place of one with 640 x 480
// pixels. `size` is the width and height of the square. For example, "u8a[1,480,640,1]" becomes
// "u8a[1,3,3,1]" if `size` is 3.
std::string Shrink(const std::string& text, uint32_t size) {
  // The extents in the examples, and what replaces them. 641 and 481 belong to integral images,
  // which have a row and a column more, and 80 and 60 are numbers of cells with 8 x 8 pixels.
  const std::map<std::string, uint32_t> kExtents = {
      {"640", size},           {"480", size},           {"641", size + 1},
      {"481", size + 1},       {"1280", 2 * size},      {"960", 2 * size},
      {"320", (size + 1) / 2}, {"240", (size + 1) / 2}, {"160", (size + 3) / 4},
      {"120", (size + 3) / 4}, {"80", size / 8},        {"60", size / 8}};

  // Collect the digits of each number, and replace it at the character behind it. The zero byte at
  // the end makes sure that there is one.
  std::string result, number;
  for (const char c : text + '\0') {
    if (std::isdigit(c)) {
      number += c;
      continue;
    }
    const auto extent = kExtents.find(number);
    result += extent == kExtents.end() ? number : std::to_string(extent->second);
    result += c;
    number.clear();
  }
  result.pop_back();
  return result;
}

TEST(CvCallerTest, SupportedOperationsRunOnTinyImages) {
  uint32_t count = 0;  // of the operations that have run
  for (const uint32_t size : {1, 2, 3, 8}) {
    for (const CvExample& example : test::kCvExamples) {
      SCOPED_TRACE(fmt::format("{} {}", example.name, size));
      const std::string tensors = Shrink(example.tensors, size);
      const std::string parameters = Shrink(example.parameters, size);
      count += !test::RunCv(example.name, tensors, parameters, MakeImages(tensors)).empty();
    }
  }
  // Most of the 4 * 29 operations run. The DSP doesn't support all of them: for example, there are
  // no sums of 8 x 8 pixels in an image that is smaller than that.
  EXPECT_GT(count, 90u);
}

// Adds layers that tell ten classes of images with 16 x 12 pixels apart. Returns the operand with
// the score of each class.
uint32_t AddClassifier(test::CvNetwork& network, uint32_t image) {
  std::mt19937 random(/*seed=*/5);
  // Adds a constant with `count` random weights.
  const auto addWeights = [&](const char* tensor, uint32_t count) {
    std::vector<uint8_t> weights(count);
    for (uint8_t& weight : weights) weight = random();
    return network.AddConstant(tensor, weights);
  };
  const auto tensors = network.AddTensors("u8a[1,12,16,8]*0.05 u8a[1,10]*0.5+128");
  const auto biases =
      network.AddTensors("i32[8]{0,0,0,0,0,0,0,0}*0.002 i32[10]{0,0,0,0,0,0,0,0,0,0}*0.00005");

  // The parameters of the layers are operands, too. The number 1 stands for SAME padding as well.
  const auto numbers = network.AddTensors("i32[]{0} i32[]{1}");
  const uint32_t noActivation = numbers[0], samePadding = numbers[1], stride = numbers[1];
  network.Add(QUIREN_CONV_2D,
              {image, addWeights("u8a[8,3,3,3]*0.002+128", 8 * 3 * 3 * 3), biases[0], samePadding,
               stride, stride, noActivation},
              tensors[0]);
  network.Add(
      QUIREN_FULLY_CONNECTED,
      {tensors[0], addWeights("u8a[10,1536]*0.001+128", 10 * 1536), biases[1], noActivation},
      tensors[1]);
  return tensors[1];
}

// Returns the class with the highest score.
size_t FindClass(const Elements& scores) {
  return std::max_element(scores.bytes.begin(), scores.bytes.end()) - scores.bytes.begin();
}

// A network converts a camera's image from YUV to RGB, shrinks it and classifies it, all on the
// DSP. The CPU must find the same class for the shrunk image.
TEST(CvCallerTest, ACameraImageIsClassified) {
  const test::CvMachine machine;

  // The image has 64 x 48 pixels. Its planes are the luma, and the chroma with half as many rows.
  test::CvNetwork onDsp;
  const auto planes = onDsp.AddTensors("u8a[1,48,64,1] u8a[1,24,64,1]");
  const auto rgb = onDsp.AddTensors("u8a[1,48,64,3] u8a[1,12,16,3]");
  onDsp.Add("qcv_YUV420sp2RGB",
            R"({"width": 64, "height": 48, "src_step": 64, "dst_step": 64, "cvtMode": 6,
                "depth": 0, "rgbCn": 3})",
            planes, {rgb[0]});
  onDsp.Add("qcv_UVResize",
            R"({"src_type": 0, "src_width": 64, "src_height": 48, "src_step": 64,
                "dst_width": 16, "dst_height": 12, "dst_step": 16, "cn": 3, "interpolation": 1,
                "align_corners": false})",
            {rgb[0]}, {rgb[1]});
  const uint32_t scores = AddClassifier(onDsp, rgb[1]);

  // Compile the network. The library also writes the compiled network to a file, which tells that
  // it consists of a single result: the DSP runs everything in one go.
  const std::string path = testing::TempDir() + "camera-" + std::to_string(getpid());
  {
    const test::Variable dump("VYKNN_ADAPTER_DLA_DUMP_PATH", path.c_str());
    ASSERT_TRUE(onDsp.Compile(planes, {scores, rgb[1]}));
  }
  std::vector<uint8_t> compiled(std::filesystem::file_size(path));
  std::ifstream(path, std::ios::binary)
      .read(reinterpret_cast<char*>(compiled.data()), compiled.size());
  std::filesystem::remove(path);
  const auto runtime = Runtime::CreateDefault();
  ASSERT_TRUE(runtime->RestoreCompiledNetwork(compiled));
  EXPECT_EQ(runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults.size(), 1u);

  // Run it on an image that becomes brighter to the right and downwards. U and V take turns in the
  // chroma.
  std::vector<uint8_t> luma(48 * 64), chroma(24 * 64);
  for (size_t i = 0; i < luma.size(); ++i) luma[i] = 40 + i % 64 * 2 + i / 64;
  for (size_t i = 0; i < chroma.size(); ++i) chroma[i] = i % 2 ? 90 + i / 64 : 160 - i % 64;
  const auto seen = onDsp.Run({luma, chroma});  // the scores, and the shrunk image
  ASSERT_EQ(seen.size(), 2u);

  // Classify the shrunk image on the CPU.
  test::CvNetwork onCpu;
  const auto pixels = onCpu.AddTensors("u8a[1,12,16,3]");
  ASSERT_TRUE(onCpu.Compile(pixels, {AddClassifier(onCpu, pixels[0])}, "NEON"));
  const auto expected = onCpu.Run({seen[1]});
  ASSERT_EQ(expected.size(), 1u);
  EXPECT_EQ(FindClass(seen[0]), FindClass(expected[0]));
}

// Each of these operations has a mistake, so the DSP doesn't support it. The log must say why.
TEST(CvCallerTest, TheLogSaysWhatIsWrong) {
  const struct {
    const char* name;
    std::string tensors, parameters;
    const char* line;  // the expected error
  } cases[] = {
      // The DSP has median filters of 3 x 3 and 5 x 5 pixels.
      {"qcv_MedianBlur", test::kSameSize, test::kSteps + R"("depth": 0, "ksize": 7)",
       "qcv_MedianBlur is not supported due to Unsupported kernel size: 7x7. "},
      // Depth 2 stands for uint16_t.
      {"qcv_MedianBlur", test::kSameSize, test::kSteps + R"("depth": 2, "ksize": 3)",
       "qcv_MedianBlur: depth is 2, expected 0 or 3"},
      // These operations need images with one channel.
      {"qcv_Resize", "u8a[1,480,640,3] -> u8a[1,240,320,3]", test::kWarp + R"("src_type": 16)",
       "qcv_Resize takes pictures with one channel, but src_type 16 stands for 3"},
      {"qcv_WarpAffine", "u8a[1,480,640,3] f32[1,2,3,1] -> u8a[1,240,320,3]",
       test::kWarp + R"("borderType": 0, "borderValueC1": 0, "src_type": 16)",
       "qcv_WarpAffine takes pictures with one channel, but src_type 16 stands for 3"},
      // All points of the image would lie on one line.
      {"qcv_WarpAffine", "u8a[1,480,640,1] f32[1,2,3,1]{1,2,0,2,4,0} -> u8a[1,240,320,1]",
       test::kWarp + R"("borderType": 0, "borderValueC1": 0)",
       "qcv_WarpAffine is not supported due to The mask has no inverse. "},
      // The scale isn't exactly 240 / 480.
      {"qcv_Resize", test::kPicture + " -> u8a[1,240,320,1]",
       test::kWarp + R"("inv_scale_y": 0.4999)",
       "qcv_Resize: inv_scale_y can be left out. It has to be exactly dst_height / src_height = "
       "0.5"},
  };
  for (const auto& c : cases) {
    host::TakeLogTexts();  // forget what was logged before
    EXPECT_TRUE(test::RunCv(c.name, c.tensors, c.parameters, {}).empty());
    EXPECT_THAT(host::TakeLogTexts(), testing::Contains(std::string("ERROR: ") + c.line));
  }
}

}  // namespace
}  // namespace quiren::vpu
