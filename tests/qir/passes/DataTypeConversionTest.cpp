#include "host/platform/LogRecords.h"
#include "qir/passes/Passes.h"
#include "tests/support/GraphTest.h"

namespace quiren::qir {
namespace {

using testing::ElementsAre;

class DataTypeConversionTest : public test::GraphTest {
 protected:
  // Runs pass T behind the ModuleInfoPass, which tells it about the network.
  template <typename T>
  PassRunResult RunAfterModuleInfo() {
    PassPipeline pipeline;
    pipeline.Add<ModuleInfoPass>();
    pipeline.Add<T>();
    return PassManager::Run(pipeline, context.GetModule());
  }

  // Two types that stand for the same numbers: in UInt8, elements and zero point are larger by 128.
  const Shape int8{DataType::Int8Asymmetric, {1, 3}, 0.01f, -5};
  const Shape uint8{DataType::UInt8Asymmetric, {1, 3}, 0.01f, 123};
};

// Inputs, outputs and states stay Int8, so conversions are added next to them.
TEST_F(DataTypeConversionTest, AnInt8NetworkComputesInUInt8) {
  Tensor* x = AddInput(int8);
  const uint8_t bytes[] = {0x80, 0xFF, 0x01};  // -128, -1 and 1
  Tensor* constant =
      context.CreateConstant<uint8_t>({DataType::Int8Asymmetric, {3}, 0.005f, 0}, bytes);
  Tensor* sum = Add<ElementWiseAddLayer>({x, constant});
  const Layer& add = *sum->GetProducer();
  AddOutput(sum);
  AddOutput(x);
  builder.Create<UpdateInputLayer>({}, {Add<ReLULayer>({sum})}, IOLink());
  RunAndCompare(ConvertAsymInt8ToAsymUInt8Pass(), 1e-6f);

  // The conversions are those of the input, of the output `sum`, and of the state.
  EXPECT_EQ(Kinds(),
            "RequantizeLayer ElementWiseAddLayer RequantizeLayer ReLULayer RequantizeLayer "
            "UpdateInputLayer");
  EXPECT_EQ(add.GetInput(0)->shape, uint8);
  EXPECT_EQ(add.GetOutput()->shape, uint8);
  // The zero point and the elements of the constant have become larger by 128.
  EXPECT_EQ(add.GetInput(1)->shape.GetZeroPoint(), 128);
  EXPECT_THAT(GetConstantValues<uint8_t>(add.GetInput(1)), ElementsAre(0x00, 0x7F, 0x81));

  // What the caller and the next inference see is still Int8.
  for (const OutputLayer* output : graph.outputs) EXPECT_EQ(output->GetInput(0)->shape, int8);
  EXPECT_EQ(graph.back().GetInput(0)->shape, int8);  // the UpdateInputLayer
}

// The next inference reads the state as Int8. A ReLU that reads the same constant could compute
// with UInt8.
TEST_F(DataTypeConversionTest, AConstantThatUpdatesAStateStaysInt8) {
  AddInput(int8);
  Tensor* constant = context.CreateConstant<int8_t>(int8, {1, 2, 3});
  builder.Create<UpdateInputLayer>({}, {constant}, IOLink());
  AddOutput(Add<ReLULayer>({constant}));
  ConvertAsymInt8ToAsymUInt8Pass().Run(graph);
  EXPECT_EQ(Kinds(), "UpdateInputLayer ReLULayer RequantizeLayer");
  EXPECT_EQ(graph.front().GetInput(0), constant);
}

// A cast copies the stored integers without their meaning, and a custom operation expects the types
// that its author chose.
TEST_F(DataTypeConversionTest, CastsAndCustomOperationsKeepInt8) {
  Tensor* x = AddInput(int8);
  Tensor* constant = context.CreateConstant<int8_t>(int8, {1, 2, 3});
  const Shape other(DataType::Int8Asymmetric, x->shape, 0.02f, 7);

  // Casts between Int8 and UInt8 read or write Int8 as before. The ReLU and the cast behind it,
  // from Int8 to Int8, change to UInt8. So the ReLU reads a converted `x`, and the last cast a
  // result that is converted back.
  AddOutput(Add<CastLayer>(int8, {Add<CastLayer>(uint8, {x})}));
  AddOutput(Add<CastLayer>(uint8, {Add<CastLayer>(other, {Add<ReLULayer>({x})})}));
  RunAndCompare(ConvertAsymInt8ToAsymUInt8Pass(), 1e-6f);
  EXPECT_EQ(Kinds(),
            "RequantizeLayer CastLayer CastLayer ReLULayer CastLayer RequantizeLayer CastLayer");

  // A custom operation reads the result of a ReLU, and a constant. It still gets both as Int8.
  Tensor* custom = Add<CommonCustomLayer>(int8, {Add<ReLULayer>({x}), constant});
  AddOutput(custom);
  ConvertAsymInt8ToAsymUInt8Pass().Run(graph);
  const Layer& layer = *custom->GetProducer();
  EXPECT_EQ(layer.GetInput(0)->shape, int8);
  EXPECT_EQ(layer.GetInput(1), constant);
  EXPECT_EQ(custom->shape, int8);
}

// `x` is asymmetric, and `y` and the constant are symmetric. So the last addition, of these two,
// stays as it is.
TEST_F(DataTypeConversionTest, SymmetricInt8IsConvertedWhereTheOtherOperandIs) {
  const Shape symmetric(DataType::Int8Symmetric, {1, 3}, 0.01f);
  Tensor *x = AddInput(int8), *y = AddInput(symmetric);
  Tensor* constant = context.CreateConstant<int8_t>(symmetric, {-128, 1, 127});
  AddOutput(Add<ElementWiseAddLayer>({Add<ElementWiseMulLayer>({x, y}), constant}));
  builder.origin = context.CreateOrigin(0, "relu");
  AddOutput(Add<ReLULayer>(symmetric, {x}));
  AddOutput(Add<ElementWiseAddLayer>({y, constant}));
  RunAndCompare(ConvertAsymInt8ToAsymUInt8Pass(), 1e-6f);
  EXPECT_TRUE(graph.Verify());
  // The conversions are those of `x`, of `y` for the multiplication, and of the first two outputs.
  EXPECT_EQ(Kinds(),
            "RequantizeLayer RequantizeLayer ElementWiseMulLayer ElementWiseAddLayer "
            "RequantizeLayer ReLULayer RequantizeLayer ElementWiseAddLayer");
  for (size_t i : {1, 2}) EXPECT_EQ(graph.outputs[i]->GetInput(0)->shape, symmetric);
  const Layer& conversion = *graph.outputs[1]->GetInput(0)->GetProducer();
  EXPECT_EQ(conversion.GetInput(0)->shape.type, DataType::UInt8Asymmetric);
  // The conversion comes from the same operation as the ReLU. If no target supports it, the caller
  // must not be told that the operation is supported.
  EXPECT_EQ(conversion.origin, builder.origin);
}

// The data and the result of the layer are converted, but there is no conversion for the filter.
TEST_F(DataTypeConversionTest, AFilterWithAScaleForEachChannelStaysInt8) {
  const float scales[] = {0.01f, 0.02f};
  Tensor* filter = AddInput({DataType::Int8Symmetric, {2, 3}, QuantInfo(scales, {})});
  AddOutput(Add<FullyConnectedLayer>({int8.type, {1, 2}, 0.1f, 0},
                                     {AddInput(int8), filter, MakeInts({1, 2})}));
  ConvertAsymInt8ToAsymUInt8Pass().Run(graph);
  EXPECT_EQ(Kinds(), "RequantizeLayer FullyConnectedLayer RequantizeLayer");
}

// The caller sees only the main graph, so no other graph needs Int8 inputs and outputs.
TEST_F(DataTypeConversionTest, GraphsOfControlFlowHaveUInt8InputsAndOutputs) {
  Graph& body = *context.GetModule().AddGraph();
  Tensor* x = body.AddInput(int8, {});
  Tensor* y = GraphBuilder(body).Create<ReLULayer>(int8, x)->GetOutput();
  Tensor* other = body.AddInput({DataType::Float32, {1, 3}}, {});
  body.AddOutput(y, {});
  body.AddOutput(other, {});
  ConvertAsymInt8ToAsymUInt8Pass().Run(body);
  EXPECT_EQ(x->shape, uint8);
  EXPECT_EQ(y->shape, uint8);
  EXPECT_EQ(other->shape.type, DataType::Float32);
  EXPECT_EQ(body.size(), 3u);  // the ReLU and two OutputLayers, but no conversion
}

// The operand and the result of the IfLayer are symmetric, but asymmetric in the branch. Nothing
// converts them in between, so they stay Int8 on both sides.
TEST_F(DataTypeConversionTest, SymmetricInt8EntersAndLeavesBranchesAsItIs) {
  const Shape symmetric(DataType::Int8Symmetric, {1, 3}, 0.01f);
  const Shape asymmetric(DataType::Int8Asymmetric, {1, 3}, 0.01f);
  Graph& branch = *context.GetModule().AddGraph();
  Tensor* x = branch.AddInput(asymmetric, {});
  branch.AddOutput(GraphBuilder(branch).Create<ReLULayer>(asymmetric, x)->GetOutput(), {});
  auto* choice =
      builder.Create<IfLayer>(symmetric, {AddInput({DataType::Boolean, {1}}), AddInput(symmetric)});
  choice->subgraphs.first.Set(&branch);
  choice->subgraphs.second.Set(&branch);
  AddOutput(choice->GetOutput());
  ConvertAsymInt8ToAsymUInt8Pass().RunOnModule(context.GetModule());
  EXPECT_EQ(x->shape, asymmetric);
  EXPECT_EQ(branch.outputs[0]->GetInput(0)->shape, asymmetric);
  EXPECT_EQ(branch.size(), 4u);  // the ReLU, a conversion on each side, and the OutputLayer
}

// An If layer takes the first branch unless the stored number is 0. With UInt8, 0 would become 128.
TEST_F(DataTypeConversionTest, TheConditionOfABranchStaysInt8) {
  Graph& branch = *context.GetModule().AddGraph();
  branch.AddOutput(branch.AddInput(int8, {}), {});
  Tensor* condition = AddInput({DataType::Int8Asymmetric, {1}, 1.0f});
  auto* choice = builder.Create<IfLayer>(int8, {condition, AddInput(int8)});
  choice->subgraphs.first.Set(&branch);
  choice->subgraphs.second.Set(&branch);
  AddOutput(choice->GetOutput());
  ConvertAsymInt8ToAsymUInt8Pass().RunOnModule(context.GetModule());
  EXPECT_EQ(choice->GetInput(0), condition);
  EXPECT_EQ(condition->shape.type, DataType::Int8Asymmetric);
}

TEST_F(DataTypeConversionTest, NetworksWithDynamicShapesStayInt8) {
  Tensor* x = AddInput({DataType::Int8Asymmetric, {kDynamic}, 0.1f, 0});
  AddOutput(Add<ReLULayer>({x}));
  EXPECT_TRUE(RunAfterModuleInfo<ConvertAsymInt8ToAsymUInt8Pass>().ok);
  EXPECT_EQ(Kinds(), "ReLULayer");
  EXPECT_EQ(graph.outputs[0]->GetInput(0)->shape.type, DataType::Int8Asymmetric);
}

// The boxes of a CropAndResizeLayer stay Float32, since their coordinates need the precision. The
// addition that reads the same constant gets a Float16 copy.
TEST_F(DataTypeConversionTest, AFloat32NetworkBecomesFloat16) {
  Tensor* x = AddInput({1, 4, 4, 4});
  Tensor* boxes = MakeFloats({1, 4});
  Tensor* crop = Add<CropAndResizeLayer>({x, boxes, MakeInts({0})}, 0.0f, ResizeMode::kNearest);
  Tensor* sum = Add<ElementWiseAddLayer>({x, boxes});
  AddOutput(sum);
  const auto result = RunAfterModuleInfo<ConvertFloat32ToFloat16Pass>();
  // `ioRelaxed` tells the compiler that the caller still passes Float32 inputs and outputs.
  EXPECT_TRUE(FindCompletedPass<ConvertFloat32ToFloat16Pass>(result.completed)->ioRelaxed);
  EXPECT_EQ(crop->GetProducer()->GetInput(1), boxes);
  for (const Tensor* tensor : {x, crop, sum, sum->GetProducer()->GetInput(1)}) {
    EXPECT_EQ(tensor->shape.type, DataType::Float16);
  }
}

// The operands of an IfLayer become Float16, so a branch gets even boxes as Float16. It converts
// them back for the CropAndResizeLayer.
TEST_F(DataTypeConversionTest, ABranchGetsBoxesInFloat16) {
  Graph& branch = *context.GetModule().AddGraph();
  Tensor* image = branch.AddInput({DataType::Float32, {1, 4, 4, 4}}, {});
  Tensor* boxes = branch.AddInput({DataType::Float32, {1, 4}}, {});
  Layer* crop = GraphBuilder(branch).Create<CropAndResizeLayer>(
      image->shape, {image, boxes, MakeInts({0})}, 0.0f, ResizeMode::kNearest);
  branch.AddOutput(crop->GetOutput(), {});
  ConvertFloat32ToFloat16Pass().Run(branch);
  EXPECT_EQ(boxes->shape.type, DataType::Float16);
  EXPECT_EQ(crop->GetInput(1)->shape.type, DataType::Float32);
  EXPECT_EQ(crop->GetInput(1)->GetProducer()->GetInput(0), boxes);
}

TEST_F(DataTypeConversionTest, AFloat16NetworkComputesNearlyTheSame) {
  AddOutput(Add<ElementWiseMulLayer>({AddInput({4, 8}), MakeFloats({8})}));
  RunAndCompare(ConvertFloat32ToFloat16Pass(), 1e-3f);
}

// Infinite constants could make NaN, as could 0 in place of a tiny one. So a number beyond the
// range of Float16 becomes a finite one, unless it is a very large divisor, and a tiny one the
// smallest that isn't 0, unless it is a factor.
TEST_F(DataTypeConversionTest, ExtremeConstantsBecomeFloat16WithoutCausingNaN) {
  const float infinity = std::numeric_limits<float>::infinity();
  const std::vector<float> numbers = {-1e9f, 65519, 65520, -infinity, 0, 1e-12f, -1e-12f};
  const auto makeConstant = [&](const Dimensions& dims) {
    return context.CreateConstant<float>({DataType::Float32, dims}, numbers);
  };
  Tensor* x = AddInput({1, 7});
  Tensor* sum = Add<ElementWiseAddLayer>({x, makeConstant({7})});
  Tensor* bias = context.CreateConstant<float>({DataType::Float32, {1}}, {1e-12f});
  Tensor* product =
      Add<FullyConnectedLayer>({DataType::Float32, {1, 1}}, {x, makeConstant({1, 7}), bias});
  Tensor* quotient = Add<ElementWiseDivLayer>({x, makeConstant({7})});
  Tensor* least = Add<ElementWiseMinLayer>({x, makeConstant({7})});
  Tensor* isLess = Add<LessLayer>({DataType::Boolean, {1, 7}}, {x, makeConstant({7})});
  ConvertFloat32ToFloat16Pass().Run(graph);

  // Returns the constant that the layer of `result` reads, as the bits of its Float16 elements.
  const auto getFloat16Bits = [](const Tensor* result, uint32_t operand = 1) {
    return GetConstantValues<uint16_t>(result->GetProducer()->GetInput(operand));
  };
  constexpr uint16_t kMax = 0x7BFF;  // 65504, the largest finite number
  constexpr uint16_t kMinusInfinity = 0xFC00, kMinusZero = 0x8000;
  constexpr uint16_t kTiny = 0x0001, kMinusTiny = 0x8001;  // the numbers next to 0

  // What becomes of -1e9 depends on the layer: -32768 for most, minus infinity for a divisor,
  // -65504 for the bound of a minimum, and -30720 for the threshold of a comparison.
  constexpr uint16_t kMinus32768 = 0xF800, kMinus65504 = 0xFBFF, kMinus30720 = 0xF780;
  EXPECT_THAT(getFloat16Bits(sum),
              ElementsAre(kMinus32768, kMax, kMax, kMinusInfinity, 0, kTiny, kMinusTiny));
  EXPECT_THAT(getFloat16Bits(product),
              ElementsAre(kMinus32768, kMax, kMax, kMinusInfinity, 0, 0, kMinusZero));
  EXPECT_THAT(getFloat16Bits(product, /*operand=*/2), ElementsAre(kTiny));  // the bias
  EXPECT_THAT(getFloat16Bits(quotient),
              ElementsAre(kMinusInfinity, kMax, kMax, kMinusInfinity, 0, kTiny, kMinusTiny));
  EXPECT_THAT(getFloat16Bits(least),
              ElementsAre(kMinus65504, kMax, kMax, kMinusInfinity, 0, kTiny, kMinusTiny));
  EXPECT_THAT(getFloat16Bits(isLess),
              ElementsAre(kMinus30720, kMax, kMax, kMinusInfinity, 0, kTiny, kMinusTiny));
}

// If the pass changed the input to Float16, the compiler would declare all Float16 inputs and
// outputs as Float32 to the caller, even this output, which the caller expects as Float16.
TEST_F(DataTypeConversionTest, ANetworkWithFloat16OutputsKeepsItsFloat32Inputs) {
  AddOutput(Add<CastLayer>({DataType::Float16, {4}}, {AddInput({4})}));
  host::TakeLogRecords();
  const auto result = RunAfterModuleInfo<ConvertFloat32ToFloat16Pass>();
  EXPECT_FALSE(FindCompletedPass<ConvertFloat32ToFloat16Pass>(result.completed)->ioRelaxed);
  EXPECT_EQ(graph.inputs[0]->shape.type, DataType::Float32);
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("INFO: Disable --relax-fp32 since there are fp16 inputs or outputs"));
}

}  // namespace
}  // namespace quiren::qir
