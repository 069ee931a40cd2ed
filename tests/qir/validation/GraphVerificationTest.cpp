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
  const Shape wrongShape{DataType::Float32, {8}};
  Tensor* x = graph.AddInput(shape, {0, 0, true});
};

// The result of the ReLU has the wrong shape, so it doesn't fit the tanh behind it either.
TEST_F(GraphVerificationTest, ReportsEveryFaultyLayer) {
  builder.origin = context.CreateOrigin(1, "first");
  auto* relu = builder.Create<ReLULayer>(wrongShape, {x});
  builder.origin = context.CreateOrigin(2, "second");
  auto* tanh = builder.Create<TanhLayer>(shape, {relu->GetOutput()});
  graph.AddOutput(tanh->GetOutput(), {0, 0, true});
  EXPECT_FALSE(graph.Verify());
  EXPECT_THAT(TakeLogTexts(),
              ElementsAre("WARNING: output shape is incompatible with inputs",
                          "ERROR: Invalid ReLULayer<1>{first}: check the messages above for the "
                          "cause of the error",
                          "WARNING: output shape is incompatible with inputs",
                          "ERROR: Invalid TanhLayer<2>{second}: check the messages above for the "
                          "cause of the error"));
}

TEST_F(GraphVerificationTest, ReportsFaultyLayersInAComposite) {
  LayerPtr<CompositeLayer> composite = context.CreateLayer<CompositeLayer>({}, {});
  GraphBuilder inner(context, composite->layers);
  auto* relu = inner.Create<ReLULayer>(wrongShape, {x});
  inner.Create<TanhLayer>(shape, {relu->GetOutput()});
  graph.AddOutput(builder.Insert(std::move(composite))->GetOutput(), {0, 0, true});
  EXPECT_FALSE(graph.Verify());
  EXPECT_THAT(TakeLogTexts(),
              ElementsAre(testing::_, HasSubstr("Invalid ReLULayer:"), testing::_,
                          HasSubstr("Invalid TanhLayer:"),
                          HasSubstr("Invalid CompositeLayer: ReLULayer TanhLayer:")));
}

TEST_F(GraphVerificationTest, TheGraphMustListItsInputsAndOutputs) {
  EXPECT_FALSE(graph.Verify());
  EXPECT_THAT(TakeLogTexts(), ElementsAre("ERROR: Graphs without any output are invalid"));

  builder.Create<UpdateInputLayer>({}, {x}, IOLink(0, 0, true));
  EXPECT_TRUE(graph.Verify());
  EXPECT_THAT(TakeLogTexts(), ElementsAre());

  // A layer reads an input that isn't in the graph's list, and the list of outputs has one twice.
  builder.Create<UpdateInputLayer>({}, {context.CreateInput(shape, {1, 0, true})},
                                   IOLink(0, 0, true));
  auto* output = graph.AddOutput(x, {0, 0, true});
  graph.outputs.push_back(output);
  EXPECT_FALSE(graph.Verify());
  EXPECT_THAT(TakeLogTexts(),
              ElementsAre("ERROR: Invalid number of graph inputs: 1 (Used: 2)",
                          "ERROR: Invalid number of graph outputs: 2 (OutputLayer: 1)"));
}

TEST_F(GraphVerificationTest, ResultsMustHaveAValidType) {
  auto* cast = builder.Create<CastLayer>(Shape(DataType::Invalid, {1, 8}), {x});
  graph.AddOutput(cast->GetOutput(), {0, 0, true});
  EXPECT_FALSE(graph.Verify());
  EXPECT_THAT(TakeLogTexts(), ElementsAre("WARNING: Invalid shape", "WARNING: Invalid op result"));
}

TEST_F(GraphVerificationTest, PrintsASummary) {
  graph.AddOutput(builder.Create<ReLULayer>(shape, {x})->GetOutput(), {0, 0, true});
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
