#pragma once

#include <optional>

#include "compiler/graphite/Ranges.h"
#include "qir/LayerQueries.h"

// What each kind of layer reads to compute a part of its result. Axes don't depend on each other.

namespace quiren::compiler::graphite {

// The window that a convolution or pooling moves along H or W. A transposed one adds to what its
// window reaches instead of reading it; its padding is what is cut off from the result.
struct Window {
  uint32_t stride = 1;
  uint32_t reach = 1;              // from its first to its last position, dilation included
  uint32_t before = 0, after = 0;  // padding
  bool isTransposed = false;
};
std::optional<Window> GetWindow(const qir::Layer& layer, Axis axis);

// What a part of a result reads of an operand. Windows also see this much padding.
struct Reading : Range {
  uint32_t before = 0, after = 0;
};

class Tiler {
 public:
  explicit Tiler(qir::Context& planContext) : context(planContext) {}
  virtual ~Tiler() = default;

  // Whether the layer can be computed in parts that share the axis between them: those who make
  // plans know what the parts read, what they cost, and how to build them.
  bool CanTile(const qir::Layer& layer, Axis axis) const;

  // `result` lies in the layer's result. All of it reads all of the operand, which must be data.
  Reading GetReading(const qir::Layer& layer, const qir::Tensor& operand, Axis axis,
                     Range result) const;

  // Some layers compute more than was asked for, such as whole blocks.
  virtual Range GetComputed(const qir::Layer& layer, Axis axis, Range result) const;

  // Notes on a new layer, which computes a part of an old one's result, where in the operand that
  // lies. ZUNA 3.0 can begin between two pixels.
  virtual void SetResizeParameter(const qir::ResizeLayer& whole, qir::Layer& part,
                                  const std::array<Range, 4>& result) const;

 protected:
  // The same, for a layer whose operands and result are where tiles can get their part of them.
  virtual bool CanCutKind(const qir::Layer& layer, Axis axis) const;
  virtual Range ReadResize(const qir::ResizeLayer& layer, Axis axis, Range result) const;

  qir::Context& context;
};

// What a layer does with an operand when its result is cut.
enum class OperandRole : uint8_t {
  kData,      // each tile has its part of it
  kChannels,  // a constant with a value, or a filter, for each channel of the result
  kWhole,     // a constant that says how to compute
};
OperandRole GetOperandRole(const qir::Layer& layer, uint32_t operand);

// The axis of a constant of role kChannels that has the channels; nothing when it has one value for
// all.
std::optional<uint32_t> GetChannelAxis(const qir::Layer& layer, const qir::Tensor& constant);

}  // namespace quiren::compiler::graphite
