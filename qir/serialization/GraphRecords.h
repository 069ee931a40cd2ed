#pragma once

#include <map>
#include <span>
#include <string>
#include <tuple>
#include <vector>

#include "qir/Layers.h"
#include "qir/serialization/StoredTypes.h"

// The records of a stored graph. Writer and reader walk the same lists.

namespace quiren::qir {

// To be raised when the parameters of a kind change. A library that doesn't know a kind refuses the
// graph anyway.
inline constexpr uint32_t kStoredGraphVersion = 211302;

// What a record has in place of the id of an operand that is left out.
inline constexpr uint64_t kNoTensor = ~uint64_t{0};

struct StoredTensorType {
  struct Head {
    Dimensions dims;
    DataType type = DataType::Invalid;
    QUIREN_STORED(dims, type)
  };
  struct Quant {
    std::vector<float> scales;
    std::vector<int32_t> zeroPoints;
    float scale = 0;
    int32_t zeroPoint = 0;
    QUIREN_STORED(scales, zeroPoints, scale, zeroPoint)
  };

  Head head;
  Quant quant;
  QUIREN_STORED(head, quant)
};

struct TensorCore {
  StoredTensorType type;
  Tensor::Kind kind = Tensor::Kind::Auxiliary;
  uint64_t id = 0;
  QUIREN_STORED(type, kind, id)
};

struct StoredInput {
  TensorCore core;
  IOLink link;
  QUIREN_STORED(core, link)
};

struct StoredInvalid {
  TensorCore core;
  QUIREN_STORED(core)
};

// A constant or a variable.
struct StoredData {
  struct Payload {
    TensorCore core;
    std::span<const uint8_t> data;
    QUIREN_STORED(core, data)
  };

  Payload payload;
  QUIREN_STORED(payload)
};

// What the record of every layer begins with; its parameters follow.
struct LayerHead {
  std::vector<uint64_t> inputs;
  std::vector<uint64_t> outputs;
  std::vector<StoredTensorType> types;  // of the outputs
  bool hasOrigin = false;
  uint32_t originId = 0;
  std::string originName;

  // The lists must have their size already, unless they are stored with it.
  template <typename F>
  void VisitFields(bool hasStoredSize, F&& visit) {
    if (hasStoredSize) {
      visit(inputs);
      visit(outputs);
      visit(types);
    } else {
      for (uint64_t& input : inputs) visit(input);
      for (uint64_t& output : outputs) visit(output);
      for (StoredTensorType& type : types) visit(type);
    }
    visit(hasOrigin);
    visit(originId);
    visit(originName);
  }
};

// How many operands and results a kind has, for code that is the same for all kinds.
struct LayerArity {
  uint32_t inputs;
  uint32_t results;
  bool HasStoredSize() const { return inputs == kAnyNumber || results == kAnyNumber; }
};
template <typename T>
inline constexpr LayerArity kArity = {T::kNumInputs, T::kNumResults};

// The parameters of a layer in their stored order, which is the catalogue's but for one kind.
template <typename T, typename F>
void VisitStoredParameters(T& layer, F&& visit) {
  if constexpr (std::is_same_v<std::remove_const_t<T>, TransposeConv2DVariant>) {
    visit(layer.deconvRate);
    VisitStoredParameters(
        static_cast<std::conditional_t<std::is_const_v<T>, const Conv2DBase, Conv2DBase>&>(layer),
        visit);
  } else {
    std::apply([&](auto&... parameter) { (visit(parameter), ...); }, GetParameters(layer));
  }
}

// The layers of a composite are stored in its place. This tells where one began, by the first
// result of its first layer, and how many layers it had.
using CompositeTable = std::map<uint64_t, uint8_t>;

}  // namespace quiren::qir
