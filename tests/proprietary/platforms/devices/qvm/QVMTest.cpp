#include <gmock/gmock.h>

#include <numeric>

#include "compiler/Compiler.h"
#include "host/platform/LogRecords.h"
#include "proprietary/backends/qvm/QVMSupportChecker.h"
#include "proprietary/platforms/devices/qvm/Register.h"
#include "qir/GraphBuilder.h"
#include "qir/serialization/CompiledResult.h"
#include "quiren/proprietary/qvm/Program.h"
#include "runtime/Device.h"
#include "runtime/Runtime.h"
#include "tests/support/AcceleratorTest.h"
#include "tests/support/TestTarget.h"

namespace quiren::qvm {
namespace {

using namespace qir;
using testing::ElementsAre;

// Compiles and runs networks for the QVM, the interpreter. It computes layers that no accelerator
// does, such as branches and loops.
class QVMTest : public testing::Test {
 protected:
  static void SetUpTestSuite() { Register(); }

  Tensor* AddInput(Graph& to, const Shape& shape) {
    return to.AddInput(shape, {uint32_t(to.inputs.size()), 0, true});
  }
  void AddOutput(Graph& to, Tensor* tensor) {
    to.AddOutput(tensor, {uint32_t(to.outputs.size()), 0, true});
  }
  // Adds a graph that an If or While layer can run. It has `inputs` inputs, and its outputs are
  // copies of those that `results` lists by number: {1, 0} exchanges two inputs.
  Graph* AddBranch(const Shape& shape, uint32_t inputs, std::vector<uint32_t> results) {
    Graph* branch = context.GetModule().AddGraph();
    for (uint32_t i = 0; i < inputs; ++i) AddInput(*branch, shape);
    GraphBuilder inside(*branch);
    std::vector<Tensor*> tensors;
    for (uint32_t i : results) {
      tensors.push_back(inside.Create<IdentityLayer>(shape, {branch->inputs[i]})->GetOutput());
    }
    for (Tensor* tensor : tensors) AddOutput(*branch, tensor);
    return branch;
  }

  // Returns whether the network compiles, and can be loaded.
  bool Compile() {
    runtime = compiler::Compile(context.GetModule(), {}).runtime;
    return runtime && runtime->Prepare();
  }

  // Runs the network, and returns its first output, which has `outputCount` elements.
  template <typename Out, typename In>
  std::vector<Out> Infer(std::vector<std::vector<In>> inputs, size_t outputCount) {
    std::vector<Out> output(outputCount);
    for (size_t i = 0; i < inputs.size(); ++i) {
      EXPECT_TRUE(runtime->SetInferenceInput(i, inputs[i].data(), inputs[i].size() * sizeof(In)));
    }
    EXPECT_TRUE(runtime->SetInferenceOutput(0, output.data(), output.size() * sizeof(Out)));
    EXPECT_TRUE(runtime->Inference());
    return output;
  }

