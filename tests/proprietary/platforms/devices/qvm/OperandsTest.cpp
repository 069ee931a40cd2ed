#include <gtest/gtest.h>

#include "proprietary/platforms/devices/qvm/Operands.h"

namespace quiren::platforms::qvm {
namespace {

using qir::DataType;

// The QVM is an interpreter. HaveRoom checks whether the operands of a node in its program are
// large enough, because their sizes come from a file. Each case has the smallest sizes in bytes.
// With one byte or one operand less, the node would access other memory.
TEST(QVMOperands, HaveRoomForAllThatANodeAccesses) {
  const dla::MemoryObject bytes(1, 4, 0, 0, {1, 1, 1, 4}, DataType::Int8Symmetric,
                                DataType::Int8Symmetric);
  const dla::MemoryObject floats(1, 16, 0, 0, {1, 1, 2, 2}, DataType::Float32, DataType::Float32);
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
          {0, 2, 4, 4, 4},  // the innermost distance is ignored: elements are side by side
          {0, 5, 10, 10, 10}};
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

// The last element's position is 2^64, so 64-bit numbers would overflow to 0.
TEST(QVMOperands, HaveNoRoomIfPositionsOverflow) {
  constexpr uint32_t kStride = 1u << 31, kExtent = kStride + 1;
  const dla::MemoryObject object(1, 1, 0, 0, {kExtent, kExtent, kExtent, kExtent, 1},
                                 DataType::Int8, DataType::Int8);
  const RelayoutNode node{{NodeKind::kRelayout, 1, 1, 0},
                          {1, kStride, kStride, kStride, kStride},
                          {1, kStride, kStride, kStride, kStride}};
  const Operand byte{&object, nullptr, 1};
  EXPECT_FALSE(HaveRoom(node, {{byte}, {byte}}));
}

}  // namespace
}  // namespace quiren::platforms::qvm
