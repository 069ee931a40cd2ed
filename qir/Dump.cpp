#include "qir/Dump.h"

#include <fmt/format.h>

#include <algorithm>

#include "qir/Float16.h"
#include "qir/Layers.h"
#include "qir/Operands.h"

namespace quiren::qir {
namespace {

constexpr const char* kIndent = "            ";

// Prints the scales or the zero points of a tensor. If `varying` is false, all channels have the
// same one, which is printed behind `name`: " scale:0.5". Otherwise the values of all channels get
// a line of their own: "Per-channel Scale:0.5,0.25", where `channelName` is "Scale".
template <typename T>
void PrintQuantValues(std::ostream& os, const char* name, const char* channelName, bool varying,
                      llvm::ArrayRef<T> values) {
  if (!varying) {
    os << " " << name << ":" << values[0];
    return;
  }
  os << "\n" << kIndent << "Per-channel " << channelName << ":";
  const char* separator = "";
  for (T value : values) {
    os << separator << value;
    separator = ",";
  }
}

template <typename T, typename Convert>
void PrintElements(std::ostream& os, const Constant& constant, Convert convert) {
  for (T value : constant.GetValues<T>()) os << convert(value) << " ";
}

template <typename T>
void PrintElements(std::ostream& os, const Constant& constant) {
  PrintElements<T>(os, constant, [](T value) { return value; });
}

template <typename T>
void PrintParameter(std::ostream& os, std::string_view name, const T& value) {
  os << "  " << name << ": " << fmt::format("{}", value) << "\n";
}

template <typename T>
void PrintParameter(std::ostream& os, std::string_view name, const std::vector<T>& values) {
  constexpr size_t kMaxPrinted = 257;
  os << "  " << name << ": {";
  for (size_t i = 0; i < std::min(values.size(), kMaxPrinted); ++i) {
    os << (i == 0 ? "" : ", ") << values[i];
  }
  os << (values.size() >= kMaxPrinted ? " ... <other elements>" : "") << "}\n";
}

// Some layers have an operand 1 that is like a parameter, such as the axes of a reduction. Returns
// the name under which PrintValueOperand prints its values, or nullptr for kinds of layers for
// which that function prints nothing.
const char* GetValueOperandName(LayerKind kind) {
  switch (kind) {
    case LayerKind::L2NormLayer:
    case LayerKind::ReverseLayer:
    case LayerKind::ReduceAnyLayer:
    case LayerKind::ReduceMaxLayer:
    case LayerKind::ReduceMinLayer:
    case LayerKind::MeanLayer:
    case LayerKind::SumLayer:
      return "axis";
    case LayerKind::MirrorPadLayer:
    case LayerKind::PadLayer:
    case LayerKind::RepeatPadLayer:
      return "paddings";
    case LayerKind::PowLayer:
      return "exp";
    case LayerKind::SliceLayer:
    case LayerKind::StridedSliceLayer:
      return "begin";
    case LayerKind::TransposeLayer:
      return "perm";
    case LayerKind::TopKLayer:
      return "k";
    default:
      return nullptr;
  }
}

// Prints layers and numbers them.
class LayerPrinter {
 public:
  explicit LayerPrinter(std::ostream& os) : os_(os) {}

  // Prints the layer's number and label, and then its operands, results and parameters. For the
  // family ElementWiseBase, the three tensors have the names "input1", "input2" and "output".
  void Print(const Layer& layer) {
    os_ << "QIR[" << counter_++ << "]: " << GetLayerLabel(layer) << "\n";
    if (const auto* elementWise = layer.As<ElementWiseBase>()) {
      PrintNamedTensor("input1", elementWise->GetFirstInput());
      PrintNamedTensor("input2", elementWise->GetSecondInput());
      PrintNamedTensor("output", layer.GetOutput());
      os_ << "\n";
      return;
    }
    os_ << "  input ->\n";
    for (const InputLink& input : layer.GetInputs()) PrintOperand(input.Get());
    if (layer.GetNumOutputs() != 0) os_ << "  output ->\n";
    for (const OpResult& result : layer.GetOutputs()) PrintOperand(&result);

    Dispatch(layer, [&](const auto& concrete) { PrintParameters(concrete); });
  }

 private:
  // `tensor` can be nullptr, for an operand that is left out.
  void PrintTensorOrNone(const Tensor* tensor) {
    os_ << kIndent;
    if (tensor) {
      PrintTensor(os_, *tensor);
    } else {
      os_ << "<none>";
    }
    os_ << "\n";
  }

