#pragma once

#include <map>
#include <unordered_set>

#include "compiler/CompilerOptions.h"
#include "compiler/allocator/L1Selection.h"
#include "proprietary/backends/zuna/v1/ci/CommandInfo.h"
#include "proprietary/backends/zuna/v1/tiling/Tiling.h"
#include "proprietary/backends/zuna/v1/weights/PackedFilters.h"
#include "qir/Context.h"

// What happens to the list of commands between lowering and encoding. Passes edit views, and let
// neighbours read and write where a copy would have put the data; each has a file with its like.

namespace quiren::zuna::V1_X::ci {

// Bytes that the commands read and write of a tensor, by its id.
struct TensorTransfer {
  uint64_t read = 0, written = 0;
};
using TensorTransferMap = std::map<uint64_t, TensorTransfer>;

struct PassContext {
  PassContext(qir::Context& qirContext, const CompilerOptions& compilerOptions,
              compiler::TargetId::Kind target)
      : context(qirContext),
        options(compilerOptions),
        tiling(tile::GetTilingSettings(target, compilerOptions)) {}

  qir::Context& context;
  const CompilerOptions& options;
  const tile::TilingSettings tiling;
  // Convolutions by 1 that earlier passes have put in to change the layout of a tensor.
  std::unordered_set<const qir::Layer*> dummyConvolutions;

  // What the passes find out.
  TensorTransferMap transfers;
  PackedFilters filters;
};

// The time that moving these objects takes, for the allocators.
double GetMemoryCost(const TensorTransferMap& transfers, const CompilerOptions& options,
                     std::span<const compiler::ProposedObject> proposed, uint32_t weight);

// All passes, in their order. False, and an ERROR line that names the pass, when one fails.
bool RunCommandPasses(CommandInfoList& commands, PassContext& context);

using CommandPass = bool(CommandInfoList& commands, PassContext& context);
CommandPass EnlargeConvIC, LoadElimination, StoreLayerErasing, RemoveRedundantLoadAfterReshape;
CommandPass ReshapeErasing, ReshapeDisable, ReshapePostprocessing;
CommandPass CalculatePitch, ConcatErasing, DummyConvErasing, RewriteInvalidCAndInvalidX;
CommandPass CalculateAcc40Bit, CalculateTensorTransfer, BufferMappingDrill;
CommandPass Tiling, CommandFusion, PostTiling, FixupFullyConnectedCTile;

}  // namespace quiren::zuna::V1_X::ci
