#include <map>

#include "qir/passes/Passes.h"
#include "tests/support/GraphTest.h"

namespace quiren::qir {
namespace {

using testing::HasSubstr;
using testing::Not;

// A QLSTMV2Layer computes one step of a quantised LSTM. The pass replaces it by simple layers, such
// as fully connected layers and additions.
class DecomposeQLSTMV2PassTest : public test::GraphTest {
 protected:
  static constexpr uint32_t kBatch = 2, kInputSize = 6, kUnits = 8;

  // Operands of the layer by position. There are four input weights, recurrent weights, biases and
  // norm weights, one for each gate. The first of them is named here.
  enum Operand : uint32_t {
    kInput = 0,
    kInputWeights = 1,
    kRecurrentWeights = 5,
    kBiases = 12,
    kProjectionWeights = 16,
    kProjectionBias = 17,
    kOutputState = 18,
    kCellState = 19,
    kNormWeights = 20,
    kNumOperands = 24,
  };
  static constexpr uint32_t kNumGates = 4;
  // Each gate has sums of another scale.
  static float GetGateScale(uint32_t gate) { return std::ldexp(1 + gate / 16.0f, -10); }

  // Makes a constant of numbers from `offset` - 1 to `offset` + 1.
  template <typename T>
  Tensor* MakeConstant(DataType type, const Dimensions& dims, float scale, float offset = 0) {
    std::vector<T> values(dims.GetNumElements());
    for (T& value : values) value = std::round((offset + std::sin(++seed_ * 1.7f)) / scale);
    return context.CreateConstant<T>({type, dims, scale}, values);
  }

  static constexpr float kNoLimit = 0;

  // Adds a QLSTMV2Layer. `cellClip` and `projectionClip` limit the magnitude of its state and of
  // its output. With `selfUpdate`, the layer keeps its states for the next inference itself.
  QLSTMV2Layer* AddCell(float cellClip, float projectionClip, bool selfUpdate = false) {
    const auto addWeights = [&](const Dimensions& dims) {
      return MakeConstant<int8_t>(DataType::Int8Symmetric, dims, 1 / 127.f);
    };
    std::vector<Tensor*> inputs(kNumOperands, builder.GetPlaceholder());
    inputs[kInput] = x;
    for (uint32_t gate = 0; gate < kNumGates; ++gate) {
      inputs[kInputWeights + gate] = addWeights({kUnits, kInputSize});
    }
    for (uint32_t gate = 0; gate < kNumGates; ++gate) {
      inputs[kRecurrentWeights + gate] = addWeights({kUnits, kUnits});
    }
    for (uint32_t gate = 0; gate < kNumGates; ++gate) {
      inputs[kBiases + gate] = MakeConstant<int32_t>(DataType::Int32Symmetric, {kUnits}, 1e-5f);
    }
    inputs[kProjectionWeights] = addWeights({kUnits, kUnits});
    inputs[kProjectionBias] =
        MakeConstant<int32_t>(DataType::Int32Symmetric, {kUnits}, kHiddenScale / 127);
    inputs[kOutputState] = output;
    inputs[kCellState] = cell;
    for (uint32_t gate = 0; gate < kNumGates; ++gate) {
      inputs[kNormWeights + gate] =
          MakeConstant<int16_t>(DataType::Int16Symmetric, {kUnits}, 1e-4f, /*offset=*/2);
    }
    return builder.Create<QLSTMV2Layer>({output->shape, cell->shape, output->shape}, inputs,
                                        cellClip, projectionClip, GetGateScale(0), GetGateScale(1),
                                        GetGateScale(2), GetGateScale(3),
                                        /*zeroPointHiddenState=*/0, kHiddenScale, selfUpdate);
  }

  // An 8-bit type with this scale only holds numbers up to 0.9: a hidden value of 1 doesn't fit.
  static constexpr float kHiddenScale = 0.9f / 128;

  // How much a result may change through other rounding: a little more than a step of the output.
  static constexpr float kTolerance = 0.03f;

  Tensor* x = AddInput({DataType::Int8Asymmetric, {kBatch, kInputSize}, 1 / 64.f, 3});
  // The states that the last step has left: its output and the state of its cells.
  Tensor* output = AddInput({DataType::Int8Asymmetric, {kBatch, kUnits}, 1 / 40.f, -2});
  Tensor* cell = AddInput({DataType::Int16Symmetric, {kBatch, kUnits}, 0x1p-11f});

