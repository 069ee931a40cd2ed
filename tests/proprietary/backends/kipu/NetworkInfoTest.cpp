#include <gmock/gmock.h>

#include "host/platform/LogRecords.h"
#include "proprietary/backends/kipu/MemoryPlan.h"
#include "proprietary/backends/kipu/NetworkInfo.h"
#include "qir/GraphBuilder.h"

namespace quiren::kipu {
namespace {

using namespace qir;  // NOLINT: all of it is about layers
using testing::ElementsAre;
using testing::IsEmpty;

class NetworkInfoTest : public testing::Test {
 protected:
  Tensor* AddInput() { return graph.AddInput(type, {uint32_t(graph.inputs.size()), 0, true}); }
  template <typename T, typename... Parameters>
  T* Add(const std::vector<Tensor*>& inputs, Parameters... parameters) {
    return GraphBuilder(graph).Create<T>(std::vector<qir::Shape>(results, type), inputs,
                                         std::move(parameters)...);
  }
  void AddOutput(Tensor* tensor) {
    graph.AddOutput(tensor, {uint32_t(graph.outputs.size()), 0, true});
  }
  template <typename T>
  void AddSemaphore(uint32_t id) {
    GraphBuilder(graph).Create<T>({}, {})->annotations.Set(
        context.InternString("HSEID"), context.CreateAnnotation(AnnotationKind::UInt32, id));
  }

