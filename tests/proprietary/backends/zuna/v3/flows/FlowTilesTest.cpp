#include <functional>

#include "proprietary/backends/zuna/v3/flows/FlowTiles.h"
#include "tests/support/ExpectedText.h"
#include "tests/support/ZunaFlowModule.h"

namespace quiren::zuna::V3_0 {
namespace {

using mlir::Value;
using qir::DataType;
using test::ZunaFlowModule;
namespace annotations = test::annotations;

// Returns a line for each operation of the flow, with its annotations that aren't 0. Of the
// annotations Blk0 to Blk17, which are all equal, only the first one is listed.
std::string Describe(mlir::Block& flow) {
  std::string text;
  for (mlir::Operation& op : flow) {
    text += "  " + op.getName().stripDialect().str();
    for (const mlir::NamedAttribute& annotation : op.getAttrs()) {
      const llvm::StringRef name = annotation.getName();
      const auto value = mlir::dyn_cast<mlir::IntegerAttr>(annotation.getValue());
      if (name.starts_with("Blk") && name != annotations::Blk0 &&
          name != annotations::BlkWalkerMode)
        continue;
      if (mlir::isa<mlir::UnitAttr>(annotation.getValue())) text += " " + name.str();
      if (!value || !value.getType().isUnsignedInteger() || value.getValue().isZero()) continue;
      text += fmt::format(" {}={}", name.str(), value.getValue().getZExtValue());
    }
    text += "\n";
  }
  return text;
}

// Joins all flows, finds tiles for them and writes these to their operations. Then
// `module.flows[0]` has the operations of all flows. Returns StepStatus::Joined, or why a flow
// can't join the others.
StepStatus Tile(ZunaFlowModule& module, const TileOptions& options = {}) {
  FlowTiles tiles(options);
  for (mlir::Block* flow : module.flows) {
    const StepStatus status = PushStep(tiles, *flow);
    if (status != StepStatus::Joined) return status;
  }
  // The element-wise engine may take results of convolutions directly, without the share buffer.
  tiles.context.SetLinksInFlow(/*mayBeDirect=*/true);
  EXPECT_TRUE(DoTile(tiles.context));
  CommitTiles(tiles);
  EXPECT_TRUE(succeeded(mlir::verify(*module.module)));
  return StepStatus::Joined;
}

// Returns the first operation of this type in the flow that was added last.
template <typename Op>
Op FindInLastFlow(ZunaFlowModule& module) {
  return *module.flows.back()->getOps<Op>().begin();
}

// Adds a flow with a sigmoid. It is made from one with a ReLU, whose operation gets a lookup table.
Value AddSigmoid(ZunaFlowModule& m, Value x) {
  using namespace mlir::zuna::V3_0;  // NOLINT: operations
  const Value result = m.Activate(x);
  const auto type = mlir::TypeAttr::get(x.getType());
  auto engine = FindInLastFlow<EweActiOp>(m);
  m.builder.setInsertionPointToStart(m.flows.back());
  auto table = m.Create<ActLutConstOp>(
      m.GetType({256}), ActLutModeAttr::get(m.context.get(), ActLutMode::Sigmoid), type, type);
  // The loader of the table needs the number of channels, which is 64.
  auto cfg = m.Create<CfldCfgOp>(m.builder.getIntegerAttr(m.builder.getIntegerType(32, false), 64));
  engine.getLutMutable().assign(m.Create<CfldActLutOp>(cfg, table));
  return result;
}

// Each case is a chain of flows that are computed together. The expected text shows the annotations
// that the search for tiles leaves on their operations, such as the size of a tile.
//
// Convolve takes the size of the window, the stride, the padding and the number of output channels.
// Pool takes the size of the window and the stride, which is 0 for a pool over the whole image.
TEST(FlowTiles, AreWrittenToOperations) {
  const struct {
    const char* name;
    std::function<Value(ZunaFlowModule&, Value)> build;
    TileOptions options = {};
    uint32_t size = 56;  // height and width of the input, which has 64 channels
  } cases[] = {
      {"Convolution", [](ZunaFlowModule& m, Value x) { return m.Convolve(x, 3, 1, 1, 64); }},
      // Each window has a single pixel. The last row and column of the input aren't read.
      {"3-D convolution with a stride of 2",
       [](ZunaFlowModule& m, Value x) {
         return m.Convolve(x, 1, 2, 0, 64, mlir::zuna::V3_0::ConvMode::Conv3D);
       }},
      {"Convolution, sum, ReLU, pool",
       [](ZunaFlowModule& m, Value x) {
         return m.Pool(m.Activate(m.Add(m.Convolve(x, 3, 1, 1, 64), x)), 2, 2);
       }},
      {"Convolution of channels 8 to 39",
       [](ZunaFlowModule& m, Value x) {
         m.builder.setInsertionPointAfter(x.getDefiningOp());
         const Value part = m.Create<mlir::zuna::V3_0::TensorLoadViewOp>(
             m.GetType({1, 56, 56, 32}), x, mlir::qir::NNMultiplierAttr::get(m.context.get(), {}),
             mlir::qir::NNTesseractAttr::get(m.context.get(), {0, 0, 0, 8}), mlir::UnitAttr());
         return m.Convolve(part, 3, 1, 1, 64);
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
      {"Tensor of two dimensions that is reshaped",
       [](ZunaFlowModule& m, Value) { return m.Reshape(m.AddInput({28, 64}), {1, 7, 4, 64}); }},
      {"Convolution, and a resize that finds its places",
       [](ZunaFlowModule& m, Value x) { return m.Enlarge(m.Convolve(x, 1, 1, 0, 16)); },
       {.keepsHistory = true, .fusesResizes = true}},
      {"Convolution of two tensors",
       [](ZunaFlowModule& m, Value x) {
         const Value y = m.Convolve(x, 3, 1, 1, 32);
         return m.Convolve(x, 3, 1, 1, 64, mlir::zuna::V3_0::ConvMode::Conv, y);
       }},
      {"Sum with a tensor that the shuffler keeps",
       [](ZunaFlowModule& m, Value x) {
         const Value y = m.Convolve(x, 1, 1, 0, 32);
         return m.Add(m.Convolve(y, 3, 1, 1, 32), y);
       },
       {.keepsHistory = true, .reusesInputs = true},
       28},
      {"The same in two rows and columns of tiles",
       [](ZunaFlowModule& m, Value x) {
         const Value y = m.Convolve(x, 1, 1, 0, 32);
         return m.Add(m.Convolve(y, 1, 1, 0, 32), y);
       },
       {.keepsHistory = true, .reusesInputs = true},
       96},
      {"Sigmoid", AddSigmoid, {}, 28},
      {"Image scaled with its means",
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
  test::ExpectText(text, QUIREN_TEST_DATA "/Flows.txt");
}

// The network computes Conv(x) + x. The shuffler engine keeps the tiles of x in a buffer for the
// sum. It writes a tile to one half of the buffer while the other half is read. Tiles can be larger
// than half of x. Then the buffer must be larger than x, or the tiles would overlap.
TEST(FlowTiles, KeptTilesFitIntoHalfOfTheirBuffer) {
  ZunaFlowModule module(DataType::Int8Symmetric);
  const auto convolve = [&](Value input) {
    return module.Convolve(input, /*kernel=*/1, /*stride=*/1, /*padding=*/0, /*outputs=*/32);
  };
  const Value x = convolve(module.AddInput({1, 73, 108, 64}));
  module.AddOutput(module.Add(convolve(x), x));
  ASSERT_EQ(Tile(module, {.keepsHistory = true, .reusesInputs = true}), StepStatus::Joined);

  // The operation that keeps the tiles says which rows of a tile it copies, separately for the
  // first tile and for the others. These rows must end within half of the buffer.
  auto kept = *module.flows[0]->getOps<mlir::zuna::V3_0::HsflMOp>().begin();
  const uint64_t half = kept.getBufferSize() / 2, row = GetHistoryPitch(kept).pitchH;
  EXPECT_GE(half, row * kept.getFirstTileEndH());
  EXPECT_GE(half, row * kept.getEndH());
}

// Joined flows run at the same time, so none can load from memory what another one stores.
// Normally, each flow must read the result of the flow right before it on the chip.
// AreWrittenToOperations explains the arguments of Convolve and Pool.
TEST(FlowTiles, AreRefusedIfFlowsCannotBeJoined) {
  const struct {
    const char* name;
    std::function<void(ZunaFlowModule&, Value)> build;
    StepStatus status;
    TileOptions options = {};
  } cases[] = {
      {"fully connected behind a ReLU",
       [](ZunaFlowModule& m, Value x) {
         // A fully connected layer can't read its input on the chip.
         m.Convolve(m.Activate(x), 1, 1, 0, 10, mlir::zuna::V3_0::ConvMode::Fc);
       },
       StepStatus::Refused},
      {"second operand from an earlier flow",
       [](ZunaFlowModule& m, Value x) {
         // Without the option `reusesInputs`, nothing keeps `y` for the sum.
         const Value y = m.Convolve(x, 1, 1, 0, 64);
         m.Add(m.Convolve(y, 1, 1, 0, 64), y);
       },
       StepStatus::Refused},
      {"filter from an earlier flow",
       [](ZunaFlowModule& m, Value x) {
         const Value y = m.Activate(x);
         m.Convolve(y, 1, 1, 0, 64);
         FindInLastFlow<mlir::zuna::V3_0::CbldWtOp>(m).getInputMutable().assign(y);
       },
       StepStatus::Refused},
      {"resize that leaves a column out",
       [](ZunaFlowModule& m, Value x) {
         m.Enlarge(m.Convolve(x, 1, 1, 0, 64));
         // The result has 16 columns, and column c comes from column 0.4 * c of the input. So the
         // last one comes from column 6, and column 7 is left out.
         FindInLastFlow<mlir::zuna::V3_0::SbldBlOp>(m).setScaleFactorXFPAttr(
             m.builder.getF64FloatAttr(0.4));
       },
       StepStatus::Refused,
       {.keepsHistory = true, .fusesResizes = true}},
      {"means behind a view",
       [](ZunaFlowModule& m, Value x) {
         // The product could only join if it read the result of the pool directly.
         const Value means = m.Pool(x, 8, 0);
         m.builder.setInsertionPoint(m.flows.back()->getTerminator());
         m.Scale(x, m.Create<mlir::zuna::V3_0::ReshapeLoadViewOp>(m.GetType({1, 1, 1, 64}), means));
       },
       StepStatus::Refused},
      {"ReLU of another tensor than the flow before has made",
       [](ZunaFlowModule& m, Value x) {
         m.Activate(x);
         m.Activate(x);
       },
       StepStatus::Refused},
      {"two pools, for which there is one engine",
       [](ZunaFlowModule& m, Value x) { m.Pool(m.Pool(x, 2, 1), 2, 1); }, StepStatus::SharedEngine},
      {"pool that leaves a column out",
       // The convolution makes 7 x 7 pixels, and the pool reads 6 x 6 of them.
       [](ZunaFlowModule& m, Value x) { m.Pool(m.Convolve(x, 2, 1, 0, 16), 2, 2); },
       StepStatus::ReadsPart},
  };
  for (const auto& c : cases) {
    ZunaFlowModule module(DataType::Int8Symmetric);
    c.build(module, module.AddInput({1, 8, 8, 64}));
    EXPECT_EQ(Tile(module, c.options), c.status) << c.name;
  }
}

}  // namespace
}  // namespace quiren::zuna::V3_0
