#include <mlir/Pass/PassManager.h>
#include <mlir/Transforms/Passes.h>

#include "proprietary/backends/zuna/v3/conversion/QIRToZUNAPass.h"
#include "proprietary/backends/zuna/v3/passes/Passes.h"
#include "qir/mlir/Dialect.h"
#include "qir/mlir/MLIRImportVisitor.h"
#include "tests/support/FlowMachine.h"
#include "tests/support/RandomZunaNetwork.h"

namespace quiren::test {
namespace {

using namespace mlir::zuna::V3_0;  // NOLINT: operations
using mlir::Operation;
using mlir::Value;

// Gives each buffer the channel mode that an operation requires, or else one that an operation
// suggests. Buffers for up to four channels can also get mode 4 at random. Returns false if two
// operations require different modes.
bool ChooseChannelModes(mlir::func::FuncOp function, Picker& draw) {
  bool agree = true;
  mlir::Builder builder(function.getContext());
  const auto visit = [&](const Annotation& annotation, auto onDifferentMode) {
    function.walk([&](Operation* op) {
      const auto mode = op->removeAttr(annotation);
      if (!mode) return;
      // Gives the value's buffer this mode, unless it has one already.
      const auto choose = [&](Value value) {
        if (!mlir::isa<mlir::qir::ShapeType>(value.getType())) return;
        Operation* owner = WalkToInterfaceOp(value);
        const auto chosen = owner->getAttr(annotations::BufferCMode);
        if (!chosen) owner->setAttr(annotations::BufferCMode, mode);
        if (chosen && chosen != mode) onDifferentMode();
      };
      llvm::for_each(op->getOperands(), choose);
      llvm::for_each(op->getResults(), choose);
    });
  };
  visit(annotations::BufferCModeRequirement, [&] { agree = false; });
  visit(annotations::BufferCModeSuggestion, [] {});
  function.walk([&](DramBufferInterface buffer) {
    const Value tensor = GetBufferRoot(buffer);
    if (buffer->hasAttr(annotations::BufferCMode) || WalkToInterfaceOp(tensor) != buffer) return;
    if (qir::NormalizeTo4D(mlir::qir::GetValueShape(tensor))[3] > 4 || draw(0, 1)) return;
    buffer->setAttr(annotations::BufferCMode,
                    builder.getIntegerAttr(builder.getIntegerType(32, false), 4));
  });
  return agree;
}

enum class Verdict {
  kProven,     // the flows compute the same as the layers
  kDisagrees,  // on a channel mode: such a network would need copies, which a later pass adds
  kWrong       // the network can't be converted, or its flows compute something else
};

// Converts the network to flows, runs these on a simulated memory, and compares the results with
// those of the layers. If they differ, the test fails.
Verdict CompareFlowsWithLayers(const RandomZunaNetwork& network, uint32_t seed) {
  // Converts the layers to flows. The options depend on the seed, so that all are tried.
  const command_proof::Reference reference(network.graph);
  const std::string layers = command_proof::ToText(network.graph);
  const auto context = qir::MakeContext();
  LoadZunaDialects(*context);
  auto module = qir::ImportModule(*context, network.graph);
  const zuna::V3_0::ConversionOptions options{
      .enableConcatFusion = seed % 2 == 0, .fitsConvolutionBuffer = [](auto&&...) { return true; }};
  mlir::PassManager passes(context.get());
  passes.addPass(zuna::V3_0::CreateQIRToZUNAPass(options));
  passes.addNestedPass<mlir::func::FuncOp>(zuna::V3_0::CreateLegalizeZUNAPass());
  if (seed / 2 % 2) passes.addPass(mlir::createCanonicalizerPass());  // as the compiler does next
  if (!module || failed(passes.run(*module))) {
    ADD_FAILURE() << "doesn't convert, seed " << seed << ":\n" << layers;
    return Verdict::kWrong;
  }

  // Do what later passes of the compiler do before the flows can run: add copies of tensors where
  // several views need them, and choose how the pixels of each tensor lie in memory.
  auto function = *module->getOps<mlir::func::FuncOp>().begin();
  CopyForOtherViews(function);
  Picker draw{std::mt19937(seed)};
  if (!ChooseChannelModes(function, draw)) return Verdict::kDisagrees;

  // Runs the flows, and counts the numbers that differ from those of the layers.
  FlowMachine machine(function);
  function.walk([&](InputTensorOp input) {
    machine.Write(input, reference.values.at(network.graph.inputs[input.getIolink().index]));
  });
  machine.Run();
  uint32_t wrong = 0;
  function.walk([&](OutputTensorOp output) {
    const Numbers numbers = machine.Read(output.getInput());
    const Numbers& expected =
        reference.values.at(network.graph.outputs[output.getIolink().index]->GetInput(0));
    for (size_t i = 0; i < expected.data.size(); ++i) wrong += numbers.data[i] != expected.data[i];
  });
  if (wrong == 0 && machine.problem.empty()) return Verdict::kProven;
  std::string flows;
  llvm::raw_string_ostream(flows) << *module;
  ADD_FAILURE() << wrong << " wrong numbers, seed " << seed << ". " << machine.problem << "\n"
                << layers << "became\n"
                << flows;
  return Verdict::kWrong;
}

// A flow is the chain of operations that ZUNA's engines run for a layer, from loading its input to
// storing its result.
TEST(ConversionProof, FlowsOfRandomNetworksGiveTheResultsOfTheirLayers) {
  constexpr uint32_t kNetworks = 4000;
  std::map<Verdict, uint32_t> verdicts;
  for (uint32_t seed = 0; seed < kNetworks && verdicts[Verdict::kWrong] < 3; ++seed) {
    const RandomZunaNetwork network(seed, compiler::TargetId::ZUNA_3_0,
                                    RandomZunaNetwork::Purpose::kFlows);
    // Leave out networks that turned out to be empty or invalid.
    if (network.IsTaken()) ++verdicts[CompareFlowsWithLayers(network, seed)];
  }
  // Only few networks may be left out, or disagree on a channel mode.
  EXPECT_GT(verdicts[Verdict::kProven], kNetworks * 9 / 10);
}

}  // namespace
}  // namespace quiren::test