  Context context;
  Graph& graph = *context.GetModule().AddGraph();
  qir::Shape type{qir::DataType::Float32, {1, 4, 20, 3}};
  size_t results = 1;
};

std::vector<uint8_t> Bytes(std::string_view text) { return {text.begin(), text.end()}; }

TEST_F(NetworkInfoTest, LayersAndTensorsAreKnownByNumbers) {
  Tensor* x = AddInput();
  AddSemaphore<WaitLayer>(7);
  auto* relu = Add<ReLULayer>({x});
  auto* sum = Add<ElementWiseAddLayer>({relu->GetOutput(), x});
  AddOutput(relu->GetOutput());
  const int32_t amounts[8] = {};
  Tensor* constant =
      context.CreateConstant<int32_t>({qir::DataType::Int32, {4, 2}}, llvm::ArrayRef(amounts));
  auto* pad = Add<PadLayer>({sum->GetOutput(), constant});
  AddSemaphore<WakeLayer>(8);
  GraphBuilder(graph).Create<WakeLayer>({}, {});

  NetworkInfo network(graph);
  EXPECT_EQ(network.GetLayerCount(), 3);
  EXPECT_EQ(network.GetLayer(2), pad);
  EXPECT_EQ(network.GetLayer(3), nullptr);
  EXPECT_EQ(network.GetLayer(-1), nullptr);
  EXPECT_EQ(network.GetLayerIndex(sum), 1);
  EXPECT_EQ(network.GetLayerIndex(&graph.back()), -1);
  EXPECT_THAT(network.GetWaits(), ElementsAre(7));
  EXPECT_THAT(network.GetWakes(), ElementsAre(8));

  // The layer has no value for its padding, so that operand isn't listed.
  EXPECT_THAT(network.GetLayerInputs(2), ElementsAre(sum->GetOutput()->GetId(), constant->GetId()));
  EXPECT_THAT(network.GetLayerInputs(3), IsEmpty());
  EXPECT_THAT(network.GetLayerOutputs(0), ElementsAre(relu->GetOutput()->GetId()));

  struct Case {
    const Tensor* tensor;
    bool isInput, isOutput, isConstant, isIntermediate;
    int32_t producer, owner;
    Lifespan span;
  };
  const KIPURuntimeConfig config;
  const MemCtrl memory(network, config);
  for (const Case& c : {Case{x, true, false, false, false, -1, -1, {0, 1}},
                        Case{relu->GetOutput(), false, true, false, false, 0, 0, {0, 1}},
                        Case{sum->GetOutput(), false, false, false, true, 1, 1, {1, 2}},
                        Case{constant, false, false, true, false, -1, 2, {2, 2}}}) {
    const Id id = c.tensor->GetId();
    EXPECT_EQ(network.GetTensor(id), c.tensor);
    EXPECT_EQ(network.IsGraphInput(id), c.isInput);
    EXPECT_EQ(network.IsGraphOutput(id), c.isOutput);
    EXPECT_EQ(network.IsConstant(id), c.isConstant);
    EXPECT_EQ(network.IsIntermediate(id), c.isIntermediate);
    EXPECT_EQ(network.GetProducer(id), c.producer);
    EXPECT_EQ(network.GetOwnerLayer(id), c.owner);
    EXPECT_EQ(memory.GetTensorSpan(id).first, c.span.first);
    EXPECT_EQ(memory.GetTensorSpan(id).last, c.span.last);
  }
}

TEST_F(NetworkInfoTest, ConstantsOfOperationsJoinTheOthers) {
  Tensor* x = AddInput();
  Add<ReLULayer>({x});
  NetworkInfo network(graph);
  const Id id = TakeTensorId();
  EXPECT_TRUE(network.AddProprietaryConst(0, id, 256));
  EXPECT_THAT(network.GetLayerInputs(0), ElementsAre(x->GetId(), id));
  EXPECT_THAT(network.GetProprietaryConsts(0), ElementsAre(id));
  EXPECT_THAT(network.GetShape(id), ElementsAre(256));
  EXPECT_TRUE(network.IsConstant(id) && network.IsProprietaryConst(id));
  EXPECT_EQ(network.GetOwnerLayer(id), 0);
  EXPECT_EQ(network.GetProducer(id), -1);

  host::TakeLogRecords();
  EXPECT_FALSE(network.AddProprietaryConst(1, TakeTensorId(), 256));
  EXPECT_FALSE(network.AddProprietaryConst(0, id, 256));
  EXPECT_THAT(
      host::TakeLogTexts(),
      ElementsAre("ERROR: Add op proprietary const tensor failed! Layer index (1) not found!",
                  fmt::format("ERROR: Add op proprietary const tensor failed! Tensor ID "
                              "({}) is existed!",
                              id)));
}

TEST_F(NetworkInfoTest, TheLastConstantOfAnOperationOnImagesIsNoInput) {
  Tensor *x = AddInput(), *numbers = context.CreateFilledConstant({qir::DataType::Int32, {4}}, 1);
  Add<CVCommonLayer>({x, numbers}, std::string("qcv_Absdiff"), std::string(), std::string(),
                     std::vector<uint8_t>());
  const NetworkInfo network(graph);
  EXPECT_THAT(network.GetLayerInputs(0), ElementsAre(x->GetId()));
  EXPECT_FALSE(network.IsConstant(numbers->GetId()));
}

TEST_F(NetworkInfoTest, CustomLayersSayHowWideTheirRowsAre) {
  struct Case {
    const char* parameters;
    std::vector<int32_t> widths;  // of the second and third input of the graph, and of its outputs
  };
  type = {qir::DataType::Float32, {4, 20}};
  for (const Case& c : {
           Case{R"({"src_width": 8, "src2_width": 16, "dst1_width": 4, "dst2_width": 6})",
                {8, 16, 4, 6}},
           Case{R"({"src1_width": 8, "width": 5})", {8, 5, 5, 5}},
           Case{R"({"width": 0})", {20, 20, 20, 20}},
           Case{R"({"src_width": -8, "src2_width": "16", "dst_width": 2147483648})",
                {20, 20, 20, 20}},
           Case{R"({"src_width": 8)", {20, 20, 20, 20}},
           Case{R"([8])", {20, 20, 20, 20}},
           Case{"", {20, 20, 20, 20}},
       }) {
    Context own;
    Graph& network = *own.GetModule().AddGraph();
    Tensor* inputs[] = {network.AddInput(type, {0, 0, true}), network.AddInput(type, {1, 0, true}),
                        network.AddInput(type, {2, 0, true})};
    GraphBuilder builder(network);
    Tensor* computed = builder.Create<ReLULayer>({type}, {inputs[0]})->GetOutput();
    // The parameters have no 0 at the end.
    std::vector<uint8_t> bytes = Bytes(c.parameters);
    bytes.shrink_to_fit();
    auto* layer =
        builder.Create<CommonCustomLayer>({type, type}, {computed, inputs[1], inputs[2]},
                                          std::string(), std::string(), std::string(), bytes);
    for (const uint32_t i : {0, 1}) network.AddOutput(layer->GetOutput(i), {i, 0, true});
    const NetworkInfo info(network);
    EXPECT_THAT(std::vector({info.GetFullShape(inputs[1]->GetId())[1],
                             info.GetFullShape(inputs[2]->GetId())[1],
                             info.GetFullShape(layer->GetOutput(0)->GetId())[1],
                             info.GetFullShape(layer->GetOutput(1)->GetId())[1]}),
                testing::ElementsAreArray(c.widths))
        << c.parameters;
  }
}

TEST_F(NetworkInfoTest, TensorsAreAsWideAsTheirWidestReaderNeeds) {
  type = {qir::DataType::Float32, {4, 20}};
  Tensor *x = AddInput(), *y = AddInput();
  const auto read = [&](const char* width, std::vector<Tensor*> images) {
    Add<CommonCustomLayer>(images, std::string(), std::string(), std::string(), Bytes(width));
  };
  read(R"({"width": 7})", {x, y});
  read(R"({"width": 5})", {x, y});
  Add<ReLULayer>({y});
  read(R"({"width": 5})", {y});
  const NetworkInfo network(graph);
  EXPECT_THAT(network.GetFullShape(x->GetId()), ElementsAre(4, 7));
  EXPECT_THAT(network.GetFullShape(y->GetId()), ElementsAre(4, 20));
}

TEST_F(NetworkInfoTest, RequestsLiveAsLongAsTheResultsOfTheirLayer) {
  results = 2;
  auto* split = Add<SplitLayer>({AddInput()}, 0u, true);
  results = 1;
  for (int i = 0; i < 3; ++i) Add<ReLULayer>({split->GetOutput(0)});
  Add<ReLULayer>({split->GetOutput(1)});
  AddOutput(split->GetOutput(1));
  const NetworkInfo network(graph);
  const KIPURuntimeConfig config;
  MemCtrl memory(network, config);
  const auto ask = [&](int32_t owner, int32_t first, int32_t last) {
    const Id id = memory.AddMemoryRequest(owner, 10, first, last, kL1First, kReadWrite, "", 0);
    const Lifespan span = memory.GetMemoryLifespan(id);
    return std::pair(span.first, span.last);
  };
  EXPECT_EQ(ask(0, -1, -1), std::pair(0, 4));
  EXPECT_EQ(ask(0, 2, -1), std::pair(2, 4));
  EXPECT_EQ(ask(3, -1, 9), std::pair(3, 9));
  std::vector<uint64_t> taken;
  for (const LayerMemory& layer : GetMemoryByLayer(memory, RunMemoryPlan(memory, 100, 0))) {
    taken.push_back(layer.l1);
  }
  EXPECT_THAT(taken, ElementsAre(10, 10, 20, 30, 30));

  const Id id = memory.CreateMemoryRequest(10, 2, 3, kL1First, kReadWrite, "", 0);
  memory.ExtendMemoryLifespan(id, -1, -1);
  memory.ExtendMemoryLifespan(id, 3, 4);
  EXPECT_EQ(memory.GetMemoryLifespan(id).first, 2);
  EXPECT_EQ(memory.GetMemoryLifespan(id).last, 4);
  EXPECT_EQ(memory.GetRequestedMemSize(id), 10);

  memory.RemoveMemoryRequest(id);
  host::TakeLogRecords();
  memory.RemoveMemoryRequest(id);
  memory.ExtendMemoryLifespan(id, 0, 0);
  EXPECT_EQ(memory.GetMemoryLifespan(id).first, -1);
  EXPECT_EQ(memory.GetRequestedMemSize(id), 0);
  EXPECT_EQ(memory.GetMemoryObject(id, 0).memoryType, MemoryObject::kNone);
  EXPECT_THAT(host::TakeLogTexts(), testing::SizeIs(5));
}

}  // namespace
}  // namespace quiren::kipu