  void PrintOperand(const Tensor* tensor) {
    PrintTensorOrNone(tensor);
    os_ << "\n";
  }

  void PrintNamedTensor(const char* name, const Tensor* tensor) {
    os_ << "  " << name << " ->\n";
    PrintTensorOrNone(tensor);
  }

  // Prints the values of operand 1 if it is constant and GetValueOperandName has a name for it.
  void PrintValueOperand(const Layer& layer) {
    const char* name = GetValueOperandName(layer.GetKind());
    const Constant* values = name ? AsConstant(layer.GetInput(1)) : nullptr;
    if (values) PrintConstantValues(os_ << "  " << name << ":", *values) << "\n";
  }

  // Prints the parameters of a layer, one a line. Some kinds of layers have a function
  // PrintParameters of their own below.
  template <typename T>
  void PrintParameters(const T& layer) {
    if constexpr (std::is_same_v<T, MirrorPadLayer>) PrintValueOperand(layer);
    ForEachParameter(
        layer, [&](const char* name, const auto& value) { PrintParameter(os_, name, value); });
    if constexpr (!std::is_same_v<T, MirrorPadLayer>) PrintValueOperand(layer);
    os_ << "\n";
  }

  void PrintParameters(const IfLayer&) {}
  void PrintParameters(const WhileLayer&) {}

  void PrintParameters(const OutputLayer& layer) {
    PrintParameter(os_, "IO index", layer.link);
    os_ << "\n";
  }

  void PrintCustom(const CustomBase& layer) {
    PrintParameter(os_, "Op Name", layer.opName);
    PrintParameter(os_, "Vendor Name", layer.vendorName);
    os_ << "\n";
  }
  void PrintParameters(const BackendCustomLayer& layer) { PrintCustom(layer); }
  void PrintParameters(const CommonCustomLayer& layer) { PrintCustom(layer); }
  void PrintParameters(const CVCommonLayer& layer) { PrintCustom(layer); }

  // Boxes and their indexes are printed as values if these are known 32-bit numbers, else as
  // tensors.
  void PrintParameters(const CropAndResizeLayer& layer) {
    constexpr size_t kCoordinates = 4;  // of a box
    const Tensor *boxTensor = layer.GetInput(1), *indexTensor = layer.GetInput(2);
    os_ << "  mode -> " << layer.mode << "\n";

    const auto boxes = GetConstantValues<float>(boxTensor);
    if (!boxes.empty() || (AsConstant(boxTensor) && HasNoElements(*boxTensor))) {
      os_ << "  number of boxes: " << boxes.size() / kCoordinates << "\n  box: [[ ";
      for (size_t i = 0; i + kCoordinates <= boxes.size(); i += kCoordinates) {
        for (float value : boxes.slice(i, kCoordinates)) os_ << value << " ";
        os_ << "], [";
      }
      os_ << "]]\n";
    } else {
      PrintOperand(boxTensor);
    }

    const auto indexes = GetConstantValues<int32_t>(indexTensor);
    if (!indexes.empty()) {
      os_ << "  box index: [ ";
      for (int32_t index : indexes) os_ << index << " ";
      os_ << "]\n";
    } else {
      PrintOperand(indexTensor);
    }
    os_ << "  extrapolation value: " << layer.extrapolationValue << "\n";
  }

  // Prints the block size, height first, if it is known. Prints the paddings as values if they are
  // known, else as a tensor.
  void PrintParameters(const SpaceToBatchLayer& layer) {
    const auto block = GetConstantValues<int32_t>(layer.GetInput(operands::kBlockSize));
    if (block.size() >= 2) os_ << "  block size: [" << block[0] << ", " << block[1] << "]\n";
    const auto paddings = GetConstantValues<int32_t>(layer.GetInput(operands::kBlockPaddings));
    if (paddings.size() >= 4) {
      os_ << "  Paddings[top, bottom][left, right] :[" << paddings[0] << ", " << paddings[1] << "]["
          << paddings[2] << ", " << paddings[3] << "]\n";
    } else {
      PrintOperand(layer.GetInput(operands::kBlockPaddings));
    }
  }

  void PrintParameters(const CompositeLayer& layer) {
    const std::string line(80, '-');
    os_ << "  size -> " << layer.layers.size() << "\n\n"
        << line << "\n  [Sub-layers begin]\n"
        << line << "\n";
    PrintGraphLayers(layer.layers, os_);
    os_ << line << "\n  [Sub-layers end]\n" << line << "\n\n";
  }

