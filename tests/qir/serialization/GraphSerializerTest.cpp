#include <fmt/format.h>
#include <gmock/gmock.h>

#include <cstring>
#include <functional>

#include "host/platform/LogRecords.h"
#include "qir/GraphBuilder.h"
#include "qir/serialization/BlockStreamWriter.h"
#include "qir/serialization/GraphRecords.h"
#include "qir/serialization/GraphSerializer.h"
#include "tests/support/EveryLayer.h"

namespace quiren::qir {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using Bytes = std::vector<uint8_t>;
using platforms::LoadedGraph;
using platforms::LoadedSections;

class StoredGraph : public testing::Test {
 protected:
  Tensor* AddInput(const Dimensions& dims) {
    return graph.AddInput({DataType::Float32, dims}, {uint32_t(graph.inputs.size()), 0, true});
  }
  // Returns the section that stores a graph. A section is a part of a stored compiled result.
  static SectionRecord Write(const Graph& graph) {
    dla::CompiledResult result;
    EXPECT_TRUE(SerializeGraph(result, graph));
    return result.mRawSections.at(0);
  }
  // Returns the graph of a section, or nullptr if it can't be read.
  static std::unique_ptr<LoadedGraph> Read(const SectionRecord& section) {
    LoadedSections sections;
    DeserializeGraph(sections, section);
    return std::move(sections.mGraph);
  }

  // Returns what is logged when a section of this version can't be read.
  static std::string GetRefusal(uint32_t version) {
    return fmt::format("ERROR: Fail to deserialize QIR graph (version: {})", version);
  }

