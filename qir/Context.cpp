#include "qir/Context.h"

#include <algorithm>
#include <limits>

#include "common/Log.h"
#include "qir/Float16.h"
#include "qir/Graph.h"

namespace quiren::qir {
namespace {

constexpr size_t kAlignment = 8;
constexpr uint32_t kLargestBlock = 128 * 1024;  // in bytes, except for single large requests

constexpr size_t Align(size_t size) { return (size + kAlignment - 1) & ~(kAlignment - 1); }

// Returns the size in bytes of a constant's data. Returns std::nullopt if an extent is dynamic or
// the data is too large for a constant.
std::optional<uint32_t> GetDataSize(const Shape& shape) {
  const auto size = shape.GetByteSize64();
  if (!size || *size > std::numeric_limits<uint32_t>::max()) return std::nullopt;
  return *size;
}

template <typename T>
bool Fill(void* data, uint32_t bytes, T value) {
  std::fill_n(static_cast<T*>(data), bytes / sizeof(T), value);
  return true;
}

// Sets all elements of a new constant to `value`. `data` has room for `bytes` bytes. Returns false
// if an integer can't be converted to elements of this type.
bool FillElements(DataType type, void* data, uint32_t bytes, int32_t value) {
  switch (BaseType(type)) {
    case DataType::Boolean:
      return Fill<uint8_t>(data, bytes, value != 0);
    case DataType::Float16:
    case DataType::DLFloat16:  // stored like Float16
      return Fill<uint16_t>(data, bytes, Float16::FromFloat(value));
    case DataType::Float32:
      return Fill<float>(data, bytes, value);
    case DataType::Double:
      return Fill<double>(data, bytes, value);
    case DataType::BFloat16:  // there is no function that converts numbers to this type
      return false;
    default:
      break;
  }

  // All other types that have a size are integers. Signed and unsigned ones of the same size get
  // the same bits.
  switch (GetDataTypeSize(type)) {
    case 1:
      return Fill<int8_t>(data, bytes, value);
    case 2:
      return Fill<int16_t>(data, bytes, value);
    case 4:
      return Fill<int32_t>(data, bytes, value);
    case 8:
      return Fill<int64_t>(data, bytes, value);
  }
  return false;
}

// Ends the process because Context::Clone can't copy the layer. The log text begins with the
// signature of a function that doesn't exist.
[[noreturn]] void FailToClone(const Layer& layer) {
  const char* kind = layer.GetKindName();
  LogFatal(
      "quiren::qir::{0} *quiren::qir::{0}::CloneImpl(const quiren::qir::Context &) const"
      " unimplemented {1}",
      kind, layer.Is<OutputLayer>() ? "Invalid operation for OutputLayer" : kind);
}

// Returns the tensors that the layer reads. For a layer that combines two tensors, they are in the
// order in which it combines them: {a, b} for a - b. The layer's own list of inputs can have them
// in the opposite order (see TwoOperandLayer).
llvm::SmallVector<Tensor*, 4> GetOperandsInOrder(const Layer& layer) {
  if (const auto* binary = layer.As<TwoOperandLayer>()) {
    return {binary->GetFirstInput(), binary->GetSecondInput()};
  }
  return layer.GetInputTensors();
}

// Returns a new layer of the same kind, with the same parameters. It reads `operands`.
template <typename T>
LayerPtr<> CopyWithParameters(Context& context, const T& source, llvm::ArrayRef<Tensor*> operands) {
  LayerPtr<T> copy = context.CreateLayer<T>(source.GetOutputTypes(), operands);
  GetParameters(*copy) = GetParameters(source);
  copy->DeriveParameters();  // CreateLayer requires this call after the parameters are set
  return copy;
}

// Lets `copy` run the same graphs as `source`: the two branches of an IfLayer, or the condition and
// the body of a WhileLayer.
void ShareSubgraphs(const ControlFlowBase& source, ControlFlowBase& copy) {
  copy.subgraphs.first.user = copy.subgraphs.second.user = &copy;
  copy.subgraphs.first.Set(source.subgraphs.first.Get());
  copy.subgraphs.second.Set(source.subgraphs.second.Get());
}

}  // namespace

Context::Context() : module_(std::make_unique<Module>(*this)) {}

Context::~Context() {
  module_.reset();
  // The arena frees the tensors themselves, but not the memory that their members have allocated.
  for (auto tensor = tensors_.rbegin(); tensor != tensors_.rend(); ++tensor) (*tensor)->~Tensor();
}

// Returns memory of the context's arena, from which all layers and tensors get theirs. The arena
// consists of large blocks, which are cut into pieces one after the other. All are freed together
// with the context.
void* Context::Allocate(size_t size) {
  if (Align(size) < size) throw std::bad_alloc();  // rounding up overflowed
  size = Align(size);

  const bool fits = position_ && size <= static_cast<size_t>(blockEnd_ - position_);
  if (!fits && size > arena_.largeRequest) {
    // Give a large request a block of its own, so that the rest of the current block isn't wasted.
    ++arena_.dedicatedBlocks;
    return AllocateBlock(size);
  }
  if (!fits) {
    // Begin a new block. Each is twice as large as the one before, up to kLargestBlock.
    if (!blocks_.empty() && arena_.nextBlockSize < kLargestBlock) {
      arena_.nextBlockSize *= 2;
      arena_.largeRequest = arena_.nextBlockSize / 2;
    }
    position_ = AllocateBlock(arena_.nextBlockSize);
    blockEnd_ = position_ + arena_.nextBlockSize;
  }

  return std::exchange(position_, position_ + size);
}

char* Context::AllocateBlock(size_t size) {
  ++arena_.blocks;
  arena_.bytes += size;
  blocks_.push_back(MakeHostMemory(size));
  if (!blocks_.back()) throw std::bad_alloc();
  return reinterpret_cast<char*>(blocks_.back().get());
}

AnnotationKey Context::InternString(std::string_view text) {
  auto found = strings_.find(text);
  if (found == strings_.end()) {
    const auto copy = CopyArray(llvm::ArrayRef<char>(text.data(), text.size()));
    found = strings_.emplace(copy.data(), copy.size()).first;
  }
  return &*found;
}

const LayerOrigin* Context::CreateOrigin(uint32_t operation, std::string_view name) {
  return new (Allocate(sizeof(LayerOrigin))) LayerOrigin{operation, *InternString(name)};
}

const AnnotationValue* Context::CreateAnnotation(AnnotationKind kind, int64_t value) {
  return new (Allocate(sizeof(AnnotationValue))) AnnotationValue{kind, value, {}};
}

const AnnotationValue* Context::CreateAnnotation(double value) {
  return new (Allocate(sizeof(AnnotationValue)))
      AnnotationValue{AnnotationKind::Float64, 0, {}, value};
}

const AnnotationValue* Context::CreateAnnotation(llvm::ArrayRef<const AnnotationValue*> elements) {
  return new (Allocate(sizeof(AnnotationValue)))
      AnnotationValue{AnnotationKind::Array, 0, CopyArray(elements)};
}

template <typename T, typename... Args>
T* Context::CreateOwnedTensor(Args&&... args) {
  static_assert(std::is_base_of_v<Tensor, T>);
  T* tensor = new (Allocate(sizeof(T))) T(std::forward<Args>(args)...);
  tensors_.push_back(tensor);
  return tensor;
}

Input* Context::CreateInput(const Shape& shape, IOLink link) {
  return CreateOwnedTensor<Input>(shape, link);
}

Tensor* Context::CreateTensor(const Shape& shape) {
  return CreateOwnedTensor<Tensor>(Tensor::Kind::Auxiliary, shape);
}

Tensor* Context::CreateInvalidTensor() {
  return CreateOwnedTensor<Tensor>(Tensor::Kind::Invalid, MakeDefaultTensorType(DataType::Invalid));
}

Constant* Context::CreateConstant(const Shape& shape, const void* data) {
  const uint32_t elementSize = GetDataTypeSize(shape.type);
  if (!data || elementSize == 0 || reinterpret_cast<uintptr_t>(data) % elementSize != 0) {
    return nullptr;
  }
  return CreateOwnedTensor<Constant>(shape, data);
}

// Returns a constant whose elements are all `value`. Returns nullptr if an extent is dynamic, if
// the data is too large for a constant, or if FillElements doesn't support the type.
Constant* Context::CreateFilledConstant(const Shape& shape, int32_t value) {
  const auto size = GetDataSize(shape);
  if (!size) return nullptr;
  void* data = Allocate(*size);
  if (!FillElements(shape.type, data, *size, value)) {
    LogError("Invalid data type: {}", shape.type);
    return nullptr;
  }
  return CreateConstant(shape, data);
}

Variable* Context::CreateVariable(const Shape& shape) {
  const auto size = GetDataSize(shape);
  return size ? CreateOwnedTensor<Variable>(shape, Allocate(*size)) : nullptr;
}

// Gives a new layer its kind, its results and its operands, and computes its derived parameters.
void Context::Attach(Layer* layer, LayerKind kind, llvm::ArrayRef<Shape> results,
                     llvm::ArrayRef<Tensor*> inputs) {
  layer->kind_ = kind;
  layer->serial_ = layerCount_++;
  layer->numResults_ = results.size();
  layer->numInputs_ = inputs.size();

  // Make the results and, behind them in the same piece of memory, the links to the operands.
  char* memory = static_cast<char*>(
      Allocate(results.size() * sizeof(OpResult) + inputs.size() * sizeof(InputLink)));
  layer->results_ = reinterpret_cast<OpResult*>(memory);
  for (const Shape& shape : results) {
    new (memory) OpResult(shape, layer);
    memory += sizeof(OpResult);
  }
  layer->inputs_ = reinterpret_cast<InputLink*>(memory);
  for (Tensor* input : inputs) {
    new (memory) InputLink(layer, input);
    memory += sizeof(InputLink);
  }

  layer->DeriveParameters();
}

// Returns a copy of the layer that reads the same tensors, has the same parameters, and computes
// new tensors. Ends the process for kinds that this function can't copy.
LayerPtr<> Context::Clone(const Layer& source) {
  const bool canClone = !source.Is<CustomBase, CompositeLayer, UnknownLayer, OutputLayer>();
  if (!canClone) FailToClone(source);

  // Dispatch casts `source` to the class of its kind, e.g. Conv2DLayer, and passes it to the
  // lambda. CopyWithParameters needs this class, since `Layer` itself doesn't have the parameters.
  const auto operands = GetOperandsInOrder(source);
  LayerPtr<> copy = Dispatch(
      source, [&](const auto& layer) { return CopyWithParameters(*this, layer, operands); });
  copy->origin = source.origin;
  if (const auto* layer = source.As<ControlFlowBase>()) {
    ShareSubgraphs(*layer, *copy->As<ControlFlowBase>());
  }
  return copy;
}

}  // namespace quiren::qir
