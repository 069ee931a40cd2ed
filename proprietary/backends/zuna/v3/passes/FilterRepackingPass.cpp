#include "common/ParallelFor.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/engines/WeightSize.h"
#include "proprietary/backends/zuna/v3/passes/Passes.h"

namespace quiren::zuna::V3_0 {
namespace {

using namespace mlir::zuna::V3_0;
using mlir::qir::BytesAttr;

// A filter as it is written to memory: in the layout that its loaders expect. Loaders that expect
// the same bytes share one.
struct PackedFilter {
  bool HasSameBytes(const PackedFilter& other) const {
    return constant.getValueAttr() == other.constant.getValueAttr() &&
           constant.getType() == other.constant.getType() && form == other.form &&
           isCompressed == other.isCompressed && tiles.tileC == other.tiles.tileC &&
           tiles.firstTileC == other.tiles.firstTileC && tiles.pruned == other.tiles.pruned &&
           hasTilesOfFlow == other.hasTilesOfFlow;
  }

  mutable ConstTensorOp constant;  // has the weights; others may have the same ones
  FilterForm form;                 // what determines the layout
  FilterTiles tiles;
  bool isCompressed = false;
  // Whether the filter has the same tiles as its flow. A compressed filter can only be cut into
  // several tiles if it does, because the flow's command tells the tiles of both.
  bool hasTilesOfFlow = false;

  llvm::SmallVector<CbldWtOp, 1> loaders = {};
  std::shared_ptr<const FilterShaperBase> shaper = nullptr;
  std::optional<CompressedFilter> compressed = std::nullopt;
};

PackedFilter DescribeFilter(CbldWtOp loader) {
  PackedFilter filter;
  filter.constant = loader.getInput().getDefiningOp<ConstTensorOp>();
  filter.form = GetFilterForm(loader);
  filter.tiles.tileC = GetIntAttr(loader, notes::TileC);
  filter.tiles.firstTileC = GetIntAttr(loader, notes::FirstTileC);
  filter.isCompressed = HasCompressibleWeightMode(loader) && loader->hasAttr(notes::WgtCompress);
  filter.tiles.pruned = filter.isCompressed && loader->hasAttr(notes::WgtPruned);
  mlir::Operation* const flow = &loader->getBlock()->back();
  filter.hasTilesOfFlow = filter.isCompressed &&
                          GetIntAttr(flow, notes::TileC) == filter.tiles.tileC &&
                          GetIntAttr(flow, notes::FirstTileC) == filter.tiles.firstTileC;
  return filter;
}

const uint8_t* GetWeights(PackedFilter& filter) {
  return filter.constant.getValueAttr().getBytes().data();
}

// Returns an attribute that writes the packed filter when the compiled network gets its memory. A
// filter without compression is packed only then, straight into that memory.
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

// Lets the filter's loaders read the packed filter.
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

class FilterRepackingPass
    : public mlir::PassWrapper<FilterRepackingPass, mlir::OperationPass<mlir::ModuleOp>> {
 public:
  llvm::StringRef getName() const override { return "(anonymous namespace)::FilterRepackingPass"; }

  void runOnOperation() override {
    // Find the different filters.
    std::vector<PackedFilter> filters;
    getOperation().walk([&](CbldWtOp loader) {
      if (!loader.getInput().getDefiningOp<ConstTensorOp>()) return;
      PackedFilter filter = DescribeFilter(loader);
      auto same = llvm::find_if(filters, [&](auto& other) { return other.HasSameBytes(filter); });
      if (same == filters.end()) same = filters.insert(same, std::move(filter));
      same->loaders.push_back(loader);
    });
    for (PackedFilter& filter : filters) {
      filter.shaper = CreateFilterShaper(mlir::qir::GetValueShape(filter.constant), filter.form);
      if (!filter.shaper) return signalPassFailure();
    }

    // Compress on several threads. `bytes` tells them how much work each filter is.
    std::vector<PackedFilter*> toCompress;
    std::vector<uint64_t> bytes;
    for (PackedFilter& filter : filters) {
      if (!filter.isCompressed) continue;
      toCompress.push_back(&filter);
      bytes.push_back(filter.shaper->GetSizeInBytes());
    }
    ParallelFor(bytes, [&](size_t i) {
      PackedFilter& filter = *toCompress[i];
      filter.compressed = filter.shaper->Compress(GetWeights(filter), filter.tiles);
      const bool hasOneTile =
          filter.compressed && filter.compressed->tileRows == filter.compressed->totalRows;
      if (!hasOneTile && !filter.hasTilesOfFlow) filter.compressed.reset();
    });

    llvm::for_each(filters, ReplaceConstant);
  }
};

}  // namespace

std::unique_ptr<mlir::Pass> CreateFilterRepackingPass() {
  return std::make_unique<FilterRepackingPass>();
}

}  // namespace quiren::zuna::V3_0
