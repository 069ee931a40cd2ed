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

// Returns whether there is a kernel for the operation that takes this number of operands, with
// these types. Doesn't check the values of parameters, nor shapes, except that no rank is too high.
bool IsSupported(NeonOperationCode code, std::span<const NeonTensorDesc> inputs,
                 std::span<const NeonTensorDesc> outputs);

// Makes a graph for host/kernels from the records by which callers of the NEON driver library
// describe tensors and operations.
class GraphReader {
 public:
  explicit GraphReader(std::span<const NeonTensorDesc> tensors);

  // Reads all tensors and the given operations into the graph. Returns false if a record is
  // invalid or an operation isn't supported, with the reason in `problem`.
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
  // The index of each tensor in tensors_ and in graph_.values, by its id.
  std::unordered_map<uint64_t, size_t> indexes_;
  kernels::Graph graph_;
  // Copies of constants, where the kernels can't use the caller's data.
  std::deque<std::vector<int32_t>> constants_;
};

}  // namespace quiren::neon
