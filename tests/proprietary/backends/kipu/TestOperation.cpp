#include "tests/proprietary/backends/kipu/TestOperation.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace quiren::kipu::test {
namespace {

// Adds `value` to `hash`, in the way of the hash function FNV-1a. The result also depends on the
// order in which values are added.
void Mix(uint32_t& hash, uint32_t value) { hash = (hash ^ value) * 0x01000193; }

int32_t CountElements(const Position& extents) {
  return extents[0] * extents[1] * extents[2] * extents[3];
}
// Reads element number `index`, counted row by row. Behind the last element, it begins again.
uint32_t ReadNumber(const TileView& view, int32_t index) {
  const Position& extents = view.GetExtents();
  Position position;
  for (size_t i = extents.size(); i-- > 0;) {
    position[i] = index % extents[i];
    index /= extents[i];
  }
  return view.Read(position);
}
// Returns the number of the element at `position`, counted row by row.
int32_t GetIndex(const Position& position, const Position& extents) {
  int32_t index = 0;
  for (size_t i = 0; i < extents.size(); ++i) index = index * extents[i] + position[i];
  return index;
}

}  // namespace

int32_t TestOperation::Window::CountResults(int32_t extent) const {
  return (extent + before + after - size) / stride + 1;
}

std::pair<int32_t, int32_t> TestOperation::Window::FindResults(int32_t begin, int32_t end,
                                                               int32_t extent) const {
  const int32_t all = CountResults(extent);
  // A result can be computed if its whole window lies in the tile. Tiles at the edge of the operand
  // include the border there. `last` is the index behind the last result.
  const int32_t first = begin == 0 ? 0 : (begin + before + stride - 1) / stride;
  int32_t last = all;
  if (end != extent) last = end + before < size ? 0 : (end + before - size) / stride + 1;
  return {std::min(first, all), std::clamp(last, std::min(first, all), all)};
}

bool TestOperation::IsConstant(size_t input) const {
  const std::vector<KipuTensorDesc>& inputs = info.description.inputs;
  return input >= inputs.size() || inputs[input].role == Role::kConstant;
}

Border TestOperation::GetBorder() const {
  const int32_t zeroPoint = info.description.inputs[0].quantisation.zeroPoints[0];
  return {tiling.padMode,
          static_cast<uint32_t>(tiling.padMode == kPadWithZeroPoint ? zeroPoint : tiling.padValue)};
}

// Computes the results. Each element is a hash of all elements that the operation has to read
// for it, so that a wrong or a missing one changes the result.
void TestOperation::Compute(std::vector<TileView> inputs,
                            const std::vector<TileView>& outputs) const {
  // If `padEnable` is set, the compiler fills the border in the buffers of tiles.
  if (!tiling.padEnable) inputs[0].border = GetBorder();
  for (size_t i = 0; i < outputs.size(); ++i) {
    const Position& extents = outputs[i].GetExtents();
    outputs[i].Fill([&](const Position& position) {
      uint32_t hash = i;
      for (size_t j = 0; j < inputs.size(); ++j) {
        const int32_t index = GetIndex(position, extents);
        if (IsConstant(j)) {
          Mix(hash, ReadNumber(inputs[j], index));
        } else if (kind == Kind::kWhole) {
          // Read two elements that can lie far from the result's position, so that a part of the
          // operand doesn't suffice.
          const int32_t count = CountElements(inputs[j].GetExtents());
          Mix(hash, ReadNumber(inputs[j], count - 1 - index % count));
          Mix(hash, ReadNumber(inputs[j], index * 5 % count));
        } else {
          ReadWindow(inputs[j], position, hash);
        }
      }
      return hash ^ hash >> 16;
    });
  }
}

// Mixes into `hash` the elements of `input` on which the result at the position `result`
// depends: those that lie under its window.
void TestOperation::ReadWindow(const TileView& input, const Position& result,
                               uint32_t& hash) const {
  Position sizes = {1, 1, 1, 1}, first = result;
  const size_t missing = sizes.size() - windows.size();
  for (size_t i = 0; i < windows.size(); ++i) {
    const Window& window = windows[i];
    sizes[missing + i] = window.size;
    first[missing + i] = result[missing + i] * window.stride - window.before;
  }
  ForEachPosition(sizes, [&](const Position& offset) {
    Position position = first + offset;
    if (kind == Kind::kWindow && channelDimension_ >= 0) {
      // The channel depends on the result's channel and on the place in the window. It wraps
      // around, since results can have more channels than the operand.
      const size_t channel = missing + channelDimension_;
      position[channel] =
          (result[channel] + offset[1] + offset[2] + offset[3]) % input.GetExtents()[channel];
    }
    Mix(hash, input.Read(position));
  });
}

// Returns which parts of its results the operation can compute from these parts of its operands.
// The compiler asks this for each tile.
std::vector<TileRegion> TestOperation::GetOutputShapeOffset(const std::vector<TileRegion>& inputs) {
  EXPECT_EQ(inputs.size(), info.description.inputs.size());
  std::vector<TileRegion> regions;
  for (const KipuTensorDesc& output : info.description.outputs) {
    TileRegion& region = regions.emplace_back();
    region.shape = output.dimensions;
    region.offset.resize(region.shape.size());
    if (kind == Kind::kWhole) continue;
    for (size_t i = 0; i < region.shape.size(); ++i) {
      // A window can read from any channel, so each tile has all channels.
      if (kind == Kind::kWindow && static_cast<int32_t>(i) == channelDimension_) continue;
      // Find the results that can be computed from the given part of each operand.
      int32_t begin = 0, end = region.shape[i];
      for (size_t j = 0; j < inputs.size(); ++j) {
        if (IsConstant(j)) continue;
        const TileRegion& input = inputs[j];
        const int32_t extent = info.description.inputs[j].dimensions[i];
        const auto [first, last] =
            windows[i].FindResults(input.offset[i], input.offset[i] + input.shape[i], extent);
        begin = std::max(begin, first);
        end = std::max(begin, std::min(end, last));
      }
      region.offset[i] = begin;
      region.shape[i] = end - begin;
    }
  }
  return regions;
}

// Returns `shapes` with the last extent of each one rounded up to a multiple of `rowUnit`.
std::vector<Shape> TestOperation::RoundRows(std::vector<Shape> shapes) const {
  for (Shape& shape : shapes) {
    if (shape.size() > 1) shape.back() = (shape.back() + rowUnit - 1) / rowUnit * rowUnit;
  }
  return shapes;
}

// GetInputPitches and SetInputShapes get a list with the shapes of all operands, followed by those
// of the constants that the operation has made for itself.
std::vector<Shape> TestOperation::GetInputPitches(const std::vector<Shape>& paddedShapes) {
  EXPECT_EQ(paddedShapes.size(), info.description.inputs.size() + ownConstants);
  return RoundRows(paddedShapes);
}
std::vector<Shape> TestOperation::GetOutputPitches(const std::vector<Shape>& shapes) {
  EXPECT_EQ(shapes.size(), info.description.outputs.size());
  return RoundRows(shapes);
}
void TestOperation::SetInputShapes(const std::vector<Shape>& shapes) {
  EXPECT_EQ(shapes.size(), info.description.inputs.size() + ownConstants);
}

}  // namespace quiren::kipu::test
