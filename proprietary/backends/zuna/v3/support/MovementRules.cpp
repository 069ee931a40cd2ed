#include <sstream>

#include "proprietary/backends/zuna/Transpose.h"
#include "proprietary/backends/zuna/v3/support/Rules.h"
#include "qir/Dump.h"

// Rules that decide whether ZUNA 3.0 can run layers that move data, split it or join it.

namespace quiren::zuna::V3_0 {

using namespace qir;

namespace {

void NeedSingleImage(LayerReport& report) {
  report.Need(NormalizeTo4D(report.output)[Dimensions::N] == 1,
              "Output batch size should be equal to 1.");
  report.Need(NormalizeTo4D(report.input)[Dimensions::N] == 1,
              "Input batch size should be equal to 1.");
}

}  // namespace

void Check(const DepthToSpaceLayer&, LayerReport& report) { NeedSingleImage(report); }
void Check(const SpaceToDepthLayer&, LayerReport& report) { NeedSingleImage(report); }

void Check(const SpaceToBatchLayer& layer, LayerReport& report) {
  report.Need(layer.GetInput(1)->IsConstant(), "Block sizes can't be dynamic.");
  report.Need(NormalizeTo4D(report.input)[Dimensions::N] == 1, "batch size should be equal to 1");
}

void Check(const ReshapeLayer&, LayerReport& report) {
  const Dimensions from = NormalizeTo4D(report.input), to = NormalizeTo4D(report.output);
  const uint32_t batch = from[Dimensions::N];
  constexpr uint32_t kMaxExtent = 65535;  // of the axis that has the rows of all images
  report.Need(batch == 1 || batch == to[Dimensions::N] || batch < kMaxExtent / from[Dimensions::H],
              "This batch * height of ReshapeLayer cannot exceed 65535");
}

void Check(const ReverseLayer& layer, LayerReport& report) { CheckMovement(layer, report); }
void Check(const MirrorPadLayer& layer, LayerReport& report) { CheckMovement(layer, report); }
void Check(const StridedSliceLayer& layer, LayerReport& report) { CheckMovement(layer, report); }

void Check(const TileLayer& layer, LayerReport& report) {
  report.Need(layer.GetInput(1)->IsConstant(), "Only support constant multiples");
}

// Rejects transposes that ZUNA 3.0 can't compute. The compiler replaces some transposes by several
// simpler layers. The tensors of these layers can have larger extents than those of the transpose,
// so their extents are checked, too.
void Check(const TransposeLayer& layer, LayerReport& report) {
  if (!IsAcceptedTransposePermutation(layer)) {
    std::ostringstream text;
    PrintLayerAttributes(text, layer);
    return report.Reject("Not Yet Supported Transpose: {}", text.str());
  }

  // Check the extents of the layers that replace the transpose, if there are any.
  const auto& expansion = report.GetExpansion();
  if (!expansion) return;
  for (const Layer& part : expansion->layers) {
    if (HasSupportedExtents(part)) continue;
    return report.Reject(
        "Unsupported 4D-transpose. Try reduce the input dimensions that any d1 * d2 <= 65535.");
  }
}

}  // namespace quiren::zuna::V3_0
