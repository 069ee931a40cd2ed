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

bool Delegation::WritesBufferOf(Value tensor) {
  const DramBufferInterface buffer = WalkToInterfaceOp(tensor);
  return llvm::any_of(stores, [&](const Store& store) {
    return WalkToInterfaceOp(store.op->getResult(0)) == buffer;
  });
}

void Delegation::ReplaceLoader(Operation* loader, Store& store) {
  connections[loader] = store.connection;
  replacedLoaders.emplace_back(loader, store.op->getOperand(0));
  CountReplacedUse(store);
}

void Delegation::ReplaceByLoader(Operation* loader, SbldAct1Op otherLoader) {
  connections[loader] = connections.lookup(otherLoader);
  replacedLoaders.emplace_back(loader, otherLoader.getResult());
}

// Lets the shuffler engine keep a tensor that a layer has computed, until a later layer needs it as
// a second operand. Then `loader` needn't read it from memory.
void Delegation::KeepForSecondOperand(SbldAct2Op loader, Store& store,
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

// Notes that one more use no longer needs the tensor that `store` writes to memory. When no use
// needs this tensor any more, it isn't stored.
void Delegation::CountReplacedUse(Store& store) {
  ++store.numReplacedUses;
  const auto uses = store.op->getResult(0).getUses();
  if (llvm::hasNItems(uses, store.numReplacedUses)) RemoveStoreEngine(store.connection->sb);
}

EngLinkCtx* Delegation::FindConnection(Value sharedBuffer) const {
  return connections.lookup(sharedBuffer.getDefiningOp());
}

// Tells the search for tiles that `reader`, an operation of `engine`, reads the data at
// `sharedBuffer`. Returns the description of this data, or nullptr if there is none.
EngLinkCtx* Delegation::AddReader(Value sharedBuffer, Operation* reader, Engine engine,
                                  const EngineData& data) {
  EngLinkCtx* connection = FindConnection(sharedBuffer);
  if (!connection) return nullptr;
  connection->sb.consumers |= engine;
  if (!std::holds_alternative<std::monostate>(data)) connection->sb.consumerData.push_back(data);
  readers.emplace_back(reader, connection);
  return connection;
}

// Adds a connection, that is, a region of the share buffer through which an engine passes its
// result to others. `writer` is the operation that computes the result or loads it, and `inputs`
// are the connections that it reads.
EngLinkCtx& Delegation::AddWriter(TileContext& context, Operation* writer, Engine engine,
                                  const EngineData& data,
                                  std::initializer_list<EngLinkCtx*> inputs) {
  EngLinkCtx& connection = context.AddConnection();
  connection.sb.producer = engine;
  connection.sb.producerData = data;
  for (EngLinkCtx* input : inputs) {
    const bool isInShareBuffer = input != nullptr;
    if (isInShareBuffer) connection.inputs.push_back(input);
  }
  // Assume that the result's elements are as wide as those of the first input. The caller can
  // change that.
  if (!connection.inputs.empty()) connection.sb.is16Bit = connection.inputs[0]->sb.is16Bit;

  connections[writer] = &connection;          // operations that read the result look for it here
  writers.emplace_back(writer, &connection);  // `writer` must be told later where the region lies
  return connection;
}

}  // namespace mlir::zuna::V3_0
