#include "proprietary/backends/zuna/v3/flows/FlowPlan.h"

#include "proprietary/backends/zuna/v3/dialect/Queries.h"

namespace mlir::zuna::V3_0 {

using quiren::zuna::V3_0::SteData;

FlowPlan::Store* FlowPlan::FindStore(Value tensor) {
  for (Store& store : stores) {
    if (store.op == tensor.getDefiningOp()) return &store;
  }
  return nullptr;
}

bool FlowPlan::WritesBufferOf(Value tensor) {
  const DramBufferInterface buffer = WalkToInterfaceOp(tensor);
  return llvm::any_of(stores, [&](const Store& store) {
    return WalkToInterfaceOp(store.op->getResult(0)) == buffer;
  });
}

void FlowPlan::ReplaceLoaderByResult(Operation* loader, Store& store) {
  connections[loader] = store.connection;
  replacedLoaders.emplace_back(loader, store.op->getOperand(0));
  CountReplacedUse(store);
}

void FlowPlan::ReplaceLoaderByOther(Operation* loader, SbldAct1Op otherLoader) {
  connections[loader] = connections.lookup(otherLoader);
  replacedLoaders.emplace_back(loader, otherLoader.getResult());
}

// Lets the shuffler engine keep a tensor that a layer has computed, until a later layer needs it as
// a second operand. Then `loader` needn't read what `store` writes to memory.
void FlowPlan::KeepForSecondOperand(SbldAct2Op loader, Store& store,
                                    const quiren::zuna::V3_0::KeptTensor& tensor) {
  keptTensors.emplace_back(loader, store.op);
  store.connection->kept = tensor;
  store.connection->sb.consumers |= quiren::zuna::V3_0::kHsfl;
  CountReplacedUse(store);
}

// Takes the store engine out of the engines that read this data.
static void RemoveStoreEngine(quiren::zuna::V3_0::SBCtx& data) {
  data.isNeverStored = true;
  data.consumers &= ~quiren::zuna::V3_0::kSte;
  llvm::erase_if(data.consumerData, [](const EngineData& consumer) {
    return std::holds_alternative<SteData>(consumer);
  });
}

// Call this for each loader that needn't read the result of `store` from memory any more. When no
// other user of the result is left, the store engine doesn't store it at all.
void FlowPlan::CountReplacedUse(Store& store) {
  ++store.numReplacedUses;
  const auto uses = store.op->getResult(0).getUses();
  if (llvm::hasNItems(uses, store.numReplacedUses)) RemoveStoreEngine(store.connection->sb);
}

EngLinkCtx* FlowPlan::FindConnection(Value sharedBuffer) const {
  return connections.lookup(sharedBuffer.getDefiningOp());
}

// Adds `engine` to the engines that read `sharedBuffer`, a value in the share buffer. `reader` is
// the operation that WriteDecisions will annotate with the place of this value. Returns the
// connection that contains the value. If there is none, only returns nullptr.
EngLinkCtx* FlowPlan::AddReader(Value sharedBuffer, Operation* reader, Engine engine,
                                const EngineData& data) {
  EngLinkCtx* connection = FindConnection(sharedBuffer);
  if (connection) AddReader(*connection, reader, engine, data);
  return connection;
}

// Adds `engine` to the engines that read the data of `connection`. `reader` is the operation that
// WriteDecisions will annotate with the place of this data.
void FlowPlan::AddReader(EngLinkCtx& connection, Operation* reader, Engine engine,
                         const EngineData& data) {
  connection.sb.consumers |= engine;
  const bool hasParameters = !std::holds_alternative<std::monostate>(data);
  if (hasParameters) connection.sb.consumerData.push_back(data);
  readers.emplace_back(reader, &connection);
}

// Tells the search for tiles that `writer`, an operation of `engine`, writes its result into the
// share buffer, the memory between engines. Returns the description of this result. `inputs` are
// the descriptions of operands that lie there, too. It can contain nullptr for other operands.
EngLinkCtx& FlowPlan::AddWriter(TileContext& context, Operation* writer, Engine engine,
                                const EngineData& data, std::initializer_list<EngLinkCtx*> inputs) {
  EngLinkCtx& result = context.AddConnection();
  result.sb.producer = engine;
  result.sb.producerData = data;
  for (EngLinkCtx* input : inputs) {
    if (input) result.inputs.push_back(input);
  }
  // Assume that the result's elements are as wide as those of the first input. The caller can
  // change that.
  if (!result.inputs.empty()) result.sb.is16Bit = result.inputs[0]->sb.is16Bit;

  connections[writer] = &result;          // operations that read the result look for it here
  writers.emplace_back(writer, &result);  // `writer` must be told later where to write
  return result;
}

}  // namespace mlir::zuna::V3_0
