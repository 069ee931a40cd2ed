#include "proprietary/backends/zuna/v3/legalization/LayerFit.h"

#include <llvm/ADT/StringRef.h>

#include "qir/LayerQueries.h"
#include "qir/Layers.h"

namespace quiren::zuna::V3_0 {
namespace {

// Collects the properties of a layer as bytes in a text.
class Description {
 public:
  template <typename T>
  void Add(const T& value) {
    static_assert(std::has_unique_object_representations_v<T> || std::is_floating_point_v<T>);
    text.append(reinterpret_cast<const char*>(&value), sizeof value);
  }
  void Add(const std::string& value) { AddAll(value); }
  template <typename T>
  void Add(const std::vector<T>& values) {
    AddAll(values);
  }

  void Add(const qir::Shape& shape) {
    Add(shape.type);
    AddAll(shape.extents());
    Add(shape.quant.HasVaryingScales());
    Add(shape.quant.HasVaryingOffsets());
  }

  // Adds the parameters that this kind of layer has, such as strides.
  void AddParameters(const qir::Layer& layer) {
    qir::Dispatch(layer, [&](const auto& concrete) {
      std::apply([&](const auto&... parameters) { (Add(parameters), ...); },
                 qir::GetParameters(concrete));
    });
  }

  // A resize can compute only a part of the resized image. For such a layer, adds to the
  // description where this part begins in the input, and how far apart its pixels lie there.
  void AddPartOfImage(const qir::Layer& layer) {
    if (!qir::HasResizeParameter(layer)) return;
    const qir::AnnotationValue* part = layer.annotations.Find(qir::kResizeParameter);
    for (const auto* element : part->elements) Add(element->number);
  }

  // Adds the properties of operand `i` to the description, as far as they decide whether the
  // accelerator can run the layer. The main property is the shape. The values of a constant are
  // only added if they are a parameter, such as axes. For the bias of a convolution, a flag is
  // added: it tells whether the bias has any value other than 0.
  void AddOperand(const qir::Layer& layer, uint32_t i) {
    const qir::Tensor* operand = layer.GetInput(i);
    if (!operand) return Add(uint8_t{0xFF});  // differs from IsConstant() below
    Add(operand->IsConstant());
    Add(operand->shape);
    // For each earlier operand, add to the description whether it is the same tensor as this one.
    for (uint32_t j = 0; j < i; ++j) Add(layer.GetInput(j) == operand);

    const qir::Constant* constant = AsConstant(operand);
    if (!constant) return;
    if (layer.Is<qir::ConvolutionBase>()) {
      constexpr uint32_t kBias = 2;
      if (i == kBias) Add(qir::HasNonZeroData(*constant));
    } else if (IsParameter(layer, *constant) && constant->data) {
      AddAll(llvm::StringRef(static_cast<const char*>(constant->data), constant->size));
    }
  }

  std::string text;

 private:
  // Returns whether a constant operand can be a parameter of the layer, such as axes or boxes.
  // Otherwise it is data with which the layer computes.
  static bool IsParameter(const qir::Layer& layer, const qir::Constant& constant) {
    return constant.shape.type == qir::DataType::Int32 || layer.Is<qir::CropAndResizeLayer>();
  }

  template <typename Values>
  void AddAll(const Values& values) {
    Add(uint32_t(values.size()));
    for (const auto& value : values) Add(value);
  }
};

}  // namespace

// Returns a text with everything about a layer that decides whether it can be compiled. Finding
// that out takes long, so the result is remembered under this text.
std::string DescribeForFit(const qir::Layer& layer) {
  Description description;
  description.Add(layer.GetKind());
  description.AddParameters(layer);
  description.AddPartOfImage(layer);
  for (uint32_t i = 0; i < layer.GetNumInputs(); ++i) description.AddOperand(layer, i);
  for (const qir::OpResult& result : layer.GetOutputs()) description.Add(result.shape);
  return std::move(description.text);
}

}  // namespace quiren::zuna::V3_0
