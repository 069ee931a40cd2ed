#include "proprietary/backends/zuna/v1/ci/passes/CommandPasses.h"

#include "common/Log.h"
#include "common/Profiler.h"

namespace quiren::zuna::V1_X::ci {
namespace {

bool FilterRepacking(CommandInfoList& commands, PassContext& context) {
  return context.filters.Pack(context.context, commands);
}

bool IsOldDevice(const Generation& generation) { return generation.isZuna15Or17; }
bool IsOldTarget(const Generation& generation) {
  return generation.target < compiler::TargetId::ZUNA_2_0;
}

constexpr struct {
  const char* name;
  CommandPass* run;
  bool (*isNeeded)(const Generation&) = nullptr;
} kPasses[] = {
    {"EnlargeConvICPass", EnlargeConvIC},
    {"LoadEliminationPass", LoadElimination},
    {"ReshapeErasingPass", ReshapeErasing},
    {"CalculatePitchPass", CalculatePitch},
    {"ConcatErasingPass", ConcatErasing},
    {"StoreLayerErasingPass", StoreLayerErasing},
    {"DummyConvErasingPass", DummyConvErasing},
    {"RemoveRedundantLoadAfterReshapePass", RemoveRedundantLoadAfterReshape, IsOldDevice},
    {"RewriteInvalidCAndInvalidXPass", RewriteInvalidCAndInvalidX},
    {"ReshapeDisablePass", ReshapeDisable},
    {"CalculateAcc40BitPass", CalculateAcc40Bit},
    {"TilingPass", Tiling},
    {"CommandFusionPass", CommandFusion},
    {"CalculateTensorTransferPass", CalculateTensorTransfer},
    {"BufferMappingDrillPass", BufferMappingDrill},
    {"PostTilingPass", PostTiling},
    {"FixupFullyConnectedCTilePass", FixupFullyConnectedCTile, IsOldTarget},
    {"FilterRepackingPass", FilterRepacking},
    {"ReshapePostprocessingPass", ReshapePostprocessing},
};

}  // namespace

bool RunCommandPasses(CommandInfoList& commands, PassContext& context) {
  for (const auto& [name, run, isNeeded] : kPasses) {
    if (isNeeded && !isNeeded(context.generation())) continue;
    const util::ScopedTimer timer = util::Profiler::StartTimer({name, name, "ZUNA CI Pass"});
    if (run(commands, context)) continue;
    LogError("Fail to run {}", name);
    return false;
  }
  return true;
}

}  // namespace quiren::zuna::V1_X::ci