 private:
  int seed_ = 0;
};

// One cell has limits for its state and its projection, and the other one has none.
TEST_F(DecomposeQLSTMV2PassTest, TheNewLayersComputeTheSame) {
  for (const auto& [cellClip, projectionClip] : {std::pair(kNoLimit, kNoLimit), {1.2f, 0.7f}}) {
    const auto* layer = AddCell(cellClip, projectionClip);
    for (OpResult& result : layer->GetOutputs()) AddOutput(&result);
  }
  RunAndCompare(DecomposeQLSTMV2Pass(), kTolerance);
  EXPECT_THAT(Kinds(), Not(HasSubstr("QLSTMV2Layer")));
  // The old layers only returned their new states, and didn't keep them for the next inference.
  EXPECT_THAT(Kinds(), Not(HasSubstr("UpdateInputLayer")));
}

// For each gate, fully connected layers multiply the input and the last output by the gate's
// weights. Their results must have the scale that the old layer gives for the sums of this gate.
TEST_F(DecomposeQLSTMV2PassTest, SumsHaveTheScaleOfTheirGate) {
  const Layer* cell = AddCell(kNoLimit, kNoLimit);
  std::map<const Tensor*, float> expected;  // the scale of the sums by the tensor of weights
  for (uint32_t gate = 0; gate < kNumGates; ++gate) {
    for (const uint32_t firstWeights : {kInputWeights, kRecurrentWeights}) {
      expected[cell->GetInput(firstWeights + gate)] = GetGateScale(gate);
    }
  }
  DecomposeQLSTMV2Pass().Run(graph);
  size_t found = 0;  // how many of the new layers have such weights
  for (const Layer& layer : graph) {
    const auto scale =
        layer.Is<FullyConnectedLayer>() ? expected.find(layer.GetInput(1)) : expected.end();
    if (scale == expected.end()) continue;
    EXPECT_EQ(layer.GetOutput()->shape.GetScale(), scale->second);
    EXPECT_EQ(layer.GetOutput()->shape.dims(), (Dimensions{kBatch, kUnits}));
    ++found;
  }
  EXPECT_EQ(found, expected.size());
}

// Limits that are too small count as none: less than the scale of the cell state, or than that of
// the projection's weights.
TEST_F(DecomposeQLSTMV2PassTest, DoesNotClipWithoutALimitOrWithATinyOne) {
  AddCell(kNoLimit, kNoLimit);
  AddCell(1e-5f, 1e-5f);
  DecomposeQLSTMV2Pass().Run(graph);
  EXPECT_THAT(Kinds(), Not(HasSubstr("ClipLayer")));
}

// The new layers need their input with four axes. If a layer computes it, they read a reshaped
// copy.
TEST_F(DecomposeQLSTMV2PassTest, AnInputThatALayerComputesKeepsItsShape) {
  x = Add<SoftMaxLayer>({x}, /*beta=*/1.0f, /*axis=*/1u);
  AddOutput(AddCell(kNoLimit, kNoLimit)->GetOutput(0));
  RunAndCompare(DecomposeQLSTMV2Pass(), kTolerance);
  EXPECT_EQ(x->shape.GetRank(), 2u);
}

// The new layers need the input with four axes, and compute results with four. Other layers, here
// two soft-maxes, still get the two axes that they know.
TEST_F(DecomposeQLSTMV2PassTest, OtherLayersReadTheSameShapesAsBefore) {
  const auto* layer = AddCell(kNoLimit, kNoLimit);
  AddOutput(Add<SoftMaxLayer>({x}, /*beta=*/1.0f, /*axis=*/1u));
  AddOutput(Add<SoftMaxLayer>({layer->GetOutput(2)}, /*beta=*/1.0f, /*axis=*/1u));
  AddOutput(layer->GetOutput(1));
  RunAndCompare(DecomposeQLSTMV2Pass(), kTolerance);
  EXPECT_EQ(x->shape.dims(), (Dimensions{kBatch, 1, 1, kInputSize}));
  EXPECT_EQ(graph.outputs[0]->GetInput(0)->shape.GetRank(), 2u);
  // An output of the graph may have two axes or four, so the new cell state isn't reshaped.
  EXPECT_EQ(graph.outputs[2]->GetInput(0)->shape.GetRank(), 4u);
}

// For each state, the new layers read a value that the last inference has left, and leave one for
// the next.
TEST_F(DecomposeQLSTMV2PassTest, ACellCanUpdateItsStates) {
  AddOutput(AddCell(kNoLimit, kNoLimit, /*selfUpdate=*/true)->GetOutput(2));
  DecomposeQLSTMV2Pass().Run(graph);
  std::vector<Tensor*> initialized;  // the states that are read
  std::vector<uint32_t> updated;     // the positions of the states that are written
  for (const Layer& layer : graph) {
    if (layer.Is<InitOnceLayer>()) initialized.push_back(layer.GetInput(0));
    if (const auto* update = layer.As<UpdateInputLayer>()) updated.push_back(update->link.index);
  }
  EXPECT_THAT(initialized, testing::ElementsAre(output, cell));
  EXPECT_THAT(updated, testing::ElementsAre(2, 1));  // `cell` is input 2 of the graph, `output` 1
}

TEST_F(DecomposeQLSTMV2PassTest, ACellStaysIfItsWeightsAreNotConstant) {
  AddCell(kNoLimit, kNoLimit)
      ->SetInput(kInputWeights, AddInput({DataType::Int8Symmetric, {kUnits, kInputSize}, 0.1f}));
  DecomposeQLSTMV2Pass().Run(graph);
  EXPECT_EQ(Kinds(), "QLSTMV2Layer");
}

}  // namespace
}  // namespace quiren::qir
