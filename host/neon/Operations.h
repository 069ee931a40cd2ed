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

// Returns whether there is a kernel for the operation on operands of these types and ranks.
bool IsSupported(NeonOperationCode code, std::span<const NeonTensorDesc> inputs,
                 std::span<const NeonTensorDesc> outputs);

// Translates the records of a command buffer, which describe tensors and operations, into a graph
// of host/kernels.
class GraphReader {
 public:
  explicit GraphReader(std::span<const NeonTensorDesc> tensors);

  // Returns false if the records make no sense, with the reason in `problem`.
  bool Read(std::span<const NeonOperation> operations, std::string& problem);

  const kernels::Graph& graph() const { return graph_; }
  // Returns the index of a tensor in the graph, or std::nullopt if no tensor has this id.
  std::optional<size_t> FindTensor(uint64_t id) const;

 private:
  friend class Parameters;

  bool ReadTensor(const NeonTensorDesc& record, std::string& problem);
  bool ReadOperation(const NeonOperation& operation, std::string& problem);
  void ConvertBias(kernels::Graph::Node& node, float scale);
  void* KeepConstant(std::vector<int32_t> data);

  std::span<const NeonTensorDesc> tensors_;
  std::unordered_map<uint64_t, size_t> indexes_;  // by tensor id, into tensors_ and graph_.values
  kernels::Graph graph_;
  // The data of constants that the kernels can't use as the caller gave them.
  std::deque<std::vector<int32_t>> constants_;
};

}  // namespace quiren::neon
