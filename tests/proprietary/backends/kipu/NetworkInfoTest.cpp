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
  // Appends a layer with `results` results. They have the shape `type`, like all graph inputs.
  template <typename T, typename... Parameters>
  T* Add(const std::vector<Tensor*>& inputs, Parameters... parameters) {
    return GraphBuilder(graph).Create<T>(std::vector<qir::Shape>(results, type), inputs,
                                         std::move(parameters)...);
  }
  void AddOutput(Tensor* tensor) {
    graph.AddOutput(tensor, {uint32_t(graph.outputs.size()), 0, true});
  }
  // Appends a WaitLayer or a WakeLayer for the hardware semaphore `id`.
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

// Builds a graph with three layers that have an index: 0 is `relu`, 1 is `sum`, and 2 is `pad`.
// Outputs and semaphores have none.
TEST_F(NetworkInfoTest, KnowsLayersByIndexAndTensorsById) {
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
  GraphBuilder(graph).Create<WakeLayer>({}, {});  // without an id, so GetWakes() skips it

  NetworkInfo network(graph);
  EXPECT_EQ(network.GetLayerCount(), 3);
  EXPECT_EQ(network.GetLayer(2), pad);
  EXPECT_EQ(network.GetLayer(3), nullptr);
  EXPECT_EQ(network.GetLayer(-1), nullptr);
  EXPECT_EQ(network.GetLayerIndex(sum), 1);
  EXPECT_EQ(network.GetLayerIndex(&graph.back()), -1);  // a WakeLayer
  EXPECT_THAT(network.GetWaits(), ElementsAre(7));
  EXPECT_THAT(network.GetWakes(), ElementsAre(8));

  // `pad` lacks its optional third operand, the value of the padding, so that isn't listed.
  EXPECT_THAT(network.GetLayerInputs(2), ElementsAre(sum->GetOutput()->GetId(), constant->GetId()));
  EXPECT_THAT(network.GetLayerInputs(3), IsEmpty());
  EXPECT_THAT(network.GetLayerOutputs(0), ElementsAre(relu->GetOutput()->GetId()));

  // What is known about each tensor. -1 stands for no layer.
  struct Case {
    const Tensor* tensor;
    bool isInput = false, isOutput = false, isConstant = false, isIntermediate = false;
    int32_t producer = -1;  // the layer that computes the tensor
    int32_t owner = -1;     // the producer, or for a constant the last layer that reads it
    Lifespan span;          // the first and the last layer that compute or read the tensor
  };
  const KIPURuntimeConfig config;
  const MemCtrl memory(network, config);
  for (const Case& c : {
           Case{.tensor = x, .isInput = true, .span = {0, 1}},
           Case{.tensor = relu->GetOutput(),
                .isOutput = true,
                .producer = 0,
                .owner = 0,
                .span = {0, 1}},
           Case{.tensor = sum->GetOutput(),
                .isIntermediate = true,
                .producer = 1,
                .owner = 1,
                .span = {1, 2}},
           Case{.tensor = constant, .isConstant = true, .owner = 2, .span = {2, 2}},
       }) {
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

// A proprietary constant is one that the operation of a layer makes for itself.
TEST_F(NetworkInfoTest, ProprietaryConstantsBecomeInputsOfTheirLayer) {
  Tensor* x = AddInput();
  Add<ReLULayer>({x});
  NetworkInfo network(graph);
  const Id id = TakeTensorId();
  EXPECT_TRUE(network.AddProprietaryConst(/*layer=*/0, id, /*size=*/256));
  EXPECT_THAT(network.GetLayerInputs(0), ElementsAre(x->GetId(), id));
  EXPECT_THAT(network.GetProprietaryConsts(0), ElementsAre(id));
  EXPECT_THAT(network.GetShape(id), ElementsAre(256));  // it counts as a list of bytes
  EXPECT_TRUE(network.IsConstant(id) && network.IsProprietaryConst(id));
  EXPECT_EQ(network.GetOwnerLayer(id), 0);
  EXPECT_EQ(network.GetProducer(id), -1);

  // There is no layer 1, and `id` is in use.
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

// An operation for image processing, a CVCommonLayer, gets its last operand in its description if
// that is constant. So this operand needs no buffer, and isn't listed as an input.
TEST_F(NetworkInfoTest, AConstantLastOperandOfImageProcessingIsNoInput) {
  Tensor *x = AddInput(), *numbers = context.CreateFilledConstant({qir::DataType::Int32, {4}}, 1);
  Add<CVCommonLayer>({x, numbers}, /*opName=*/std::string("qcv_Absdiff"),
                     /*vendorName=*/std::string(), /*targetName=*/std::string(),
                     /*customData=*/std::vector<uint8_t>());
  const NetworkInfo network(graph);
  EXPECT_THAT(network.GetLayerInputs(0), ElementsAre(x->GetId()));
  EXPECT_FALSE(network.IsConstant(numbers->GetId()));
}

// The parameters of a custom layer can say how many columns of its images hold data. All images
// here have 20 columns.
//
// The layer reads the result of a ReLU, and then two graph inputs. Only graph inputs are counted,
// so the parameters belong to these images:
//   src_width or src1_width    inputs[1]
//   src2_width                 inputs[2]
//   dst_width or dst1_width    the first output
//   dst2_width                 the second output
//   width                      each image that has no parameter of its own
TEST_F(NetworkInfoTest, CustomLayersSayHowManyColumnsHoldData) {
  struct Case {
    const char* parameters;
    std::vector<int32_t> widths;  // of inputs[1], inputs[2], the first and the second output
  };
  type = {qir::DataType::Float32, {4, 20}};
  for (const Case& c : {
           Case{R"({"src_width": 8, "src2_width": 16, "dst1_width": 4, "dst2_width": 6})",
                {8, 16, 4, 6}},
           Case{R"({"src1_width": 8, "width": 5})", {8, 5, 5, 5}},
           // Without a valid width, all 20 columns count. A width must be a positive integer that
           // fits in an int32_t, which 2^31 = 2147483648 doesn't.
           Case{R"({"width": 0})", {20, 20, 20, 20}},
           Case{R"({"src_width": -8, "src2_width": "16", "dst_width": 2147483648})",
                {20, 20, 20, 20}},
           // These parameters aren't a JSON object.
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
    // Parameters can come with or without a NUL at the end. These have none.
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
  // Adds a custom layer that reads only the first columns of `images`: as many as `width` says.
  const auto read = [&](const char* width, std::vector<Tensor*> images) {
    Add<CommonCustomLayer>(images, std::string(), std::string(), std::string(), Bytes(width));
  };
  read(R"({"width": 7})", {x, y});
  read(R"({"width": 5})", {x, y});
  Add<ReLULayer>({y});  // needs all 20 columns
  read(R"({"width": 5})", {y});
  const NetworkInfo network(graph);
  EXPECT_THAT(network.GetFullShape(x->GetId()), ElementsAre(4, 7));
  EXPECT_THAT(network.GetFullShape(y->GetId()), ElementsAre(4, 20));
}

TEST_F(NetworkInfoTest, MemoryRequestsHaveALifespan) {
  // Layer 0 has two results. Layers 1 to 3 read the first one, and layer 4 reads the second one.
  results = 2;
  auto* split = Add<SplitLayer>({AddInput()}, /*axis=*/0u, /*equalSize=*/true);
  results = 1;
  for (int i = 0; i < 3; ++i) Add<ReLULayer>({split->GetOutput(0)});
  Add<ReLULayer>({split->GetOutput(1)});
  AddOutput(split->GetOutput(1));
  const NetworkInfo network(graph);
  const KIPURuntimeConfig config;
  MemCtrl memory(network, config);

  // Requests 10 bytes for the layer `owner`, and returns the first and the last layer for which
  // they are reserved. If `first` is -1, it stands for `owner`. If `last` is -1, it stands for the
  // last layer that reads a result of `owner`.
  const auto ask = [&](int32_t owner, int32_t first, int32_t last) {
    const Id id = memory.AddMemoryRequest(owner, /*size=*/10, first, last, kL1First, kReadWrite,
                                          /*name=*/"", /*leadingShift=*/0);
    const Lifespan span = memory.GetMemoryLifespan(id);
    return std::pair(span.first, span.last);
  };
  EXPECT_EQ(ask(0, -1, -1), std::pair(0, 4));
  EXPECT_EQ(ask(0, 2, -1), std::pair(2, 4));
  EXPECT_EQ(ask(3, -1, 9), std::pair(3, 9));

  // These three requests begin with the layers 0, 2 and 3, and none ends before the last layer. So
  // each of them adds its 10 bytes from its first layer on.
  std::vector<uint64_t> l1BytesByLayer;
  for (const LayerMemory& layer :
       GetMemoryByLayer(memory, RunMemoryPlan(memory, /*l1Capacity=*/100, /*l2Capacity=*/0))) {
    l1BytesByLayer.push_back(layer.l1);
  }
  EXPECT_THAT(l1BytesByLayer, ElementsAre(10, 10, 20, 30, 30));

  // A lifespan can be extended. -1 changes nothing.
  const Id id = memory.CreateMemoryRequest(/*size=*/10, /*first=*/2, /*last=*/3, kL1First,
                                           kReadWrite, /*name=*/"", /*leadingShift=*/0);
  memory.ExtendMemoryLifespan(id, -1, -1);
  memory.ExtendMemoryLifespan(id, 3, 4);
  EXPECT_EQ(memory.GetMemoryLifespan(id).first, 2);
  EXPECT_EQ(memory.GetMemoryLifespan(id).last, 4);
  EXPECT_EQ(memory.GetRequestedMemSize(id), 10);

  // After the request is removed, each of these five calls logs an error.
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
