// Writes and reads operations, tensors and graphs. Each function Serialize does both: its archive
// is a Writer or a Reader.

#include "host/kernels/Storage.h"

#include <limits>

namespace quiren::kernels {
namespace {

constexpr size_t kAlignment = 16;  // of data in the stored bytes

template <class Archive>
void Serialize(Archive& archive, Sampling& sampling) {
  auto& [alignCorners, halfPixelCenters, widthRatio, heightRatio] = sampling;
  Fields(archive, alignCorners, halfPixelCenters, widthRatio, heightRatio);
}

template <class Archive>
void Serialize(Archive& archive, Suppression& suppression) {
  auto& [kind, maxBoxes, minScore, minOverlap, sigma, minReducedScore] = suppression;
  Fields(archive, kind, maxBoxes, minScore, minOverlap, sigma, minReducedScore);
}

// Returns whether a tensor that was read from a file has a known type, a possible shape, and a size
// in bytes that fits int32_t.
bool IsPossible(const Tensor& tensor) {
  if (tensor.shape.rank() > kMaxRank || tensor.type > Type::kBool) return false;
  auto size = static_cast<int64_t>(SizeOf(tensor.type));
  return std::ranges::all_of(tensor.shape, [&](int32_t extent) {
    return extent > 0 && (size *= extent) <= std::numeric_limits<int32_t>::max();
  });
}

// Returns whether a role that was read from a file is one of the values of Graph::Role.
bool IsPossible(Graph::Role role) {
  // A damaged file can also have a negative role. As an unsigned number, it is greater than
  // kConstant.
  return static_cast<uint32_t>(role) <= static_cast<uint32_t>(Graph::Role::kConstant);
}

// Write the data of a constant, or let the tensor point to its data in the stored bytes.
void SerializeData(Writer& writer, Tensor& constant) {
  writer.Data(constant.data, constant.Bytes());
}
void SerializeData(Reader& reader, Tensor& constant) {
  constant.data = const_cast<std::byte*>(reader.Data(constant.Bytes()));
}

// Write the scales of a tensor, or let the tensor point to its scales in the stored bytes.
void SerializeScales(Writer& writer, Tensor& tensor, uint32_t /*count*/) {
  writer.Data(tensor.scales.data(), tensor.scales.size_bytes());
}
void SerializeScales(Reader& reader, Tensor& tensor, uint32_t count) {
  const std::byte* data = reader.Data(count * sizeof(float));
  if (data) tensor.scales = {reinterpret_cast<const float*>(data), count};
}

// Reads or writes a value of a graph: its role, its tensor, and the data of the tensor if the value
// is constant.
template <class Archive>
void Serialize(Archive& archive, Graph::Value& value) {
  archive.Field(value.role);
  Serialize(archive, value.tensor);
  if constexpr (Archive::kReads) {
    if (!IsPossible(value.role)) archive.Fail();
    if (archive.failed()) return;
  }
  if (value.role == Graph::Role::kConstant) SerializeData(archive, value.tensor);
}

// Returns whether the graph has all values that its nodes refer to. An input can also be absent.
bool HasAllValues(const Graph& graph) {
  return std::ranges::all_of(graph.nodes, [&](const Graph::Node& node) {
    const auto exists = [&](size_t value) { return value < graph.values.size(); };
    return std::ranges::all_of(node.outputs, exists) &&
           std::ranges::all_of(
               node.inputs, [&](size_t value) { return exists(value) || value == Graph::kAbsent; });
  });
}

}  // namespace

void Writer::Data(const void* data, size_t size) {
  constexpr std::byte kZeros[kAlignment] = {};
  const size_t gap = (kAlignment - size_ % kAlignment) % kAlignment;
  Put(kZeros, gap);
  Put(data, size);
}

const std::byte* Reader::Data(size_t size) {
  position_ = std::min((position_ + kAlignment - 1) / kAlignment * kAlignment, bytes_.size());
  return Take(size);
}

const std::byte* Reader::Take(size_t size) {
  if (size > BytesLeft()) failed_ = true;
  if (failed_) return nullptr;
  position_ += size;
  return bytes_.data() + position_ - size;
}

// Reads or writes an operation with all of its attributes.
template <class Archive>
void Serialize(Archive& archive, Operation& operation) {
  // This declaration doesn't compile unless it names all attributes. A new one must also be read
  // and written below.
  auto& [padding, stride, dilation, window, groups, block, axis, alpha, beta, epsilon, padValue,
         dimensions, steps, activation, low, high, sampling, suppression] = operation.attributes;
  Fields(archive, operation.op, padding, stride, dilation, window, groups, block, axis, alpha, beta,
         epsilon, padValue, activation, low, high);
  List(archive, dimensions);
  List(archive, steps);
  Serialize(archive, sampling);
  Serialize(archive, suppression);
  if constexpr (Archive::kReads) {
    if (operation.op > kLastOp) archive.Fail();
  }
}

// Reads or writes the type, shape, scales and zero point of a tensor, but not its data.
template <class Archive>
void Serialize(Archive& archive, Tensor& tensor) {
  auto scaleCount = static_cast<uint32_t>(tensor.scales.size());
  Fields(archive, tensor.type, tensor.shape, tensor.scale, tensor.zeroPoint, scaleCount);
  if constexpr (Archive::kReads) {
    const bool hasAllScales = scaleCount <= archive.BytesLeft() / sizeof(float);
    if (!IsPossible(tensor) || !hasAllScales) return archive.Fail();
  }
  if (scaleCount > 0) SerializeScales(archive, tensor, scaleCount);
}

// Reads or writes a graph: its values, and the nodes that read and write them.
template <class Archive>
void Serialize(Archive& archive, Graph& graph) {
  // Damaged data can have a list with an impossible length. The function List refuses a list if too
  // few bytes are left for its elements, so it must know how many bytes an element takes at least.
  // Each value has a shape, and each node has the padding of its operation.
  constexpr size_t kMinValueBytes = sizeof(Tensor::shape);
  constexpr size_t kMinNodeBytes = sizeof(Attributes::padding);

  List(archive, graph.values, kMinValueBytes,
       [&](Graph::Value& value) { Serialize(archive, value); });
  List(archive, graph.nodes, kMinNodeBytes, [&](Graph::Node& node) {
    Serialize(archive, node.operation);
    ValueIndexes(archive, node.inputs);
    ValueIndexes(archive, node.outputs);
  });
  if constexpr (Archive::kReads) {
    if (!HasAllValues(graph)) archive.Fail();
  }
}

template void Serialize(Writer&, Operation&);
template void Serialize(Reader&, Operation&);
template void Serialize(Writer&, Tensor&);
template void Serialize(Reader&, Tensor&);
template void Serialize(Writer&, Graph&);
template void Serialize(Reader&, Graph&);

}  // namespace quiren::kernels
