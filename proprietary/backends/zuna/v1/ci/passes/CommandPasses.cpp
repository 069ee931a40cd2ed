#include "proprietary/backends/zuna/v1/ci/passes/CommandPasses.h"

#include "common/Log.h"
#include "common/Profiler.h"

namespace quiren::zuna::V1_X::ci {
namespace {

using compiler::TargetId;

bool FilterRepacking(CommandInfoList& commands, PassContext& context) {
  return context.filters.Pack(context.context, commands);
}

// The passes in the order in which they run.
constexpr struct {
  const char* name;
  CommandPass* run;
  TargetId::Kind newest = TargetId::ZUNA_2_1;  // the pass doesn't run for later versions
} kPasses[] = {
    {"EnlargeConvICPass", EnlargeConvIC},
    {"LoadEliminationPass", LoadElimination},
    {"ReshapeErasingPass", ReshapeErasing},
    {"CalculatePitchPass", CalculatePitch},
    {"ConcatErasingPass", ConcatErasing},
    {"StoreLayerErasingPass", StoreLayerErasing},
    {"DummyConvErasingPass", DummyConvErasing},
    {"RemoveRedundantLoadAfterReshapePass", RemoveRedundantLoadAfterReshape, TargetId::ZUNA_1_7},
    {"RewriteInvalidCAndInvalidXPass", RewriteInvalidCAndInvalidX},
    {"ReshapeDisablePass", ReshapeDisable},
    {"CalculateAcc40BitPass", CalculateAcc40Bit},
    {"TilingPass", Tiling},
    {"CommandFusionPass", CommandFusion},
    {"CalculateTensorTransferPass", CalculateTensorTransfer},
    {"BufferMappingDrillPass", BufferMappingDrill},
    {"PostTilingPass", PostTiling},
    {"FixupFullyConnectedCTilePass", FixupFullyConnectedCTile, TargetId::ZUNA_1_7},
    {"FilterRepackingPass", FilterRepacking},
    {"ReshapePostprocessingPass", WriteResultsDensely},
};

}  // namespace

// Runs the passes that this version of the accelerator needs, in the order of the table. If one
// fails, logs its name and returns false.
bool RunCommandPasses(CommandInfoList& commands, PassContext& context) {
  for (const auto& [name, run, newest] : kPasses) {
    if (commands.target > newest) continue;
    const util::ScopedTimer timer = util::Profiler::StartTimer({name, name, "ZUNA CI Pass"});
    if (run(commands, context)) continue;
    LogError("Fail to run {}", name);
    return false;
  }
  return true;
}

}  // namespace quiren::zuna::V1_X::ci
