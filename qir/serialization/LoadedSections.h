#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <unordered_map>

#include "qir/Graph.h"
#include "qir/serialization/OpOriginMap.h"

namespace quiren::platforms {

// The graph from which a backend made a compiled result, as it was stored with the result. Tensors
// keep their ids, by which the result's memory objects are found.
struct LoadedGraph {
  // Returns nullptr if no layer reads or writes a tensor with this id.
  qir::Tensor* FindTensor(uint64_t id) const {
    const auto tensor = tensors.find(id);
    return tensor == tensors.end() ? nullptr : tensor->second;
  }

  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  std::unordered_map<uint64_t, qir::Tensor*> tensors;
};

// What a device has read from the sections of a compiled result. A device with sections of its own
// derives a class from this one.
struct LoadedSections {
  virtual ~LoadedSections() = default;

  std::optional<OpOriginMap> mOpOrigins;
  std::unique_ptr<LoadedGraph> mGraph;
};

}  // namespace quiren::platforms
