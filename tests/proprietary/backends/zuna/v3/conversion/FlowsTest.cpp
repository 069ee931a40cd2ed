#include <mlir/IR/Verifier.h>

#include "bench/MobileNetGraph.h"
#include "proprietary/backends/zuna/v3/conversion/QIRToZUNAPass.h"
#include "qir/mlir/Dialect.h"
#include "qir/mlir/MLIRImportVisitor.h"
#include "tests/support/ExpectedText.h"
#include "tests/support/FlowText.h"
#include "tests/support/ZunaLayers.h"

namespace quiren::test {
namespace {

// Converts each layer in ZunaLayers.h by itself into a flow or several, and compares them with
// LayerFlows.txt. A flow is a block with the operations that ZUNA 3.0 runs for a layer, from
// loaders to a store. Layers that can't be converted without a rewrite aren't in the file.
TEST(Flows, OfEachLayerAreTheExpectedOnes) {
  std::ostringstream text;
  for (const ZunaLayer& layer : kLayers) {
    // These layers are there again with a compiler option, which only rewrites read.
    if (std::string_view(layer.name).find("--") != std::string_view::npos) continue;
    ZunaGraph graph(qir::DataType::UInt8Asymmetric, compiler::TargetId::ZUNA_3_0);
    qir::Tensor* result = layer.add(graph);
    if (!result) continue;  // the layer can't have this element type
    graph.AddOutput(result);

    // Convert the layer, and hide the errors about layers that can't be converted.
    const auto context = qir::MakeContext();
    mlir::zuna::V3_0::LoadZunaDialects(*context);
    const mlir::ScopedDiagnosticHandler quiet(context.get(),
                                              [](mlir::Diagnostic&) { return mlir::success(); });
    auto module = qir::ImportModule(*context, graph.graph);
    if (!module || failed(zuna::V3_0::ConvertQIRToZUNA(*module, {}))) continue;
    text << layer.name << "\n"
         << FlowText::Print(*module->getOps<mlir::func::FuncOp>().begin()) << "\n";
  }
  ExpectText(text.str(), QUIREN_TEST_DATA "/LayerFlows.txt");
}

// A flow is a block with the operations for one layer.
TEST(Flows, EachLayerOfMobileNetBecomesOneFlow) {
  auto layers = bench::MobileNetV1();
  layers.pop_back();  // the softmax needs a rewrite
  for (const qir::DataType type : {qir::DataType::UInt8Asymmetric, qir::DataType::Float32}) {
    const bench::MobileNetGraph network(layers, type);
    const auto context = qir::MakeContext();
    mlir::zuna::V3_0::LoadZunaDialects(*context);
    auto module = qir::ImportModule(*context, network.graph);
    ASSERT_TRUE(module && mlir::succeeded(zuna::V3_0::ConvertQIRToZUNA(*module, {}))) << type;
    EXPECT_TRUE(mlir::succeeded(mlir::verify(*module)));

    // The function has a block for each flow, one in front of the first flow, e.g. for constants,
    // and one behind the last flow, for the output.
    const auto layerCount = llvm::count_if(
        network.graph, [](const qir::Layer& layer) { return !layer.Is<qir::OutputLayer>(); });
    EXPECT_EQ((*module->getOps<mlir::func::FuncOp>().begin()).getBlocks().size(), layerCount + 2);
  }
}

}  // namespace
}  // namespace quiren::test
