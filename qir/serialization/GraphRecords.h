#pragma once

#include <map>
#include <span>
#include <string>
#include <tuple>
#include <vector>

#include "qir/Layers.h"
#include "qir/serialization/StoredTypes.h"

// The records that a stored graph consists of. GraphSerializer.cpp writes them,
// GraphDeserializer.cpp reads them.

namespace quiren::qir {

// The version of the stored form. Raise it when that form changes, for example because a layer kind
// gets another parameter. New kinds need no new version, since a library that doesn't know a kind
// refuses the graph anyway.
inline constexpr uint32_t kStoredGraphVersion = 211302;

// Stands for an optional operand that is left out, in place of a tensor's id.
inline constexpr uint64_t kNoTensor = ~uint64_t{0};

// A Shape: extents, element type and quantisation.
struct StoredTensorType {
  struct Head {
    Dimensions dims;
    DataType type = DataType::Invalid;
    QUIREN_STORED(dims, type)
  };
  struct Quant {
    std::vector<float> scales;
    std::vector<int32_t> zeroPoints;
    float scale = 0;        // the first of `scales`
    int32_t zeroPoint = 0;  // the first of `zeroPoints`
    QUIREN_STORED(scales, zeroPoints, scale, zeroPoint)
  };

  Head head;
  Quant quant;
  QUIREN_STORED(head, quant)
};

// The fields that the records of all tensors have.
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

// A tensor that stands for an optional operand that is left out.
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

// The fields that the records of all layers begin with. The parameters of the layer follow.
struct LayerHead {
  std::vector<uint64_t> inputs;         // ids of the operands
  std::vector<uint64_t> outputs;        // ids of the results
  std::vector<StoredTensorType> types;  // of the results
  bool hasOrigin = false;
  uint32_t originId = 0;
  std::string originName;

  // Calls `visit` for each field, to write or to read it.
  //
  // If `hasStoredSize` is true, the lists are stored with their sizes. Otherwise only their
  // elements are stored, and the lists must have the right sizes before the call.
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

// The number of operands and results that a layer kind has.
struct LayerArity {
  uint32_t inputs;
  uint32_t results;
  // Returns true if each stored layer of this kind tells how many operands and results it has,
  // because at least one of these numbers can vary.
  bool HasStoredSize() const { return inputs == kAnyNumber || results == kAnyNumber; }
};
template <typename T>
inline constexpr LayerArity kArity = {T::kNumInputs, T::kNumResults};

// Calls `visit` for each stored parameter of the layer, in the stored order. That is the order in
// LayerKinds.def, except for TransposeConv2DVariant, whose own parameter comes first.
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

// Tells which stored layers belonged to a composite, since composites themselves aren't stored. The
// key is the id of the first result of a composite's first layer, and the value is the number of
// its layers.
using CompositeTable = std::map<uint64_t, uint8_t>;

}  // namespace quiren::qir
