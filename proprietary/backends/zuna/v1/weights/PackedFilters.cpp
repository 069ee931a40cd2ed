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
// layout. Compression leaves out the most frequent weights of a filter.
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

// A filter to pack in one layout.
struct Job {
  const qir::Constant* constant;
  FilterForm form;
  bool mayCompress;
  PackedFilters::Entry* entry;
};

// Packs all filters in parallel, into one block of memory. Returns false if there isn't enough.
bool PackAll(const std::vector<Job>& jobs, HostMemory& memory) {
  std::vector<uint64_t> bytes, offsets;  // of each filter
  uint64_t total = 0;
  for (const auto& [constant, form, mayCompress, entry] : jobs) {
    offsets.push_back(total);
    bytes.push_back(GetFilterSizes(constant->shape, form, mayCompress).totalBytes);
    total += bytes.back();
  }

  memory = MakeHostMemory(total);
  if (!memory) {
    LogError("Fail to allocate {} bytes for filters", total);
    return false;
  }
  // ParallelFor gets the sizes so that it can begin with the largest filters.
  ParallelFor(bytes, [&](size_t i) {
    const auto& [constant, form, mayCompress, entry] = jobs[i];
    const llvm::MutableArrayRef<uint8_t> packed(&memory[offsets[i]], bytes[i]);
    entry->filter = PackFilter(*constant, form, mayCompress, packed);
  });
  return true;
}

// Makes the tensors that stand for the packed filters in the compiled result. Their ids depend on
// the order in which they are made, so this isn't done in parallel.
void MakeTensors(qir::Context& context, const std::vector<Job>& jobs) {
  const auto makeTensor = [&](llvm::ArrayRef<uint8_t> bytes) {
    return context.CreateTensor({qir::DataType::UInt8, {static_cast<uint32_t>(bytes.size())}});
  };
  for (const Job& job : jobs) {
    job.entry->data = makeTensor(job.entry->filter.data);
    if (job.entry->filter.IsCompressed()) job.entry->bitmap = makeTensor(job.entry->filter.bitmap);
  }
}

}  // namespace

// Returns whether the command computes its whole result in blocks of this shape.
static bool HasOnlyBlocks(const ci::CommandInfo& command, tile::Block::Id id) {
  return std::ranges::all_of(command.tiling->current().blocks,
                             [&](const tile::Block& block) { return block.id == id; });
}

// Returns whether the command reads the filter in the layout kFewOutputs. `layer` must be neither
// fully connected nor depthwise.
static bool ReadsFewOutputs(const ci::CommandInfo& command, const qir::ConvolutionBase& layer) {
  // Commands that compute their whole result in blocks of 4 channels read the filter in the layout
  // kFewOutputs.
  if (HasOnlyBlocks(command, tile::Block::W16H8C4)) return true;

  // With blocks of a single channel, only plain convolutions without dilation use the layout
  // kFewOutputs.
  const auto* plain = layer.As<qir::Conv2DLayer>();
  return plain && plain->dilationRate == NNSize{1, 1} &&
         HasOnlyBlocks(command, tile::Block::W32H16C1);
}

// A command may read some input channels before the first one that it needs. Returns how many of
// these leading channels the packed filter must cover.
static uint8_t GetLeadingChannels(const ci::CommandInfo& command, FilterLayout layout,
                                  qir::DataType filterType) {
  const uint8_t leading = command.input().leadingChannels;
  if (layout == FilterLayout::kDepthwise) return leading;

  // In all other layouts, the filter has no weights for leading channels, with one exception: 8-bit
  // weights are packed in units for two channels. So if the number of leading channels is odd, the
  // last one shares its unit with the first needed channel, and the filter must cover it.
  const bool is8Bit = qir::GetDataTypeSize(filterType) == 1;
  return is8Bit ? leading % 2 : 0;
}

// Returns the layout for a fully connected layer: there is one for a batch of 1, and one for larger
// batches.
static FilterLayout GetFullyConnectedLayout(const qir::ConvolutionBase& layer) {
  const qir::Dimensions& output = layer.GetOutput()->shape;
  const bool hasOneRow = output.GetRank() < 2 || output[output.GetRank() - 2] == 1;
  return hasOneRow ? FilterLayout::kOneRow : FilterLayout::kSeveralRows;
}

// Returns the layout in which the command reads the filter of `layer`.
static FilterLayout GetFilterLayout(const ci::CommandInfo& command,
                                    const qir::ConvolutionBase& layer) {
  if (layer.Is<qir::FullyConnectedLayer>()) return GetFullyConnectedLayout(layer);
  if (layer.Is<qir::DepthwiseConv2DLayer>()) {
    return qir::GetDepthMultiplier(layer) == 1 ? FilterLayout::kDepthwise
                                               : FilterLayout::kDepthMultiplied;
  }
  return ReadsFewOutputs(command, layer) ? FilterLayout::kFewOutputs : FilterLayout::kStripes;
}

// Returns how the filter of `layer` has to be packed for the command.
FilterForm GetFilterForm(const ci::CommandInfo& command, const qir::ConvolutionBase& layer) {
  FilterForm form;
  form.layout = GetFilterLayout(command, layer);
  if (layer.Is<qir::DepthwiseConv2DLayer>()) form.depthMultiplier = qir::GetDepthMultiplier(layer);
  // The filter of a transposed convolution is packed from the last row and column to the first.
  form.isReversed = layer.Is<qir::TransposeConv2DVariant>();

  // The command may read some channels before those that it needs. The filter may have to cover
  // these leading channels as well.
  const qir::DataType filterType = layer.GetInput(kFilter)->shape.type;
  form.leadingChannels = GetLeadingChannels(command, form.layout, filterType);
  return form;
}

// Brings the constant filters of all commands into the layouts in which the accelerator reads them.
// Returns false if it can't read a filter, or if there isn't enough memory.
bool PackedFilters::Pack(qir::Context& context, const ci::CommandInfoList& commands) {
  // List the filters to pack, each with an empty entry for the result. Commands with equal filters
  // in the same layout share an entry.
  std::vector<Job> jobs;
  std::map<FilterContent, Entry*> entryOfFilter;
  for (const ci::CommandInfo& command : commands) {
    const auto* layer = qir::FindLayer<qir::ConvolutionBase>(*command.layer);
    const qir::Constant* constant = layer ? AsConstant(layer->GetInput(kFilter)) : nullptr;
    if (!constant) continue;  // nothing to pack
    const FilterForm form = GetFilterForm(command, *layer);

    Entry*& entry = entryOfFilter[GetContent(*constant, form)];
    const bool isNew = entry == nullptr;
    if (isNew) {
      if (!CanPackFilter(constant->shape, form)) return false;
      entry = entries_.emplace_back(std::make_unique<Entry>()).get();
      jobs.push_back({constant, form, MayCompress(commands.target, form.layout), entry});
    }
    byLayer_[layer] = entry;
  }

  // Pack the filters of all jobs. Then make the tensors that stand for the packed filters in the
  // compiled result.
  if (!PackAll(jobs, memory_)) return false;
  MakeTensors(context, jobs);
  return true;
}

const PackedFilters::Entry* PackedFilters::Find(const qir::ConvolutionBase& layer) const {
  const auto found = byLayer_.find(&layer);
  return found == byLayer_.end() ? nullptr : found->second;
}

}  // namespace quiren::zuna::V1_X
