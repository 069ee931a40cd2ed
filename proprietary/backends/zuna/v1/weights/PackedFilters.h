#pragma once

#include <memory>
#include <unordered_map>
#include <vector>

#include "common/HostMemory.h"
#include "proprietary/backends/zuna/v1/ci/CommandInfo.h"
#include "proprietary/backends/zuna/v1/weights/FilterPacking.h"
#include "qir/Context.h"

namespace quiren::zuna::V1_X {

// Returns how the filter of `layer` has to be packed for the command.
FilterForm GetFilterForm(const ci::CommandInfo& command, const qir::ConvolutionBase& layer);

// The constant filters of all commands, in the layouts in which the accelerator reads them. The
// graph's own constants stay as they are, since other layers may read them as data, or in another
// layout.
class PackedFilters {
 public:
  struct Entry {
    PackedFilter filter;
    // The tensors that stand for the filter's bytes and for its bitmap in the compiled result.
    qir::Tensor* data = nullptr;
    qir::Tensor* bitmap = nullptr;  // nullptr when the filter isn't compressed
  };

  // Brings each constant filter into all layouts in which commands read it. Can use all cores of
  // the CPU. Returns false if the accelerator can't read a filter, or if there isn't enough memory.
  bool Pack(qir::Context& context, const ci::CommandInfoList& commands);

  // Returns the packed filter of `layer`, or nullptr if Pack hasn't packed it. Filters that the
  // network itself computes are never packed.
  const Entry* Find(const qir::ConvolutionBase& layer) const;

 private:
  HostMemory memory_;  // of all filters
  std::vector<std::unique_ptr<Entry>> entries_;
  std::unordered_map<const qir::Layer*, const Entry*> byLayer_;
};

}  // namespace quiren::zuna::V1_X
