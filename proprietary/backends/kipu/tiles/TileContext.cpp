#include "proprietary/backends/kipu/tiles/TileContext.h"

namespace quiren::kipu {

uint32_t TileContext::GetElementBytes(Id id) const {
  const qir::Tensor* tensor = network.GetTensor(id);
  return tensor ? GetDataTypeSize(tensor->shape.type) : 1;
}

uint64_t TileContext::GetByteSize(Extents pitch, Id tensor) const {
  uint64_t size = 0;
  return __builtin_mul_overflow(CountElements(pitch), GetElementBytes(tensor), &size)
             ? std::numeric_limits<uint64_t>::max()
             : size;
}

// Returns the smallest tile that operation `op` accepts for its input number `input`, or the whole
// tensor if the operation can't be cut or doesn't specify such a tile.
const Shape& TileContext::GetBasicTileShape(uint32_t op, size_t input) const {
  const OpTilingInfo& tiling = operations[op].tiling;
  const std::vector<Id>& inputs = network.GetLayerInputs(op);
  const Shape& full = network.GetFullShape(inputs[input]);
  const std::vector<Shape>& shapes = tiling.basicTileShapes;
  // `shapes` must have one shape for each input, but none for proprietary constants, which the
  // operation made for itself. For example, 3 inputs with 1 such constant need 2 shapes.
  const bool isKnown = (tiling.tileType == kElementWise || tiling.tileType == kSlidingWindow) &&
                       shapes.size() + network.GetProprietaryConsts(op).size() == inputs.size() &&
                       input < shapes.size() && shapes[input].size() == full.size();
  return isKnown ? shapes[input] : full;
}

void TileContext::SetOpShapes(const OpFusionConfig& fusion) const {
  for (const uint32_t op : fusion.ops) {
    std::vector<Shape> shapes;
    for (const Id input : network.GetLayerInputs(op)) {
      const Shape* shape = FindValue(fusion.opShapes, input);
      shapes.push_back(shape ? *shape : network.GetFullShape(input));
    }
    operations[op].operation->SetInputShapes(shapes);
  }
}

uint64_t CountElements(Extents shape) {
  uint64_t count = 1;
  for (const int32_t extent : shape) {
    if (extent <= 0) return 0;
    if (__builtin_mul_overflow(count, extent, &count)) return std::numeric_limits<uint64_t>::max();
  }
  return count;
}

// The dimensions of an image are NHWC, HWC or HW (layouts 0 and 1), or NCHW, CHW or HW (layout 2).
static constexpr uint32_t kChannelsFirst = 2;

int32_t GetHeightDimIndex(uint32_t layout, size_t rank) {
  if (rank < 2 || rank > 4 || layout > kChannelsFirst) return -1;
  const bool hasBatch = rank == 4;
  return layout == kChannelsFirst ? rank - 2 : hasBatch;
}
int32_t GetWidthDimIndex(uint32_t layout, size_t rank) {
  if (rank < 2 || rank > 4 || layout > kChannelsFirst) return -1;
  return layout == kChannelsFirst || rank == 2 ? rank - 1 : rank - 2;
}

}  // namespace quiren::kipu
