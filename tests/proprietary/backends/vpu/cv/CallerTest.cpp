#include <gmock/gmock.h>

#include "tests/support/CvExamples.h"
#include "tests/support/CvNetwork.h"

// What a caller sees of operations on pictures.

namespace quiren::vpu {
namespace {

using test::CvExample;
using test::Elements;

TEST(CvCallerTest, EachOperationRunsOnAPicture) {
  for (const CvExample& example : test::kCvExamples) {
    SCOPED_TRACE(example.name);
    qir::Context context;
    std::vector<Elements> inputs;
    for (const qir::Tensor* tensor :
         test::ParseTensors(context, example.tensors.substr(0, example.tensors.find("->")))) {
      const uint32_t size = tensor->shape.GetNumElements();
      if (tensor->shape.type == qir::DataType::Float32) {
        // Points, or the matrix that changes nothing.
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
      for (uint32_t i = 0; i < bytes.size(); ++i) bytes[i] = i % 640 / 3 + i / 2560 + inputs.size();
      inputs.push_back(bytes);
    }
    const auto outputs = test::RunCv(example.name, example.tensors, example.parameters, inputs);
    EXPECT_FALSE(outputs.empty());
    if (outputs.empty()) continue;
    EXPECT_THAT(outputs[0].bytes, testing::Contains(testing::Ne(0)));
  }
}

}  // namespace
}  // namespace quiren::vpu
