#include <gmock/gmock.h>

#include "qir/GraphBuilder.h"
#include "qir/serialization/CompiledResult.h"
#include "qir/serialization/GraphSerializer.h"
#include "qir/serialization/ObjectDeclTable.h"

namespace quiren::dla {
namespace {

using qir::DataType;
using qir::IOLink;
using qir::kDynamic;
using qir::Shape;
using testing::ElementsAre;
using testing::Field;
using testing::Key;

class OperandTest : public testing::Test {
 protected:
  // The graph adds input 0 of the network to a tensor that another compiled result has computed.
  // The sum is output 1 of the network, and is declared twice. No layer reads input 1.
  //
  // An IOLink has the index of the input or output, and an id that is 0 for those of the network.
  // It is `frontend` if the caller provides or gets the tensor.
  OperandTest() {
    const Shape shape(DataType::Float16, {2, kDynamic});
    qir::GraphBuilder builder(graph);
    input = graph.AddInput(shape, IOLink(0, 0, /*frontend=*/true));
    transit = graph.AddInput(shape, transitLink);
    unread = graph.AddInput(shape, IOLink(1, 0, /*frontend=*/true));
    sum = builder.Create<qir::ElementWiseAddLayer>(shape, {input, transit})->GetOutput();
    graph.AddOutput(sum, IOLink(1, 0, /*frontend=*/true));
    graph.AddOutput(sum, IOLink(1, 0, /*frontend=*/true));
  }