  std::unique_ptr<Runtime> runtime;
  Context context;
  Graph& graph = *context.GetModule().AddGraph();
  GraphBuilder builder{graph};
};

TEST_F(QVMTest, CastsToHalf) {
  Tensor* x = AddInput(graph, {DataType::Float32, {1, 2, 2, 1}});
  AddOutput(graph,
            builder.Create<CastLayer>(Shape(DataType::Float16, {1, 2, 2, 1}), {x})->GetOutput());
  ASSERT_TRUE(Compile());
  // These are the bits of the same numbers in half precision. 65504 is the largest one.
  EXPECT_THAT((Infer<uint16_t, float>({{1, -2, 0.5, 65504}}, 4)),
              ElementsAre(0x3C00, 0xC000, 0x3800, 0x7BFF));
}

// Copies a tensor to a memory layout with padding, and back.
TEST_F(QVMTest, RelayoutsSkipThePadding) {
  const Shape shape(DataType::UInt8Asymmetric, {1, 2, 2, 3});
  // The padded layout has room for one more column, and for one more channel.
  const Pitch dense{.w = 2, .h = 2, .c = 3}, padded{.w = 3, .h = 2, .c = 4};
  Tensor* x = AddInput(graph, shape);
  auto* there = builder.Create<RelayoutLayer>(shape, {x}, dense, padded);
  auto* back = builder.Create<RelayoutLayer>(shape, {there->GetOutput()}, padded, dense);
  AddOutput(graph, back->GetOutput());
  ASSERT_TRUE(Compile());
  std::vector<uint8_t> pixels(12);
  std::iota(pixels.begin(), pixels.end(), 1);
  EXPECT_EQ((Infer<uint8_t, uint8_t>({pixels}, 12)), pixels);
}

TEST_F(QVMTest, ConcatenatesRowsOfImages) {
  const auto rows = [](uint32_t count) { return Shape(DataType::Int32, {1, count, 1, 2}); };
  Tensor* top = AddInput(graph, rows(1));
  Tensor* bottom = AddInput(graph, rows(2));
  AddOutput(graph, builder.Create<ConcatLayer>(rows(3), {top, bottom}, /*axis=*/1u)->GetOutput());
  ASSERT_TRUE(Compile());
  EXPECT_THAT((Infer<int32_t, int32_t>({{1, 2}, {3, 4, 5, 6}}, 6)), ElementsAre(1, 2, 3, 4, 5, 6));
}

// The If layer has a condition and two values. It returns the first value if the condition is true,
// or else the second one.
TEST_F(QVMTest, ConditionsChooseABranch) {
  const Shape flag(DataType::Boolean, {1});
  Tensor* condition = AddInput(graph, flag);
  Tensor* a = AddInput(graph, flag);
  Tensor* b = AddInput(graph, flag);
  auto* choice = builder.Create<IfLayer>(flag, {condition, a, b});
  choice->subgraphs.first.Set(AddBranch(flag, 2, {0}));
  choice->subgraphs.second.Set(AddBranch(flag, 2, {1}));
  AddOutput(graph, choice->GetOutput());
  ASSERT_TRUE(Compile());
  EXPECT_THAT((Infer<uint8_t, uint8_t>({{1}, {7}, {9}}, 1)), ElementsAre(7));
  EXPECT_THAT((Infer<uint8_t, uint8_t>({{0}, {7}, {9}}, 1)), ElementsAre(9));
}

// A condition can also be a number, and is true unless that is 0. The first byte of 1.0f is 0.
TEST_F(QVMTest, ConditionsCanBeNumbers) {
  const Shape number(DataType::Float32, {1});
  Tensor* condition = AddInput(graph, number);
  Tensor* a = AddInput(graph, number);
  Tensor* b = AddInput(graph, number);
  auto* choice = builder.Create<IfLayer>(number, {condition, a, b});
  choice->subgraphs.first.Set(AddBranch(number, 2, {0}));
  choice->subgraphs.second.Set(AddBranch(number, 2, {1}));
  AddOutput(graph, choice->GetOutput());
  ASSERT_TRUE(Compile());
  EXPECT_THAT((Infer<float, float>({{1}, {7}, {9}}, 1)), ElementsAre(7));
  EXPECT_THAT((Infer<float, float>({{0}, {7}, {9}}, 1)), ElementsAre(9));
  EXPECT_THAT((Infer<float, float>({{-0.0f}, {7}, {9}}, 1)), ElementsAre(9));
}

// The loop has four values, and runs as long as the first one isn't 0. Each time, its body moves
// all values one place forwards, and keeps a copy of the last one at the end.
TEST_F(QVMTest, LoopsPassTheirValuesOn) {
  const Shape flag(DataType::Boolean, {1});
  std::vector<Tensor*> flags;
  for (int i = 0; i < 4; ++i) flags.push_back(AddInput(graph, flag));
  auto* loop = builder.Create<WhileLayer>({flag, flag, flag, flag}, flags);
  loop->subgraphs.first.Set(AddBranch(flag, 4, {0}));            // the condition
  loop->subgraphs.second.Set(AddBranch(flag, 4, {1, 2, 3, 3}));  // the body
  for (OpResult& result : loop->GetOutputs()) AddOutput(graph, &result);
  ASSERT_TRUE(Compile());

  // The body runs 0, 1, 2 and 3 times.
  const struct {
    std::vector<std::vector<uint8_t>> in;
    std::vector<uint8_t> out;
  } cases[] = {{{{0}, {5}, {6}, {7}}, {0, 5, 6, 7}},
               {{{1}, {0}, {6}, {7}}, {0, 6, 7, 7}},
               {{{1}, {1}, {0}, {7}}, {0, 7, 7, 7}},
               {{{1}, {1}, {1}, {0}}, {0, 0, 0, 0}}};
  for (const auto& c : cases) {
    std::vector<uint8_t> out(4);
    for (uint32_t i = 0; i < 4; ++i) {
      ASSERT_TRUE(runtime->SetInferenceInput(i, c.in[i].data(), 1));
      ASSERT_TRUE(runtime->SetInferenceOutput(i, &out[i], 1));
    }
    ASSERT_TRUE(runtime->Inference());
    EXPECT_EQ(out, c.out);
  }

  // With ones alone, the loop never ends, and is stopped after the caller's timeout.
  std::vector<uint8_t> endless(4, 1), out(4);
  for (uint32_t i = 0; i < 4; ++i) {
    ASSERT_TRUE(runtime->SetInferenceInput(i, &endless[i], 1));
    ASSERT_TRUE(runtime->SetInferenceOutput(i, &out[i], 1));
  }
  uint32_t status = 0;
  host::TakeLogTexts();
  EXPECT_FALSE(runtime->Inference(0, /*loopTimeoutMs=*/1, &status));
  EXPECT_EQ(status, kStatusTimeout);
  EXPECT_THAT(host::TakeLogTexts(), testing::Contains("ERROR: A WHILE ran for more than 1 ms"));
}

// An InitOnce layer returns its second input in the first inference, and its first input
// afterwards.
TEST_F(QVMTest, InitialValuesAreUsedOnce) {
  const Shape state(DataType::Int16Symmetric, {3});
  Tensor* x = AddInput(graph, state);
  Tensor* initial = AddInput(graph, state);
  AddOutput(graph, builder.Create<InitOnceLayer>(state, {x, initial})->GetOutput());
  ASSERT_TRUE(Compile());
  EXPECT_THAT((Infer<int16_t, int16_t>({{1, 2, 3}, {7, 8, 9}}, 3)), ElementsAre(7, 8, 9));
  EXPECT_THAT((Infer<int16_t, int16_t>({{1, 2, 3}, {7, 8, 9}}, 3)), ElementsAre(1, 2, 3));
}

// Two layers write each of the network's inputs over the other one. But that only happens after the
// inference. Until then, all layers read the old values, even those that come later in the graph.
// So the output, a copy of the first input, changes between 3 and 4.
TEST_F(QVMTest, UpdatesOfInputsCountFromTheNextInference) {
  const Shape state(DataType::Int16Symmetric, {1});
  Tensor* x = AddInput(graph, state);
  Tensor* y = AddInput(graph, state);
  const IOLink first(/*position=*/0, /*linkId=*/0, /*frontend=*/true);
  const IOLink second(/*position=*/1, /*linkId=*/0, /*frontend=*/true);
  builder.Create<UpdateInputLayer>({}, {y}, first);
  builder.Create<UpdateInputLayer>({}, {x}, second);
  AddOutput(graph, builder.Create<IdentityLayer>(state, {x})->GetOutput());
  ASSERT_TRUE(Compile());
  EXPECT_THAT((Infer<int16_t, int16_t>({{3}, {4}}, 1)), ElementsAre(3));
  // The next inferences get no new inputs from the caller.
  EXPECT_THAT((Infer<int16_t, int16_t>({}, 1)), ElementsAre(4));
  EXPECT_THAT((Infer<int16_t, int16_t>({}, 1)), ElementsAre(3));
}

// Changes single bytes in the program of a compiled network with a branch. Only a damaged file
// could have these values.
TEST_F(QVMTest, DamagedProgramsAreRefused) {
  using namespace platforms::qvm;
  const Shape flag(DataType::Boolean, {1});
  Tensor* x = AddInput(graph, flag);
  auto* choice = builder.Create<IfLayer>(flag, {x, x});
  choice->subgraphs.first.Set(AddBranch(flag, 1, {0}));
  choice->subgraphs.second.Set(AddBranch(flag, 1, {0}));
  AddOutput(graph, choice->GetOutput());
  ASSERT_TRUE(Compile());

  dla::CompiledResult& result = *runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults[0];
  Device& device = runtime->GetDevice(compiler::TargetId::QVM);
  auto* program = result.GetCodeHostAddress(
      [&](uint64_t handle) { return device.GetMemoryManager().GetHostPtr(handle); }, 0);
  // Returns whether the device refuses the program if the byte at `offset` is `value`.
  const auto isRefused = [&](size_t offset, uint8_t value) {
    const uint8_t old = std::exchange(program[offset], value);
    const bool refused = !device.PreprocessCompiledResult(result);
    program[offset] = old;
    return refused;
  };

  // The program begins with a ControlFlowNode, for the If layer. This is a Node and the numbers of
  // two graphs, 4 bytes each. Behind it come the node's operands.
  EXPECT_FALSE(isRefused(0, static_cast<uint8_t>(NodeKind::kIf)));  // this is the right value
  EXPECT_TRUE(isRefused(0, 77));                                    // there is no such kind of node
  EXPECT_TRUE(isRefused(offsetof(Node, numInputs), 9));  // the program has no room for 9 inputs
  EXPECT_TRUE(isRefused(sizeof(Node), 9));               // there is no such graph
  EXPECT_TRUE(isRefused(sizeof(Node) + 4, 0));           // the branch would run its own graph
  // No tensor has this id.
  EXPECT_TRUE(isRefused(sizeof(ControlFlowNode) + offsetof(OperandSlot, objectId), 0xEE));

  // Give a tensor dimensions that are larger than its memory.
  qir::Dimensions& dims = std::ranges::find(result.mMemoryMap.mObjectMap, DataType::Boolean,
                                            &dla::MemoryObject::objDataType)
                              ->objRuntimeDimensions;
  dims = {1 << 20};
  EXPECT_FALSE(device.PreprocessCompiledResult(result));
  dims = {1};
  EXPECT_TRUE(device.PreprocessCompiledResult(result));
  test::ExpectThatOnlyOutputsAreWritten(device, result);

  // Let the address of a tensor be written over the node, which is at offset 0.
  result.mCodeInfoTable[0].mBindings.mBindings[0].mOffset = 0;
  EXPECT_FALSE(device.PreprocessCompiledResult(result));
}

// The parameter is the number of branches within each other. Each level needs some of the stack of
// the thread that runs the network, so kMaxNestedGraphs limits their number to 200.
class NestedQVMTest : public QVMTest, public testing::WithParamInterface<int> {};

TEST_P(NestedQVMTest, BranchesCanHaveBranches) {
  const Shape flag(DataType::Boolean, {1});
  // Begin with the innermost graph, which returns its input. Each round adds a graph around it, and
  // the last one is the network's main graph. Both branches of a graph are the same one, so the
  // test would never end if a graph were compiled or checked for each branch that leads to it.
  Graph* inner = AddBranch(flag, 1, {0});
  for (int depth = GetParam(); depth > 0; --depth) {
    Graph* outer = depth == 1 ? &graph : context.GetModule().AddGraph();
    Tensor* x = AddInput(*outer, flag);
    auto* choice = GraphBuilder(*outer).Create<IfLayer>(flag, {x, x});
    choice->subgraphs.first.Set(inner);
    choice->subgraphs.second.Set(inner);
    AddOutput(*outer, choice->GetOutput());
    inner = outer;
  }
  const bool fits = GetParam() < 200;
  ASSERT_EQ(Compile(), fits);
  if (!fits) return;
  EXPECT_THAT((Infer<uint8_t, uint8_t>({{1}}, 1)), ElementsAre(1));
}
INSTANTIATE_TEST_SUITE_P(, NestedQVMTest, testing::Values(1, 100, 300));

// The input of the second branch has a dynamic dimension, but that of the If layer hasn't. The QVM
// refuses this, because a branch isn't told the shapes of its inputs when it runs.
TEST_F(QVMTest, BranchesNeedTheShapesOfTheirInputs) {
  const Shape flag(DataType::Boolean, {1});
  auto* choice = builder.Create<IfLayer>(flag, {AddInput(graph, flag), AddInput(graph, flag)});
  choice->subgraphs.first.Set(AddBranch(flag, 1, {0}));
  choice->subgraphs.second.Set(AddBranch(Shape(DataType::Boolean, {kDynamic}), 1, {0}));
  AddOutput(graph, choice->GetOutput());
  EXPECT_FALSE(Compile());
}

TEST_F(QVMTest, GivesReasonsForUnsupportedLayers) {
  // The QVM only joins single images with four dimensions, along the axis 1.
  const Shape shape(DataType::Float32, {2, 4, 4});
  Tensor* x = AddInput(graph, shape);
  builder.Create<ConcatLayer>(shape, {x, x}, /*axis=*/2u);
  // Only the first dimension, the batch, may be dynamic, but here the last one is, too.
  Tensor* dynamic = AddInput(graph, {DataType::Float16, {kDynamic, 3, kDynamic}});
  builder.Create<CastLayer>(Shape(DataType::Float32, {1, 3, 4}), {dynamic});
  // The QVM can't change the scale, here from 0.5 to 0.25.
  const Shape small(DataType::Int8Asymmetric, {4}, 0.5f, 0);
  builder.Create<RequantizeLayer>(Shape(DataType::UInt8Asymmetric, {4}, 0.25f, 128),
                                  {AddInput(graph, small)});

  const CompilerOptions options;
  QVMSupportChecker checker(options, graph);
  checker.VisitGraph();
  EXPECT_THAT(checker.GetMessages(),
              ElementsAre(" ├ QVM: outputTensor rank should be equal to 4\n"
                          " ├ QVM: batch size should be equal to 1\n"
                          " ├ QVM: Axis should be equal to DimIdx::H\n",
                          " ├ QVM: Only support dynamic batch forCastLayer\n",
                          " ├ QVM: Unsupported requantization from Int8-Asymmetric to "
                          "UInt8-Asymmetric\n"));
}

// An If and a While layer run a graph with two layers that no target supports. The reason for
// refusing the If, and that for the While, names both of them, and why the GPU can't run them.
TEST_F(QVMTest, NamesUnsupportedLayersOfBranches) {
  test::TestTargets targets;
  targets.Add(compiler::TargetId::GPU, test::Only<>());
  const Shape shape(DataType::Float32, {4});
  Graph* branches[] = {AddBranch(shape, 1, {0}), AddBranch(shape, 1, {0})};
  GraphBuilder inside(*branches[1]);
  Tensor* x = branches[1]->inputs[0];
  for (int i = 0; i < 2; ++i) x = inside.Create<ExpLayer>(shape, {x})->GetOutput();
  Tensor* value = AddInput(graph, shape);
  ControlFlowBase* const layers[] = {
      builder.Create<IfLayer>(shape, {AddInput(graph, {DataType::Boolean, {1}}), value}),
      builder.Create<WhileLayer>({shape}, {value})};
  for (ControlFlowBase* layer : layers) {
    layer->subgraphs.first.Set(branches[0]);
    layer->subgraphs.second.Set(branches[1]);
  }
  CompilerOptions options;
  options.targets = {compiler::TargetId::GPU};
  QVMSupportChecker checker(options, graph);
  checker.VisitGraph();
  const char* const reason =
      " ├ QVM: Unsupported ops in subgraphs\n"
      " ├ QVM: no target takes ExpLayer\n"
      " ├ GPU: unsupported operation\n"
      " ├ QVM: no target takes ExpLayer\n"
      " ├ GPU: unsupported operation\n";
  EXPECT_THAT(checker.GetMessages(), ElementsAre(reason, reason));
}

}  // namespace
}  // namespace quiren::qvm
