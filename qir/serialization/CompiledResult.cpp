#include "qir/serialization/CompiledResult.h"

#include <algorithm>
#include <unordered_map>

#include "common/Log.h"
#include "qir/ShapeDerivation.h"
#include "qir/serialization/LoadedSections.h"

namespace quiren::dla {
namespace {

// Appends those entries of a compiled result's inputs, or outputs, that are inputs or outputs of
// the whole graph.
void MergeFrontendLinks(IOMapData& destination, const IOOpndMap& source) {
  for (const auto& [link, entries] : source) {
    if (IsTransitLink(link)) continue;
    const auto index = static_cast<uint32_t>(link);  // the lower half
    if (index >= destination.mData.size()) destination.mData.resize(size_t{index} + 1);
    for (IOEntry entry : entries) {
      if (entry.IsUnread()) entry.mCompiledResultIdx = IOEntry::kNoResult;
      destination.mData[index].push_back(entry);
    }
  }
}

// Adds an entry for the tensor, unless the link has one already.
void AddOperand(IOOpndMap& operands, qir::IOLink link, const qir::Tensor& tensor) {
  std::vector<IOEntry>& entries = operands[link.GetKey()];
  if (std::ranges::find(entries, tensor.GetId(), &IOEntry::mId) != entries.end()) return;
  entries.push_back({.mId = tensor.GetId(), .mAttrs = tensor.uses.empty() ? IOEntry::kUnread : 0});
}

// The extents of tensors in the current inference, by the tensors' ids.
using ExtentsById = std::unordered_map<uint64_t, qir::Dimensions>;

// Returns the extents of the layer's operands in the current inference. Tensors that aren't in
// `known`, such as constants, have the extents that were stored with them.
llvm::SmallVector<qir::Dimensions, 4> GetOperandExtents(const qir::Layer& layer,
                                                        const ExtentsById& known) {
  llvm::SmallVector<qir::Dimensions, 4> operands;
  for (const qir::Tensor* tensor : layer.GetInputTensors()) {
    qir::Dimensions& dims = operands.emplace_back();
    if (!tensor) continue;  // an optional operand that is left out
    const auto found = known.find(tensor->GetId());
    dims = found == known.end() ? tensor->shape.dims() : found->second;
  }
  return operands;
}

}  // namespace

CompiledResult::CompiledResult() = default;

CompiledResult::CompiledResult(compiler::TargetId::Kind targetKind, BindingList bindings,
                               MemoryMap memoryMap, IOOpndToTensorMap operands, uint64_t codeObjId)
    : CompiledResult(targetKind, {}, std::move(memoryMap), std::move(operands)) {
  mCodeInfoTable.push_back({codeObjId, std::move(bindings)});
}

CompiledResult::CompiledResult(compiler::TargetId::Kind targetKind, std::vector<CodeInfo> code,
                               MemoryMap memoryMap, IOOpndToTensorMap operands)
    : mHeader(targetKind),
      mCodeInfoTable(std::move(code)),
      mMemoryMap(std::move(memoryMap)),
      mIOOpndToTensorMap(std::move(operands)) {
  const bool isDynamic = std::ranges::any_of(mMemoryMap.mObjectMap, [](const MemoryObject& object) {
    return object.objGraphDimensions.IsDynamic();
  });
  if (isDynamic) mHeader |= kDynamicShape;
}

CompiledResult::~CompiledResult() = default;

uint64_t CompiledResult::GetCodeObjectId(size_t i) const {
  QUIREN_CHECK_LT(i, mCodeInfoTable.size());
  return mCodeInfoTable[i].mCodeObjId;
}

BufferRecord& CompiledResult::GetCodeBuffer(size_t i) {
  return mMemoryMap.GetBufferOfObject(GetCodeObjectId(i));
}

const BufferRecord& CompiledResult::GetCodeBuffer(size_t i) const {
  return mMemoryMap.GetBufferOfObject(GetCodeObjectId(i));
}

uint8_t* CompiledResult::GetCodeHostAddress(HostAddressFunction hostAddress, size_t i) const {
  return hostAddress(GetCodeBuffer(i).handle);
}

const qir::Dimensions& CompiledResult::GetObjectRuntimeDims(uint64_t id) const {
  return mMemoryMap.GetObject(id).objRuntimeDimensions;
}

void CompiledResult::SetObjectRuntimeDims(uint64_t id, qir::Dimensions dims) {
  MemoryObject& object = mMemoryMap.GetObject(id);
  // A pass may have given the tensor four dimensions, while `dims` are those of the caller's model.
  if (object.objGraphDimensions.GetRank() == 4) {
    if (const auto nhwc = object.ToNHWC(dims)) dims = *nhwc;
  }
  object.objRuntimeDimensions = std::move(dims);
}

// Computes the extents of the layers' results in the current inference, as far as they don't depend
// on data. This is for inputs with dynamic extents, which can differ from inference to inference.
// Goes through the graph that was stored with the compiled result, and derives the extents of each
// layer's results from those of its operands. Returns false if that isn't possible.
bool CompiledResult::FitIOShapes() {
  if (!mTargetData || !mTargetData->mGraph) return false;

  // The caller has set the extents of the inputs, in their memory objects. A tensor and its memory
  // object have the same id, which is also the `mId` of an input's entry.
  ExtentsById known;
  for (const auto& [link, entries] : mIOOpndToTensorMap.mInputMap) {
    for (const IOEntry& entry : entries) {
      if (entry.IsUnread()) continue;
      const qir::Dimensions& dims = GetObjectRuntimeDims(entry.mId);
      if (dims.IsDynamic()) return false;
      known[entry.mId] = dims;
    }
  }

  // In a graph, each layer comes after those whose results it reads.
  for (const qir::Layer& layer : mTargetData->mGraph->graph) {
    if (layer.Is<qir::OutputLayer>()) continue;
    const auto extents = qir::DeriveOutputShapes(layer, GetOperandExtents(layer, known));
    if (!extents) return false;
    for (size_t i = 0; i < extents->size(); ++i) {
      const uint64_t id = layer.GetOutput(i)->GetId();
      known[id] = (*extents)[i];
      // Not every tensor has a memory object.
      if (MemoryObject* object = mMemoryMap.FindObject(id)) {
        object->objRuntimeDimensions = (*extents)[i];
      }
    }
  }
  return true;
}

bool CompiledResult::HasSection(uint32_t tag) const {
  return std::ranges::any_of(
      mRawSections, [tag](const SectionRecord& section) { return section.GetTag() == tag; });
}

void CompiledGraph::AddCompiledResult(std::unique_ptr<CompiledResult> result) {
  dla::MergeFrontendLinks(mIOMap, result->mIOOpndToTensorMap);
  mCompiledResults.push_back(std::move(result));
}

CompiledGraph& CompiledNetwork::GetFirstGraph() {
  QUIREN_CHECK(!mGraphs.empty());
  return *mGraphs.front();
}

// Returns which tensor belongs to each input and output of the graph. The key of an input or output
// is its link. If a tensor passes from one graph to another, it has the same link in both.
IOOpndToTensorMap BuildIOOpndToTensorMap(const qir::Graph& graph) {
  IOOpndToTensorMap operands;
  for (const qir::Input* input : graph.inputs) {
    AddOperand(operands.mInputMap, input->link, *input);
  }
  for (const qir::OutputLayer* output : graph.outputs) {
    AddOperand(operands.mOutputMap, output->link, *output->GetInput(0));
  }
  return operands;
}

void SetIOMapResultIndex(CompiledResult& result, uint32_t index) {
  for (IOOpndMap* map :
       {&result.mIOOpndToTensorMap.mInputMap, &result.mIOOpndToTensorMap.mOutputMap}) {
    for (auto& [link, entries] : *map) {
      for (IOEntry& entry : entries) entry.mCompiledResultIdx = index;
    }
  }
}

void MergeFrontendLinks(IOMap& destination, const IOOpndToTensorMap& source) {
  MergeFrontendLinks(destination.mInputMap, source.mInputMap);
  MergeFrontendLinks(destination.mOutputMap, source.mOutputMap);
}

// A graph is compiled in several parts, the `results`, which pass tensors to each other. For each
// of these tensors, finds the part that writes it, and the parts that have it as an input.
TransitMap BuildTransitMap(const std::vector<std::unique_ptr<CompiledResult>>& results) {
  TransitMap transit;
  for (const auto& result : results) {
    // The key of both maps is a link, a number that identifies a tensor in all `results`. Tensors
    // that pass from one result to another have transit links. Skip the other links, which are
    // those of the whole graph's inputs and outputs.
    const auto& [inputs, outputs] = result->mIOOpndToTensorMap;

    for (const auto& [link, entries] : inputs) {
      if (!IsTransitLink(link)) continue;
      for (const IOEntry& entry : entries) transit.consumers[link].push_back(&entry);
    }
    for (const auto& [link, entries] : outputs) {
      if (!IsTransitLink(link) || entries.empty()) continue;
      transit.producers[link] = &entries.front();  // the only one: a part writes a tensor once
    }
  }
  return transit;
}

}  // namespace quiren::dla
