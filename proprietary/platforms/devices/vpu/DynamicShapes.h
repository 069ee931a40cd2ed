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

// Results with dynamic shapes. Most of these shapes follow from those of the inputs. Only a mutable
// layer decides by its data how many elements its outputs have: it searches for objects in an
// image, and returns a box for each one.
//
// Such a result contains its graph. Each layer of the graph has one command, in the same order,
// except for output layers, which have none.
namespace quiren::platforms::vpu {

// Adapts the command of a layer to the runtime dimensions in the map. Returns false if it can't.
using LayerPatcher =
    std::function<bool(const qir::Layer& layer, quiren::vpu::CommandRecord& command,
                       const dla::MemoryMap& map, const quiren::vpu::VPUCompiledOptions& options)>;

// Returns whether the result has a mutable layer.
bool HasMutableLayer(const dla::CompiledResult& result);

// The following functions return false and log an error if they fail.

// Before a run: gives the outputs of a mutable layer the largest shape that they can have.
bool ShapeEstimator(dla::CompiledResult& result, std::span<quiren::vpu::CommandRecord> commands);
// Before a run: adapts the commands of all layers with dynamic shapes.
bool CodePatcher(dla::CompiledResult& result, std::span<quiren::vpu::CommandRecord> commands,
                 const quiren::vpu::VPUCompiledOptions& options, const LayerPatcher& patcher);
// After a run: gives the outputs of a mutable layer the shape that the DSP has reported.
bool ShapeObtainer(dla::CompiledResult& result, std::span<quiren::vpu::CommandRecord> commands);

}  // namespace quiren::platforms::vpu
