#include <gtest/gtest.h>

#include "proprietary/platforms/devices/qvm/Kernels.h"
#include "proprietary/platforms/devices/qvm/Operands.h"

namespace quiren::platforms::qvm {
namespace {

using qir::DataType;

// The QVM is an interpreter. A node is a command of its program. HaveRoom checks whether the
// buffers of a node's operands are large enough, because their sizes come from a file. Each case
// has the smallest sizes in bytes. With one byte or one operand less, the node would access other
// memory.
TEST(QVMOperands, HaveRoomForAllThatANodeAccesses) {
  // Two tensors, of 4 bytes and of 4 floats. All operands of a node have the same one.
  const dla::MemoryObject bytes(/*id=*/1, /*size=*/4, /*buffer=*/0, /*offset=*/0, {1, 1, 1, 4},
                                DataType::Int8Symmetric, DataType::Int8Symmetric);
  const dla::MemoryObject floats(/*id=*/1, /*size=*/16, /*buffer=*/0, /*offset=*/0, {1, 1, 2, 2},
                                 DataType::Float32, DataType::Float32);
  const struct {
    NodeKind kind;
    const dla::MemoryObject* object;
    std::vector<uint64_t> inputs, outputs;  // the smallest size of each operand's buffer
    bool needsOutput;                       // whether a node of this kind must have an output
  } cases[] = {
      {NodeKind::kRequantize, &bytes, {4}, {4}, true},
      {NodeKind::kIf, &bytes, {4}, {4}, false},
      {NodeKind::kWhile, &bytes, {4}, {4}, false},
      {NodeKind::kUpdateInput, &bytes, {4}, {}, false},
      {NodeKind::kInitOnce, &bytes, {4, 4}, {4}, true},
      {NodeKind::kConcat, &bytes, {4, 4}, {8}, true},
      // The next two nodes convert 4 floats to half precision, which takes 2 bytes each.
      {NodeKind::kCast, &floats, {16}, {8}, true},
      // Relayout writes 2 rows of 2 elements. The second row begins 5 elements behind the first one
      // (see `outputStrides` below), so the rows span 5 + 2 = 7 elements, or 14 bytes.
      {NodeKind::kRelayout, &floats, {16}, {14}, true},
      {NodeKind::kIdentity, &bytes, {4}, {4}, true},
  };
  for (const auto& c : cases) {
    // Returns what HaveRoom says about a node whose operands have buffers of these sizes.
    const auto fits = [&](const std::vector<uint64_t>& inputs,
                          const std::vector<uint64_t>& outputs) {
      RelayoutNode node{
          {c.kind, static_cast<uint16_t>(inputs.size()), static_cast<uint16_t>(outputs.size()),
           static_cast<uint16_t>(Conversion::kFloat32ToFloat16)},
          // Only kRelayout reads the strides, which begin with the innermost one. That one is
          // ignored, since the elements of a row always lie side by side.
          /*inputStrides=*/{0, 2, 4, 4, 4},
          /*outputStrides=*/{0, 5, 10, 10, 10}};
      Operands operands;
      for (uint64_t size : inputs) operands.inputs.push_back({c.object, nullptr, size});
      for (uint64_t size : outputs) operands.outputs.push_back({c.object, nullptr, size});
      return HaveRoom(node, operands);
    };
    SCOPED_TRACE(static_cast<int>(c.kind));
    EXPECT_TRUE(fits(c.inputs, c.outputs));

    // Take one byte from each operand in turn.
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

    // Leave out the last input, and then all outputs.
    EXPECT_FALSE(fits({c.inputs.begin(), c.inputs.end() - 1}, c.outputs));
    EXPECT_EQ(fits(c.inputs, {}), !c.needsOutput);
  }
}

// A damaged file can have a tensor whose four outer axes have 2^31 + 1 elements each. A buffer of
// one byte must not seem to be large enough for it.
TEST(QVMOperands, HaveNoRoomForHugeTensors) {
  constexpr uint32_t kExtent = (1u << 31) + 1;
  const dla::MemoryObject object(/*id=*/1, /*size=*/1, /*buffer=*/0, /*offset=*/0,
                                 {kExtent, kExtent, kExtent, kExtent, 1}, DataType::Int8,
                                 DataType::Int8);
  const Operand byte{&object, /*data=*/nullptr, /*capacity=*/1};
  // With a stride of 2^31, the last element's position is 4 * 2^31 * 2^31 = 2^64, which would
  // overflow to 0 in 64 bits. With a stride of 0, all elements have the position 0.
  for (const uint32_t stride : {1u << 31, 0u}) {
    const RelayoutNode node{{NodeKind::kRelayout, /*numInputs=*/1, /*numOutputs=*/1, /*param=*/0},
                            /*inputStrides=*/{1, stride, stride, stride, stride},
                            /*outputStrides=*/{1, stride, stride, stride, stride}};
    EXPECT_FALSE(HaveRoom(node, {{byte}, {byte}})) << stride;
  }

  // An empty tensor needs no room. To copy it must not take long, however large its other axes are.
  const uint32_t strides[8] = {1, 1, 1, 1};
  Relayout(Conversion::kNone, /*elementSize=*/1, {kExtent, kExtent, kExtent, 0}, nullptr, strides,
           nullptr, strides);
}

}  // namespace
}  // namespace quiren::platforms::qvm
