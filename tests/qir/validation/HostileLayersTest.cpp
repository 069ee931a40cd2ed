#include <gtest/gtest.h>

#include <array>
#include <bit>
#include <random>

#include "host/platform/LogRecords.h"
#include "qir/GraphBuilder.h"
#include "qir/ShapeDerivation.h"
#include "qir/Validation.h"

namespace quiren::qir {
namespace {

// Makes layers with random operands, results and parameters, as a damaged file or a careless caller
// may bring them.
class LayerMaker {
 public:
  explicit LayerMaker(uint32_t seed) : random_(seed) {}

  // Returns a layer of class T. Where the class allows any number of operands or results, the layer
  // has up to 3.
  template <typename T>
  LayerPtr<T> Make() {
    std::vector<Tensor*> operands(T::kNumInputs == kAnyNumber ? Pick(4) : T::kNumInputs);
    for (Tensor*& operand : operands) operand = MakeTensor();
    std::vector<Shape> results(T::kNumResults == kAnyNumber ? Pick(4) : T::kNumResults);
    for (Shape& result : results) result = Shape(MakeType(), MakeDimensions());
    LayerPtr<T> layer = context_.CreateLayer<T>(results, operands);
    ForEachParameter(*layer, [&](const char*, auto& value) { SetRandomValue(value); });
    return layer;
  }

  Dimensions MakeDimensions() {
    // Mostly four axes, the number that most rules ask for first.
    Dimensions dims;
    for (uint32_t rank = Pick(2) ? 4 : Pick(6); rank != 0; --rank) dims.push_back(MakeNumber());
    return dims;
  }

 private:
  // Returns a random number that is less than `count`.
  uint32_t Pick(uint32_t count) { return random_() % count; }
  // Returns a number from 1 to 4, or less often one of the extreme numbers below.
  uint32_t MakeNumber() {
    constexpr uint32_t kExtremes[] = {0, kDynamic, kDynamic - 1, 0x80000000, 0x7FFFFFFF};
    return Pick(4) ? 1 + Pick(4) : kExtremes[Pick(std::size(kExtremes))];
  }
  DataType MakeType() {
    constexpr DataType kTypes[] = {DataType::Float32, DataType::Int32, DataType::UInt8Asymmetric,
                                   DataType::Boolean, DataType::Raw,   DataType::Invalid};
    return kTypes[Pick(2) ? 0 : Pick(std::size(kTypes))];
  }
  // Returns an operand: nullptr, a tensor without data, or a constant. The rules for some layers
  // read constants, such as the paddings of a PadLayer.
  Tensor* MakeTensor() {
    if (Pick(8) == 0) return nullptr;
    if (Pick(2)) return context_.CreateTensor({MakeType(), MakeDimensions()});
    const uint32_t rows = Pick(3), columns = 1 + Pick(4);
    std::vector<uint32_t> values(std::max(rows, 1u) * columns);
    for (uint32_t& value : values) value = MakeNumber();
    return context_.CreateConstant<uint32_t>(
        {DataType::Int32, rows ? Dimensions{rows, columns} : Dimensions{columns}}, values);
  }

  template <typename T>
  void SetRandomValue(T& value) {
    if constexpr (std::is_same_v<T, bool>) {
      value = Pick(2);
    } else if constexpr (std::is_arithmetic_v<T>) {
      value = static_cast<T>(MakeNumber());
    } else if constexpr (std::is_trivially_copyable_v<T>) {  // records and enumerations
      static_assert(sizeof(T) % sizeof(uint32_t) == 0);
      std::array<uint32_t, sizeof(T) / sizeof(uint32_t)> words;
      for (uint32_t& word : words) word = MakeNumber();
      value = std::bit_cast<T>(words);
    } else if constexpr (!std::is_same_v<T, std::string>) {
      value.resize(Pick(4));
      if constexpr (!std::is_same_v<T, std::vector<uint8_t>>) {
        for (auto& element : value) SetRandomValue(element);
      }
    }
  }

  std::mt19937 random_;
  Context context_;
};

// Makes 100 random layers of the class T. Validates each layer, and derives the shapes of its
// results from random shapes of its operands. Each of the two steps must log an error if it fails,
// and none otherwise.
template <typename T>
void CheckKind() {
  if constexpr (!std::is_same_v<T, CompositeLayer>) {
    LayerMaker maker(/*seed=*/static_cast<uint32_t>(T::kKind));
    host::TakeLogRecords();
    for (int i = 0; i < 100; ++i) {
      const LayerPtr<T> layer = maker.Make<T>();
      const bool isValid = ValidateLayer(*layer);
      EXPECT_EQ(host::TakeLogTexts().empty(), isValid) << layer->GetKindName();
      std::vector<Dimensions> inputs(layer->GetNumInputs());
      for (Dimensions& dims : inputs) dims = maker.MakeDimensions();
      const auto shapes = DeriveOutputShapes(*layer, inputs);
      // Shapes that could be derived may come with a warning, but not with an error.
      const bool isRefused = std::ranges::any_of(
          host::TakeLogTexts(), [](const std::string& text) { return text.starts_with("ERROR"); });
      EXPECT_EQ(isRefused, !shapes) << layer->GetKindName();
      EXPECT_TRUE(!shapes || shapes->size() == layer->GetNumOutputs()) << layer->GetKindName();
    }
  }
}

// LayerKinds.def has a LAYER(...) for each kind of layer, so this calls CheckKind for all of them.
TEST(HostileLayers, AreRefusedWithoutEndingTheProcess) {
#define LAYER(id, name, family, inputs, results, params) CheckKind<name>();
#include "qir/LayerKinds.def"
}

}  // namespace
}  // namespace quiren::qir
