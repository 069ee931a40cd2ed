#include "proprietary/platforms/devices/qvm/Operands.h"

#include <algorithm>

#include "proprietary/platforms/devices/qvm/Kernels.h"

namespace quiren::platforms::qvm {
namespace {

using qir::DataType;

// Returns whether a node of a QVM program has at least the inputs and outputs that its kind needs.
// The program can come from a damaged file.
bool HasEnoughOperands(const Node& node) {
  switch (node.kind) {
    case NodeKind::kIf:
    case NodeKind::kWhile:
    case NodeKind::kUpdateInput:
      return node.numInputs >= 1;
    case NodeKind::kInitOnce:
    case NodeKind::kConcat:
      return node.numInputs >= 2 && node.numOutputs >= 1;
    default:
      return node.numInputs >= 1 && node.numOutputs >= 1;
  }
}

// Returns whether tensors that keep a state from one inference to the next can have this type.
bool IsStateType(DataType type) {
  const DataType base = qir::BaseType(type);
  return base == DataType::UInt8 || base == DataType::Int8 || base == DataType::Int16;
}

// How many elements a node reads and writes, with the padding between them.
struct ElementCounts {
  uint64_t read, written;
};

// Returns how many elements a Cast node converts, or std::nullopt if the node is damaged.
std::optional<ElementCounts> CountCastElements(const Node& cast, const Operand& in) {
  const bool isConversion = static_cast<Conversion>(cast.param) != Conversion::kNone;
  if (!isConversion) return std::nullopt;
  constexpr uint64_t kTooMany = ~uint64_t{0};  // no buffer has room for so many
  const uint64_t count = in.object->GetRuntimeType().GetNumElements64().value_or(kTooMany);
  return ElementCounts{.read = count, .written = count};
}

// A Relayout node copies the tensor `in` to memory with another padding. Returns how many elements
// the tensor takes up in the old memory and in the new memory, with the padding between its
// elements. Returns std::nullopt if the node can't copy such a tensor.
std::optional<ElementCounts> CountRelayoutElements(const RelayoutNode& relayout,
                                                   const Operand& in) {
  const qir::Dimensions& dims = in.object->objRuntimeDimensions;
  if (dims.IsDynamic() || dims.GetRank() > kMaxRelayoutRank) return std::nullopt;
  const qir::Dimensions copiedDims = in.GetRelayoutDims();  // `dims` with at least four axes
  return ElementCounts{.read = CountSpannedElements(copiedDims, relayout.inputStrides),
                       .written = CountSpannedElements(copiedDims, relayout.outputStrides)};
}

// Returns how many elements a Cast or Relayout node reads from `in` and writes, or std::nullopt if
// the node is damaged.
std::optional<ElementCounts> CountElements(const Node& node, const Operand& in) {
  if (node.kind == NodeKind::kCast) return CountCastElements(node, in);
  return CountRelayoutElements(static_cast<const RelayoutNode&>(node), in);
}

// Returns whether an operand has room for `count` elements of `size` bytes, and begins at a
// multiple of their size.
bool Holds(const Operand& operand, uint64_t count, uint32_t size) {
  return operand.capacity / size >= count && operand.object->offsetInBuffer % size == 0;
}

// Returns whether the buffers of a Cast or Relayout node have room for all elements that the node
// reads from `in` and writes to `out`.
bool HaveRoomToConvert(const Node& node, const Operand& in, const Operand& out) {
  const auto conversion = static_cast<Conversion>(node.param);
  const uint32_t elementSize = qir::GetDataTypeSize(in.object->objDataType);
  if (conversion > Conversion::kFloat16ToFloat32 || elementSize == 0) return false;
  const std::optional<ElementCounts> counts = CountElements(node, in);
  return counts && Holds(in, counts->read, GetInputElementSize(conversion, elementSize)) &&
         Holds(out, counts->written, GetOutputElementSize(conversion, elementSize));
}

}  // namespace

uint64_t Operand::GetByteSize() const {
  return object->GetRuntimeType().GetByteSize64().value_or(~uint64_t{0});
}

qir::Dimensions Operand::GetRelayoutDims() const {
  const qir::Dimensions& dims = object->objRuntimeDimensions;
  return dims.GetRank() > 4 ? dims : qir::NormalizeTo4D(dims);
}

// Returns whether all buffers have room for what a node of a QVM program reads from its inputs, and
// writes to its outputs. The program can come from a damaged file. Without this check, the node
// could then read or write beyond the end of a buffer.
bool HaveRoom(const Node& node, const Operands& operands) {
  if (!HasEnoughOperands(node)) return false;
  const auto& in = operands.inputs;
  const auto& out = operands.outputs;
  const auto hasBytes = [](const Operand& operand, uint64_t size) {
    return operand.capacity >= size;
  };
  const auto hasRoomForTensor = [](const Operand& operand) {
    return operand.capacity >= operand.GetByteSize();
  };

  switch (node.kind) {
    case NodeKind::kIf:
      // The first input is the condition, of which a single element is read.
      return hasBytes(in[0], std::max(qir::GetDataTypeSize(in[0].object->objDataType), 1u)) &&
             std::ranges::all_of(in, hasRoomForTensor) &&
             std::ranges::all_of(out, hasRoomForTensor);
    case NodeKind::kWhile:
      // When a While node ends, each output gets the final value of the input at the same position,
      // so it needs as much room.
      for (size_t i = 0; i < in.size(); ++i) {
        const uint64_t size = in[i].object->objSize;
        if (!hasBytes(in[i], size) || (i < out.size() && !hasBytes(out[i], size))) return false;
      }
      return out.size() <= in.size();
    case NodeKind::kUpdateInput:
      return IsStateType(in[0].object->objDataType) && hasRoomForTensor(in[0]);
    case NodeKind::kInitOnce: {
      // In the first run, the output gets the initial value of a state, which is `in[1]`. In later
      // runs, it gets the state's current value, which is `in[0]`.
      const uint64_t size = in[0].GetByteSize();
      return IsStateType(in[0].object->objDataType) && hasBytes(in[0], size) &&
             hasBytes(in[1], size) && hasBytes(out[0], size);
    }
    case NodeKind::kRequantize:
      return hasRoomForTensor(in[0]) && hasBytes(out[0], in[0].GetByteSize());
    case NodeKind::kConcat: {
      // The output gets the first input, and behind it the second one.
      const uint64_t first = in[0].object->objSize, second = in[1].object->objSize;
      return hasBytes(in[0], first) && hasBytes(in[1], second) && hasBytes(out[0], first) &&
             out[0].capacity - first >= second;
    }
    case NodeKind::kIdentity:
      return hasBytes(in[0], in[0].object->objSize) && hasBytes(out[0], in[0].object->objSize);
    case NodeKind::kCast:
    case NodeKind::kRelayout:
      return HaveRoomToConvert(node, in[0], out[0]);
  }
  return false;
}

}  // namespace quiren::platforms::qvm
