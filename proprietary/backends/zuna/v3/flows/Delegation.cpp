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
  connections[loader] = store.connection;
  replacedLoaders.emplace_back(loader, store.op->getOperand(0));
  CountReplacedUse(store);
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

// Counts an operation that would load a stored tensor, but gets it on the chip instead, because its
// layer is computed together with the one that stores the tensor. When all operations that use the
// tensor do so, the store engine no longer has to write it to memory.
void Delegation::CountReplacedUse(Store& store) {
  ++store.numReplacedUses;
  const auto uses = store.op->getResult(0).getUses();
  const auto numUses = static_cast<uint32_t>(std::distance(uses.begin(), uses.end()));
  if (store.numReplacedUses != numUses) return;

  // Nothing reads the tensor from memory any more. Take the store engine out of the list of engines
  // that read it from the share buffer.
  auto& sb = store.connection->sb;
  sb.isFused = true;
  sb.consumers &= ~quiren::zuna::V3_0::kSte;
  llvm::erase_if(sb.consumerData,
                 [](const EngineData& data) { return std::holds_alternative<SteData>(data); });
}

EngLinkCtx* Delegation::FindConnection(Value sharedBuffer) const {
  return connections.lookup(sharedBuffer.getDefiningOp());
}

// Describes to the search for tiles that `reader`, an operation of `engine`, reads the data at
// `sharedBuffer`. It lies in the share buffer, through which engines pass on their results. Returns
// the description of this data, or nullptr if there is none.
EngLinkCtx* Delegation::AddReader(Value sharedBuffer, Operation* reader, Engine engine,
                                  const EngineData& data) {
  EngLinkCtx* connection = FindConnection(sharedBuffer);
  if (!connection) return nullptr;
  connection->sb.consumers |= engine;
  if (!std::holds_alternative<std::monostate>(data)) connection->sb.consumerData.push_back(data);
  readers.emplace_back(reader, connection);
  return connection;
}

// Describes to the search for tiles that `writer`, an operation of `engine`, writes its result to
// the share buffer, where other engines read it. Such a result is called a connection. `inputs` are
// the connections that `writer` reads itself.
EngLinkCtx& Delegation::AddWriter(TileContext& context, Operation* writer, Engine engine,
                                  const EngineData& data,
                                  std::initializer_list<EngLinkCtx*> inputs) {
  EngLinkCtx& connection = context.AddConnection();
  connection.sb.producer = engine;
  connection.sb.producerData = data;
  for (EngLinkCtx* input : inputs) {
    if (input) connection.inputs.push_back(input);
  }
  if (!connection.inputs.empty()) connection.sb.is16Bit = connection.inputs[0]->sb.is16Bit;
  connections[writer] = &connection;
  writers.emplace_back(writer, &connection);
  return connection;
}

}  // namespace mlir::zuna::V3_0
