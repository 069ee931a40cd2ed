#include "proprietary/backends/zuna/v1/weights/PackedFilters.h"

#include <algorithm>
#include <map>
#include <string_view>
#include <tuple>

#include "common/Log.h"
#include "common/ParallelFor.h"
#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna::V1_X {
namespace {

constexpr uint32_t kFilter = 1;  // which operand of a convolution is the filter

// Returns whether the target, a version of the accelerator, can read compressed filters of this
// layout. Compression leaves out the most frequent weights of a filter, to save memory.
bool MayCompress(compiler::TargetId::Kind target, FilterLayout layout) {
  switch (layout) {
    case FilterLayout::kStripes:
    case FilterLayout::kSeveralRows:
    case FilterLayout::kOneRow:
      return true;
    case FilterLayout::kFewOutputs:
    case FilterLayout::kDepthMultiplied:
      return target >= compiler::TargetId::ZUNA_2_0;
    case FilterLayout::kDepthwise:
      return false;
  }
  return false;
}

// All that decides on the bytes of a packed filter, so that equal filters are packed only once.
// Comparing pointers to constants isn't enough: when layers share a constant, passes may give each
// its own copy.
using FilterContent = std::tuple<FilterForm, qir::DataType, std::vector<uint32_t>,
                                 std::vector<int32_t>, std::string_view>;
FilterContent GetContent(const qir::Constant& filter, const FilterForm& form) {
  const qir::Shape& shape = filter.shape;
  const std::string_view bytes(static_cast<const char*>(filter.data), filter.size);
  return {form, shape.type, {shape.begin(), shape.end()}, shape.quant.GetZeroPoints().vec(), bytes};
}

}  // namespace

// Returns the layout in which the accelerator reads the filter of a convolution, so that the filter
// can be stored like that. It depends on the kind of convolution, and on the blocks of pixels and
// channels in which the command computes its result.
FilterForm GetFilterForm(const ci::CommandInfo& command, const qir::ConvolutionBase& layer) {
  const auto hasOnlyBlocks = [&](tile::Block::Id id) {
    return std::ranges::all_of(command.tiling->current().blocks,
                               [&](const tile::Block& block) { return block.id == id; });
  };

  FilterForm form;
  if (layer.Is<qir::FullyConnectedLayer>()) {
    // There is a layout for a single row, that is, for a batch of 1, and one for several.
    const qir::Dimensions& output = layer.GetOutput()->shape;
    const bool hasOneRow = output.GetRank() < 2 || output[output.GetRank() - 2] == 1;
    form.layout = hasOneRow ? FilterLayout::kOneRow : FilterLayout::kSeveralRows;
  } else if (layer.Is<qir::DepthwiseConv2DLayer>()) {
    form.depthMultiplier = qir::GetDepthMultiplier(layer);
    form.layout =
        form.depthMultiplier == 1 ? FilterLayout::kDepthwise : FilterLayout::kDepthMultiplied;
  } else {
    // Commands that compute their result in blocks of 4 channels read filters in a layout for few
    // outputs. With blocks of a single channel, only plain convolutions without dilation do.
    const auto* plain = layer.As<qir::Conv2DLayer>();
    const bool isDilated = plain && plain->dilationRate != NNSize{1, 1};
    const bool hasFewOutputs = hasOnlyBlocks(tile::Block::W16H8C4) ||
                               (plain && !isDilated && hasOnlyBlocks(tile::Block::W32H16C1));
    if (hasFewOutputs) form.layout = FilterLayout::kFewOutputs;
    form.isReversed = layer.Is<qir::TransposeConv2DVariant>();
  }

  // The command may read some channels before the first one that it needs. A depthwise filter has
  // weights for all of them. Any other filter has weights for at most one of them, and only if this
  // completes a pair of 8-bit channels.
  const uint8_t leading = command.input().leadingChannels;
  if (form.layout == FilterLayout::kDepthwise) {
    form.leadingChannels = leading;
  } else if (qir::GetDataTypeSize(layer.GetInput(kFilter)->shape.type) == 1) {
    form.leadingChannels = leading % 2;
  }
  return form;
}

// Brings the filters of these commands into the layouts in which the accelerator reads them.
// Returns false if it can't read a filter, or if there isn't enough memory.
bool PackedFilters::Pack(qir::Context& context, const ci::CommandInfoList& commands) {
  // List the filters to pack: each content once for each layout.
  struct Job {
    const qir::Constant* constant;
    FilterForm form;
    bool mayCompress;
    Entry* entry;
    uint64_t offset;  // in memory_
  };
  std::vector<Job> jobs;
  std::vector<uint64_t> bytes;  // of each job
  uint64_t total = 0;
  std::map<FilterContent, Entry*> known;
  for (const ci::CommandInfo& command : commands) {
    const auto* layer = qir::FindLayer<qir::ConvolutionBase>(*command.layer);
    const qir::Constant* constant = layer ? AsConstant(layer->GetInput(kFilter)) : nullptr;
    if (!constant) continue;
    const FilterForm form = GetFilterForm(command, *layer);
    Entry*& entry = known[GetContent(*constant, form)];
    if (!entry) {
      if (!CanPackFilter(constant->shape, form)) return false;
      entry = entries_.emplace_back(std::make_unique<Entry>()).get();
      const bool mayCompress = MayCompress(commands.target, form.layout);
      jobs.push_back({constant, form, mayCompress, entry, total});
      bytes.push_back(GetFilterSizes(constant->shape, form, mayCompress).totalBytes);
      total += bytes.back();
    }
    byLayer_[layer] = entry;
  }

  // Pack the filters in parallel, each into its own part of the memory.
  memory_ = MakeHostMemory(total);
  if (!memory_) {
    LogError("Fail to allocate {} bytes for filters", total);
    return false;
  }
  ParallelFor(bytes, [&](size_t i) {
    const auto& [constant, form, mayCompress, entry, offset] = jobs[i];
    const llvm::MutableArrayRef<uint8_t> memory(&memory_[offset], bytes[i]);
    entry->filter = PackFilter(*constant, form, mayCompress, memory);
  });

  // Tensors get their ids in the order in which they are made, and the compiled result contains the
  // ids. So the parallel loop must not make them.
  const auto makeTensor = [&](llvm::ArrayRef<uint8_t> bytes) {
    return context.CreateTensor({qir::DataType::UInt8, {static_cast<uint32_t>(bytes.size())}});
  };
  for (const Job& job : jobs) {
    job.entry->data = makeTensor(job.entry->filter.data);
    if (job.entry->filter.IsCompressed()) job.entry->bitmap = makeTensor(job.entry->filter.bitmap);
  }
  return true;
}

const PackedFilters::Entry* PackedFilters::Find(const qir::ConvolutionBase& layer) const {
  const auto found = byLayer_.find(&layer);
  return found == byLayer_.end() ? nullptr : found->second;
}

}  // namespace quiren::zuna::V1_X
