// All that is stored are words of 32 bits. Writer and reader walk the same lists of fields.

#include "host/imgdnn/StoredNetwork.h"

#include <algorithm>
#include <cstring>

#include "host/imgdnn/Failure.h"

namespace quiren::img {
namespace {

using kernels::Graph;
using Word = uint32_t;

class Writer {
 public:
  template <class T>
  void Scalar(const T& value) {
    Word word = 0;
    if constexpr (std::is_floating_point_v<T>) {
      std::memcpy(&word, &value, sizeof(word));
    } else {
      word = static_cast<Word>(value);
    }
    Bytes(&word, sizeof(word));
  }
  template <class T>
  void Enum(const T& value, T /*last*/) {
    Scalar(value);
  }
  void Count(size_t count) { Scalar(count); }
  void Data(const kernels::Tensor& tensor) {
    Bytes(tensor.data, tensor.Bytes());
    bytes.resize((bytes.size() + sizeof(Word) - 1) / sizeof(Word) * sizeof(Word));
  }

  std::vector<uint8_t> bytes;

 private:
  void Bytes(const void* data, size_t size) {
    const auto* first = static_cast<const uint8_t*>(data);
    bytes.insert(bytes.end(), first, first + size);
  }
};

class Reader {
 public:
  explicit Reader(std::span<const uint8_t> bytes) : left_(bytes) {}

  template <class T>
  void Scalar(T& value) {
    const Word word = Next();
    if constexpr (std::is_floating_point_v<T>) {
      std::memcpy(&value, &word, sizeof(word));
    } else {
      value = static_cast<T>(word);
    }
  }
  template <class T>
  void Enum(T& value, T last) {
    const Word word = Next();
    Require(word <= static_cast<Word>(last), kDamaged);
    value = static_cast<T>(word);
  }
  // Whatever is counted takes at least a word.
  void Count(size_t& count) {
    count = Next();
    Require(count <= left_.size() / sizeof(Word), kDamaged);
  }
  void Data(kernels::Tensor& tensor) {
    const size_t size = tensor.Bytes();
    Require(size <= left_.size(), kDamaged);
    tensor.data = const_cast<uint8_t*>(left_.data());
    left_ = left_.subspan(std::min(left_.size(), (size + sizeof(Word) - 1) & ~(sizeof(Word) - 1)));
  }

  static constexpr char kDamaged[] = "the network binary is damaged";

 private:
  Word Next() {
    Require(left_.size() >= sizeof(Word), kDamaged);
    Word word;
    std::memcpy(&word, left_.data(), sizeof(word));
    left_ = left_.subspan(sizeof(word));
    return word;
  }

  std::span<const uint8_t> left_;
};

template <class Archive, class T>
requires std::is_arithmetic_v<T>
void Walk(Archive& archive, T& value) { archive.Scalar(value); }

template <class Archive, class T>
void Walk(Archive& archive, std::vector<T>& values) {
  size_t count = values.size();
  archive.Count(count);
  values.resize(count);
  for (T& value : values) Walk(archive, value);
}

template <class Archive, class... T>
void WalkAll(Archive& archive, T&... values) {
  (Walk(archive, values), ...);
}

template <class Archive>
void Walk(Archive& archive, kernels::Padding& x) {
  WalkAll(archive, x.top, x.bottom, x.left, x.right);
}
template <class Archive>
void Walk(Archive& archive, kernels::Size& x) {
  WalkAll(archive, x.width, x.height);
}

template <class Archive>
void Walk(Archive& archive, kernels::Attributes& attributes) {
  // Nothing that gets here has another sampling than the usual one, or selects boxes.
  auto& [padding, stride, dilation, window, groups, block, axis, alpha, beta, epsilon, padValue,
         dimensions, steps, activation, low, high, sampling, suppression] = attributes;
  WalkAll(archive, padding, stride, dilation, window, groups, block, axis, alpha, beta, epsilon,
          padValue, dimensions, steps, activation, low, high);
}

template <class Archive>
void Walk(Archive& archive, Graph::Node& node) {
  archive.Enum(node.operation.op, kernels::kLastOp);
  WalkAll(archive, node.operation.attributes, node.inputs, node.outputs);
}

// No type with a scale gets here.
template <class Archive>
void Walk(Archive& archive, Graph::Value& value) {
  kernels::Tensor& tensor = value.tensor;
  archive.Enum(value.role, Graph::Role::kConstant);
  archive.Enum(tensor.type, kernels::Type::kBool);
  size_t rank = tensor.shape.rank();
  archive.Enum(rank, kernels::kMaxRank);
  kernels::Shape shape;
  int64_t bytes = kernels::SizeOf(tensor.type);
  for (size_t i = 0; i < rank; ++i) {
    int32_t extent = i < tensor.shape.rank() ? tensor.shape[i] : 0;
    archive.Scalar(extent);
    shape.Append(extent);
    Require(extent > 0 && (bytes *= extent) <= std::numeric_limits<int32_t>::max(),
            "a tensor is empty or too large");
  }
  tensor.shape = shape;
  if (value.role == Graph::Role::kConstant) archive.Data(tensor);
}

template <class Archive>
void Walk(Archive& archive, StoredNetwork& network) {
  WalkAll(archive, network.graph.values, network.graph.nodes, network.inputs, network.outputs);
}

}  // namespace

std::vector<uint8_t> StoredNetwork::Write() const {
  Writer writer;
  StoredNetwork network = *this;
  Walk(writer, network);
  return std::move(writer.bytes);
}

StoredNetwork StoredNetwork::Read(std::span<const uint8_t> bytes) {
  Require(reinterpret_cast<uintptr_t>(bytes.data()) % sizeof(Word) == 0,
          "the network binary doesn't lie at a multiple of 4");
  Reader reader(bytes);
  StoredNetwork network;
  Walk(reader, network);
  const auto& values = network.graph.values;
  const auto check = [&](const std::vector<size_t>& indexes, auto&& predicate) {
    for (size_t index : indexes) {
      Require(index < values.size() && predicate(values[index].role), Reader::kDamaged);
    }
  };
  for (const Graph::Node& node : network.graph.nodes) {
    check(node.inputs, [](Graph::Role) { return true; });
    check(node.outputs, [](Graph::Role) { return true; });
  }
  check(network.inputs, [](Graph::Role role) { return role == Graph::Role::kInput; });
  check(network.outputs, [](Graph::Role role) { return role == Graph::Role::kOutput; });
  return network;
}

}  // namespace quiren::img
