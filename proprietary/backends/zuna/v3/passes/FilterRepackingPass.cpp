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
           shouldCompress == other.shouldCompress && tiles == other.tiles &&
           canCompressSeveralTiles == other.canCompressSeveralTiles;
  }

  // A constant with the weights. There may be others with the same weights.
  mutable ConstTensorOp constant;
  FilterForm form;  // decides about the layout
  FilterTiles tiles;
  bool shouldCompress = false;  // if possible
  // If this is false, only a filter that consists of a single tile can be compressed.
  bool canCompressSeveralTiles = false;

  llvm::SmallVector<CbldWtOp, 1> loaders = {};
  std::shared_ptr<const FilterShaperBase> shaper = nullptr;
  std::optional<CompressedFilter> compressed = std::nullopt;
};

// Returns how many output channels each tile has, according to the annotations of `op`. `op` must
// be the loader of a filter or the last operation of a flow.
FilterTiles GetTiles(mlir::Operation* op) {
  FilterTiles tiles;
  tiles.tileC = GetIntAttr(op, annotations::TileC);
  tiles.firstTileC = GetIntAttr(op, annotations::FirstTileC);
  return tiles;
}

// Returns whether the filter has the same tiles as its flow. If the tiles differ, only a filter
// that consists of a single tile can be compressed, because the flow's command has no separate
// fields for the filter's tiles.
bool CanCompressSeveralTiles(CbldWtOp loader) {
  mlir::Operation* const flow = &loader->getBlock()->back();
  return GetTiles(loader) == GetTiles(flow);
}

// Returns whether to try to compress the filter. FilterAnalysisPass must have annotated its loader
// for that, and the convolution must be of a kind that supports compressed filters.
bool ShouldCompress(CbldWtOp loader) {
  return HasCompressibleWeightMode(loader) && loader->hasAttr(annotations::WgtCompress);
}

// Returns the constant filter that an operation loads, and how it must be stored for that.
PackedFilter DescribeFilter(CbldWtOp loader) {
  PackedFilter filter;
  filter.constant = loader.getInput().getDefiningOp<ConstTensorOp>();
  filter.form = GetFilterForm(loader);  // decides about the layout
  filter.tiles = GetTiles(loader);
  filter.shouldCompress = ShouldCompress(loader);
  if (filter.shouldCompress) {
    // These two members only matter if the filter is compressed.
    filter.tiles.leavesOutZeros = loader->hasAttr(annotations::WgtPruned);
    filter.canCompressSeveralTiles = CanCompressSeveralTiles(loader);
  }
  return filter;
}

const uint8_t* GetWeights(PackedFilter& filter) {
  return filter.constant.getValueAttr().getBytes().data();
}

// Returns an attribute for the bytes of the filter in its new layout. For a compressed filter,
// moves the bytes from `filter` to the attribute. For any other filter, the attribute only computes
// the bytes when they are needed.
mlir::qir::DataAttr MakeData(PackedFilter& filter) {
  size_t size;
  std::function<void(uint8_t*)> write;  // will be called when the bytes are needed
  if (filter.compressed) {
    size = filter.compressed->bytes.size();
    write = [bytes = std::move(filter.compressed->bytes)](uint8_t* destination) {
      llvm::copy(bytes, destination);
    };
  } else {
    size = filter.shaper->GetSizeInBytes();
    write = [shaper = filter.shaper, weights = GetWeights(filter)](uint8_t* destination) {
      shaper->Write(weights, destination);  // in the new layout
    };
  }
  return mlir::qir::DataAttr::get(filter.constant.getContext(), size, std::move(write));
}

// The attributes by which a RepackWeightOp describes a compressed filter. They are null if the
// filter isn't compressed.
struct CompressionAttributes {
  mlir::IntegerAttr leftOut, tileRows, totalRows;
};

CompressionAttributes DescribeCompression(mlir::OpBuilder& builder, const PackedFilter& filter) {
  if (!filter.compressed) return {};
  const auto get = [&](uint32_t bits, uint32_t value) {
    return builder.getIntegerAttr(builder.getIntegerType(bits, false), value);
  };
  return {get(16, filter.compressed->leftOut), get(32, filter.compressed->tileRows),
          get(32, filter.compressed->totalRows)};
}

// Creates a constant for the filter in its new layout, and lets the loaders read that.
void ReplaceConstant(PackedFilter& filter) {
  mlir::OpBuilder builder(filter.constant);
  const auto [leftOut, tileRows, totalRows] = DescribeCompression(builder, filter);
  // All loaders of this filter have the same stride, so take that of the first one.
  const NNSize stride = GetConsumerStride(filter.loaders.front());
  auto packed = builder.create<RepackWeightOp>(
      filter.constant.getLoc(), filter.constant.getType(), MakeData(filter),
      mlir::qir::NNSizeAttr::get(builder.getContext(), stride), leftOut, tileRows, totalRows);
  for (CbldWtOp loader : filter.loaders) loader.getInputMutable().assign(packed);
}

// Returns the different constant filters of a module, each with the loaders that read it.
std::vector<PackedFilter> FindDifferentFilters(mlir::ModuleOp module) {
  std::vector<PackedFilter> filters;
  module.walk([&](CbldWtOp loader) {
    const bool isConstant = loader.getInput().getDefiningOp<ConstTensorOp>() != nullptr;
    if (!isConstant) return;

    // Loaders share an element of `filters` if they need the same bytes in memory. Add the loader
    // to such an element, or to a new one.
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
  if (!hasOneTile && !filter.canCompressSeveralTiles) filter.compressed.reset();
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
      if (!filter.shouldCompress) continue;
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
