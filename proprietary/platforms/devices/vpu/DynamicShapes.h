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

// Adapts compiled results to shapes that are known only in an inference. Most of these follow from
// the shapes of the inputs. But a mutable layer decides by its data how many elements its outputs
// have: it searches for objects in an image, and returns a box for each of them.
//
// A result with dynamic shapes is stored together with its graph. Each layer of the graph has one
// command, in the same order, except output layers, which have none.
namespace quiren::platforms::vpu {

// A function that adapts the command of a layer to the dimensions that tensors have in this
// inference, which are in `map`. It returns false if it can't do that.
using LayerPatcher =
    std::function<bool(const qir::Layer& layer, quiren::vpu::CommandRecord& command,
                       const dla::MemoryMap& map, const quiren::vpu::VPUCompiledOptions& options)>;

// Returns whether the result has dynamic shapes and a mutable layer, which decides by its data how
// large its outputs are.
bool HasMutableLayer(const dla::CompiledResult& result);

// Only call ShapeEstimator, CodePatcher and ShapeObtainer if the result's graph has been loaded.
// They return false and log an error if they fail.

// A mutable layer decides by its data how large its outputs are. Before a run, ShapeEstimator gives
// these outputs the largest shapes that they can have.
bool ShapeEstimator(dla::CompiledResult& result, std::span<quiren::vpu::CommandRecord> commands);
// Before a run: adapts the commands of all layers with dynamic shapes.
bool CodePatcher(dla::CompiledResult& result, std::span<quiren::vpu::CommandRecord> commands,
                 const quiren::vpu::VPUCompiledOptions& options, const LayerPatcher& patcher);
// After a run: gives the outputs of the mutable layer the shapes that the DSP has reported.
bool ShapeObtainer(dla::CompiledResult& result, std::span<quiren::vpu::CommandRecord> commands);

}  // namespace quiren::platforms::vpu
