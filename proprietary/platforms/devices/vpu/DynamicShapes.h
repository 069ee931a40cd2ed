#pragma once

#include <functional>
#include <span>

#include "qir/Layer.h"
#include "quiren/proprietary/vpu/CommandRecord.h"
#include "quiren/proprietary/vpu/Sections.h"

namespace quiren::dla {
struct CompiledResult;
struct MemoryMap;
}  // namespace quiren::dla

// Results with shapes that an inference brings, or that only its data decides. They carry their
// graph, whose layers are the commands one by one, but for those that mark outputs.
namespace quiren::platforms::vpu {

// Rewrites the command of a layer for the runtime dimensions in the map. False when it can't.
using LayerPatcher =
    std::function<bool(const qir::Layer& layer, quiren::vpu::CommandRecord& command,
                       const dla::MemoryMap& map, const quiren::vpu::VPUCompiledOptions& options)>;

// Whether the DSP decides how many results some layer has.
bool HasMutableLayer(const dla::CompiledResult& result);

// Each leaves a line in the log when it fails.

// Before the run: gives the outputs of such a layer the largest shape that they can take.
bool ShapeEstimator(dla::CompiledResult& result, std::span<quiren::vpu::CommandRecord> commands);
// Before the run: adapts the commands of layers with open shapes.
bool CodePatcher(dla::CompiledResult& result, std::span<quiren::vpu::CommandRecord> commands,
                 const quiren::vpu::VPUCompiledOptions& options, const LayerPatcher& patcher);
// After the run: the shapes that the outputs of a mutable layer have.
bool ShapeObtainer(dla::CompiledResult& result, std::span<quiren::vpu::CommandRecord> commands);

}  // namespace quiren::platforms::vpu
