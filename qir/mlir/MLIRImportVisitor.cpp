#include "qir/mlir/MLIRImportVisitor.h"

#include <llvm/ADT/MapVector.h>
#include <mlir/Dialect/Func/IR/FuncOps.h>

#include <sstream>

#include "common/Log.h"
#include "qir/Dump.h"
#include "qir/mlir/Ops.h"

namespace quiren::qir {
namespace {

using llvm::StringRef;
using llvm::Twine;

// Creates the attribute for a parameter of a layer, or for the value of an annotation.
class AttributeMaker {
 public:
  explicit AttributeMaker(mlir::MLIRContext& context) : builder_(&context) {}

  mlir::Attribute operator()(bool value) { return builder_.getBoolAttr(value); }
  mlir::Attribute operator()(int32_t value) { return MakeInteger(32, /*isSigned=*/true, value); }
  mlir::Attribute operator()(uint32_t value) { return MakeInteger(32, /*isSigned=*/false, value); }
  mlir::Attribute operator()(float value) { return builder_.getF32FloatAttr(value); }
  mlir::Attribute operator()(double value) { return builder_.getF64FloatAttr(value); }
  mlir::Attribute operator()(const std::string& value) { return builder_.getStringAttr(value); }
  mlir::Attribute operator()(IOLink value) { return Make<mlir::qir::IOLinkAttr>(value); }
  mlir::Attribute operator()(Pitch value) { return Make<mlir::qir::PitchAttr>(value); }
  mlir::Attribute operator()(NNSize value) { return Make<mlir::qir::NNSizeAttr>(value); }
  mlir::Attribute operator()(NNSize3D value) { return Make<mlir::qir::NNSize3DAttr>(value); }
  mlir::Attribute operator()(NNTesseract value) { return Make<mlir::qir::NNTesseractAttr>(value); }
  mlir::Attribute operator()(NNPadding value) { return Make<mlir::qir::NNPaddingAttr>(value); }
  mlir::Attribute operator()(NNPadding3D value) { return Make<mlir::qir::NNPadding3DAttr>(value); }
  mlir::Attribute operator()(NNMultiplier value) {
    return Make<mlir::qir::NNMultiplierAttr>(value);
  }
  template <typename T>
    requires std::is_enum_v<T>  // such as ResizeMode
  mlir::Attribute operator()(T value) {
    return (*this)(static_cast<uint32_t>(value));
  }
  template <typename T>
  mlir::Attribute operator()(const std::vector<T>& values) {
    return builder_.getArrayAttr(llvm::to_vector(llvm::map_range(values, std::ref(*this))));
  }

  // Returns no attribute if `value` is nullptr, or if it is a target, such as NEON.
  mlir::Attribute operator()(const AnnotationValue* value) {
    using enum AnnotationKind;
    if (!value) return {};
    switch (value->kind) {
      case Bool:
        return (*this)(value->integer != 0);
      case Int8:
      case Int16:
      case Int32:
      case Int64:
        // The first argument is the number of bits: 8 for Int8, 16 for Int16, and so on. These
        // kinds follow each other in AnnotationKind.
        return MakeInteger(8 << (int(value->kind) - int(Int8)), /*isSigned=*/true, value->integer);
      case UInt8:
      case UInt16:
      case UInt32:
      case UInt64:
        return MakeInteger(8 << (int(value->kind) - int(UInt8)), /*isSigned=*/false,
                           value->integer);
      case Float64:
        return (*this)(value->number);
      case Target:
        return {};
      case Array: {
        auto elements = llvm::to_vector(llvm::map_range(value->elements, std::ref(*this)));
        llvm::erase(elements, nullptr);
        return builder_.getArrayAttr(elements);
      }
    }
    return {};
  }

 private:
  template <typename T>
  mlir::Attribute Make(const typename T::Record& record) {
    return T::get(builder_.getContext(), record);
  }
  mlir::Attribute MakeInteger(uint32_t bits, bool isSigned, int64_t value) {
    return builder_.getIntegerAttr(builder_.getIntegerType(bits, isSigned),
                                   llvm::APInt(bits, value, isSigned));
  }

  mlir::Builder builder_;
};

// Builds one module, from a graph or from a single layer.
class ModuleImporter {
 public:
  explicit ModuleImporter(mlir::MLIRContext& context)
      : context_(context),
        makeAttribute_(context),
        builder_(&context),
        module_(mlir::ModuleOp::create(builder_.getUnknownLoc(), StringRef("qir.module"))) {}

  mlir::OwningOpRef<mlir::ModuleOp> Import(const Graph& graph) {
    GetOrAddFunction(graph, "graph");

    // The list grows meanwhile: If and While layers add functions for the graphs that they run.
    for (size_t i = 0; i < functions_.size(); ++i) {
      const auto [next, function] = functions_.begin()[i];
      if (!ImportBody(*next, function)) return nullptr;
    }
    return std::move(module_);
  }

