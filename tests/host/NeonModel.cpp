/*
 * Keeps a small model as records for the driver library and runs it in one of two ways. Adding an
 * operand appends a tensor record and a byte buffer at the same index, and its id is that index
 * plus kFirstId. Run prepares the records once, binds the buffers of inputs and outputs, and lets
 * the driver compute. RunPlainly reads the same records into a graph and computes it in the same
 * buffers, so either way Result unpacks what was computed last.
 */
#include "tests/host/NeonModel.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>

#include "qir/Float16.h"

namespace quiren::neon {
namespace {

// Returns f(element), where `element` has the C++ type for elements of `type`.
template <class F>
auto WithElement(NeonDataType type, F&& f) {
  // The argument of f only carries a type. All branches are compiled and share one deduced return
  // type, so f must return the same type for every element type.
  switch (type) {
    case NeonDataType::FLOAT32:
    case NeonDataType::TENSOR_FLOAT32:
      return f(float{});
    case NeonDataType::FLOAT16:
    case NeonDataType::TENSOR_FLOAT16:
      return f(Float16{});
    case NeonDataType::INT32:
    case NeonDataType::TENSOR_INT32:
      return f(int32_t{});
    case NeonDataType::TENSOR_QUANT16_SYMM:
      return f(int16_t{});
    case NeonDataType::TENSOR_QUANT8_SYMM:
    case NeonDataType::TENSOR_QUANT8_SYMM_PER_CHANNEL:
    case NeonDataType::TENSOR_QUANT8_ASYMM_SIGNED:
      return f(int8_t{});
    // Takes in TENSOR_QUANT8_ASYMM and TENSOR_BOOL8, and also any type number drawn by Damage that
    // has no case above.
    default:
      return f(uint8_t{});
  }
}

// Float16 only converts to and from float, so this goes through a float if it has to.
template <class To, class From>
To Convert(From value) {
  if constexpr (std::is_same_v<To, Float16> || std::is_same_v<From, Float16>) {
    return static_cast<To>(static_cast<float>(value));
  } else {
    // Going from double to an integer type drops the fraction and is undefined out of range, so
    // elements must be rounded and clamped beforehand.
    return static_cast<To>(value);
  }
}

}  // namespace

size_t ElementSize(NeonDataType type) {
  return WithElement(type, [](auto element) { return sizeof(element); });
}

std::vector<std::byte> Pack(NeonDataType type, const std::vector<double>& elements) {
  return WithElement(type, [&]<class T>(T) {
    std::vector<std::byte> bytes(elements.size() * sizeof(T));
    for (size_t i = 0; i < elements.size(); ++i) {
      const T element = Convert<T>(elements[i]);
      std::memcpy(bytes.data() + i * sizeof(T), &element, sizeof(T));
    }
    return bytes;
  });
}

std::vector<double> Unpack(NeonDataType type, const std::vector<std::byte>& bytes) {
  return WithElement(type, [&]<class T>(T element) {
    std::vector<double> elements;
    // The size must be a multiple of the element size, or the last copy would read past the end.
    for (size_t i = 0; i < bytes.size(); i += sizeof(T)) {
      std::memcpy(&element, bytes.data() + i, sizeof(T));
      elements.push_back(Convert<double>(element));
    }
    return elements;
  });
}

NeonModel::NeonModel() : driver_(NeonDriverCreate()) {}

// The body runs before the members are destroyed, so the buffers outlive the driver that they were
// bound to.
NeonModel::~NeonModel() { NeonDriverDelete(driver_); }

uint64_t NeonModel::Add(const Operand& operand, NeonLifetime lifetime) {
  NeonTensorDesc tensor;
  tensor.id = kFirstId + tensors_.size();
  tensor.lifetime = lifetime;
  tensor.dataType = operand.type;
  tensor.scale = operand.scale;
  tensor.zeroPoint = operand.zeroPoint;
  tensor.rank = static_cast<uint32_t>(operand.dims.size());
  std::copy(operand.dims.begin(), operand.dims.end(), tensor.dims.begin());
  // Without dimensions the count stays 1, which is right for a scalar.
  size_t count = 1;
  for (uint32_t extent : operand.dims) count *= extent;
  std::vector<std::byte>& data = data_.emplace_back(Pack(operand.type, operand.elements));
  // Operands without elements, such as outputs, get zeroed memory here. For example, dims {3, 5}
  // of Float16 give 15 * 2 = 30 bytes. This must come before data() is taken below, since growing
  // can move the bytes.
  data.resize(count * ElementSize(operand.type));
  if (lifetime == NeonLifetime::CONSTANT) {
    tensor.memoryId = reinterpret_cast<uintptr_t>(data.data());
  }
  if (!operand.scales.empty()) {
    tensor.channelDim = operand.channelDim;
    tensor.scalesSize = static_cast<uint32_t>(operand.scales.size());
    tensor.scales = scales_.emplace_back(operand.scales).data();
  }
  tensors_.push_back(tensor);
  return tensor.id;
}

void NeonModel::AddOperation(NeonOperation operation, std::vector<uint64_t> inputs,
                             std::vector<uint64_t> outputs) {
  // The counts are taken first because the moves below empty both vectors.
  operation.inputCount = static_cast<uint32_t>(inputs.size());
  operation.outputCount = static_cast<uint32_t>(outputs.size());
  operation.inputs = ids_.emplace_back(std::move(inputs)).data();
  operation.outputs = ids_.emplace_back(std::move(outputs)).data();
  operations_.push_back(operation);
}

bool NeonModel::Prepare() {
  return NeonPrepareModel(driver_, static_cast<uint32_t>(operations_.size()), operations_.data(),
                          static_cast<uint32_t>(tensors_.size()), tensors_.data(), false,
                          &modelId_) != 0;
}

bool NeonModel::Run() {
  // An id of 0 means not prepared yet. Later runs reuse the id, so the records must be complete
  // before the first one.
  if (modelId_ == 0 && !Prepare()) return false;
  for (size_t i = 0; i < tensors_.size(); ++i) {
    const NeonLifetime lifetime = tensors_[i].lifetime;
    if (lifetime != NeonLifetime::INPUT && lifetime != NeonLifetime::OUTPUT) continue;
    // The buffers have the same index as the records. Binding an output to its buffer is what lets
    // Result find the elements.
    if (!NeonSetModelIOBuffer(driver_, modelId_, tensors_[i].id, data_[i].data(), 0)) return false;
  }
  return NeonExecuteUidPrepareModel(driver_, modelId_) != 0;
}

std::vector<double> NeonModel::Result(uint64_t id) const {
  return Unpack(tensors_[id - kFirstId].dataType, data_[id - kFirstId]);
}

// Needs at least one operation and one tensor. Each call draws one change, then checks the chosen
// tensor's memory even if only the operation changed.
void NeonModel::Damage(std::mt19937& random) {
  // Returns a random number. Most are small, since these pass the first checks more often.
  const auto drawNumber = [&] {
    constexpr uint32_t kNumbers[] = {0, 1, 2, 3, 4, 5, 8, 13, 100, 65536, 0x7FFFFFFF, ~0u};
    return kNumbers[random() % std::size(kNumbers)];
  };
  NeonOperation& operation = operations_[random() % operations_.size()];
  NeonTensorDesc& tensor = tensors_[random() % tensors_.size()];
  const NeonTensorDesc before = tensor;
  // Change the operation or the tensor. Attributes and extents are changed more often than the
  // rest.
  switch (random() % 12) {
    case 0:
      operation.code = NeonOperationCode(random() % 100);  // nearly all codes are below 100
      break;
    case 1:
    case 2:
    case 3:
      operation.words[random() % 10] = drawNumber();
      break;
    case 4:
      tensor.dataType = NeonDataType(random() % 15);
      break;
    case 5:
      tensor.lifetime = NeonLifetime(random() % 4);
      break;
    case 6:
      tensor.scale = std::bit_cast<float>(static_cast<uint32_t>(random()));
      break;
    case 7:
      tensor.zeroPoint = static_cast<int32_t>(drawNumber());
      break;
    case 8:
      // Gives ranks up to 7, for example 0x7FFFFFFF % 8 = 7, while the size check below reads at
      // most six extents.
      tensor.rank = drawNumber() % 8;
      break;
    case 9:
      // The number may only shrink, since the array of scales doesn't grow with it.
      tensor.scalesSize = std::min(tensor.scalesSize, drawNumber());
      break;
    default:
      tensor.dims[random() % 4] = drawNumber();
  }

  // Make sure that the tensor's memory is still large enough, or take the change back. The memory
  // of a constant doesn't grow, and that of other tensors grows up to `kMaxBytes`.
  constexpr uint64_t kMaxBytes = 1 << 20;
  std::vector<std::byte>& data = data_[&tensor - tensors_.data()];
  uint64_t bytes = ElementSize(tensor.dataType);
  for (uint32_t i = 0; i < std::min<uint32_t>(tensor.rank, 6); ++i) {
    // Before each step bytes is at most 2^31 and an extent is below 2^32, so the product stays
    // below 2^63.
    bytes = std::min<uint64_t>(bytes * tensor.dims[i], 1u << 31);  // can't overflow
  }
  if (tensor.lifetime == NeonLifetime::CONSTANT ? bytes > data.size() : bytes > kMaxBytes) {
    tensor = before;
  } else if (tensor.lifetime == NeonLifetime::CONSTANT) {
    // The tensor may have just become a constant, and then its record doesn't point to its buffer
    // yet.
    tensor.memoryId = reinterpret_cast<uintptr_t>(data.data());
    if (!data.empty()) data[random() % data.size()] = static_cast<std::byte>(drawNumber());
  } else {
    // Buffers only grow. Run binds them without a size, so they must cover whatever the record now
    // describes.
    data.resize(std::max<size_t>(data.size(), bytes));
  }
}

// Overwrites the outputs of an earlier Run, so read those with Result first. It returns void
// because ASSERT_TRUE leaves the function with a plain return.
void NeonModel::RunPlainly() {
  GraphReader reader(tensors_);
  std::string problem;
  ASSERT_TRUE(reader.Read(operations_, problem)) << problem;
  kernels::Graph graph = reader.graph();
  // Values of the graph have the order of the tensors. Sharing the buffers also passes the output
  // of one node to the nodes after it.
  for (size_t i = 0; i < tensors_.size(); ++i) graph.values[i].tensor.data = data_[i].data();
  for (const kernels::Graph::Node& node : graph.nodes) {
    std::vector<const kernels::Tensor*> inputs, outputs;
    for (size_t value : node.inputs) {
      const bool absent = value == kernels::Graph::kAbsent;
      // A null pointer holds the place of an absent input, so that the inputs after it keep their
      // positions.
      inputs.push_back(absent ? nullptr : &graph.values[value].tensor);
    }
    for (size_t value : node.outputs) outputs.push_back(&graph.values[value].tensor);
    kernels::Compute(node.operation, inputs, outputs);
  }
}

}  // namespace quiren::neon