  const IOLink transitLink{4, 7, /*frontend=*/false};
  qir::Context context;
  // The second graph of the module: the main one would only accept inputs and outputs in order.
  qir::Graph& graph = (context.GetModule().AddGraph(), *context.GetModule().AddGraph());
  qir::Tensor *input, *transit, *unread, *sum;
};

TEST_F(OperandTest, TheCompiledGraphTakesOverTheInputsAndOutputsOfItsResults) {
  // The operands of the graph, by their links. For inputs and outputs of the network, the key is
  // the index. The output that is declared twice has a single entry.
  const IOOpndToTensorMap operands = BuildIOOpndToTensorMap(graph);
  const uint64_t link = transitLink.GetKey();
  EXPECT_THAT(operands.mInputMap, ElementsAre(Key(0), Key(1), Key(link)));
  EXPECT_TRUE(operands.mInputMap.at(1)[0].IsUnread());
  EXPECT_THAT(operands.mOutputMap.at(1), ElementsAre(Field(&IOEntry::mId, sum->GetId())));

  auto result = std::make_unique<CompiledResult>(compiler::TargetId::QVM, BindingList(),
                                                 MemoryMap(), operands, /*codeObjId=*/0);
  SetIOMapResultIndex(*result, 3);
  CompiledGraph compiled;
  compiled.AddCompiledResult(std::move(result));

  // The compiled graph has the inputs and outputs of the network, but not the transit link. Input 1
  // belongs to no result, since it is unread. Output 0 isn't computed here.
  const auto& inputs = compiled.mIOMap.mInputMap.mData;
  ASSERT_EQ(inputs.size(), 2u);
  EXPECT_THAT(inputs[0], ElementsAre(Field(&IOEntry::mCompiledResultIdx, 3u)));
  EXPECT_THAT(inputs[1], ElementsAre(Field(&IOEntry::mCompiledResultIdx, IOEntry::kNoResult)));
  EXPECT_THAT(compiled.mIOMap.mOutputMap.mData, ElementsAre(ElementsAre(), testing::SizeIs(1)));
  EXPECT_THAT(BuildTransitMap(compiled.mCompiledResults).consumers, ElementsAre(Key(link)));
}

TEST_F(OperandTest, ADeclarationTakesItsPropertiesFromTheTensor) {
  ObjectDeclTable table;
  table.Add(*sum, /*size=*/64);
  table.Add(*input, /*size=*/64, DataType::Float16, /*pitch=*/{8, 16, 32});
  table.Add(*input, /*size=*/32);  // changes nothing, since `input` is declared already
  qir::Tensor* constant = context.CreateTensor({DataType::Float16, {2}});
  table.AddConstant(*constant, /*size=*/4,
                    [](uint8_t* destination, uint64_t size) { std::fill_n(destination, size, 1); });

  // The table has the tensors in the order in which they were declared.
  std::vector<uint64_t> ids;
  for (const auto& [id, object] : table) ids.push_back(id);
  EXPECT_THAT(ids, ElementsAre(sum->GetId(), input->GetId(), constant->GetId()));
  EXPECT_EQ(table.Find(sum->GetId())->kind, ObjectKind::kOutput);
  EXPECT_EQ(table.Find(sum->GetId())->size, 0u) << "the shape is dynamic";
  EXPECT_EQ(table.Find(input->GetId())->pitch, (qir::Dimensions{8, 16, 32}));
  EXPECT_EQ(table.Find(unread->GetId()), nullptr);

  // Data type: what the caller of the network sees. Raw data type: what lies in memory. Only inputs
  // and outputs are promoted, and not constants.
  table.PromoteFloat16();
  EXPECT_EQ(table.Find(input->GetId())->dataType, DataType::Float32);
  EXPECT_EQ(table.Find(input->GetId())->rawDataType, DataType::Float16);
  EXPECT_EQ(table.Find(constant->GetId())->dataType, DataType::Float16);
}

// The second extent is known only in an inference. The runtime then derives the extents of the
// output from those of the input. For that, the graph is stored with the compiled result.
TEST(CompiledResult, DerivesDynamicShapesFromThoseOfItsInputs) {
  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  const Shape shape(DataType::Float32, {2, kDynamic});
  qir::Input* input = graph.AddInput(shape, IOLink(0, 0, /*frontend=*/true));
  qir::Tensor* output =
      qir::GraphBuilder(graph).Create<qir::ReLULayer>(shape, {input})->GetOutput();
  graph.AddOutput(output, IOLink(0, 0, /*frontend=*/true));

  // Input and output have memory objects, whose sizes aren't known yet.
  MemoryMap map;
  for (const qir::Tensor* tensor : {static_cast<qir::Tensor*>(input), output}) {
    map.mObjectMap.emplace_back(tensor->GetId(), /*size=*/0, /*buffer=*/0, /*offset=*/0,
                                shape.dims(), shape.type, shape.type);
  }
  CompiledResult result(compiler::TargetId::QVM, {}, map, BuildIOOpndToTensorMap(graph),
                        /*codeObjId=*/0);

  ASSERT_TRUE(qir::SerializeGraph(result, graph));
  EXPECT_FALSE(result.FitIOShapes());  // no device has read the graph
  result.mTargetData = std::make_unique<platforms::LoadedSections>();
  qir::DeserializeGraph(*result.mTargetData, result.mRawSections[0]);
  EXPECT_FALSE(result.FitIOShapes());  // the input's size isn't known yet

  result.SetObjectRuntimeDims(input->GetId(), {2, 5});
  EXPECT_TRUE(result.FitIOShapes());
  EXPECT_EQ(result.GetObjectRuntimeDims(output->GetId()), (qir::Dimensions{2, 5}));
}

// An LSTM cell without an input gate leaves out that gate's operands. The extents of its output
// must still be derived from the stored graph, as in the test above. The batch is known only in an
// inference.
TEST(CompiledResult, DerivesTheShapesOfACellWithOperandsLeftOut) {
  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  qir::Input* input =
      graph.AddInput({DataType::Float32, {kDynamic, 3}}, IOLink(0, 0, /*frontend=*/true));
  const auto makeWeights = [&](const qir::Dimensions& dims) {
    return context.CreateFilledConstant({DataType::Float32, dims}, 0);
  };

  // The cell has three inputs, five units and four outputs.
  std::vector<qir::Tensor*> operands(qir::LSTMLayer::kNumInputs);
  operands[0] = input;
  operands[2] = makeWeights({5, 3});  // to the forget gate
  operands[8] = makeWeights({5, 4});  // from the last output
  const Shape dynamicShape(DataType::Float32, {kDynamic, kDynamic});
  auto* cell = qir::GraphBuilder(graph).Create<qir::LSTMLayer>(
      {dynamicShape, dynamicShape, dynamicShape, dynamicShape}, operands);
  qir::Tensor* output = cell->GetOutput(3);  // the other results are states and a buffer
  graph.AddOutput(output, IOLink(0, 0, /*frontend=*/true));

  // Input and output have memory objects, whose sizes aren't known yet.
  MemoryMap map;
  for (const qir::Tensor* tensor : {static_cast<qir::Tensor*>(input), output}) {
    map.mObjectMap.emplace_back(tensor->GetId(), /*size=*/0, /*buffer=*/0, /*offset=*/0,
                                tensor->shape.dims(), DataType::Float32, DataType::Float32);
  }
  CompiledResult result(compiler::TargetId::QVM, {}, map, BuildIOOpndToTensorMap(graph),
                        /*codeObjId=*/0);

  // Store the graph, and read it back. Operand 1, the weights of the input gate, is still left out.
  ASSERT_TRUE(qir::SerializeGraph(result, graph));
  result.mTargetData = std::make_unique<platforms::LoadedSections>();
  qir::DeserializeGraph(*result.mTargetData, result.mRawSections[0]);
  ASSERT_TRUE(result.mTargetData->mGraph);
  EXPECT_EQ(result.mTargetData->mGraph->graph.front().GetInput(1), nullptr);

  // With a batch of 2, there are two rows of four outputs.
  result.SetObjectRuntimeDims(input->GetId(), {2, 3});
  EXPECT_TRUE(result.FitIOShapes());
  EXPECT_EQ(result.GetObjectRuntimeDims(output->GetId()), (qir::Dimensions{2, 4}));
}

// The lowest bits have the number of the target, which is 205 for ZUNA_3_0. The device group begins
// at bit 16, and bit 63 marks a dynamic shape.
TEST(CompiledResult, HasTargetGroupAndDynamicShapeInItsHeader) {
  MemoryMap map;
  map.AddCodeObject(/*id=*/1, /*size=*/8, kNoHandle);
  const CompiledResult fixed(compiler::TargetId::ZUNA_3_0, BindingList(), map, {}, /*codeObjId=*/1);
  EXPECT_EQ(fixed.mHeader, 205u);

  map.mObjectMap[0].objGraphDimensions = {1, kDynamic};
  CompiledResult dynamic(compiler::TargetId::ZUNA_3_0, BindingList(), map, {}, /*codeObjId=*/1);
  dynamic.SetDeviceGroup(3);
  EXPECT_EQ(dynamic.mHeader, uint64_t{1} << 63 | 3 << 16 | 205);
  EXPECT_EQ(dynamic.GetTargetKind(), compiler::TargetId::ZUNA_3_0);
  EXPECT_EQ(dynamic.GetCodeHostAddress([](uint64_t) { return nullptr; }, 0), nullptr);
}

}  // namespace
}  // namespace quiren::dla
