#include <algorithm>

#include "common/Log.h"
#include "qir/LayerQueries.h"
#include "qir/Rewrite.h"
#include "qir/serialization/BinaryReader.h"
#include "qir/serialization/GraphRecords.h"
#include "qir/serialization/GraphSerializer.h"

namespace quiren::qir {
namespace {

using Bytes = std::span<const uint8_t>;
using platforms::LoadedGraph;

// Reads a piece of data that is stored behind its size. Returns the data without the size.
Bytes ReadSized(BinaryReader& reader) { return reader.ReadBytes(reader.Read64()); }

// Fills an empty graph from a section that StoreGraph has written. Its functions return false or
// nullptr if the section is damaged. The caller then drops the graph, which may be incomplete.
class GraphReader {
 public:
  explicit GraphReader(LoadedGraph& loaded)
      : context_(loaded.context), graph_(loaded.graph), tensors_(loaded.tensors) {}

  bool Read(Bytes section) {
    BinaryReader reader(section);
    reader.Read32();  // the version, which the caller has checked
    const Bytes tensors = ReadSized(reader);
    const Bytes layers = ReadSized(reader);
    const Bytes composites = ReadSized(reader);
    return reader.valid() && ReadRecords(tensors, &GraphReader::ReadTensor) &&
           ReadRecords(layers, &GraphReader::ReadLayer) && ReadComposites(composites);
  }

 private:
  // Calls `readRecord` for each record.
  bool ReadRecords(Bytes records, bool (GraphReader::*readRecord)(Bytes)) {
    BinaryReader reader(records);
    while (reader.valid() && !reader.rest().empty()) {
      if (!(this->*readRecord)(ReadSized(reader))) return false;
    }
    return reader.valid();
  }

  bool ReadTensor(Bytes record);
  template <typename T>
  Tensor* ReadTensorBody(BinaryReader& reader);
  Tensor* CreateTensor(const StoredInput& stored);
  Tensor* CreateTensor(const StoredInvalid& stored);
  Tensor* CreateTensor(const StoredData& stored);

  bool ReadLayer(Bytes record);
  template <typename T>
  bool ReadLayer(BinaryReader& reader);
  bool ReadHead(LayerArity arity, BinaryReader& reader, LayerHead& head);
  std::optional<llvm::SmallVector<Tensor*, 4>> FindOperands(const LayerHead& head);
  bool AddLayer(LayerPtr<> layer, const LayerHead& head);
  bool ReadComposites(Bytes table);

  Shape CreateType(const StoredTensorType& stored) {
    const QuantInfo quant(context_.CopyArray<float>(stored.quant.scales),
                          context_.CopyArray<int32_t>(stored.quant.zeroPoints));
    return Shape(stored.head.type, stored.head.dims, quant);
  }

  llvm::SmallVector<Shape, 1> CreateTypes(const LayerHead& head) {
    llvm::SmallVector<Shape, 1> types;
    for (const StoredTensorType& type : head.types) types.push_back(CreateType(type));
    return types;
  }

