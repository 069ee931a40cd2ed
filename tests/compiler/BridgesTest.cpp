#include <gmock/gmock.h>

#include "compiler/Bridges.h"
#include "compiler/Conversion.h"
#include "host/platform/LogRecords.h"
#include "qir/Context.h"

namespace quiren::compiler {
namespace {

using qir::DataType;
using testing::Contains;
using testing::Key;

// A step of a plan, with one input and one output of 3 channels. In memory, their pixels have room
// for `channels`, and their elements are of type `type`. The caller stores them as Float32, without
// padding.
//
// Steps name a tensor by its link. 0, 1 and 2 are the links of the network's inputs and outputs
// with these positions. MakeTransitLink returns the link of a tensor that passes between steps.
struct Step : EmissionProgress {
  Step(uint64_t inputLink, uint64_t outputLink, uint32_t channels, DataType type) {
    for (const uint64_t id : {kInput, kOutput}) {
      dla::ObjectDecl object;
      object.dataType = DataType::Float32;
      object.rawDataType = type;
      object.dims = {1, 5, 7, 3};
      if (channels != 3) object.pitch = {channels, 7 * channels, 5 * 7 * channels};
      objects.Insert(id, object);
    }
    ioMaps.mInputMap[inputLink].push_back({.mId = kInput});
    ioMaps.mOutputMap[outputLink].push_back({.mId = kOutput});
  }
  static constexpr uint64_t kInput = 10, kOutput = 11;  // ids of the objects
};

struct BridgesTest : testing::Test {
  BridgesTest() { context.GetModule().AddGraph(); }  // the network itself
  // Returns the bridges that these steps need, and links the steps to them.
  std::vector<Bridge> Build(std::vector<EmissionProgress*> steps, bool bridgeInputs = true,
                            bool bridgeOutputs = true) {
    return BuildBridges(context.GetModule(), steps, bridgeInputs, bridgeOutputs).value();
  }
  qir::Context context;
  const uint64_t transitLink = MakeTransitLink(/*tensorId=*/5);  // any tensor between two steps
};

TEST_F(BridgesTest, StepsWithTheSameLayoutNeedNoBridge) {
  Step first(0, transitLink, 3, DataType::Float32);
  Step second(transitLink, 0, 3, DataType::Float32);
  EXPECT_TRUE(Build({&first, &second}).empty());
}

TEST_F(BridgesTest, ConvertsTypeAndLayoutBetweenTwoSteps) {
  Step first(0, transitLink, 16, DataType::Float16);
  Step second(transitLink, 0, 3, DataType::Float32);
  const std::vector<Bridge> bridges =
      Build({&first, &second}, /*bridgeInputs=*/false, /*bridgeOutputs=*/false);
  ASSERT_EQ(bridges.size(), 1u);
  EXPECT_EQ(bridges[0].kind, Bridge::Kind::kBetweenSteps);
  EXPECT_EQ(bridges[0].step, 0u);  // the bridge follows the first step

  // The bridge reads the first step's output, converts its type, and then removes its padding.
  qir::Graph& graph = *bridges[0].graph;
  EXPECT_EQ(graph.GetInputs()[0]->link.GetKey(), transitLink);
  EXPECT_EQ(graph.GetInputs()[0]->shape.type, DataType::Float16);
  auto layer = graph.begin();
  EXPECT_EQ(layer->GetKind(), qir::LayerKind::CastLayer);
  const auto* relayout = (++layer)->As<qir::RelayoutLayer>();
  ASSERT_TRUE(relayout);
  // Width, height and channels in memory
  EXPECT_EQ(relayout->inputPitch, (qir::Pitch{7, 5, 16}));
  EXPECT_EQ(relayout->outputPitch, (qir::Pitch{7, 5, 3}));

  // The second step reads what the bridge writes.
  EXPECT_THAT(second.ioMaps.mInputMap, testing::ElementsAre(Key(graph.outputs[0]->link.GetKey())));
}

TEST_F(BridgesTest, ConvertsTheTypeWhereOnlyThatDiffers) {
  Step first(0, transitLink, 3, DataType::Float16);
  Step second(transitLink, 0, 3, DataType::Float32);
  EXPECT_EQ(Build({&first, &second}, /*bridgeInputs=*/false, /*bridgeOutputs=*/false).size(), 1u);
}

// Without a bridge, an input of the network has one layout for all steps that read it.
TEST_F(BridgesTest, RefusesAnUnbridgedInputThatStepsNeedInDifferentLayouts) {
  // Two steps that read input 2 in the same layout
  Step first(2, 0, 16, DataType::Float32), alike(2, 1, 16, DataType::Float32);
  EXPECT_TRUE(Build({&first, &alike}, /*bridgeInputs=*/false, /*bridgeOutputs=*/false).empty());

  // `other` needs input 2 without padding. That is refused, unless inputs may be bridged.
  Step other(2, 1, 3, DataType::Float32);
  std::vector<EmissionProgress*> steps = {&first, &other};
  host::TakeLogTexts();
  EXPECT_FALSE(
      BuildBridges(context.GetModule(), steps, /*bridgeInputs=*/false, /*bridgeOutputs=*/false));
  EXPECT_THAT(host::TakeLogTexts(), testing::ElementsAre(testing::HasSubstr("Input 2 ")));
  EXPECT_EQ(Build(steps, /*bridgeInputs=*/true, /*bridgeOutputs=*/false).size(), 1u);

  // A tensor that comes from another step can still be converted for one of its readers.
  Step writer(2, transitLink, 16, DataType::Float32), reader(transitLink, 0, 16, DataType::Float32),
      another(transitLink, 1, 3, DataType::Float32);
  EXPECT_EQ(
      Build({&writer, &reader, &another}, /*bridgeInputs=*/false, /*bridgeOutputs=*/false).size(),
      1u);
}

TEST_F(BridgesTest, ConvertsInputsAndOutputsOfTheNetwork) {
  // The network's output also goes to a second step, which needs it in the layout that it has.
  Step first(0, 0, 16, DataType::Float32);
  const uint64_t output = MakeTransitLink(Step::kOutput);
  first.ioMaps.mOutputMap[output].push_back({.mId = Step::kOutput});
  Step second(output, 1, 16, DataType::Float32);
  EXPECT_TRUE(Build({&first, &second}, /*bridgeInputs=*/false, /*bridgeOutputs=*/false).empty());

  // The caller uses no padding. So there is a bridge for the network's input, and one for each of
  // its two outputs.
  const std::vector<Bridge> bridges = Build({&first, &second});
  ASSERT_EQ(bridges.size(), 3u);

  // The first step now reads what the first bridge writes.
  const qir::Graph& before = *bridges[0].graph;
  EXPECT_EQ(bridges[0].kind, Bridge::Kind::kInput);
  EXPECT_EQ(before.inputs[0]->link.GetKey(), 0u);
  EXPECT_THAT(first.ioMaps.mInputMap, testing::ElementsAre(Key(before.outputs[0]->link.GetKey())));

  // The second bridge reads the tensor that already went to the second step, and writes output 0.
  // So the first step passes this tensor on by a single link, with a single entry.
  const qir::Graph& after = *bridges[1].graph;
  EXPECT_EQ(bridges[1].kind, Bridge::Kind::kOutput);
  EXPECT_EQ(after.inputs[0]->link.GetKey(), output);
  EXPECT_EQ(after.outputs[0]->link.GetKey(), 0u);
  EXPECT_THAT(first.ioMaps.mOutputMap, testing::ElementsAre(Key(output)));
  EXPECT_EQ(first.ioMaps.mOutputMap[output].size(), 1u);
}

// A step can store a tensor in two objects, with the layouts that two readers need. Here the link
// that is named after the network's output leads to the other object, so the bridge needs a new
// one.
TEST_F(BridgesTest, ConvertsTheObjectThatHoldsTheNetworksOutput) {
  Step first(0, 0, 16, DataType::Float32);
  const uint64_t tensor = MakeTransitLink(Step::kOutput);
  first.ioMaps.mOutputMap[tensor].push_back({.mId = Step::kInput});
  const std::vector<Bridge> bridges = Build({&first}, /*bridgeInputs=*/false);
  ASSERT_EQ(bridges.size(), 1u);
  const uint64_t converted = bridges[0].graph->inputs[0]->link.GetKey();
  EXPECT_NE(converted, tensor);
  EXPECT_EQ(first.ioMaps.mOutputMap.at(converted).at(0).mId, Step::kOutput);
  EXPECT_EQ(first.ioMaps.mOutputMap.at(tensor).size(), 1u);
}

TEST_F(BridgesTest, TensorsBetweenTheSameTwoStepsShareABridge) {
  Step first(0, transitLink, 16, DataType::Float32);
  Step second(transitLink, 0, 3, DataType::Float32);

  // Let a second tensor pass from the first step to the second. It lies in the steps' other
  // objects, which have the same layouts.
  first.ioMaps.mOutputMap[MakeTransitLink(6)].push_back({.mId = Step::kInput});
  second.ioMaps.mInputMap[MakeTransitLink(6)].push_back({.mId = Step::kOutput});

  const std::vector<Bridge> bridges =
      Build({&first, &second}, /*bridgeInputs=*/false, /*bridgeOutputs=*/false);
  ASSERT_EQ(bridges.size(), 1u);
  EXPECT_EQ(bridges[0].graph->GetInputs().size(), 2u);
  EXPECT_EQ(bridges[0].graph->outputs.size(), 2u);
}

}  // namespace
}  // namespace quiren::compiler
