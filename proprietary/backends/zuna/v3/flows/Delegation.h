#pragma once

#include <list>

#include "proprietary/backends/zuna/v3/dialect/Ops.h"
#include "proprietary/backends/zuna/v3/tiling/TileContext.h"

// A flow is what the engines do for one layer. Several flows can be computed together, tile by
// tile: the results that one flow would store and the next one would load then stay in the share
// buffer, which lies on the chip. A link is a region of the share buffer that one engine writes and
// others read.

namespace mlir::zuna::V3_0 {

using quiren::zuna::V3_0::EngineData;
using quiren::zuna::V3_0::EngLinkCtx;
using quiren::zuna::V3_0::TileContext;
using Engine = quiren::zuna::V3_0::Engine;

// Returns the shape of a tensor in memory with the axes N, H, W and C. N includes the layers of a
// three-dimensional body.
inline const quiren::qir::Shape& GetImageShape(Value tensor) {
  return cast<qir::ShapeType>(tensor.getType()).NormalizeTo4D().getShape();
}

// Remembers which operations the records of a TileContext describe. The context itself knows no
// operations. The operations stay unchanged until CommitTiles, since the search may find that the
// flows are better off apart.
class Delegation {
 public:
  // An operation that stores a tensor in memory. It isn't needed if all operations that would load
  // the tensor read the share buffer instead.
  struct Store {
    Operation* op;
    EngLinkCtx* link;              // from which `op` reads
    uint32_t numReplacedUses = 0;  // uses of the tensor that read the share buffer instead
  };
  // Returns the store whose result is `tensor`, or nullptr.
  Store* FindStore(Value tensor);
  // Returns whether a flow of the group writes into the memory buffer that contains `tensor`. Other
  // flows of the group can't load the tensor then, because all of them run at the same time.
  bool IsBeingStored(Value tensor);
  // Lets the users of `loader` read the share buffer, where `store` finds its data.
  void ReplaceLoader(Operation* loader, Store& store);
  // Lets the shuffler, an engine that saves parts of the share buffer for later, keep `tensor`
  // until `loader` needs it as the second operand of an element-wise operation.
  void KeepForSecondOperand(SbldAct2Op loader, Store& store,
                            const quiren::zuna::V3_0::KeptTensor& tensor);

  // Returns the link that contains `sharedBuffer`, a value that a loader or an engine has written
  // into the share buffer. Returns nullptr if there is none.
  EngLinkCtx* FindLink(Value sharedBuffer) const;
  // Records that `engine` reads the link of `sharedBuffer` and that `reader` must be told where the
  // link lies. Returns the link, or nullptr if there is none.
  EngLinkCtx* AddReader(Value sharedBuffer, Operation* reader, Engine engine,
                        const EngineData& data);
  // Adds a link that `engine` writes in the last flow. `inputs` are the links that the engine reads
  // for it. Each may be nullptr.
  EngLinkCtx& AddWriter(TileContext& context, Operation* writer, Engine engine,
                        const EngineData& data, std::initializer_list<EngLinkCtx*> inputs);

  llvm::SmallVector<Block*, 4> flows;  // one for each step of the TileContext
  std::list<Store> stores;
  // Links by the operation that writes them, or that would write them if it were needed.
  llvm::DenseMap<Operation*, EngLinkCtx*> links;
  // Operations that must be told where their link lies, in the order in which they were added.
  llvm::SmallVector<std::pair<Operation*, EngLinkCtx*>, 8> writers, readers;
  // Loaders that aren't needed, each with the value in the share buffer that takes the place of its
  // result.
  llvm::SmallVector<std::pair<Operation*, Value>, 4> replacedLoaders;
  // Loaders of tensors that the shuffler keeps, each with the operation that stores the tensor.
  llvm::SmallVector<std::pair<SbldAct2Op, Operation*>, 2> keptTensors;
  // The element-wise engine can run an operation and an activation in one pass. Where two flows
  // share a pass, these are the start of the later flow's pass and the end of the earlier flow's.
  llvm::SmallVector<std::pair<Operation*, Operation*>, 2> continuedPasses;
  // Loaders of tables with a value for each channel, by TableKind.
  std::array<llvm::SmallVector<Operation*, 4>, 3> tables;

 private:
  // Counts one more use of the store's result that reads the share buffer instead. If none is left
  // that reads memory, the store engine no longer reads the link.
  static void CountReplacedUse(Store& store);
};

}  // namespace mlir::zuna::V3_0
