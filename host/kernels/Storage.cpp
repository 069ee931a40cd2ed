#include "host/kernels/Storage.h"

#include <limits>

namespace quiren::kernels {
namespace {

constexpr size_t kAlignment = 16;  // of data in the stored bytes

template <class Archive>
void Walk(Archive& archive, Sampling& sampling) {
  auto& [alignCorners, halfPixelCenters, widthRatio, heightRatio] = sampling;
  Fields(archive, alignCorners, halfPixelCenters, widthRatio, heightRatio);
}

template <class Archive>
void Walk(Archive& archive, Suppression& suppression) {
  auto& [kind, most, lowest, overlap, sigma, lowestReduced] = suppression;
  Fields(archive, kind, most, lowest, overlap, sigma, lowestReduced);
}

// Returns whether a tensor that was read has a known type and a size that fits 32 bits.
bool IsPossible(const Tensor& tensor) {
  if (tensor.shape.rank() > kMaxRank || tensor.type > Type::kBool) return false;
  auto size = static_cast<int64_t>(SizeOf(tensor.type));
  return std::ranges::all_of(tensor.shape, [&](int32_t extent) {
    return extent > 0 && (size *= extent) <= std::numeric_limits<int32_t>::max();
  });
}

template <class Archive>
void Walk(Archive& archive, Graph::Value& value) {
  archive.Field(value.role);
  Walk(archive, value.tensor);
  if constexpr (Archive::kReads) {
    const auto role = static_cast<uint32_t>(value.role);  // makes negative numbers too large
    if (role > static_cast<uint32_t>(Graph::Role::kConstant)) archive.Fail();
    if (archive.failed()) return;
  }
  if (value.role != Graph::Role::kConstant) return;
  if constexpr (Archive::kReads) {
    value.tensor.data = const_cast<std::byte*>(archive.Data(value.tensor.Bytes()));
  } else {
    archive.Data(value.tensor.data, value.tensor.Bytes());
  }
}

// Returns whether the graph has all values that its nodes refer to.
bool HasValidLinks(const Graph& graph) {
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
  if (size > Left()) failed_ = true;
  if (failed_) return nullptr;
  position_ += size;
  return bytes_.data() + position_ - size;
}

template <class Archive>
void Walk(Archive& archive, Operation& operation) {
  // A new attribute changes the number of names that are needed here, so it can't be forgotten.
  auto& [padding, stride, dilation, window, groups, block, axis, alpha, beta, epsilon, padValue,
         dimensions, steps, activation, low, high, sampling, suppression] = operation.attributes;
  Fields(archive, operation.op, padding, stride, dilation, window, groups, block, axis, alpha, beta,
         epsilon, padValue, activation, low, high);
  List(archive, dimensions);
  List(archive, steps);
  Walk(archive, sampling);
  Walk(archive, suppression);
  if constexpr (Archive::kReads) {
    if (operation.op > kLastOp) archive.Fail();
  }
}

template <class Archive>
void Walk(Archive& archive, Tensor& tensor) {
  auto scaleCount = static_cast<uint32_t>(tensor.scales.size());
  Fields(archive, tensor.type, tensor.shape, tensor.scale, tensor.zeroPoint, scaleCount);
  if constexpr (Archive::kReads) {
    if (!IsPossible(tensor) || scaleCount > archive.Left() / sizeof(float)) return archive.Fail();
    if (scaleCount == 0) return;
    if (const std::byte* data = archive.Data(scaleCount * sizeof(float))) {
      tensor.scales = {reinterpret_cast<const float*>(data), scaleCount};
    }
  } else if (scaleCount > 0) {
    archive.Data(tensor.scales.data(), tensor.scales.size_bytes());
  }
}

template <class Archive>
void Walk(Archive& archive, Graph& graph) {
  // A stored value holds at least a shape, and a stored node at least a padding.
  List(archive, graph.values, /*minBytes=*/sizeof(Tensor::shape),
       [&](Graph::Value& value) { Walk(archive, value); });
  List(archive, graph.nodes, /*minBytes=*/sizeof(Padding), [&](Graph::Node& node) {
    Walk(archive, node.operation);
    Links(archive, node.inputs);
    Links(archive, node.outputs);
  });
  if constexpr (Archive::kReads) {
    if (!HasValidLinks(graph)) archive.Fail();
  }
}

template void Walk(Writer&, Operation&);
template void Walk(Reader&, Operation&);
template void Walk(Writer&, Tensor&);
template void Walk(Reader&, Tensor&);
template void Walk(Writer&, Graph&);
template void Walk(Reader&, Graph&);

}  // namespace quiren::kernels