  mlir::OwningOpRef<mlir::ModuleOp> Import(const Layer& layer) {
    mlir::func::FuncOp function = AddFunction("layer", {}, {}, {});
    isSingleLayer_ = true;
    BeginBody(function);
    if (!ImportLayer(layer) || entry_->empty()) return nullptr;
    EndBody();
    function.setType(builder_.getFunctionType(entry_->getArgumentTypes(), {}));
    return std::move(module_);
  }

 private:
  mlir::qir::ShapeType GetType(const Tensor& tensor) {
    return mlir::qir::ShapeType::get(&context_, tensor.shape);
  }

  // Adds an attribute for each annotation. The attribute's name is `prefix` and the name of the
  // annotation. Skips annotations whose value is a target, such as NEON: `makeAttribute_` returns
  // no attribute for them.
  void AddAnnotations(const Twine& prefix, const AnnotationList& annotations,
                      mlir::NamedAttrList& attributes) {
    for (const auto& [key, value] : annotations) {
      if (const mlir::Attribute attribute = makeAttribute_(value)) {
        attributes.append(builder_.getStringAttr(prefix + StringRef(*key)), attribute);
      }
    }
  }

  mlir::func::FuncOp AddFunction(const Twine& name, llvm::ArrayRef<mlir::Type> inputs,
                                 llvm::ArrayRef<mlir::NamedAttribute> attributes,
                                 llvm::ArrayRef<mlir::DictionaryAttr> inputAttributes) {
    auto function = mlir::func::FuncOp::create(builder_.getUnknownLoc(), name.str(),
                                               builder_.getFunctionType(inputs, {}), attributes,
                                               inputAttributes);
    module_->push_back(function);
    return function;
  }

  // Returns the function for the graph. If there is none yet, creates it without a body, which
  // Import adds later. The name of a new function is `name` with a number behind it.
  mlir::func::FuncOp GetOrAddFunction(const Graph& graph, StringRef name) {
    const auto found = functions_.find(&graph);
    if (found != functions_.end()) return found->second;

    // Each input of the graph becomes an argument. Its link and its annotations become attributes.
    llvm::SmallVector<mlir::Type, 4> inputs;
    llvm::SmallVector<mlir::DictionaryAttr, 4> inputAttributes;
    for (const Input* input : graph.inputs) {
      mlir::NamedAttrList attributes;
      attributes.append("qir.link", makeAttribute_(input->link));
      AddAnnotations("QIR.Meta.", input->annotations, attributes);
      inputs.push_back(GetType(*input));
      inputAttributes.push_back(attributes.getDictionary(&context_));
    }
    mlir::NamedAttrList attributes;
    AddAnnotations("QIR.Meta.", graph.annotations, attributes);
    const mlir::func::FuncOp function =
        AddFunction(name + Twine(functions_.size()), inputs, attributes, inputAttributes);
    functions_.insert({&graph, function});
    return function;
  }

  void BeginBody(mlir::func::FuncOp function) {
    values_.clear();
    entry_ = function.addEntryBlock();
    builder_.setInsertionPointToEnd(entry_);
  }
  void EndBody() { builder_.create<mlir::func::ReturnOp>(builder_.getUnknownLoc()); }

  // Fills the function with the operations for the layers of the graph. Returns false if a layer
  // can't be imported.
  bool ImportBody(const Graph& graph, mlir::func::FuncOp function) {
    BeginBody(function);
    for (const auto [input, argument] : llvm::zip(graph.inputs, entry_->getArguments())) {
      values_[input] = argument;
    }
    for (const Layer& layer : graph) {
      if (!ImportLayer(layer)) return false;
    }
    EndBody();
    return true;
  }

  mlir::Location GetLocation(const LayerOrigin* origin) {
    if (!origin) return builder_.getUnknownLoc();
    const auto locate = [&](const Twine& name) -> mlir::Location {
      return mlir::NameLoc::get(builder_.getStringAttr(name));
    };
    return builder_.getFusedLoc(
        {locate(Twine(origin->operation)), locate(StringRef(origin->name))});
  }

  // Appends the operation for the layer to the function's body. Skips a layer of a kind that has no
  // operation. Returns false and logs an error if that fails, for example because the layer reads a
  // tensor that wasn't imported.
  bool ImportLayer(const Layer& layer) {
    const auto name = mlir::RegisteredOperationName::lookup(
        (Twine("qir.") + layer.GetKindName()).str(), &context_);
    if (!name) return true;

    // Get the MLIR value for each operand of the layer. The new operation reads these values.
    mlir::OperationState state(GetLocation(layer.origin), *name);
    for (const InputLink& input : layer.GetInputs()) {
      const mlir::Value operand = GetOperand(input.Get());
      if (!operand) return ReportOperand(layer, input.Get());
      state.operands.push_back(operand);
    }

    // The layer's parameters, the graphs that it runs, and its annotations become attributes.
    AddParameters(layer, name->getAttributeNames(), state.attributes);
    if (!isSingleLayer_ && !AddSubgraphs(layer, state.attributes)) return false;
    AddAnnotations("QIR.Meta.", layer.annotations, state.attributes);
    const auto results = layer.GetOutputs();
    for (size_t i = 0; i < results.size(); ++i) {
      state.types.push_back(GetType(results[i]));
      AddAnnotations("QIR.ResultMeta." + Twine(i) + ".", results[i].annotations, state.attributes);
    }

    mlir::Operation* operation = builder_.create(state);
    for (size_t i = 0; i < results.size(); ++i) values_[&results[i]] = operation->getResult(i);
    return true;
  }

