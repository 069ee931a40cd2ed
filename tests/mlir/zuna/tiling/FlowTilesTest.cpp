#include <fstream>
#include <functional>

#include "mlir/zuna/tiling/FlowTiles.h"
#include "tests/support/ZunaFlowModule.h"

namespace quiren::zuna::V3_0 {
namespace {

using mlir::Value;
using qir::DataType;
using test::ZunaFlowModule;

// A line for each operation of the flow, with the notes that aren't 0. All blocks are the same.
std::string Describe(mlir::Block& flow) {
  std::string text;
  for (mlir::Operation& op : flow) {
    text += "  " + op.getName().stripDialect().str();
    for (const mlir::NamedAttribute& note : op.getAttrs()) {
      const llvm::StringRef name = note.getName();
      const auto value = note.getValue().dyn_cast<mlir::IntegerAttr>();
      if (name.startswith("Blk") && name != "Blk0" && name != "BlkWalkerMode") continue;
      if (note.getValue().isa<mlir::UnitAttr>()) text += " " + name.str();
      if (!value || !value.getType().isUnsignedInteger() || value.getValue().isZero()) continue;
      text += fmt::format(" {}={}", name.str(), value.getValue().getZExtValue());
    }
    text += "\n";
  }
  return text;
}

// Joins all flows, tiles them and writes what was decided.
StepStatus Tile(ZunaFlowModule& module, const TileOptions& options = {}) {
  TileContext context(options);
  for (mlir::Block* flow : module.flows) {
    const StepStatus status = PushStep(context, *flow);
    if (status != StepStatus::Joined) return status;
  }
  context.SetLinksInFlow(true);
  EXPECT_TRUE(DoTile(context));
  CommitTiles(context);
  EXPECT_TRUE(succeeded(mlir::verify(*module.module)));
  return StepStatus::Joined;
}

TEST(FlowTiles, AreWrittenToOperations) {
  const struct {
    const char* name;
    std::function<Value(ZunaFlowModule&, Value)> build;
    TileOptions options = {};
    uint32_t size = 56;
  } cases[] = {
      {"Convolution", [](ZunaFlowModule& m, Value x) { return m.Convolve(x, 3, 1, 1, 64); }},
      {"Convolution, sum, ReLU, pool",
       [](ZunaFlowModule& m, Value x) {
         return m.Pool(m.Activate(m.Add(m.Convolve(x, 3, 1, 1, 64), x)), 2, 2);
       }},
      {"Two convolutions",
       [](ZunaFlowModule& m, Value x) {
         return m.Convolve(m.Convolve(x, 3, 1, 1, 128), 3, 1, 1, 64);
       }},
      {"Two convolutions that keep edges",
       [](ZunaFlowModule& m, Value x) {
         return m.Convolve(m.Convolve(x, 3, 1, 1, 128), 3, 1, 1, 64);
       },
       {.keepsHistory = true}},
      {"Picture scaled with its means",
       [](ZunaFlowModule& m, Value x) { return m.Scale(x, m.Pool(x, 28, 0)); },
       {},
       28},
  };
  std::string text;
  for (const auto& c : cases) {
    ZunaFlowModule module(DataType::Int8Symmetric);
    module.AddOutput(c.build(module, module.AddInput({1, c.size, c.size, 64})));
    EXPECT_EQ(Tile(module, c.options), StepStatus::Joined) << c.name;
    text += fmt::format("{}\n{}", c.name, Describe(*module.flows[0]));
  }
  std::ostringstream expected;
  expected << std::ifstream(QUIREN_TEST_DATA "/Flows.txt").rdbuf();
  const std::string path = testing::TempDir() + "Flows.txt";
  std::ofstream(path) << text;
  EXPECT_EQ(text, expected.str()) << "If that is right, copy " << path;
}

TEST(FlowTiles, FullyConnectedLayersReadMemory) {
  ZunaFlowModule module(DataType::Int8Symmetric);
  const Value x = module.Activate(module.AddInput({1, 1, 1, 64}));
  module.AddOutput(module.Convolve(x, 1, 1, 0, 10, mlir::zuna::V3_0::ConvMode::Fc));
  EXPECT_EQ(Tile(module), StepStatus::Refused);
}

}  // namespace
}  // namespace quiren::zuna::V3_0
