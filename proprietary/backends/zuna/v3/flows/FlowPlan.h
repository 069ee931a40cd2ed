#pragma once

#include <list>

#include "proprietary/backends/zuna/v3/dialect/Ops.h"
#include "proprietary/backends/zuna/v3/tiling/TileContext.h"

// A flow is the work of ZUNA's engines on one layer. Several flows can be computed together, tile
// by tile. Then the tensor that one flow would store in memory and the next one would load again
// stays in the share buffer, which lies on the chip. A connection is the way of data through the
// share buffer, from the engine that writes it to those that read it.

namespace mlir::zuna::V3_0 {

using quiren::zuna::V3_0::EngineData;
using quiren::zuna::V3_0::EngLinkCtx;
using quiren::zuna::V3_0::TileContext;
using Engine = quiren::zuna::V3_0::Engine;

// Returns the shape of a tensor in memory with four axes: N, H, W and C. If the tensor also has a
// depth, N is the batch times the depth.
inline const quiren::qir::Shape& GetImageShape(Value tensor) {
  return cast<qir::ShapeType>(tensor.getType()).NormalizeTo4D().getShape();
}

// What to change in the operations of the flows if they are computed together. The operations stay
// unchanged until CommitTiles, since the search for tiles may find that the flows are faster apart.
// The search itself only knows the TileContext, which describes the operations.
class FlowPlan {
 public:
  // An operation that stores a tensor in memory. It can be removed if no operation needs to load
  // the tensor any more.
  struct Store {
    Operation* op;
    EngLinkCtx* connection;        // from which `op` reads
    uint32_t numReplacedUses = 0;  // uses that no longer need what `op` stores
  };
  // Returns the store whose result is `tensor`, or nullptr.
  Store* FindStore(Value tensor);
  // Returns whether one of the flows writes to the memory buffer that contains `tensor`. Then the
  // other flows can't load the tensor, because all of them run at the same time.
  bool WritesBufferOf(Value tensor);
  // Lets the users of `loader` read the share buffer instead. There they find the tensor that
  // `store` writes to memory.
  void ReplaceLoaderByResult(Operation* loader, Store& store);
  // Makes `loader` unnecessary, because `otherLoader` brings the same tensor into the share buffer.
  // The users of `loader` will read the tensor of `otherLoader` there.
  void ReplaceLoaderByOther(Operation* loader, SbldAct1Op otherLoader);
  // Lets the shuffler engine keep `tensor`, which `store` writes to memory, until `loader` needs it
  // as the second operand of an element-wise operation.
  void KeepForSecondOperand(SbldAct2Op loader, Store& store,
                            const quiren::zuna::V3_0::KeptTensor& tensor);

  // Returns the connection that contains `sharedBuffer`, a value that a loader or an engine has
  // written into the share buffer. Returns nullptr if there is none.
  EngLinkCtx* FindConnection(Value sharedBuffer) const;
  // Adds `engine` to the engines that read `sharedBuffer`, a value in the share buffer. `reader` is
  // the operation that WriteDecisions will annotate with the place of this value. Returns the
  // connection that contains the value. If there is none, only returns nullptr.
  EngLinkCtx* AddReader(Value sharedBuffer, Operation* reader, Engine engine,
                        const EngineData& data);
  // Adds `engine` to the engines that read the data of `connection`. `reader` is the operation that
  // WriteDecisions will annotate with the place of this data.
  void AddReader(EngLinkCtx& connection, Operation* reader, Engine engine, const EngineData& data);
  // Adds a connection that `engine` writes in the last flow. `writer` is the operation that must be
  // told where to write. `inputs` are the connections from which the engine reads its operands. An
  // input can be nullptr, and is ignored then.
  EngLinkCtx& AddWriter(TileContext& context, Operation* writer, Engine engine,
                        const EngineData& data, std::initializer_list<EngLinkCtx*> inputs);

  llvm::SmallVector<Block*, 4> flows;  // one for each step of the TileContext
  std::list<Store> stores;
  // Maps each operation that writes data to the share buffer to the connection with this data. Also
  // maps each loader in `replacedLoaders` to the connection that already has the loader's tensor.
  llvm::DenseMap<Operation*, EngLinkCtx*> connections;
  // The operations that write data to the share buffer, and the operations that read data from it.
  // Each pair has an operation and the connection with its data. WriteDecisions will annotate the
  // operation with the place of this data.
  llvm::SmallVector<std::pair<Operation*, EngLinkCtx*>, 8> writers, readers;
  // Loaders that aren't needed, because their tensor is already in the share buffer. Each pair has
  // a loader, and the value that stands for its tensor in the share buffer.
  llvm::SmallVector<std::pair<Operation*, Value>, 4> replacedLoaders;
  // Loaders that aren't needed, because the shuffler engine keeps their tensor. Each pair has a
  // loader, and the operation that stores its tensor.
  llvm::SmallVector<std::pair<SbldAct2Op, Operation*>, 2> keptTensors;
  // The element-wise engine can compute an arithmetic operation and an activation in one pass, even
  // if they belong to two flows. Each pair has the two operations that such a shared pass doesn't
  // need: `first` begins the pass of the later flow, and `second` ends the pass of the earlier
  // flow.
  llvm::SmallVector<std::pair<Operation*, Operation*>, 2> continuedPasses;
  // Loaders of the tables in `TileContext::tables`, in the same order.
  std::array<llvm::SmallVector<Operation*, 4>, 3> tables;

 private:
  // Call this for each loader that needn't read the result of `store` from memory any more. When no
  // other user of the result is left, the store engine doesn't store it at all.
  static void CountReplacedUse(Store& store);
};

}  // namespace mlir::zuna::V3_0
