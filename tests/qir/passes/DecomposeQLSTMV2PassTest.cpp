#include <map>

#include "qir/passes/Passes.h"
#include "tests/support/GraphTest.h"

namespace quiren::qir {
namespace {

using testing::HasSubstr;
using testing::Not;

class DecomposeQLSTMV2PassTest : public test::GraphTest {
 protected:
  static constexpr uint32_t kBatch = 2, kInputs = 6, kUnits = 8;

  // Numbers from -1 to 1, `scale` apart.
  template <typename T>
  Tensor* MakeConstant(DataType type, const Dimensions& dims, float scale, float offset = 0) {
    std::vector<T> values(dims.GetNumElements());
    for (T& value : values) value = std::round((offset + std::sin(++seed_ * 1.7f)) / scale);
    return context.CreateConstant<T>({type, dims, scale}, values);
  }

  QLSTMV2Layer* AddCell(float cellClip, float projectionClip, bool selfUpdate = false) {
    const auto addWeights = [&](const Dimensions& dims) {
      return MakeConstant<int8_t>(DataType::Int8Symmetric, dims, 1 / 127.f);
    };
    std::vector<Tensor*> inputs(24, builder.GetPlaceholder());
    inputs[0] = x;
    for (int i = 1; i < 5; ++i) inputs[i] = addWeights({kUnits, kInputs});
    for (int i = 5; i < 9; ++i) inputs[i] = addWeights({kUnits, kUnits});
    for (int i = 12; i < 16; ++i) {
      inputs[i] = MakeConstant<int32_t>(DataType::Int32Symmetric, {kUnits}, 1e-5f);
    }
    inputs[16] = addWeights({kUnits, kUnits});
    inputs[17] = MakeConstant<int32_t>(DataType::Int32Symmetric, {kUnits}, kHiddenScale / 127);
    inputs[18] = output;
    inputs[19] = cell;
    for (int i = 20; i < 24; ++i) {
      inputs[i] = MakeConstant<int16_t>(DataType::Int16Symmetric, {kUnits}, 1e-4f, 2);
    }
    return builder.Create<QLSTMV2Layer>({output->shape, cell->shape, output->shape}, inputs,
                                        cellClip, projectionClip, 0x1p-10f, 0x1.1p-10f, 0x1.2p-10f,
                                        0x1.3p-10f, 0, kHiddenScale, selfUpdate);
  }

  // Finer than what a hidden value of 1 would need.
  static constexpr float kHiddenScale = 0.9f / 128;

  Tensor* x = AddInput({DataType::Int8Asymmetric, {kBatch, kInputs}, 1 / 64.f, 3});
  Tensor* output = AddInput({DataType::Int8Asymmetric, {kBatch, kUnits}, 1 / 40.f, -2});
  Tensor* cell = AddInput({DataType::Int16Symmetric, {kBatch, kUnits}, 0x1p-11f});

 private:
  int seed_ = 0;
};

TEST_F(DecomposeQLSTMV2PassTest, SmallLayersComputeTheSame) {
  for (const auto& [cellClip, projectionClip] : {std::pair(0.f, 0.f), {1.2f, 0.7f}}) {
    const auto* layer = AddCell(cellClip, projectionClip);
    for (OpResult& result : layer->GetOutputs()) AddOutput(&result);
  }
  RunAndCompare(DecomposeQLSTMV2Pass(), 0.03f);
  EXPECT_THAT(Kinds(), Not(HasSubstr("QLSTMV2Layer")));
  EXPECT_THAT(Kinds(), Not(HasSubstr("UpdateInputLayer")));
}

TEST_F(DecomposeQLSTMV2PassTest, SumsHaveTheScaleOfTheirGate) {
  const Layer* cell = AddCell(0, 0);
  std::map<const Tensor*, float> expected;  // by the weights
  for (uint32_t gate = 0; gate < 4; ++gate) {
    for (const uint32_t first : {1, 5}) {
      expected[cell->GetInput(first + gate)] = std::ldexp(1 + gate / 16.0f, -10);
    }
  }
  DecomposeQLSTMV2Pass().Run(graph);
  size_t found = 0;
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

TEST_F(DecomposeQLSTMV2PassTest, ClipsOnlyWhereThereIsALimit) {
  AddCell(0, 0);
  AddCell(1e-5f, 1e-5f);
  DecomposeQLSTMV2Pass().Run(graph);
  EXPECT_THAT(Kinds(), Not(HasSubstr("ClipLayer")));
}

TEST_F(DecomposeQLSTMV2PassTest, OperandsThatAreComputedKeepTheirShapes) {
  x = Add<SoftMaxLayer>({x}, 1.0f, 1u);
  AddOutput(AddCell(0, 0)->GetOutput(0));
  RunAndCompare(DecomposeQLSTMV2Pass(), 0.03f);
  EXPECT_EQ(x->shape.GetRank(), 2u);
}

TEST_F(DecomposeQLSTMV2PassTest, OtherReadersKeepTheirShapes) {
  const auto* layer = AddCell(0, 0);
  AddOutput(Add<SoftMaxLayer>({x}, 1.0f, 1u));
  AddOutput(Add<SoftMaxLayer>({layer->GetOutput(2)}, 1.0f, 1u));
  AddOutput(layer->GetOutput(1));
  RunAndCompare(DecomposeQLSTMV2Pass(), 0.03f);
  EXPECT_EQ(x->shape.dims(), (Dimensions{kBatch, 1, 1, kInputs}));
  EXPECT_EQ(graph.outputs[0]->GetInput(0)->shape.GetRank(), 2u);
  EXPECT_EQ(graph.outputs[2]->GetInput(0)->shape.GetRank(), 4u);
}

TEST_F(DecomposeQLSTMV2PassTest, StatesUpdateThemselves) {
  AddOutput(AddCell(0, 0, /*selfUpdate=*/true)->GetOutput(2));
  DecomposeQLSTMV2Pass().Run(graph);
  std::vector<Tensor*> initialized;
  std::vector<uint32_t> updated;
  for (const Layer& layer : graph) {
    if (layer.Is<InitOnceLayer>()) initialized.push_back(layer.GetInput(0));
    if (const auto* update = layer.As<UpdateInputLayer>()) updated.push_back(update->link.index);
  }
  EXPECT_THAT(initialized, testing::ElementsAre(output, cell));
  EXPECT_THAT(updated, testing::ElementsAre(2, 1));
}

TEST_F(DecomposeQLSTMV2PassTest, WeightsMustBeKnown) {
  AddCell(0, 0)->SetInput(1, AddInput({DataType::Int8Symmetric, {kUnits, kInputs}, 0.1f}));
  DecomposeQLSTMV2Pass().Run(graph);
  EXPECT_EQ(Kinds(), "QLSTMV2Layer");
}

}  // namespace
}  // namespace quiren::qir
