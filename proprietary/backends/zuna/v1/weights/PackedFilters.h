#pragma once

#include <memory>
#include <unordered_map>
#include <vector>

#include "common/HostMemory.h"
#include "proprietary/backends/zuna/v1/ci/CommandInfo.h"
#include "proprietary/backends/zuna/v1/weights/FilterPacking.h"
#include "qir/Context.h"

namespace quiren::zuna::V1_X {

// The layout in which a command reads the layer's filter, whether the network computes it or not.
FilterForm GetFilterForm(const ci::CommandInfo& command, const qir::ConvolutionBase& layer);

// The constant filters of all commands, as the accelerator wants them. The graph keeps its
// constants: other layers may read them as data, or in another layout.
class PackedFilters {
 public:
  struct Entry {
    PackedFilter filter;
    qir::Tensor* data = nullptr;    // stands for the bytes in the compiled result
    qir::Tensor* bitmap = nullptr;  // null when they aren't compressed
  };

  // Packs every filter once for each layout that somebody needs, on all cores. False when one can't
  // be packed.
  bool Pack(qir::Context& context, const ci::CommandInfoList& commands);

  // Null for a layer whose filter the network computes.
  const Entry* Find(const qir::ConvolutionBase& layer) const;

 private:
  HostMemory memory_;  // of all filters
  std::vector<std::unique_ptr<Entry>> entries_;
  std::unordered_map<const qir::Layer*, const Entry*> byLayer_;
};

}  // namespace quiren::zuna::V1_X
