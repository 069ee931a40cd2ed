#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <unordered_map>

#include "qir/Graph.h"
#include "qir/serialization/OpOriginMap.h"

namespace quiren::platforms {

// The graph that a compiled result was made from. Its tensors have the ids that they had then,
// which are those of the result's memory objects.
struct LoadedGraph {
  // Null when no layer reads or writes such a tensor.
  qir::Tensor* FindTensor(uint64_t id) const {
    const auto tensor = tensors.find(id);
    return tensor == tensors.end() ? nullptr : tensor->second;
  }

  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  std::unordered_map<uint64_t, qir::Tensor*> tensors;
};

// What a device made of the sections of a compiled result. Devices with sections of their own
// derive from it.
struct LoadedSections {
  virtual ~LoadedSections() = default;

  std::optional<OpOriginMap> mOpOrigins;
  std::unique_ptr<LoadedGraph> mGraph;
};

}  // namespace quiren::platforms