  static bool HasNoElements(const Tensor& tensor) { return tensor.shape.GetNumElements() == 0; }

  std::ostream& os_;
  uint32_t counter_ = 0;  // number of layers printed so far
};

}  // namespace

std::string GetLayerBaseLabel(const Layer& layer) {
  std::string label = layer.GetKindName();
  if (!layer.origin) return label;
  label += layer.origin->operation == LayerOrigin::kUnknown
               ? "<Unknown>"
               : fmt::format("<{}>", layer.origin->operation);
  if (!layer.origin->name.empty()) label += fmt::format("{{{}}}", layer.origin->name);
  return label;
}

std::string GetLayerLabel(const Layer& layer) {
  std::string label = GetLayerBaseLabel(layer);
  if (const auto* composite = layer.As<CompositeLayer>()) {
    label += ":";
    for (const Layer& part : composite->layers) label += " " + GetLayerBaseLabel(part);
  }
  return label;
}

const char* GetTensorKindName(Tensor::Kind kind) {
  static constexpr const char* kNames[] = {"Auxiliary", "Input",    "Invalid",
                                           "OpResult",  "Constant", "Variable"};
  return kNames[static_cast<uint8_t>(kind)];
}

// Prints a tensor, for example:
//   [Conv2DLayer<12>:0 TensorId: 40]      the layer that computes the tensor, or the tensor's kind
//   UInt8-Asymmetric<1 x 8 x 8 x 3> scale:0.5 offset:128
std::ostream& PrintTensor(std::ostream& os, const Tensor& tensor) {
  os << "[";
  if (const Layer* producer = tensor.GetProducer()) {
    os << GetLayerBaseLabel(*producer) << ":" << tensor.GetOutputIndex();
  } else {
    os << GetTensorKindName(tensor.GetKind());
    if (tensor.IsInput()) os << ":" << static_cast<const Input&>(tensor).link;
  }
  os << " TensorId: " << tensor.GetId() << "]\n" << kIndent;

  const Shape& shape = tensor.shape;
  if (BaseType(shape.type) == DataType::Invalid) return os << "<invalid>";
  os << shape.type << shape.dims();
  if (shape.IsQuantized()) {
    const QuantInfo& quant = shape.quant;
    PrintQuantValues(os, "scale", "Scale", quant.HasVaryingScales(), quant.GetScales());
    PrintQuantValues(os, "offset", "Offset", quant.HasVaryingOffsets(), quant.GetZeroPoints());
  }
  return os;
}

// Prints the elements of a constant between brackets, or none if it has no data. Elements of the
// types Int8, Float16, Float32 and Double are printed as the numbers that they hold. Of all others,
// also signed and quantised ones, the bits are printed, as an unsigned integer: -1 of the type
// Int32 becomes 4294967295.
std::ostream& PrintConstantValues(std::ostream& os, const Constant& constant) {
  os << "[";
  const DataType type = constant.shape.type;
  if (type == DataType::Int8) {
    PrintElements<int8_t>(os, constant, [](int8_t value) { return int{value}; });
  } else if (type == DataType::Float16) {
    PrintElements<uint16_t>(os, constant, Float16::ToFloat);
  } else if (type == DataType::Float32) {
    PrintElements<float>(os, constant);
  } else if (type == DataType::Double) {
    PrintElements<double>(os, constant);
  } else {
    // For all other types, print the bits of each element as an unsigned integer of its size.
    switch (GetDataTypeSize(type)) {
      case 1:
        PrintElements<uint8_t>(os, constant, [](uint8_t value) { return int{value}; });
        break;
      case 2:
        PrintElements<uint16_t>(os, constant);
        break;
      case 4:
        PrintElements<uint32_t>(os, constant);
        break;
      case 8:
        PrintElements<uint64_t>(os, constant);
        break;
      default:
        os << "Printer for this data type is not implemented";
    }
  }
  return os << "]";
}

std::ostream& PrintLayerAttributes(std::ostream& os, const Layer& layer) {
  LayerPrinter(os).Print(layer);
  return os;
}

std::ostream& PrintGraphLayers(const LayerList& layers, std::ostream& os) {
  LayerPrinter printer(os);
  for (const Layer& layer : layers) printer.Print(layer);
  return os;
}

}  // namespace quiren::qir
