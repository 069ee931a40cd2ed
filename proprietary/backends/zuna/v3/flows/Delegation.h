#pragma once

#include <list>

#include "proprietary/backends/zuna/v3/dialect/Ops.h"
#include "proprietary/backends/zuna/v3/tiling/TileContext.h"

// Which operations stand behind the records of a tile search. While flows join, nothing is written
// to them: they may be left apart in the end.

namespace mlir::zuna::V3_0 {

using quiren::zuna::V3_0::EngineData;
using quiren::zuna::V3_0::EngLinkCtx;
using quiren::zuna::V3_0::TileContext;
using Engine = quiren::zuna::V3_0::Engine;

// Layers of a body are pictures.
inline const quiren::qir::Shape& GetPictures(Value tensor) {
  return cast<qir::ShapeType>(tensor.getType()).NormalizeTo4D().getShape();
}

class Delegation {
 public:
  // A tensor that a flow stores. When all who want it have joined, it never gets to memory.
  struct Store {
    Operation* op;
    EngLinkCtx* link;
    uint32_t readers = 0;  // loaders that read the share buffer instead
  };
  // The one that stores this tensor itself, or null.
  Store* FindStore(Value tensor);
  // Whether one writes to the buffer in which the tensor lies. Nobody can load it then: the flows
  // run at the same time.
  bool IsBeingStored(Value tensor);
  // A loader reads what is stored where it comes from, or where the shuffler keeps it.
  void TakeOver(Operation* loader, Store& store);
  void Keep(SbldAct2Op loader, Store& store, const quiren::zuna::V3_0::KeptTensor& tensor);

  // The link into which the operation that gives this value writes, or would write. Null for none.
  EngLinkCtx* FindLink(Value sharedBuffer) const;
  // An engine reads the value, and the operation wants to know where it lies.
  EngLinkCtx* Read(Value sharedBuffer, Operation* reader, Engine engine, const EngineData& data);
  // An engine writes for the last step.
  EngLinkCtx& Write(TileContext& context, Operation* writer, Engine engine, const EngineData& data,
                    std::initializer_list<EngLinkCtx*> inputs);

  llvm::SmallVector<Block*, 4> flows;  // by step
  std::list<Store> stores;
  llvm::DenseMap<Operation*, EngLinkCtx*> links;
  // In the order in which they joined.
  llvm::SmallVector<std::pair<Operation*, EngLinkCtx*>, 8> writers, readers;
  // Loaders that load nothing, with what gives them the data.
  llvm::SmallVector<std::pair<Operation*, Value>, 4> takenOver;
  // Loaders of what the shuffler keeps, with what stores it.
  llvm::SmallVector<std::pair<SbldAct2Op, Operation*>, 2> kept;
  // Starts of element-wise passes that go on with the pass before, with the end of that one.
  llvm::SmallVector<std::pair<Operation*, Operation*>, 2> continued;
  // By TableKind.
  std::array<llvm::SmallVector<Operation*, 4>, 3> tables;

 private:
  static void AddReader(Store& store);
};

}  // namespace mlir::zuna::V3_0