  // Adds an attribute for each parameter of the layer that the operation declares.
  void AddParameters(const Layer& layer, llvm::ArrayRef<mlir::StringAttr> declared,
                     mlir::NamedAttrList& attributes) {
    Dispatch(layer, [&](const auto& typed) {
      ForEachParameter(typed, [&](StringRef name, const auto& value) {
        const auto* found = llvm::find(declared, name);
        if (found != declared.end()) attributes.append(*found, makeAttribute_(value));
      });
    });

    // `deconvRate` is the number of zeros between two pixels of the input. The operation has no
    // attribute for it. Instead, its `stride` is `deconvRate` + 1, and not the layer's own stride.
    if (const auto* variant = layer.As<TransposeConv2DVariant>()) {
      const NNSize rate = variant->deconvRate;
      attributes.set("stride", makeAttribute_(NNSize{rate.width + 1, rate.height + 1}));
    }
  }

  // Adds attributes that name the functions of the graphs that an If or While layer runs.
  bool AddSubgraphs(const Layer& layer, mlir::NamedAttrList& attributes) {
    const auto* control = layer.As<ControlFlowBase>();
    if (!control) return true;
    const bool isIf = layer.Is<IfLayer>();
    const auto add = [&](StringRef name, const Graph* graph) {
      if (!graph) {
        LogError("Import {}: it has no '{}' graph", GetLayerBaseLabel(layer), name.str());
        return false;
      }
      attributes.append(name, mlir::SymbolRefAttr::get(GetOrAddFunction(*graph, name)));
      return true;
    };
    return add(isIf ? "then" : "cond", control->subgraphs.first.Get()) &&
           add(isIf ? "else" : "body", control->subgraphs.second.Get());
  }

  // Returns the value of a tensor, or no value if the tensor can't be imported. A constant is added
  // to the function when it is first needed. If a single layer is imported, each operand that isn't
  // constant becomes an argument of the function, even if two operands are the same tensor.
  mlir::Value GetOperand(const Tensor* tensor) {
    if (!tensor || tensor->IsInvalid()) return {};
    if (const mlir::Value value = values_.lookup(tensor)) return value;
    if (const Constant* constant = AsConstant(tensor)) return AddConstant(*constant);
    if (isSingleLayer_) return entry_->addArgument(GetType(*tensor), builder_.getUnknownLoc());
    return {};
  }

  // Adds a constant before all other operations of the function.
  mlir::Value AddConstant(const Constant& constant) {
    if (!constant.data) return {};
    const mlir::OpBuilder::InsertionGuard guard(builder_);
    builder_.setInsertionPointToStart(entry_);
    mlir::OperationState state(builder_.getUnknownLoc(), mlir::qir::ConstOp::getOperationName());
    mlir::qir::ConstOp::build(
        builder_, state, GetType(constant),
        mlir::qir::DataRefAttr::get(
            &context_, {static_cast<const uint8_t*>(constant.data), size_t{constant.size}}));
    AddAnnotations("QIR.Meta.", constant.annotations, state.attributes);
    return values_[&constant] = builder_.create(state)->getResult(0);
  }

  bool ReportOperand(const Layer& layer, const Tensor* tensor) {
    std::ostringstream description;
    if (tensor) PrintTensor(description, *tensor);
    LogError("Import tensor '{}' isn't implemented{}, read by {}",
             GetTensorKindName(tensor ? tensor->GetKind() : Tensor::Kind::Invalid),
             description.str(), GetLayerBaseLabel(layer));
    return false;
  }

  mlir::MLIRContext& context_;
  AttributeMaker makeAttribute_;
  mlir::OpBuilder builder_;
  mlir::OwningOpRef<mlir::ModuleOp> module_;
  llvm::MapVector<const Graph*, mlir::func::FuncOp> functions_;  // in the order of their numbers
  bool isSingleLayer_ = false;

  // The body of the function that is being filled, and the values in it.
  mlir::Block* entry_ = nullptr;
  llvm::DenseMap<const Tensor*, mlir::Value> values_;
};

}  // namespace

mlir::OwningOpRef<mlir::ModuleOp> ImportModule(mlir::MLIRContext& context, const Graph& graph) {
  return ModuleImporter(context).Import(graph);
}

mlir::OwningOpRef<mlir::ModuleOp> ImportLayer(mlir::MLIRContext& context, const Layer& layer) {
  return ModuleImporter(context).Import(layer);
}

}  // namespace quiren::qir
