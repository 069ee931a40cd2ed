#include "qir/serialization/GraphSerializer.h"

#include <cstring>

#include "common/Log.h"
#include "qir/LayerQueries.h"
#include "qir/serialization/BlockStreamWriter.h"
#include "qir/serialization/GraphRecords.h"

namespace quiren::qir {
namespace {

using Bytes = std::vector<uint8_t>;

// Calls `write`, which appends bytes to `out`, and stores their number in front of them. A reader
// can then find what follows these bytes.
template <typename F>
void WriteSized(Bytes& out, F&& write) {
  const size_t start = out.size() + sizeof(uint64_t);
  out.resize(start);
  write();
  const uint64_t size = out.size() - start;
  std::memcpy(&out[start - sizeof(size)], &size, sizeof(size));
}

StoredTensorType DescribeType(const Shape& shape) {
  return {{shape.dims(), shape.type},
          {shape.quant.GetScales().vec(), shape.quant.GetZeroPoints().vec(), shape.GetScale(),
           shape.GetZeroPoint()}};
}

TensorCore DescribeTensor(const Tensor& tensor) {
  return {DescribeType(tensor.shape), tensor.GetKind(), tensor.GetId()};
}

// Writes the part of a layer's record that all kinds have in common: its operands, results and
// origin.
void WriteHead(const Layer& layer, LayerArity arity, BlockStreamWriter& writer) {
  LayerHead head;
  for (const InputLink& input : layer.GetInputs()) {
    head.inputs.push_back(input.Get() ? input.Get()->GetId() : kNoTensor);
  }

  // A pass can exchange the operands of, say, a subtraction without moving its inputs. Then
  // `firstOperand` is 1, that is, input 1 is the first operand. `firstOperand` isn't stored, so
  // store input 1 before input 0.
  if (const auto* pair = layer.As<TwoOperandLayer>(); pair && pair->firstOperand != 0) {
    std::swap(head.inputs[0], head.inputs[1]);
  }
  for (const OpResult& output : layer.GetOutputs()) {
    head.outputs.push_back(output.GetId());
    head.types.push_back(DescribeType(output.shape));
  }
  if (layer.origin) {
    head.hasOrigin = true;
    head.originId = layer.origin->operation;
    head.originName = layer.origin->name;
  }

  // Write all fields. The sizes of the lists are left out if all layers of the kind have the same
  // number of operands and results, since the reader knows them then.
  const bool writeListSizes = arity.HasStoredSize();
  head.VisitFields(writeListSizes, [&writer](const auto& field) { writer.Write(field); });
}

// Counts the layers in a composite, at any depth. Any other layer counts as one.
size_t CountLayers(const Layer& layer) {
  const auto* composite = layer.As<CompositeLayer>();
  if (!composite) return 1;
  size_t count = 0;
  for (const Layer& inner : composite->layers) count += CountLayers(inner);
  return count;
}

const Layer* FindFirstLayer(const Layer& layer) {
  const auto* composite = layer.As<CompositeLayer>();
  if (!composite) return &layer;
  return composite->layers.empty() ? nullptr : FindFirstLayer(composite->layers.front());
}

// Lists the outermost composites of a graph. A composite itself isn't stored: its layers are stored
// like all other layers of the graph. The table tells the reader which layers to group again.
CompositeTable ListComposites(const Graph& graph) {
  CompositeTable table;
  for (const Layer& layer : graph) {
    if (!layer.Is<CompositeLayer>()) continue;
    const Layer* first = FindFirstLayer(layer);
    const size_t count = CountLayers(layer);
    // The table can't describe a composite whose first layer has no result, or one with more than
    // 255 layers. When the graph is loaded, the layers of such a composite aren't grouped.
    if (!first || first->GetNumOutputs() == 0 || count > UINT8_MAX) continue;
    table[first->GetOutput()->GetId()] = count;
  }
  return table;
}

// Appends the record of a layer that isn't a composite: its size, its kind, what all layers have in
// common, and its parameters.
template <typename T>
void AppendLayerRecord(const T& layer, Bytes& out) {
  WriteSized(out, [&] {
    BlockStreamWriter writer(out);
    writer.WriteU16(static_cast<uint16_t>(T::kKind));

    // The rest is stored as structs are: in a block, which begins with its own length.
    writer.BeginBlock();
    WriteHead(layer, kArity<T>, writer);
    VisitStoredParameters(layer, [&writer](const auto& field) { writer.Write(field); });
    writer.EndBlock();
  });
}

}  // namespace

// Appends the stored form of a layer to `out`. For a composite, these are the records of the layers
// in it. Returns false for an If or While layer, which can't be stored.
bool SerializeLayer(const Layer& layer, Bytes& out) {
  return Dispatch(layer, [&out]<typename T>(const T& concrete) {
    if constexpr (std::is_same_v<T, CompositeLayer>) {
      for (const Layer& inner : concrete.layers) {
        if (!SerializeLayer(inner, out)) return false;
      }
    } else if constexpr (std::is_base_of_v<ControlFlowBase, T>) {
      LogError("{} cannot be serialized currently", concrete.GetKindName());
      return false;
    } else {
      AppendLayerRecord(concrete, out);
    }
    return true;
  });
}

// Appends the stored form of a tensor to `out`: its size, its kind, and the record for this kind.
// The format leaves out the data of constants, but not that of variables.
void SerializeTensor(const Tensor& tensor, Bytes& out) {
  WriteSized(out, [&] {
    BlockStreamWriter writer(out);
    writer.WriteU8(static_cast<uint8_t>(tensor.GetKind()));
    const TensorCore core = DescribeTensor(tensor);
    switch (tensor.GetKind()) {
      case Tensor::Kind::Input:
        return writer.Write(StoredInput{core, static_cast<const Input&>(tensor).link});
      case Tensor::Kind::Invalid:
        return writer.Write(StoredInvalid{core});
      case Tensor::Kind::Constant:
        return writer.Write(StoredData{{core, /*data=*/{}}});
      case Tensor::Kind::Variable: {
        const auto& variable = static_cast<const Variable&>(tensor);
        const auto* data = static_cast<const uint8_t*>(variable.data);
        return writer.Write(StoredData{{core, /*data=*/{data, variable.size}}});
      }
      case Tensor::Kind::Auxiliary:
      case Tensor::Kind::OpResult:
        return;  // there is no record for these kinds
    }
  });
}

// Returns a section with the stored form of the graph: its tensors, its layers, and which of these
// belong to composites. Returns std::nullopt if a layer can't be stored.
std::optional<SectionRecord> StoreGraph(const Graph& graph) {
  Bytes bytes;
  BlockStreamWriter(bytes).WriteU32(kStoredGraphVersion);

  // Write the tensors that layers read but no layer computes, such as inputs and constants. The
  // results of layers are written with the layers.
  const std::vector<Tensor*> tensors = CollectNonResultInputs(graph);
  WriteSized(bytes, [&] {
    for (const Tensor* tensor : tensors) SerializeTensor(*tensor, bytes);
  });

  bool areAllStored = true;
  WriteSized(bytes, [&] {
    for (const Layer& layer : graph) {
      areAllStored = SerializeLayer(layer, bytes);
      if (!areAllStored) return;
    }
  });
  if (!areAllStored) return std::nullopt;

  const CompositeTable composites = ListComposites(graph);
  WriteSized(bytes, [&] { BlockStreamWriter(bytes).Write(composites); });
  return SectionRecord(SectionRecord::kGraph, std::move(bytes));
}

bool SerializeGraph(dla::CompiledResult& result, const Graph& graph) {
  if (result.HasSection(SectionRecord::kGraph)) return true;
  std::optional<SectionRecord> section = StoreGraph(graph);
  if (section) result.mRawSections.push_back(std::move(*section));
  return section.has_value();
}

}  // namespace quiren::qir
