#include <gmock/gmock.h>

#include <random>

#include "host/platform/LogRecords.h"
#include "qir/serialization/CompiledResult.h"
#include "runtime/Runtime.h"
#include "tests/support/CvExamples.h"
#include "tests/support/CvNetwork.h"

// What a caller sees of operations on images.

namespace quiren::vpu {
namespace {

using test::CvExample;
using test::Elements;

// Makes an image, points or a matrix for each input of an example.
std::vector<Elements> MakeImages(const std::string& tensors) {
  qir::Context context;
  std::vector<Elements> inputs;
  for (const qir::Tensor* tensor :
       test::ParseTensors(context, tensors.substr(0, tensors.find("->")))) {
    const uint32_t size = tensor->shape.GetNumElements();
    if (tensor->shape.type == qir::DataType::Float32) {
      // An example has 100 points. Otherwise, the input is a matrix, here one that changes nothing.
      std::vector<float> values(size);
      if (size == 200) {
        for (uint32_t i = 0; i < size; ++i) values[i] = 100 + i;
      } else {
        for (uint32_t i = 0; i < size; i += 4) values[i] = 1;
      }
      inputs.push_back(values);
      continue;
    }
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
    ASSERT_FALSE(outputs.empty());
    EXPECT_THAT(outputs[0].bytes, testing::Contains(testing::Ne(outputs[0].bytes[0])));
    // The results stay the same if the debugger runs the network layer by layer.
    const test::Variable debugger("VYKNN_ENABLE_DEBUGGER", "1");
    EXPECT_TRUE(run()[0].bytes == outputs[0].bytes);
  }
}

// Changes the text of an example, so that it is about a square image in place of one with 640 x 480
// pixels.
std::string Shrink(const std::string& text, uint32_t size) {
  const std::map<std::string, uint32_t> kExtents = {
      {"640", size},           {"480", size},           {"641", size + 1},
      {"481", size + 1},       {"1280", 2 * size},      {"960", 2 * size},
      {"320", (size + 1) / 2}, {"240", (size + 1) / 2}, {"160", (size + 3) / 4},
      {"120", (size + 3) / 4}, {"80", size / 8},        {"60", size / 8}};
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
  uint32_t count = 0;
  for (const uint32_t size : {1, 2, 3, 8}) {
    for (const CvExample& example : test::kCvExamples) {
      SCOPED_TRACE(fmt::format("{} {}", example.name, size));
      const std::string tensors = Shrink(example.tensors, size);
      const std::string parameters = Shrink(example.parameters, size);
      count += !test::RunCv(example.name, tensors, parameters, MakeImages(tensors)).empty();
    }
  }
  EXPECT_GT(count, 90u);
}

// Adds layers that tell ten classes of images with 16 x 12 pixels apart. Returns the operand with
// the score of each class.
uint32_t AddClassifier(test::CvNetwork& network, uint32_t image) {
  std::mt19937 random(5);
  const auto addWeights = [&](const char* tensor, uint32_t count) {
    std::vector<uint8_t> weights(count);
    for (uint8_t& weight : weights) weight = random();
    return network.AddConstant(tensor, weights);
  };
  const auto tensors = network.AddTensors("u8a[1,12,16,8]*0.05 u8a[1,10]*0.5+128");
  const auto biases =
      network.AddTensors("i32[8]{0,0,0,0,0,0,0,0}*0.002 i32[10]{0,0,0,0,0,0,0,0,0,0}*0.00005");
  const auto numbers = network.AddTensors("i32[]{0} i32[]{1}");
  const uint32_t none = numbers[0], one = numbers[1];  // also for SAME padding
  network.Add(QUIREN_CONV_2D,
              {image, addWeights("u8a[8,3,3,3]*0.002+128", 216), biases[0], one, one, one, none},
              tensors[0]);
  network.Add(QUIREN_FULLY_CONNECTED,
              {tensors[0], addWeights("u8a[10,1536]*0.001+128", 15360), biases[1], none},
              tensors[1]);
  return tensors[1];
}

size_t FindClass(const Elements& scores) {
  return std::max_element(scores.bytes.begin(), scores.bytes.end()) - scores.bytes.begin();
}

TEST(CvCallerTest, ACameraImageIsClassified) {
  const test::CvMachine machine;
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

  std::vector<uint8_t> luma(48 * 64), chroma(24 * 64);
  for (size_t i = 0; i < luma.size(); ++i) luma[i] = 40 + i % 64 * 2 + i / 64;
  for (size_t i = 0; i < chroma.size(); ++i) chroma[i] = i % 2 ? 90 + i / 64 : 160 - i % 64;
  const auto seen = onDsp.Run({luma, chroma});
  ASSERT_EQ(seen.size(), 2u);

  test::CvNetwork onCpu;
  const auto pixels = onCpu.AddTensors("u8a[1,12,16,3]");
  ASSERT_TRUE(onCpu.Compile(pixels, {AddClassifier(onCpu, pixels[0])}, "NEON"));
  const auto expected = onCpu.Run({seen[1]});
  ASSERT_EQ(expected.size(), 1u);
  EXPECT_EQ(FindClass(seen[0]), FindClass(expected[0]));
}

TEST(CvCallerTest, TheLogSaysWhatIsWrong) {
  const std::string half = " -> u8a[1,240,320,1]";
  const struct {
    const char* name;
    std::string tensors, parameters;
    const char* line;
  } cases[] = {
      {"qcv_MedianBlur", test::kSameSize, test::kSteps + R"("depth": 0, "ksize": 7)",
       "qcv_MedianBlur is not supported due to Unsupported kernel size: 7x7. "},
      {"qcv_MedianBlur", test::kSameSize, test::kSteps + R"("depth": 2, "ksize": 3)",
       "qcv_MedianBlur: depth is 2, expected 0 or 3"},
      {"qcv_Resize", "u8a[1,480,640,3] -> u8a[1,240,320,3]", test::kWarp + R"("src_type": 16)",
       "qcv_Resize takes pictures with one channel, but src_type 16 stands for 3"},
      {"qcv_WarpAffine", "u8a[1,480,640,3] f32[1,2,3,1] -> u8a[1,240,320,3]",
       test::kWarp + R"("borderType": 0, "borderValueC1": 0, "src_type": 16)",
       "qcv_WarpAffine takes pictures with one channel, but src_type 16 stands for 3"},
      {"qcv_Resize", test::kPicture + half, test::kWarp + R"("inv_scale_y": 0.4999)",
       "qcv_Resize: inv_scale_y can be left out. It has to be exactly dst_height / src_height = "
       "0.5"},
  };
  for (const auto& c : cases) {
    host::TakeLogTexts();
    EXPECT_TRUE(test::RunCv(c.name, c.tensors, c.parameters, {}).empty());
    EXPECT_THAT(host::TakeLogTexts(), testing::Contains(std::string("ERROR: ") + c.line));
  }
}

}  // namespace
}  // namespace quiren::vpu
