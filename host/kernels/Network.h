// A list of operations that is prepared once and run many times.
#pragma once

#include <pthreadpool.h>

#include <deque>
#include <memory>
#include <new>
#include <span>
#include <string>
#include <vector>

#include "host/kernels/Kernels.h"
#include "host/kernels/XnnOperator.h"

namespace quiren::kernels {

// Describes a neural network: its operations (nodes), and the tensors that they read and write
// (values). A Network is made from it.
struct Graph {
  enum class Role { kTemporary, kInput, kOutput, kConstant };
  struct Value {
    Tensor tensor;  // Its data are only used if the value is constant.
    Role role = Role::kTemporary;
  };
  static constexpr size_t kAbsent = ~size_t{0};  // stands for an input that a node lacks
  struct Node {
    Operation operation;
    // Indexes into `values`, which must be valid. An optional input can also be kAbsent.
    std::vector<size_t> inputs, outputs;
  };

  std::vector<Value> values;
  std::vector<Node> nodes;  // In the order in which they run.
};

// Returns why the graph can't be computed, or an empty string if it can. The data of constants
// aren't read.
std::string FindProblem(const Graph& graph);

class Network {
 public:
  // Returns nullptr if the graph can't be computed, with the reason in `problem`. The network has
  // copies of all constants, so the graph and its data can be freed afterwards.
  static std::unique_ptr<Network> Create(const Graph& graph, std::string& problem);

  // Sets the memory of an input or output of the graph. Run uses this memory until Bind sets
  // another one for the same input or output. `value` is an index in Graph::values. Returns false
  // if that value is neither an input nor an output.
  bool Bind(size_t value, void* data);

  // Computes the outputs from the inputs. Returns false if an input or output has no memory, or if
  // XNNPACK fails. Increases times[i] by the milliseconds that the graph's node i takes, for as
  // many nodes as `times` has room for. A node that was merged into an earlier one normally takes
  // no time.
  bool Run(std::span<double> times = {});

 private:
  friend class NetworkBuilder;

  // The address of each buffer is a multiple of this number, the size of a cache line in bytes.
  static constexpr std::align_val_t kAlignment{64};
  struct Free {
    void operator()(std::byte* data) const { ::operator delete(data, kAlignment); }
  };
  using Buffer = std::unique_ptr<std::byte, Free>;

  // Allocates XNN_EXTRA_BYTES more than `bytes`, since XNNPACK reads past the end of tensors.
  static Buffer MakeBuffer(size_t bytes) {
    return Buffer(static_cast<std::byte*>(::operator new(bytes + XNN_EXTRA_BYTES, kAlignment)));
  }

  // An operation that is ready to run.
  struct PreparedOperation {
    Operation operation;
    size_t node;  // the index of the graph's node that it was made for
    std::vector<const Tensor*> inputs, outputs;
    std::unique_ptr<XnnOperator> xnnOperator;  // nullptr if the plain kernel computes it
  };

  // An input or output of the graph.
  struct Port {
    size_t value;  // its index in the graph
    Tensor* tensor;
    bool isInput;
    void* data = nullptr;  // the caller's memory
    // Memory of the network. Operations use it in place of `data` if `data` isn't aligned, or might
    // not be readable past its end. Network::Run then copies inputs from `data` to `staging`, and
    // outputs from `staging` to `data`.
    Buffer staging;
  };

  Network() = default;

  std::deque<Tensor> tensors_;  // a deque, since operations and ports point to its elements
  std::vector<Buffer> buffers_;
  std::vector<Port> ports_;
  std::vector<PreparedOperation> operations_;  // in the order in which they run
  std::shared_ptr<pthreadpool> threads_;
};

// Returns the threads that large networks share, or nullptr if there is only the calling thread.
// When they are started, the environment variable QUIREN_HOST_THREADS says how many there are: by
// default one, and at most 64. They end when the last network that uses them is destroyed.
//
// More threads than free cores make networks slower: threads are busy while they wait for work, and
// an operation isn't done before each thread has done its part.
std::shared_ptr<pthreadpool> SharedThreads();

}  // namespace quiren::kernels
