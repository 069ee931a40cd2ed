#pragma once

#include <deque>
#include <optional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "host/kernels/Network.h"
#include "quiren/proprietary/neon/NeonDriver.h"

namespace quiren::neon {

// Whether there is a kernel for the operation on operands of these types and ranks.
bool IsSupported(NeonOperationCode code, std::span<const NeonTensorDesc> inputs,
                 std::span<const NeonTensorDesc> outputs);

// Translates a decoded command buffer into a graph of kernels.
class GraphReader {
 public:
  explicit GraphReader(std::span<const NeonTensorDesc> tensors);

  // False when the records make no sense, with the reason in `problem`.
  bool Read(std::span<const NeonOperation> operations, std::string& problem);

  const kernels::Graph& graph() const { return graph_; }
  // The index in the graph of a tensor id, if there is such a tensor.
  std::optional<size_t> Find(uint64_t id) const;

 private:
  friend class Parameters;

  bool ReadTensor(const NeonTensorDesc& record, std::string& problem);
  bool ReadOperation(const NeonOperation& operation, std::string& problem);
  void ScaleBias(kernels::Graph::Node& node, float scale);
  void* Keep(std::vector<int32_t> data);

  std::span<const NeonTensorDesc> tensors_;
  std::unordered_map<uint64_t, size_t> indexes_;
  kernels::Graph graph_;
  std::deque<std::vector<int32_t>> constants_;  // That had to be changed or moved.
};

}  // namespace quiren::neon