  Context& context_;
  Graph& graph_;
  std::unordered_map<uint64_t, Tensor*>& tensors_;  // by the ids under which they were stored
};

// Reads a tensor that no layer computes, such as an input or a constant, and adds it to `tensors_`,
// where layers find their operands.
bool GraphReader::ReadTensor(Bytes record) {
  BinaryReader reader(record);
  Tensor* tensor = nullptr;
  switch (static_cast<Tensor::Kind>(reader.Read8())) {
    case Tensor::Kind::Input:
      tensor = ReadTensorBody<StoredInput>(reader);
      break;
    case Tensor::Kind::Invalid:
      tensor = ReadTensorBody<StoredInvalid>(reader);
      break;
    case Tensor::Kind::Constant:
    case Tensor::Kind::Variable:
      tensor = ReadTensorBody<StoredData>(reader);
      break;
    case Tensor::Kind::Auxiliary:
    case Tensor::Kind::OpResult:
      // Ignore tensors of these kinds. Only their kind is stored here, and no id by which a layer
      // could refer to them. The results of layers are read later, together with the layers.
      return true;
  }
  return tensor && tensors_.emplace(tensor->GetId(), tensor).second;
}

template <typename T>
Tensor* GraphReader::ReadTensorBody(BinaryReader& reader) {
  T stored;
  reader.Read(stored);
  return reader.valid() ? CreateTensor(stored) : nullptr;
}

Tensor* GraphReader::CreateTensor(const StoredInput& stored) {
  Input* input = context_.CreateInput(CreateType(stored.core.type), stored.link);
  input->SetId(stored.core.id);
  graph_.inputs.push_back(input);
  return input;
}

Tensor* GraphReader::CreateTensor(const StoredInvalid& stored) {
  Tensor* tensor = context_.CreateInvalidTensor();
  tensor->shape = CreateType(stored.core.type);
  tensor->SetId(stored.core.id);
  return tensor;
}

// Creates a constant or a variable. Returns nullptr if its data doesn't fit its extents, or if it
// is a constant whose elements have no fixed size.
Tensor* GraphReader::CreateTensor(const StoredData& stored) {
  const auto& [core, data] = stored.payload;
  const Shape type = CreateType(core.type);
  const bool isVariable = core.kind == Tensor::Kind::Variable;

  // A variable needs its data. A constant may have none, because StoreGraph doesn't store it.
  if ((isVariable || !data.empty()) && type.GetByteSize64() != data.size()) return nullptr;

  if (isVariable) {
    Variable* variable = context_.CreateVariable(type);
    if (!variable) return nullptr;
    std::copy(data.begin(), data.end(), static_cast<uint8_t*>(variable->data));
    variable->SetId(core.id);
    return variable;
  }

  // CreateConstant refuses nullptr. The copy has an address even if there is no data.
  const auto copy = context_.CopyArray<uint8_t>({data.data(), data.size()});
  Constant* constant = context_.CreateConstant(type, copy.data());
  if (!constant) return nullptr;
  constant->SetId(core.id);

  // If no data was stored, the constant must have none. But CreateConstant has given it the address
  // of `copy`, which is empty, and a size that was computed from its extents.
  if (data.empty()) {
    constant->data = nullptr;
    constant->size = 0;
  }
  return constant;
}

// Returns false if the layer needs operands or results but has none, or if its `axis`, `numGroups`
// or scaling is unusable. Later code indexes or divides by these parameters, and a graph that was
// read from a file isn't validated like one from the caller.
template <typename T>
bool HasUsableParameters(const T& layer) {
  // Kinds that can have any number of operands or results, such as ConcatLayer and SplitLayer, need
  // at least one. Only custom layers may have none.
  if constexpr (!std::is_base_of_v<CustomBase, T>) {
    if (T::kNumInputs == kAnyNumber && layer.GetNumInputs() == 0) return false;
    if (T::kNumResults == kAnyNumber && layer.GetNumOutputs() == 0) return false;
  }

  // Check parameters that only some kinds of layers have. For example, ConcatLayer has `axis`,
  // GroupConv2DLayer has `numGroups`, and ResizeLayer has `heightScaling`.
  if constexpr (requires { layer.axis; }) {
    if (layer.axis >= layer.GetTensorOfAxis()->shape.GetRank()) return false;
  }
  if constexpr (requires { layer.numGroups; }) {
    if (layer.numGroups == 0) return false;
  }
  if constexpr (requires { layer.heightScaling; }) {
    if (layer.heightScaling == 0 || layer.widthScaling == 0) return false;
  }
  return true;
}

// Reads a layer. Its record begins with the kind, which decides how the rest is read.
bool GraphReader::ReadLayer(Bytes record) {
  BinaryReader reader(record);
  const uint16_t kind = reader.Read16();
  reader.SkipFieldHeader();
  switch (static_cast<LayerKind>(kind)) {
#define LAYER(id, name, family, inputs, results, params) \
  case LayerKind::name:                                  \
    return ReadLayer<name>(reader);
#include "qir/LayerKinds.def"
  }
  return false;
}

// Logs an error for an If or While layer, because these can be neither stored nor read. The message
// begins with the name of a function that doesn't exist.
void LogNotReadable(LayerKind kind) {
  LogError(
      "static quiren::qir::{0} *quiren::qir::{0}::DeserializeImpl(const quiren::qir::Context &, "
      "const quiren::qir::TensorMap &, const quiren::qir::{0}::SerializedData &) unimplemented "
      "{0} (de)serialization not supported",
      GetLayerKindName(kind));
}

// Reads the rest of a layer of the kind T: its operands, results, origin and parameters. Adds the
// layer to the graph.
template <typename T>
bool GraphReader::ReadLayer(BinaryReader& reader) {
  if constexpr (std::is_same_v<T, CompositeLayer>) {
    // Composites aren't stored as layers. ReadComposites makes them from a table.
    LogError("CompositeLayer deserialization does not rely on this method.");
    return false;
  } else if constexpr (std::is_base_of_v<ControlFlowBase, T>) {
    // If and While layers can be neither stored nor read.
    LogNotReadable(T::kKind);
    return false;
  } else {
    // Read what all kinds have in common, and find the operands among the tensors that were read
    // before.
    LayerHead head;
    if (!ReadHead(kArity<T>, reader, head)) return false;
    const auto operands = FindOperands(head);
    if (!operands) return false;
    LayerPtr<T> layer = context_.CreateLayer<T>(CreateTypes(head), *operands);
    if (llvm::is_contained(*operands, nullptr) && !MayLeaveOutInputs(*layer)) return false;

    // Read the layer's parameters, and compute those that aren't stored.
    VisitStoredParameters(*layer, [&reader](auto& field) { reader.Read(field); });
    layer->DeriveParameters();
    return reader.valid() && HasUsableParameters(*layer) && AddLayer(std::move(layer), head);
  }
}

// Reads the part of a layer's record that all kinds have in common. `arity` tells how many operands
// and results a layer of this kind has. Returns false if the record has another number of them, or
// is damaged.
bool GraphReader::ReadHead(LayerArity arity, BinaryReader& reader, LayerHead& head) {
  // If the kind has a fixed number of operands and results, the sizes of the lists aren't stored.
  // So set them here.
  if (!arity.HasStoredSize()) {
    head.inputs.resize(arity.inputs);
    head.outputs.resize(arity.results);
    head.types.resize(arity.results);
  }

  // Read all fields of `head`, and the sizes of its lists if they are stored.
  head.VisitFields(arity.HasStoredSize(), [&reader](auto& field) { reader.Read(field); });
  const auto fits = [](size_t count, uint32_t expected) {
    return expected == kAnyNumber || count == expected;
  };
  return reader.valid() && fits(head.inputs.size(), arity.inputs) &&
         fits(head.outputs.size(), arity.results) && head.types.size() == head.outputs.size();
}

// Returns the tensors that a layer reads, with nullptr for each kNoTensor. Returns std::nullopt if
// the layer refers to a tensor that hasn't been read.
std::optional<llvm::SmallVector<Tensor*, 4>> GraphReader::FindOperands(const LayerHead& head) {
  llvm::SmallVector<Tensor*, 4> operands;
  for (uint64_t id : head.inputs) {
    if (id == kNoTensor) {
      operands.push_back(nullptr);
      continue;
    }
    const auto tensor = tensors_.find(id);
    if (tensor == tensors_.end()) return std::nullopt;
    operands.push_back(tensor->second);
  }
  return operands;
}

// Adds a layer to the graph, and its results to `tensors_`, where later layers find their operands.
// Returns false if another tensor has the id of a result.
bool GraphReader::AddLayer(LayerPtr<> layer, const LayerHead& head) {
  for (size_t i = 0; i < head.outputs.size(); ++i) {
    layer->GetOutput(i)->SetId(head.outputs[i]);
    if (!tensors_.emplace(head.outputs[i], layer->GetOutput(i)).second) return false;
  }
  if (head.hasOrigin) layer->origin = context_.CreateOrigin(head.originId, head.originName);
  Layer* added = graph_.PushBack(std::move(layer));
  if (auto* output = added->As<OutputLayer>()) graph_.outputs.push_back(output);
  return true;
}

// The layers of composites are stored one by one. This function groups them again. `bytes` holds a
// table of the outermost composites. It has the number of layers in each composite, by the id of
// the first layer's result.
bool GraphReader::ReadComposites(Bytes bytes) {
  const auto table = FromBytes<CompositeTable>(bytes);
  if (!table) return false;
  for (auto layer = graph_.begin(); layer != graph_.end();) {
    const auto entry =
        layer->GetNumOutputs() == 0 ? table->end() : table->find(layer->GetOutput()->GetId());
    if (entry == table->end()) {
      ++layer;
      continue;
    }

    // `layer` is the first of `numLayers` layers that belonged to a composite. Create a composite
    // and move these layers into it.
    const uint32_t numLayers = entry->second;
    if (numLayers == 0) return false;  // the table is damaged
    auto* composite = graph_.InsertBefore(layer, context_.CreateLayer<CompositeLayer>({}, {}));
    LayerList& layers = composite->layers;
    for (uint32_t i = 0; i < numLayers; ++i) {
      if (layer == graph_.end()) return false;
      layers.MoveBefore(layers.end(), graph_, &*layer++);
    }
    SetBackPointers(*composite);
  }
  return true;
}

// Returns nullptr and logs an error if the section is damaged or of another version.
std::unique_ptr<LoadedGraph> ReadGraph(Bytes section) {
  auto loaded = std::make_unique<LoadedGraph>();
  const uint32_t version = BinaryReader(section).Read32();
  if (version != kStoredGraphVersion || !GraphReader(*loaded).Read(section)) {
    LogError("Fail to deserialize QIR graph (version: {})", version);
    return nullptr;
  }
  return loaded;
}

}  // namespace

void DeserializeGraph(platforms::LoadedSections& sections, const SectionRecord& section) {
  if (section.GetTag() == SectionRecord::kGraph) {
    sections.mGraph = ReadGraph(section.mData);
  } else if (section.GetTag() == SectionRecord::kOpOrigins) {
    sections.mOpOrigins = FromBytes<platforms::OpOriginMap>(section.mData);
  }
}

}  // namespace quiren::qir
