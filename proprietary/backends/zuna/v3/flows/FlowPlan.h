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

// Returns the shape of a tensor in memory with the axes N, H, W and C. If the tensor also has a
// depth, N is the product of both.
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
  // Lets the users of `loader` read the share buffer, to which `otherLoader` brings the same
  // tensor.
  void ReplaceLoaderByOther(Operation* loader, SbldAct1Op otherLoader);
  // Lets the shuffler engine keep `tensor`, which `store` writes to memory, until `loader` needs it
  // as the second operand of an element-wise operation.
  void KeepForSecondOperand(SbldAct2Op loader, Store& store,
                            const quiren::zuna::V3_0::KeptTensor& tensor);

  // Returns the connection that contains `sharedBuffer`, a value that a loader or an engine has
  // written into the share buffer. Returns nullptr if there is none.
  EngLinkCtx* FindConnection(Value sharedBuffer) const;
  // Adds `engine` to the engines that read the connection of `sharedBuffer`. `reader` is the
  // operation that must be told where the data lies. Returns the connection, or nullptr if there is
  // none.
  EngLinkCtx* AddReader(Value sharedBuffer, Operation* reader, Engine engine,
                        const EngineData& data);
  // Adds `engine` to the engines that read `connection`. `reader` is the operation that must be
  // told where the data lies.
  void AddReader(EngLinkCtx& connection, Operation* reader, Engine engine, const EngineData& data);
  // Adds a connection that `engine` writes in the last flow. `writer` is the operation that must be
  // told where to write. `inputs` are the connections from which the engine reads its operands. An
  // input can be nullptr, and is ignored then.
  EngLinkCtx& AddWriter(TileContext& context, Operation* writer, Engine engine,
                        const EngineData& data, std::initializer_list<EngLinkCtx*> inputs);

  llvm::SmallVector<Block*, 4> flows;  // one for each step of the TileContext
  std::list<Store> stores;
  // Connections by the operation that writes them. If a loader isn't needed, because its tensor is
  // already on the chip, this is the connection where the tensor lies.
  llvm::DenseMap<Operation*, EngLinkCtx*> connections;
  // Operations that must be told where their connection lies, in the order in which they were
  // added.
  llvm::SmallVector<std::pair<Operation*, EngLinkCtx*>, 8> writers, readers;
  // Loaders that aren't needed, each with the value in the share buffer that takes the place of its
  // result.
  llvm::SmallVector<std::pair<Operation*, Value>, 4> replacedLoaders;
  // Loaders of tensors that the shuffler keeps, each with the operation that stores the tensor.
  llvm::SmallVector<std::pair<SbldAct2Op, Operation*>, 2> keptTensors;
  // The element-wise engine can compute an arithmetic operation and an activation in one pass, even
  // if they belong to two flows. Each pair stands for two passes that become one: `first` is the
  // operation that begins the later flow's pass, and `second` the one that ends the earlier flow's.
  llvm::SmallVector<std::pair<Operation*, Operation*>, 2> continuedPasses;
  // Loaders of the tables in `TileContext::tables`, in the same order.
  std::array<llvm::SmallVector<Operation*, 4>, 3> tables;

 private:
  // Counts one more use that no longer needs what `store` writes to memory. If no other use is
  // left, the store engine no longer reads the connection.
  static void CountReplacedUse(Store& store);
};

}  // namespace mlir::zuna::V3_0