  Context context;
  Graph& graph = *context.GetModule().AddGraph();
  GraphBuilder builder{graph};
};

TEST_F(StoredGraph, HasEveryKindOfLayerWithItsParameters) {
  Tensor* input = AddInput({1, 4, 4, 8});
  test::AddEveryLayer(graph, *input);
  ASSERT_EQ(graph.size(), kNumLayerKinds - 3u);  // all but composites, IfLayer and WhileLayer

  // Storing the loaded graph again must give the same bytes.
  const SectionRecord section = Write(graph);
  const auto loaded = Read(section);
  ASSERT_NE(loaded, nullptr);
  EXPECT_EQ(Write(loaded->graph).mData, section.mData);

  // The layers have the same kinds and parameters as before.
  auto restored = loaded->graph.begin();
  for (const Layer& layer : graph) {
    SCOPED_TRACE(layer.GetKindName());
    ASSERT_EQ(restored->GetKind(), layer.GetKind());
    Dispatch(layer, [&]<typename T>(const T& original) {
      if constexpr (!std::is_same_v<T, CompositeLayer>) {
        EXPECT_TRUE(GetParameters(original) == GetParameters(*restored->As<T>()));
      }
    });
    ++restored;
  }
}

// The graph subtracts a constant from an input, and pads the result. The paddings are a variable.
TEST_F(StoredGraph, HasTensorsWithTheirPropertiesButNoConstantData) {
  static constexpr float kScales[] = {0.5f, 0.25f};
  static constexpr int8_t kWeights[] = {1, 2};
  const Shape perChannel(DataType::Int8Symmetric, {2}, QuantInfo(kScales, {0}));
  AddInput({7});  // no layer reads it, so it isn't stored
  Tensor* input = AddInput({2, kDynamic});
  Constant* constant = context.CreateConstant(perChannel, kWeights);
  Variable* variable = context.CreateVariable({DataType::Int16, {2}});
  std::memcpy(variable->data, "abcd", 4);
  auto* sub = builder.Create<ElementWiseSubLayer>(input->shape, {constant, input});
  std::swap(sub->firstOperand, sub->secondOperand);
  auto* pad = builder.Create<PadLayer>(input->shape, {sub->GetOutput(), variable});
  pad->origin = context.CreateOrigin(12, "pad_3");
  graph.AddOutput(pad->GetOutput(), {0, 0, true});

  const auto loaded = Read(Write(graph));
  ASSERT_NE(loaded, nullptr);
  ASSERT_EQ(loaded->graph.inputs.size(), 1u);
  const Input& loadedInput = *loaded->graph.inputs[0];
  EXPECT_EQ(loadedInput.GetId(), input->GetId());
  EXPECT_EQ(loadedInput.link.index, 1u);  // the input that isn't stored had the index 0
  EXPECT_EQ(loadedInput.shape, input->shape);

  // The constant has its type, but no data. The original one keeps its data.
  const auto* loadedConstant = AsConstant(loaded->FindTensor(constant->GetId()));
  ASSERT_NE(loadedConstant, nullptr);
  EXPECT_EQ(loadedConstant->data, nullptr);
  EXPECT_EQ(loadedConstant->shape, perChannel);
  EXPECT_THAT(constant->GetValues<int8_t>(), ElementsAre(1, 2));

  // The variable has its data.
  const auto* loadedVariable = static_cast<Variable*>(loaded->FindTensor(variable->GetId()));
  ASSERT_EQ(loadedVariable->GetKind(), Tensor::Kind::Variable);
  EXPECT_EQ(std::memcmp(loadedVariable->data, "abcd", 4), 0);

  // The operands were exchanged above, and are stored in their new order.
  const Layer& loadedSub = loaded->graph.front();
  EXPECT_THAT(loadedSub.GetInputTensors(), ElementsAre(&loadedInput, loadedConstant));
  EXPECT_EQ(loadedSub.origin, nullptr);

  // The pad has its origin. Its operand 2 was left out.
  const Layer& loadedPad = *loadedSub.GetOutput()->uses.begin()->user;
  EXPECT_TRUE(loadedPad.GetInput(2)->IsInvalid());
  EXPECT_EQ(loadedPad.origin->operation, 12u);
  EXPECT_EQ(loadedPad.origin->name, "pad_3");
  ASSERT_EQ(loaded->graph.outputs.size(), 1u);
  EXPECT_EQ(loaded->graph.outputs[0]->GetInput(0)->GetId(), pad->GetOutput()->GetId());
}

// Between two single ReLUs stands a composite, which holds another composite and a ReLU.
TEST_F(StoredGraph, HasCompositesAtTheirPlace) {
  Tensor* value = AddInput({4});
  const auto append = [&value](GraphBuilder at) {
    value = at.Create<ReLULayer>(value->shape, {value})->GetOutput();
  };
  append(builder);
  auto* composite = graph.PushBack(context.CreateLayer<CompositeLayer>({}, {}));
  auto* inner = composite->layers.PushBack(context.CreateLayer<CompositeLayer>({}, {}));
  append(GraphBuilder(context, inner->layers));
  append(GraphBuilder(context, inner->layers));
  append(GraphBuilder(context, composite->layers));
  append(builder);

  const auto loaded = Read(Write(graph));
  ASSERT_NE(loaded, nullptr);
  std::vector<LayerKind> kinds;
  for (const Layer& layer : loaded->graph) kinds.push_back(layer.GetKind());
  EXPECT_THAT(kinds,
              ElementsAre(LayerKind::ReLULayer, LayerKind::CompositeLayer, LayerKind::ReLULayer));
  // The layers of the inner composite now belong to the outer one.
  EXPECT_EQ((++loaded->graph.begin())->As<CompositeLayer>()->layers.size(), 3u);
  EXPECT_EQ(loaded->graph.back().GetOutput()->GetId(), value->GetId());
}

// Returns the last `numWords` 32-bit words of a layer's record, which ends with its parameters.
std::vector<uint32_t> GetLastWords(const Layer& layer, size_t numWords) {
  Bytes record;
  EXPECT_TRUE(SerializeLayer(layer, record));
  std::vector<uint32_t> words;
  for (size_t i = record.size() - 4 * numWords; i < record.size(); i += 4) {
    uint32_t word;
    std::memcpy(&word, &record[i], 4);
    words.push_back(word);
  }
  return words;
}

// Each parameter stands behind its length in bytes. If it consists of several numbers, such as an
// NNSize, each of them has such a length, too: {3, 2} becomes 16, 4, 3, 4, 2.
TEST_F(StoredGraph, HasRecordsOfAFixedForm) {
  Bytes bytes;
  ASSERT_TRUE(SerializeLayer(*builder.Create<NopLayer>({}, {}), bytes));
  EXPECT_EQ(bytes, (Bytes{31,  0, 0, 0, 0, 0, 0, 0,                 // length of the record
                          132, 0,                                   // the kind, NopLayer
                          25,  0, 0, 0,                             // length of the rest
                          1,   0, 0, 0, 0,                          // hasOrigin, which is false
                          4,   0, 0, 0, 0, 0, 0, 0,                 // originId
                          8,   0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}));  // originName, which is empty

  // Layers with parameters.
  Tensor* x = AddInput({1, 4, 4, 8});
  auto* pool = builder.Create<MaxPool2DLayer>(x->shape, {x}, /*filterShape=*/NNSize{3, 2},
                                              /*stride=*/NNSize{2, 1}, NNPadding{0, 1, 1, 0});
  EXPECT_THAT(GetLastWords(*pool, 19), ElementsAre(16, 4, 3, 4, 2,                // filterShape
                                                   16, 4, 2, 4, 1,                // stride
                                                   32, 4, 0, 4, 1, 4, 1, 4, 0));  // padding
  auto* convolution = builder.Create<TransposeConv2DVariant>(
      x->shape, {x, x, x}, /*stride=*/NNSize{1, 2}, NNPadding{}, /*dilationRate=*/NNSize{1, 1},
      /*deconvRate=*/NNSize{3, 4});
  EXPECT_THAT(GetLastWords(*convolution, 24),
              ElementsAre(16, 4, 3, 4, 4,              // deconvRate, which comes first here
                          16, 4, 1, 4, 2,              // stride
                          32, 4, 0, 4, 0, 4, 0, 4, 0,  // padding
                          16, 4, 1, 4, 1));            // dilationRate
  auto* relayout = builder.Create<RelayoutLayer>(x->shape, {x}, Pitch{1, 2, 3}, Pitch{4, 5, 6});
  EXPECT_THAT(GetLastWords(*relayout, 8), ElementsAre(28, 24, 4, 4, 4, 5, 4, 6));  // outputPitch
  EXPECT_THAT(GetLastWords(*graph.AddOutput(x, {0, 0, true}), 4),
              ElementsAre(12, 8, 0, 0));  // link

  // The record of an input begins with its length, a number of 8 bytes, and ends with its link.
  bytes.clear();
  SerializeTensor(*graph.AddInput(x->shape, {1, 0, true}), bytes);
  EXPECT_EQ(bytes[0], 143);
  EXPECT_EQ(bytes.size(), 8u + 143);
  EXPECT_EQ(Bytes(bytes.end() - 8, bytes.end()), (Bytes{1, 0, 0, 0, 0, 0, 0, 0}));

  // The record of a layer's result has a single byte: the kind of tensor.
  bytes.clear();
  SerializeTensor(*pool->GetOutput(), bytes);
  EXPECT_EQ(bytes, (Bytes{1, 0, 0, 0, 0, 0, 0, 0, uint8_t(Tensor::Kind::OpResult)}));
}

TEST_F(StoredGraph, CantHaveControlFlow) {
  Tensor* x = AddInput({4});
  builder.Create<IfLayer>(x->shape, {x});
  dla::CompiledResult result;
  host::TakeLogRecords();
  EXPECT_FALSE(SerializeGraph(result, graph));
  EXPECT_THAT(host::TakeLogTexts(), ElementsAre("ERROR: IfLayer cannot be serialized currently"));
  EXPECT_THAT(result.mRawSections, IsEmpty());
}

// Each graph has a single layer, which can be stored. But when the graph is read, the layer is
// refused.
TEST_F(StoredGraph, IsRefusedIfALayerCantBeRun) {
  Tensor* x = AddInput({1, 4, 4, 8});
  Tensor* empty = AddInput({1, 0, 4, 0});
  Tensor* scalar = AddInput({});
  const std::pair<const char*, std::function<void()>> cases[] = {
      {"operand left out", [&] { builder.Create<Conv2DLayer>(x->shape, {x, x}); }},
      {"operand of no type",
       [&] { builder.Create<ReLULayer>(x->shape, {context.CreateTensor(x->shape)}); }},
      {"groups of no channels", [&] { builder.Create<GroupConv2DLayer>(x->shape, {x, empty, x}); }},
      {"axis of a scalar",
       [&] { builder.Create<SoftMaxLayer>(x->shape, {scalar}, /*beta=*/1.0f, /*axis=*/0u); }},
      {"axis beyond the rank", [&] { builder.Create<ConcatLayer>(x->shape, {x}, /*axis=*/4u); }},
      {"joined from nothing", [&] { builder.Create<ConcatLayer>(x->shape, {}, /*axis=*/0u); }},
      {"resized from nothing", [&] { builder.Create<ResizeLayer>(x->shape, {empty}); }},
  };
  for (const auto& [what, create] : cases) {
    create();
    host::TakeLogRecords();
    EXPECT_EQ(Read(Write(graph)), nullptr) << what;
    EXPECT_THAT(host::TakeLogTexts(), ElementsAre(GetRefusal(kStoredGraphVersion)));
    graph.Clear();
  }
}

// The graph has a variable, a layer with two results and a composite, so that most kinds of records
// occur.
TEST_F(StoredGraph, IsRefusedIfItsSectionIsDamaged) {
  Tensor* x = AddInput({1, 4, 4, 8});
  Variable* variable = context.CreateVariable({DataType::Int32, {2}});
  std::memset(variable->data, 0, 8);
  auto* pad = builder.Create<PadLayer>(x->shape, {x, variable});
  builder.Create<SplitLayer>({x->shape, x->shape}, {pad->GetOutput()}, /*axis=*/1u,
                             /*equalSize=*/true);
  auto* composite = graph.PushBack(context.CreateLayer<CompositeLayer>({}, {}));
  GraphBuilder(context, composite->layers).Create<ReLULayer>(x->shape, {x});
  const SectionRecord section = Write(graph);
  ASSERT_NE(Read(section), nullptr);

  // Expects that these bytes can't be read, and returns what is logged then.
  const auto refuse = [&](const Bytes& bytes) {
    host::TakeLogRecords();
    EXPECT_EQ(Read(SectionRecord(SectionRecord::kGraph, bytes)), nullptr);
    return host::TakeLogTexts();
  };
  // The end is missing.
  for (size_t size = 0; size < section.mData.size(); ++size) {
    refuse(Bytes(section.mData.begin(), section.mData.begin() + size));
  }
  // One byte is wrong. The section may be refused or not, but reading it must not crash.
  for (size_t i = 0; i < section.mData.size(); ++i) {
    for (uint8_t value : {0x00, 0xFF}) {
      Bytes bytes = section.mData;
      bytes[i] = value;
      Read(SectionRecord(SectionRecord::kGraph, bytes));
    }
  }

  // The section is of a later version.
  Bytes bytes = section.mData;
  const uint32_t laterVersion = kStoredGraphVersion + 1;
  std::memcpy(bytes.data(), &laterVersion, sizeof(laterVersion));
  EXPECT_THAT(refuse(bytes), ElementsAre(GetRefusal(laterVersion)));

  // The first layer is of another kind. Version and size of the tensor table take 12 bytes, and the
  // layer's kind stands 16 bytes behind the table.
  uint64_t tensorTableSize;
  std::memcpy(&tensorTableSize, &section.mData[4], 8);
  uint8_t& kind = (bytes = section.mData)[12 + tensorTableSize + 8 + 8];
  ASSERT_EQ(kind, static_cast<uint8_t>(LayerKind::PadLayer));
  const std::string failed = GetRefusal(kStoredGraphVersion);
  kind = static_cast<uint8_t>(LayerKind::CompositeLayer);
  EXPECT_THAT(refuse(bytes), ElementsAre("ERROR: CompositeLayer deserialization does not rely on "
                                         "this method.",
                                         failed));
  kind = static_cast<uint8_t>(LayerKind::WhileLayer);
  EXPECT_THAT(
      refuse(bytes),
      ElementsAre("ERROR: static quiren::qir::WhileLayer *quiren::qir::WhileLayer::DeserializeImpl("
                  "const quiren::qir::Context &, const quiren::qir::TensorMap &, const "
                  "quiren::qir::WhileLayer::SerializedData &) unimplemented WhileLayer "
                  "(de)serialization not supported",
                  failed));
  kind = kNumLayerKinds;  // a kind that only a later library could know
  EXPECT_THAT(refuse(bytes), ElementsAre(failed));
}

// The section tells which operations of the caller's model each command computes.
TEST(OpOriginSection, IsWrittenOnceAndReadBack) {
  platforms::OpOriginMap origins;
  origins.Add(7, {12, "conv_3"});
  origins.Add(7, {13, "relu"});
  dla::CompiledResult result;
  platforms::WriteOpOriginSection(result, origins);
  platforms::WriteOpOriginSection(result, {});  // adds nothing, since there is a section already
  ASSERT_EQ(result.mRawSections.size(), 1u);

  LoadedSections sections;
  DeserializeGraph(sections, result.mRawSections[0]);
  ASSERT_TRUE(sections.mOpOrigins);
  EXPECT_EQ(sections.mOpOrigins->commands.at(7).origins.at(1).name, "relu");

  // A section whose last byte is missing can't be read.
  result.mRawSections[0].mData.pop_back();
  DeserializeGraph(sections, result.mRawSections[0]);
  EXPECT_FALSE(sections.mOpOrigins);
}

}  // namespace
}  // namespace quiren::qir
