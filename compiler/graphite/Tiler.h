#pragma once

#include <optional>

#include "compiler/graphite/Ranges.h"
#include "qir/LayerQueries.h"

// Tells which layers can be computed in tiles, and which part of its operands a layer reads for a
// tile of its result. This part is found for each axis by itself: which rows a layer reads only
// depends on the rows of its result, not on the columns.

namespace quiren::compiler::graphite {

// The window that a convolution or a pooling layer moves over an image, as seen along H or W.
//
// A transposed convolution moves its window over the result instead: it multiplies a pixel of the
// image by all weights, and adds the products to the window. Its padding is what is cut off at the
// ends of the result.
struct Window {
  uint32_t stride = 1;             // can be 0 if a single window covers the whole image
  uint32_t reach = 1;              // positions that the window spans, dilation included
  uint32_t before = 0, after = 0;  // padding at the beginning and at the end of the axis
  bool isTransposed = false;
};
// Returns std::nullopt for all layers but 2-D convolutions and 2-D pooling layers, and for the axes
// N and C.
std::optional<Window> GetWindow(const qir::Layer& layer, Axis axis);

// The part of an operand that a layer reads to compute one tile of its result. `before` and `after`
// are the padding that a convolution or a pooling layer needs for this tile. It can differ from the
// padding for the whole result. See Window.
struct Reading : Range {
  uint32_t before = 0, after = 0;
};

class Tiler {
 public:
  explicit Tiler(qir::Context& planContext) : context(planContext) {}
  virtual ~Tiler() = default;

  // Returns whether a layer can be computed in tiles that are cut along `axis`. Only then may
  // GetReading, cost models and TileBuilder be asked about such tiles.
  bool CanTile(const qir::Layer& layer, Axis axis) const;

  // Returns which range of `operand` the layer reads along `axis` to compute one tile. `result` is
  // the tile's range in the layer's result, along the same axis. `result` must be a range that
  // GetComputed returns. For instance, if a DepthToSpaceLayer makes blocks of 2 rows, the range
  // must consist of whole blocks. The operand must have the role OperandRole::kData.
  Reading GetReading(const qir::Layer& layer, const qir::Tensor& operand, Axis axis,
                     Range result) const;

  // Returns the range that a layer computes if only the range `result` of its result is needed. A
  // layer can compute more than is needed. For instance, a DepthToSpaceLayer with blocks of 2 rows
  // computes the rows 0 to 3 if the rows 1 and 2 are needed.
  virtual Range GetComputed(const qir::Layer& layer, Axis axis, Range result) const;

  // Annotates `part`, a new layer that computes only one tile of a resized image. `whole` computes
  // the whole image, and `result` is the tile's place in it. The annotation qir::kResizeParameter
  // tells where the tile's first pixel lies in the operand of `part`, and how far it is from there
  // to the tile's next pixel. ZUNA 3.0 needs the annotation, since a tile can begin between two
  // pixels of the operand. A tile with all rows and columns gets no annotation.
  virtual void SetResizeParameter(const qir::ResizeLayer& whole, qir::Layer& part,
                                  const std::array<Range, 4>& result) const;

 protected:
  // Returns whether the rules for the layer's kind let it be cut along `axis`. CanTile asks this
  // last, when it has seen that tiles can get their parts of all operands.
  virtual bool CanCutKind(const qir::Layer& layer, Axis axis) const;
  // Does the work of GetReading for a ResizeLayer that is cut along `axis`, which is H or W.
  virtual Range ReadResize(const qir::ResizeLayer& layer, Axis axis, Range result) const;

  qir::Context& context;
};

// What the tiles of a layer's result need of an operand. Tiler::CanTile returns false if an operand
// of the role kChannels or kWhole isn't a constant.
enum class OperandRole : uint8_t {
  kData,      // each tile reads its part of it: see Tiler::GetReading
  kChannels,  // a constant with parameters of the result's channels, such as filters or a bias
  kWhole,     // a constant that all tiles need as it is, such as the order of a transposition
};
// Returns the role of the layer's operand at the position `operand`.
OperandRole GetOperandRole(const qir::Layer& layer, uint32_t operand);

// Returns the axis along which a constant of role kChannels has a value or a filter for each
// channel of the result, or std::nullopt if it has one value for all channels.
std::optional<uint32_t> GetChannelAxis(const qir::Layer& layer, const qir::Tensor& constant);

}  // namespace quiren::compiler::graphite
