/*
 * Visitors of layers with data first run the checks that these layers share, and go on to their
 * own rules only if those pass, so a report may not name every broken rule.
 */
#pragma once

#include "qir/SupportChecker.h"

namespace quiren::edma::V3_0 {

// Decides which layers EDMA 3.0 can run, such as copies and conversions whose sizes fit the fields
// of the engine's descriptors.
class EDMASupportChecker : public SupportChecker {
 public:
  EDMASupportChecker(const CompilerOptions& compilerOptions, const qir::Graph& graph)
      : SupportChecker("EDMA", compilerOptions, graph) {}

  void VisitDepthToSpaceLayer(const qir::DepthToSpaceLayer& layer) override;
  void VisitSpaceToDepthLayer(const qir::SpaceToDepthLayer& layer) override;
  void VisitStoreLayer(const qir::StoreLayer& layer) override;
  void VisitSliceLayer(const qir::SliceLayer& layer) override;
  void VisitCastLayer(const qir::CastLayer& layer) override;
  // Rejects even a layer that passes the shared checks.
  void VisitRelayoutLayer(const qir::RelayoutLayer& layer) override;
  void VisitAfbcCompressLayer(const qir::AfbcCompressLayer& layer) override;
  void VisitAfbcDecompressLayer(const qir::AfbcDecompressLayer& layer) override;
  // With 10-bit samples, a pixel takes 20 bits of a row, so offset and width must be even: 2
  // pixels fill 5 bytes, but 3 end inside a byte.
  void VisitBayerToRGBLayer(const qir::BayerToRGBLayer& layer) override;
  void VisitRGBToBayerLayer(const qir::RGBToBayerLayer& layer) override;
  // Accepted without any check of shapes, like the two kinds below.
  void VisitOutputLayer(const qir::OutputLayer&) override { MarkSupported(); }
  void VisitWaitLayer(const qir::WaitLayer&) override { MarkSupported(); }
  void VisitWakeLayer(const qir::WakeLayer&) override { MarkSupported(); }
};

}  // namespace quiren::edma::V3_0
