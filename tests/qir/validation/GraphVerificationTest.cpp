#include <gmock/gmock.h>

#include <sstream>

#include "host/platform/LogRecords.h"
#include "qir/GraphBuilder.h"

namespace quiren::qir {
namespace {

using host::TakeLogTexts;
using testing::ElementsAre;
using testing::HasSubstr;

class GraphVerificationTest : public testing::Test {
 protected:
  GraphVerificationTest() { TakeLogTexts(); }

  Context context;
  Graph& graph = *context.GetModule().AddGraph();
  GraphBuilder builder{graph};
  const Shape shape{DataType::Float32, {1, 8}};
  const Shape wrongShape{DataType::Float32, {8}};  // for a ReLU or tanh of a tensor with `shape`
  // Identifies the first input of the network, or its first output.
  const IOLink firstLink{/*position=*/0, /*linkId=*/0, /*frontend=*/true};
  Tensor* x = graph.AddInput(shape, firstLink);
};

// The result of the ReLU has the wrong shape, so it doesn't fit the tanh behind it either.
TEST_F(GraphVerificationTest, ReportsEveryFaultyLayer) {
  builder.origin = context.CreateOrigin(/*operation=*/1, "first");
  auto* relu = builder.Create<ReLULayer>(wrongShape, {x});
  builder.origin = context.CreateOrigin(/*operation=*/2, "second");
  auto* tanh = builder.Create<TanhLayer>(shape, {relu->GetOutput()});
  graph.AddOutput(tanh->GetOutput(), firstLink);
  EXPECT_FALSE(graph.Verify());
  EXPECT_THAT(TakeLogTexts(),
              ElementsAre("WARNING: output shape is incompatible with inputs",
                          "ERROR: Invalid ReLULayer<1>{first}: check the messages above for the "
                          "cause of the error",
                          "WARNING: output shape is incompatible with inputs",
                          "ERROR: Invalid TanhLayer<2>{second}: check the messages above for the "
                          "cause of the error"));
}

// A composite consists of layers that a backend runs as one operation. Here it has a ReLU whose
// result has the wrong shape, and a tanh whose input is wrong for that reason.
TEST_F(GraphVerificationTest, ReportsFaultyLayersInAComposite) {
  LayerPtr<CompositeLayer> composite = context.CreateLayer<CompositeLayer>({}, {});
  GraphBuilder inner(context, composite->layers);
  auto* relu = inner.Create<ReLULayer>(wrongShape, {x});
  inner.Create<TanhLayer>(shape, {relu->GetOutput()});
  graph.AddOutput(builder.Insert(std::move(composite))->GetOutput(), firstLink);
  EXPECT_FALSE(graph.Verify());

  // For each of the two layers, there is a warning with the cause, and an error with its name.
  EXPECT_THAT(TakeLogTexts(),
              ElementsAre(testing::_, HasSubstr("Invalid ReLULayer:"), testing::_,
                          HasSubstr("Invalid TanhLayer:"),
                          HasSubstr("Invalid CompositeLayer: ReLULayer TanhLayer:")));
}

TEST_F(GraphVerificationTest, TheGraphMustHaveAnEffectAndListItsInputsAndOutputs) {
  // The graph has an input, but no layers.
  EXPECT_FALSE(graph.Verify());
  EXPECT_THAT(TakeLogTexts(), ElementsAre("ERROR: Graphs without any output are invalid"));

  // A graph without outputs is valid if it updates an input. The next inference begins with the new
  // value, so the graph has an effect.
  builder.Create<UpdateInputLayer>({}, {x}, firstLink);
  EXPECT_TRUE(graph.Verify());
  EXPECT_THAT(TakeLogTexts(), ElementsAre());

  // A layer reads an input that isn't in the graph's list, and the list of outputs has one twice.
  const IOLink secondLink{/*position=*/1, /*linkId=*/0, /*frontend=*/true};
  builder.Create<UpdateInputLayer>({}, {context.CreateInput(shape, secondLink)}, firstLink);
  auto* output = graph.AddOutput(x, firstLink);
  graph.outputs.push_back(output);
  EXPECT_FALSE(graph.Verify());
  EXPECT_THAT(TakeLogTexts(),
              ElementsAre("ERROR: Invalid number of graph inputs: 1 (Used: 2)",
                          "ERROR: Invalid number of graph outputs: 2 (OutputLayer: 1)"));
}

TEST_F(GraphVerificationTest, ResultsMustHaveAValidType) {
  auto* cast = builder.Create<CastLayer>(Shape(DataType::Invalid, {1, 8}), {x});
  graph.AddOutput(cast->GetOutput(), firstLink);
  EXPECT_FALSE(graph.Verify());
  EXPECT_THAT(TakeLogTexts(), ElementsAre("WARNING: Invalid shape", "WARNING: Invalid op result"));
}

TEST_F(GraphVerificationTest, PrintsASummary) {
  graph.AddOutput(builder.Create<ReLULayer>(shape, {x})->GetOutput(), firstLink);
  std::ostringstream os;
  graph.PrintSummary(os);
  EXPECT_THAT(os.str(), testing::StartsWith("# of Inputs in this graph: 1\n"
                                            "# of Outputs in this graph: 1\n"
                                            "  Input: [Input:0 TensorId: "));
  EXPECT_THAT(os.str(), HasSubstr("Float32<1 x 8>\n\nQIR[0]: ReLULayer\n"));
  EXPECT_THAT(os.str(), HasSubstr("QIR[1]: OutputLayer\n"));
}

}  // namespace
}  // namespace quiren::qir
