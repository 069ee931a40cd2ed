#include "tests/host/kipu/OperationRun.h"

#include <algorithm>
#include <functional>
#include <limits>
#include <numeric>
#include <stdexcept>

namespace quiren::host::kipu {

using namespace quiren::kipu;

namespace {

// The dimensions of an image, behind that of the batch. Only rows are cut into tiles.
constexpr size_t kRows = 1, kColumns = 2, kChannels = 3;

// The number of the operation's layer. It appears in the names of its kernels, such as
// "Conv2D_L7_T0".
constexpr uint32_t kLayer = 7;

// Returns the number of elements.
uint32_t Count(const Shape& shape) {
  return std::accumulate(shape.begin(), shape.end(), 1, std::multiplies<>());
}

// Returns a shape with four dimensions, the innermost of which is counted in bytes. Dimensions that
// the shape lacks get the extent `fallback`.
std::array<uint32_t, 4> ToExtents(const Shape& shape, size_t elementSize, uint32_t fallback) {
  std::array<uint32_t, 4> extents;
  extents.fill(fallback);
  std::copy(shape.begin(), shape.end(), extents.end() - shape.size());
  extents[kChannels] *= elementSize;
  return extents;
}

bool IsConstant(const KipuTensorDesc& tensor) { return tensor.role == Role::kConstant; }

// Returns whether an operation gets tiles for input `i`. It gets none for an operand that the layer
// leaves out, or has as a parameter.
bool HasTiles(const KipuOpDesc& description, size_t i) {
  constexpr size_t kEnd = 2;  // of a StridedSlice
  const bool isLast = i + 1 == description.inputs.size();
  if (description.type == op::kStridedSlice) return i != kEnd;
  if (description.type == op::kSplit || description.type == op::kArgMax ||
      description.type == op::kArgMin) {
    return !isLast;
  }
  if (description.name.starts_with("qcv_") && isLast) return !IsConstant(description.inputs[i]);
  return description.inputs[i].type != DataType::kInvalid;
}

}  // namespace

size_t GetElementSize(DataType type) {
  switch (type) {
    case DataType::kBoolean:
    case DataType::kInt8:
    case DataType::kUInt8:
      return 1;
    case DataType::kInt16:
    case DataType::kUInt16:
    case DataType::kFloat16:
      return 2;
    default:
      return 4;
  }
}

const KipuOpRegistrationTable& GetLibraries() {
  static const KipuOpRegistrationTable& table = *[] {
    auto* made = new KipuOpRegistrationTable;
    made->Load("libkipuop_vyk_nn.vyk.so");
    made->Load("libkipuop_vyk_cv.vyk.so");
    return made;
  }();
  return table;
}

std::string GetReason(const KipuOpDesc& description) {
  const auto registration = GetLibraries().Find(description.type, description.name);
  if (registration.type < 0) return "not offered";
  std::string reason;
  return registration.IsSupportedOp(description, &reason) ? "" : reason;
}

RecordedOperation::RecordedOperation(const KipuOpDesc& description, Recording& recording)
    : description_(description),
      recording_(recording),
      operation_(nullptr, [](quiren::kipu::Operation*) {}) {
  Handle<OperationContext> context(
      new OperationContext{.memory = this, .index = kLayer, .group = {}},
      [](OperationContext* old) { delete old; });
  const auto registration = GetLibraries().Find(description.type, description.name);
  if (registration.type < 0) throw std::invalid_argument("there is no such operation");
  registration.CreateKipuOp(description.type, description.name, description_, std::move(context),
                            operation_, [](size_t) -> void* { return nullptr; });
  if (!operation_) throw std::invalid_argument(GetReason(description));
  operation_->Prepare();
}

MemoryObject RecordedOperation::GetMemoryObject(Id id, uint32_t) {
  return {MemoryObject::kDram, 0, 0, buffers_.at(id), buffers_.at(id)};
}

void* RecordedOperation::AddProprietaryConstTensor(int32_t, uint32_t size, const std::string&) {
  const Buffer buffer = recording_.CreateConstant(Bytes(size));
  constants_.push_back(buffers_.size());
  buffers_.push_back(buffer);
  return clEnqueueMapBuffer(recording_.config.queue.get(), buffer.get(), /*blocking=*/1,
                            kMapReadWrite, /*offset=*/0, size, /*waitCount=*/0, nullptr, nullptr,
                            nullptr);
}

TileBufferDesc RecordedOperation::Describe(const Buffer& buffer, const Shape& shape,
                                           const Shape& pitch) {
  TileBufferDesc tile;
  tile.handle = buffer ? buffers_.size() : kNoId;
  buffers_.push_back(buffer);
  tile.bufferShape = tile.fullShape = shape;
  tile.pitch = pitch;
  tile.dataOffset = tile.offset = Shape(shape.size(), 0);
  return tile;
}

TileBufferDesc RecordedOperation::CopyInputTile(const KipuTensorDesc& tensor, const Buffer& source,
                                                int32_t begin, int32_t end, bool hasBorder,
                                                const Events& waits, Events& done) {
  const OpTilingInfo& tiling = *operation_->GetTileInfo();

  // Find the part of the tensor, and its position in the tile, which begins with the border.
  Shape part = tensor.dimensions, from(part.size(), 0), to = from;
  Borders padding(part.size());
  if (part.size() == 4) {
    part[kRows] = end - begin;
    from[kRows] = begin;
  }
  if (hasBorder) {
    // Leave out the border above or below the image if the tile doesn't reach that edge.
    padding = tiling.pads;
    if (begin > 0) padding[kRows].first = 0;
    if (end < tensor.dimensions[kRows]) padding[kRows].second = 0;
  }
  Shape padded = part;
  for (size_t i = 0; i < part.size(); ++i) {
    padded[i] += padding[i].first + padding[i].second;
    to[i] = padding[i].first;
  }

  // Fill the buffer with the value of the border, then copy the part into it.
  const Shape pitch = operation_->GetInputPitches({padded})[0];
  const size_t size = GetElementSize(tensor.type);
  const std::array extents = ToExtents(pitch, size, 1);
  const Buffer buffer =
      recording_.Create("tile" + std::to_string(buffers_.size()), Count(pitch) * size);
  Events before = waits;
  if (hasBorder) {
    const auto value = static_cast<uint8_t>(tiling.padValue);
    before.push_back(recording_.Fill({buffer, extents}, extents, {value}));
  }
  const Box target = {buffer, extents, ToExtents(to, size, 0)};
  done.push_back(pitch.back() == part.back()
                     ? recording_.Copy({source, ToExtents(tensor.dimensions, size, 1),
                                        ToExtents(from, size, 0)},
                                       target, ToExtents(part, size, 1), before)
                     : CopyWithFourthChannel(tensor, source, begin, end, target, before));
  TileBufferDesc tile = Describe(buffer, padded, pitch);
  tile.offset = from;
  tile.padding = padding;
  return tile;
}

BatchEvent RecordedOperation::CopyWithFourthChannel(const KipuTensorDesc& tensor,
                                                    const Buffer& source, int32_t begin,
                                                    int32_t end, const Box& target,
                                                    const Events& waits) {
  const auto columns = static_cast<uint32_t>(tensor.dimensions[kColumns]);
  const auto first = static_cast<uint32_t>(begin), rows = static_cast<uint32_t>(end - begin);
  const auto elementBytes = static_cast<uint32_t>(GetElementSize(tensor.type));
  const uint32_t sourceBytes = columns * 3 * elementBytes;  // of a row
  const uint32_t targetBytes = columns * 4 * elementBytes;
  const uint32_t sourceSlice = sourceBytes * tensor.dimensions[kRows];
  const uint32_t targetPitch = target.extents[kColumns] * target.extents[kChannels];
  const uint32_t sourceOrigin[] = {0, first, 0, 0}, sourceRegion[] = {sourceBytes, rows, 1, 1},
                 sourcePitches[] = {sourceBytes, sourceSlice, sourceSlice};
  const uint32_t targetOrigin[] = {target.begin[kColumns] * target.extents[kChannels],
                                   target.begin[kRows], 0, 0},
                 targetRegion[] = {targetBytes, rows, 1, 1},
                 targetPitches[] = {targetPitch, targetPitch * target.extents[kRows], 0};
  CopyArgbCommand copy;
  copy.source = {source.get(), sourceOrigin, sourceRegion, sourcePitches};
  copy.target = {target.buffer.get(), targetOrigin, targetRegion, targetPitches};
  copy.elementBytes = elementBytes;
  return recording_.Record(kCopyArgb, &copy, waits);
}

int32_t RecordedOperation::RecordTile(int32_t begin, int32_t end, const Events& waits,
                                      Events& done) {
  const OpTilingInfo& tiling = *operation_->GetTileInfo();
  Events copied, computed;
  KernelTiles tiles;
  tiles.tileIndexes = {nextTile_++};
  tiles.tileCounts = {~0u};

  // Copy the tiles of the inputs, and add the operation's own constants.
  std::vector<TileRegion> regions;
  for (size_t i = 0; i < description_.inputs.size(); ++i) {
    const KipuTensorDesc& tensor = description_.inputs[i];
    if (!HasTiles(description_, i)) continue;
    auto& [shape, offset] =
        regions.emplace_back(tensor.dimensions, Shape(tensor.dimensions.size(), 0));
    if (IsConstant(tensor)) {
      tiles.inputs.push_back(Describe(sources_[i], tensor.dimensions, tensor.dimensions));
      continue;
    }
    if (shape.size() == 4) {
      offset[kRows] = begin;
      shape[kRows] = std::min(end, shape[kRows]) - begin;
    }
    tiles.inputs.push_back(CopyInputTile(tensor, sources_[i], begin,
                                         shape.size() == 4 ? begin + shape[kRows] : 0,
                                         i == 0 && tiling.padEnable, waits, copied));
  }
  for (const Id constant : constants_) {
    // The only constants that operations make are tables with a result for each 8-bit number.
    tiles.inputs.push_back(Describe(buffers_[constant], {256}, {256}));
  }

  // Create buffers for the results, and record the kernel.
  const std::vector<TileRegion> outputRegions = operation_->GetOutputShapeOffset(regions);
  for (size_t i = 0; i < results_.size(); ++i) {
    const size_t size =
        Count(outputRegions[i].shape) * GetElementSize(description_.outputs[i].type);
    const std::string name = "result" + std::to_string(buffers_.size());
    tiles.outputs.push_back(Describe(size > 0 ? recording_.Create(name, size) : nullptr,
                                     outputRegions[i].shape, outputRegions[i].shape));
    tiles.outputs.back().offset = outputRegions[i].offset;
  }
  if (!operation_->EmitCommands(recording_.config.GetRuntimeContext(), copied, computed, tiles)) {
    throw std::runtime_error("a kernel can't be recorded");
  }

  // Copy the results to their place in the whole outputs.
  for (size_t i = 0; i < results_.size(); ++i) {
    if (tiles.outputs[i].handle == kNoId) continue;
    const KipuTensorDesc& tensor = description_.outputs[i];
    const size_t size = GetElementSize(tensor.type);
    const std::array extents = ToExtents(outputRegions[i].shape, size, 1);
    done.push_back(recording_.Copy({buffers_[tiles.outputs[i].handle], extents},
                                   {results_[i], ToExtents(tensor.dimensions, size, 1),
                                    ToExtents(outputRegions[i].offset, size, 0)},
                                   extents, computed));
  }
  if (outputRegions[0].shape.size() != 4) return 0;

  // The results so far have `rows` rows. Return the first row of the input under the next window.
  // For an element-wise operation, the stride is 1 and there is no border, so this is `rows`.
  const int32_t border = tiling.pads.empty() ? 0 : tiling.pads[kRows].first;
  const int32_t rows = outputRegions[0].offset[kRows] + outputRegions[0].shape[kRows];
  return std::max(0, rows * static_cast<int32_t>(tiling.strideH) - border);
}

void RecordedOperation::Record(const std::vector<Buffer>& inputs,
                               const std::vector<Buffer>& outputs, Events& events,
                               const std::vector<int32_t>& cuts) {
  sources_.clear();
  results_ = outputs;
  for (size_t i = 0, next = 0; i < description_.inputs.size(); ++i) {
    const KipuTensorDesc& tensor = description_.inputs[i];
    const auto* data = static_cast<const uint8_t*>(tensor.data);
    sources_.push_back(IsConstant(tensor) ? recording_.CreateConstant({data, data + tensor.size})
                                          : inputs.at(next++));
  }
  Events done;
  int32_t begin = 0;
  for (const int32_t cut : cuts) begin = RecordTile(begin, cut, events, done);
  RecordTile(begin, std::numeric_limits<int32_t>::max(), events, done);
  events = std::move(done);
}

std::vector<Bytes> RunOperation(const KipuOpDesc& description, const std::vector<Bytes>& inputs,
                                const std::vector<int32_t>& cuts, std::string* kernels) {
  Recording recording(/*isOutOfOrder=*/true);
  RecordedOperation operation(description, recording);

  // Record the operation, with buffers x0, x1 and so on for its inputs, and y0, y1 for its results.
  std::vector<Buffer> sources, results;
  for (const Bytes& input : inputs) {
    sources.push_back(recording.Create("x" + std::to_string(sources.size()), input.size()));
  }
  for (const KipuTensorDesc& tensor : description.outputs) {
    results.push_back(recording.Create("y" + std::to_string(results.size()),
                                       Count(tensor.dimensions) * GetElementSize(tensor.type)));
  }
  RecordedOperation::Events events;
  operation.Record(sources, results, events, cuts);

  // Run the pattern that the recorded commands become.
  PlayedPattern pattern(recording.Finish());
  if (kernels) *kernels = recording.GetKernels();
  for (size_t i = 0; i < inputs.size(); ++i) pattern.Set("x" + std::to_string(i), inputs[i]);
  if (!pattern.Play()) throw std::runtime_error("the pattern fails");
  std::vector<Bytes> outputs;
  for (size_t i = 0; i < results.size(); ++i) {
    outputs.push_back(pattern.Get("y" + std::to_string(i)));
  }
  return outputs;
}

}  // namespace quiren::host::kipu
