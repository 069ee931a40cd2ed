#include "common/ParallelFor.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/engines/WeightSize.h"
#include "proprietary/backends/zuna/v3/passes/Passes.h"

namespace quiren::zuna::V3_0 {
namespace {

using namespace mlir::zuna::V3_0;
using mlir::qir::BytesAttr;

// A filter in the layout in which the accelerator reads it. Loaders that need the same bytes share
// one.
struct PackedFilter {
  bool HasSameBytes(const PackedFilter& other) const {
    return constant.getValueAttr() == other.constant.getValueAttr() &&
           constant.getType() == other.constant.getType() && form == other.form &&
           isCompressed == other.isCompressed && tiles.tileC == other.tiles.tileC &&
           tiles.firstTileC == other.tiles.firstTileC && tiles.pruned == other.tiles.pruned &&
           hasTilesOfFlow == other.hasTilesOfFlow;
  }

  // A constant with the weights. There may be others with the same weights.
  mutable ConstTensorOp constant;
  FilterForm form;  // decides about the layout
  FilterTiles tiles;
  bool isCompressed = false;
  // Whether the filter has the same tiles as its flow. Only then can a compressed filter consist of
  // several tiles, because the flow's command tells the tiles for both.
  bool hasTilesOfFlow = false;

  llvm::SmallVector<CbldWtOp, 1> loaders = {};
  std::shared_ptr<const FilterShaperBase> shaper = nullptr;
  std::optional<CompressedFilter> compressed = std::nullopt;
};

// Returns in which layout, and in which tiles, a loader needs its filter. The bytes of the filter
// are written later.
PackedFilter DescribeFilter(CbldWtOp loader) {
  PackedFilter filter;
  filter.constant = loader.getInput().getDefiningOp<ConstTensorOp>();
  filter.form = GetFilterForm(loader);
  filter.tiles.tileC = GetIntAttr(loader, annotations::TileC);
  filter.tiles.firstTileC = GetIntAttr(loader, annotations::FirstTileC);

  // An earlier pass has annotated the filters that should be compressed.
  filter.isCompressed =
      HasCompressibleWeightMode(loader) && loader->hasAttr(annotations::WgtCompress);
  filter.tiles.pruned = filter.isCompressed && loader->hasAttr(annotations::WgtPruned);

  // Find out whether the flow, the block with the operations of a layer, has the same tiles.
  mlir::Operation* const flow = &loader->getBlock()->back();
  filter.hasTilesOfFlow = filter.isCompressed &&
                          GetIntAttr(flow, annotations::TileC) == filter.tiles.tileC &&
                          GetIntAttr(flow, annotations::FirstTileC) == filter.tiles.firstTileC;

  return filter;
}

const uint8_t* GetWeights(PackedFilter& filter) {
  return filter.constant.getValueAttr().getBytes().data();
}

// Returns an attribute that writes the filter when the compiled network gets its memory. If the
// filter isn't compressed, it is only brought into its new order then, directly in that memory.
mlir::qir::DataAttr MakeData(PackedFilter& filter) {
  mlir::MLIRContext* const context = filter.constant.getContext();
  if (filter.compressed) {
    const size_t size = filter.compressed->bytes.size();
    return mlir::qir::DataAttr::get(
        context, size, [bytes = std::move(filter.compressed->bytes)](uint8_t* destination) {
          llvm::copy(bytes, destination);
        });
  }

  return mlir::qir::DataAttr::get(
      context, filter.shaper->GetSizeInBytes(),
      [shaper = filter.shaper, weights = GetWeights(filter)](uint8_t* destination) {
        shaper->Write(weights, destination);
      });
}

// Creates a constant for the filter in its new layout, and lets the loaders read that. If the
// filter is compressed, the constant has attributes for the value that is left out, and for the
// sizes.
void ReplaceConstant(PackedFilter& filter) {
  mlir::OpBuilder builder(filter.constant);
  mlir::IntegerAttr leftOut, tileRows, totalRows;
  if (filter.compressed) {
    const auto get = [&](uint32_t bits, uint32_t value) {
      return builder.getIntegerAttr(builder.getIntegerType(bits, false), value);
    };
    leftOut = get(16, filter.compressed->leftOut);
    tileRows = get(32, filter.compressed->tileRows);
    totalRows = get(32, filter.compressed->totalRows);
  }

  auto packed = builder.create<RepackWeightOp>(
      filter.constant.getLoc(), filter.constant.getType(), MakeData(filter),
      mlir::qir::NNSizeAttr::get(builder.getContext(), GetConsumerStride(filter.loaders.front())),
      leftOut, tileRows, totalRows);
  for (CbldWtOp loader : filter.loaders) loader.getInputMutable().assign(packed);
}

// Returns the different constant filters of a module, each with the loaders that read it.
std::vector<PackedFilter> FindDifferentFilters(mlir::ModuleOp module) {
  std::vector<PackedFilter> filters;
  module.walk([&](CbldWtOp loader) {
    const bool isConstant = loader.getInput().getDefiningOp<ConstTensorOp>() != nullptr;
    if (!isConstant) return;

    // Add the loader to a filter with the same bytes, or to a new one if there is none.
    PackedFilter filter = DescribeFilter(loader);
    auto same = llvm::find_if(filters, [&](auto& other) { return other.HasSameBytes(filter); });
    if (same == filters.end()) same = filters.insert(same, std::move(filter));
    same->loaders.push_back(loader);
  });
  return filters;
}

// Compresses the filter where this is possible. Otherwise leaves `compressed` empty.
void CompressFilter(PackedFilter& filter) {
  filter.compressed = filter.shaper->Compress(GetWeights(filter), filter.tiles);
  const bool hasOneTile =
      filter.compressed && filter.compressed->tileRows == filter.compressed->totalRows;
  if (!hasOneTile && !filter.hasTilesOfFlow) filter.compressed.reset();
}

class FilterRepackingPass
    : public mlir::PassWrapper<FilterRepackingPass, mlir::OperationPass<mlir::ModuleOp>> {
 public:
  llvm::StringRef getName() const override { return "(anonymous namespace)::FilterRepackingPass"; }

  // Brings all constant filters of the module into the order in which the engine reads them, and
  // compresses those that an earlier pass has annotated, where this is possible. Equal filters are
  // only stored once if they have the same layout and tiles.
  void runOnOperation() override {
    std::vector<PackedFilter> filters = FindDifferentFilters(getOperation());
    for (PackedFilter& filter : filters) {
      filter.shaper = CreateFilterShaper(mlir::qir::GetValueShape(filter.constant), filter.form);
      if (!filter.shaper) return signalPassFailure();
    }

    // Compress filters on several threads. Their sizes tell how to divide the work.
    std::vector<PackedFilter*> toCompress;
    std::vector<uint64_t> bytes;
    for (PackedFilter& filter : filters) {
      if (!filter.isCompressed) continue;
      toCompress.push_back(&filter);
      bytes.push_back(filter.shaper->GetSizeInBytes());
    }
    ParallelFor(bytes, [&](size_t i) { CompressFilter(*toCompress[i]); });

    llvm::for_each(filters, ReplaceConstant);
  }
};

}  // namespace

std::unique_ptr<mlir::Pass> CreateFilterRepackingPass() {
  return std::make_unique<FilterRepackingPass>();
}

}  // namespace quiren::zuna::V3_0
