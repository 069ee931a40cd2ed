#include "proprietary/backends/zuna/v3/flows/Delegation.h"

#include "proprietary/backends/zuna/v3/dialect/Queries.h"

namespace mlir::zuna::V3_0 {

using quiren::zuna::V3_0::SteData;

Delegation::Store* Delegation::FindStore(Value tensor) {
  for (Store& store : stores) {
    if (store.op == tensor.getDefiningOp()) return &store;
  }
  return nullptr;
}

bool Delegation::IsBeingStored(Value tensor) {
  const DramBufferInterface buffer = WalkToInterfaceOp(tensor);
  return llvm::any_of(stores, [&](const Store& store) {
    return WalkToInterfaceOp(store.op->getResult(0)) == buffer;
  });
}

void Delegation::ReplaceLoader(Operation* loader, Store& store) {
  links[loader] = store.link;
  replacedLoaders.emplace_back(loader, store.op->getOperand(0));
  CountReplacedUse(store);
}

void Delegation::KeepForSecondOperand(SbldAct2Op loader, Store& store,
                                      const quiren::zuna::V3_0::KeptTensor& tensor) {
  keptTensors.emplace_back(loader, store.op);
  store.link->kept = tensor;
  store.link->sb.consumers |= quiren::zuna::V3_0::kHsfl;
  CountReplacedUse(store);
}

void Delegation::CountReplacedUse(Store& store) {
  ++store.numReplacedUses;
  const auto uses = store.op->getResult(0).getUses();
  const auto numUses = static_cast<uint32_t>(std::distance(uses.begin(), uses.end()));
  if (store.numReplacedUses != numUses) return;

  auto& sb = store.link->sb;
  sb.isFused = true;
  sb.consumers &= ~quiren::zuna::V3_0::kSte;
  llvm::erase_if(sb.consumerData,
                 [](const EngineData& data) { return std::holds_alternative<SteData>(data); });
}

EngLinkCtx* Delegation::FindLink(Value sharedBuffer) const {
  return links.lookup(sharedBuffer.getDefiningOp());
}

EngLinkCtx* Delegation::AddReader(Value sharedBuffer, Operation* reader, Engine engine,
                                  const EngineData& data) {
  EngLinkCtx* link = FindLink(sharedBuffer);
  if (!link) return nullptr;
  link->sb.consumers |= engine;
  if (!std::holds_alternative<std::monostate>(data)) link->sb.consumerData.push_back(data);
  readers.emplace_back(reader, link);
  return link;
}

EngLinkCtx& Delegation::AddWriter(TileContext& context, Operation* writer, Engine engine,
                                  const EngineData& data,
                                  std::initializer_list<EngLinkCtx*> inputs) {
  EngLinkCtx& link = context.AddLink();
  link.sb.producer = engine;
  link.sb.producerData = data;
  for (EngLinkCtx* input : inputs) {
    if (input) link.inputs.push_back(input);
  }
  if (!link.inputs.empty()) link.sb.is16Bit = link.inputs[0]->sb.is16Bit;
  links[writer] = &link;
  writers.emplace_back(writer, &link);
  return link;
}

}  // namespace mlir::zuna::V3_0
