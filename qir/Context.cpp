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

// Ends the process because the layer can't be copied. The text names the function that would copy a
// layer of this kind, and `reason` stands at its end.
[[noreturn]] void FailToClone(const Layer& layer, const char* reason) {
  LogFatal(
      "quiren::qir::{0} *quiren::qir::{0}::CloneImpl(const quiren::qir::Context &) const"
      " unimplemented {1}",
      layer.GetKindName(), reason);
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

// Returns a constant whose elements are all `value`, or nullptr if its size isn't known or too
// large, or if its elements can't hold an integer.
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
// new tensors. Ends the process for kinds that can't be copied. Dispatch calls the lambda with the
// layer as its own class T, and each `if constexpr` selects what is special for some classes.
LayerPtr<> Context::Clone(const Layer& source) {
  return Dispatch(source, [&]<typename T>(const T& layer) -> LayerPtr<> {
    if constexpr (std::is_base_of_v<CustomBase, T> || std::is_same_v<T, CompositeLayer> ||
                  std::is_same_v<T, UnknownLayer>) {
      // These kinds can't be copied. The message gets the name of the kind in place of a reason.
      FailToClone(layer, layer.GetKindName());
    } else if constexpr (std::is_same_v<T, OutputLayer>) {
      FailToClone(layer, "Invalid operation for OutputLayer");
    } else {
      auto inputs = layer.GetInputTensors();
      if constexpr (std::is_base_of_v<TwoOperandLayer, T>) {
        // A pass can exchange the two operands by changing `firstOperand` and `secondOperand`,
        // which are positions in the list of inputs. The copy's inputs are in the order of the
        // operands.
        inputs = {layer.GetFirstInput(), layer.GetSecondInput()};
      }
      LayerPtr<T> copy = CreateLayer<T>(layer.GetOutputTypes(), inputs);
      GetParameters(*copy) = GetParameters(layer);
      copy->DeriveParameters();
      if constexpr (std::is_base_of_v<ControlFlowBase, T>) ShareSubgraphs(layer, *copy);
      copy->origin = layer.origin;
      return copy;
    }
  });
}

}  // namespace quiren::qir
