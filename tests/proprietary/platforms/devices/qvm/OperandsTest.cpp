#include <gtest/gtest.h>

#include "proprietary/platforms/devices/qvm/Operands.h"

namespace quiren::platforms::qvm {
namespace {

using qir::DataType;

// The sizes come from a file: one byte less than a node touches, or one operand less, and it would
// write into someone else's memory.
TEST(QVMOperands, HoldAllThatANodeTouches) {
  const dla::MemoryObject bytes(1, 4, 0, 0, {1, 1, 1, 4}, DataType::Int8Symmetric,
                                DataType::Int8Symmetric);
  const dla::MemoryObject floats(1, 16, 0, 0, {1, 1, 1, 4}, DataType::Float32, DataType::Float32);
  const struct {
    NodeKind kind;
    const dla::MemoryObject* object;
    std::vector<uint64_t> inputs, outputs;
    bool needsOutput;
  } cases[] = {
      {NodeKind::kRequantize, &bytes, {4}, {4}, true},
      {NodeKind::kIf, &bytes, {4}, {4}, false},
      {NodeKind::kWhile, &bytes, {4}, {4}, false},
      {NodeKind::kUpdateInput, &bytes, {4}, {}, false},
      {NodeKind::kInitOnce, &bytes, {4, 4}, {4}, true},
      {NodeKind::kConcat, &bytes, {4, 4}, {8}, true},
      {NodeKind::kCast, &floats, {16}, {8}, true},
      {NodeKind::kRelayout, &floats, {16}, {14}, true},
      {NodeKind::kIdentity, &bytes, {4}, {4}, true},
  };
  for (const auto& c : cases) {
    const auto fits = [&](const std::vector<uint64_t>& inputs,
                          const std::vector<uint64_t>& outputs) {
      RelayoutNode node{
          {c.kind, static_cast<uint16_t>(inputs.size()), static_cast<uint16_t>(outputs.size()),
           static_cast<uint16_t>(Conversion::kFloat32ToFloat16)},
          {1, 4, 4, 4, 4},
          {2, 8, 8, 8, 8}};
      Operands operands;
      for (uint64_t size : inputs) operands.inputs.push_back({c.object, nullptr, size});
      for (uint64_t size : outputs) operands.outputs.push_back({c.object, nullptr, size});
      return HaveRoom(node, operands);
    };
    SCOPED_TRACE(static_cast<int>(c.kind));
    EXPECT_TRUE(fits(c.inputs, c.outputs));
    for (size_t i = 0; i < c.inputs.size(); ++i) {
      auto inputs = c.inputs;
      --inputs[i];
      EXPECT_FALSE(fits(inputs, c.outputs));
    }
    for (size_t i = 0; i < c.outputs.size(); ++i) {
      auto outputs = c.outputs;
      --outputs[i];
      EXPECT_FALSE(fits(c.inputs, outputs));
    }
    EXPECT_FALSE(fits({c.inputs.begin(), c.inputs.end() - 1}, c.outputs));
    EXPECT_EQ(fits(c.inputs, {}), !c.needsOutput);
  }
}

}  // namespace
}  // namespace quiren::platforms::qvm
