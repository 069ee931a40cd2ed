#pragma once

#include <map>
#include <unordered_set>

#include "compiler/CompilerOptions.h"
#include "compiler/allocator/L1Selection.h"
#include "proprietary/backends/zuna/v1/ci/CommandInfo.h"
#include "proprietary/backends/zuna/v1/tiling/Tiling.h"
#include "proprietary/backends/zuna/v1/weights/PackedFilters.h"
#include "qir/Context.h"

// The passes that change the list of commands between lowering and encoding. Many of them remove
// copies: the command before a copy writes where the copy would have written, or the command behind
// it reads where the copy would have read.

namespace quiren::zuna::V1_X::ci {

// An estimate of how many bytes of a tensor all commands together read and write.
struct TensorTransfer {
  uint64_t read = 0, written = 0;
};
using TensorTransferMap = std::map<uint64_t, TensorTransfer>;  // by the tensor's id

// What the passes need to know besides the commands, and what they find out for later stages.
struct PassContext {
  PassContext(qir::Context& qirContext, const CompilerOptions& compilerOptions,
              compiler::TargetId::Kind target)
      : context(qirContext),
        options(compilerOptions),
        tiling(tile::GetTilingSettings(target, compilerOptions)) {}

  qir::Context& context;
  const CompilerOptions& options;
  const tile::TilingSettings tiling;
  // Convolutions that multiply by 1, and plain copies. Passes over the graph have inserted them to
  // change how a tensor lies in memory.
  std::unordered_set<const qir::Layer*> dummyConvolutions;

  TensorTransferMap transfers;  // set by CalculateTensorTransfer
  PackedFilters filters;        // set by the pass FilterRepacking
};

// Returns the time that it takes to move the objects in and out of the places that an allocator
// proposes for them, multiplied by `penalty`.
double GetMemoryCost(const TensorTransferMap& transfers, const CompilerOptions& options,
                     std::span<const compiler::ProposedObject> proposed, uint32_t penalty);

// Runs the passes that the commands' target needs, in the order of the table in CommandPasses.cpp.
// If one fails, this logs an error with its name and returns false.
bool RunCommandPasses(CommandInfoList& commands, PassContext& context);

// A pass returns false if it fails. The file that is named behind a pass explains it.
using CommandPass = bool(CommandInfoList& commands, PassContext& context);
CommandPass CalculateAcc40Bit, DummyConvErasing, EnlargeConvIC;           // Convolutions.cpp
CommandPass ConcatErasing, LoadElimination, StoreLayerErasing;            // Copies.cpp
CommandPass RemoveRedundantLoadAfterReshape;                              // Copies.cpp
CommandPass CalculatePitch, RewriteInvalidCAndInvalidX;                   // Pitches.cpp
CommandPass ReshapeDisable, ReshapeErasing, WriteResultsDensely;          // Reshapes.cpp
CommandPass CommandFusion, FixupFullyConnectedCTile, PostTiling, Tiling;  // Tiling.cpp
CommandPass BufferMappingDrill, CalculateTensorTransfer;                  // Transfers.cpp

}  // namespace quiren::zuna::V1_X::ci
