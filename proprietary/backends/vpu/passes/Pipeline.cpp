/*
 * Builds the list of passes, whose order matters because later ones work on what earlier ones
 * leave.
 */
#include "proprietary/backends/vpu/passes/Pipeline.h"

#include "common/HwConfig.h"
#include "proprietary/backends/vpu/passes/Passes.h"
#include "qir/Layers.h"
#include "qir/passes/Passes.h"

namespace quiren::vpu {

qir::PassPipeline MakeQirPipeline(const LocalMemory& memory) {
  qir::PassPipeline pipeline{.name = "VPU QIR Passes", .passes = {}};
  AddLayerPasses(pipeline);
  // Must follow DataTransformPass, because fusion compares the final types and scales of
  // neighbouring layers.
  pipeline.Add<OperationFusionPass>(memory);
  pipeline.Add<qir::LegalizeGraphPass<qir::ReshapeLayer>>();
  return pipeline;
}

void AddLayerPasses(qir::PassPipeline& pipeline) {
  pipeline.Add<qir::ConvertSymInt8ToAsymInt8Pass>();
  // Must run before DataTransformPass, which checks the product scales of the multiplications
  // created here.
  pipeline.Add<GraphAdaptionPass>();
  if (HwConfig::HasCvSupport()) pipeline.Add<CVAdaptionPass>();
  pipeline.Add<DataTransformPass>();
}

}  // namespace quiren::vpu
