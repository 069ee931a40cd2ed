// A list of operations, made ready once and run many times.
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

// What a network is made from.
struct Graph {
  enum class Role { kTemporary, kInput, kOutput, kConstant };
  struct Value {
    Tensor tensor;  // Only a constant has data yet.
    Role role = Role::kTemporary;
  };
  static constexpr size_t kAbsent = ~size_t{0};
  struct Node {
    Operation operation;
    std::vector<size_t> inputs, outputs;  // Indexes of values, or kAbsent.
  };

  std::vector<Value> values;
  std::vector<Node> nodes;  // In the order in which they run.
};

// What keeps the graph from being computed; empty when nothing does. Looks at no data.
std::string FindProblem(const Graph& graph);

class Network {
 public:
  // Null when the graph can't be computed, with the reason in `problem`. Nothing that belongs to
  // the caller is read once this has returned.
  static std::unique_ptr<Network> Create(const Graph& graph, std::string& problem);

  // Says where an input or output of the graph lies from now on; false for any other value.
  bool Bind(size_t value, void* data);

  // Reads the inputs, writes the outputs and allocates nothing. False when one of them isn't bound.
  // The milliseconds that node i takes are added to times[i], as far as `times` reaches; a node
  // that was merged into an earlier one takes none.
  bool Run(std::span<double> times = {});

 private:
  friend class NetworkBuilder;

  // Tensors that begin with a cache line save up to a tenth of the time.
  static constexpr std::align_val_t kAlignment{64};
  struct Free {
    void operator()(std::byte* data) const { ::operator delete(data, kAlignment); }
  };
  using Buffer = std::unique_ptr<std::byte, Free>;

  // May be read XNN_EXTRA_BYTES past its end.
  static Buffer MakeBuffer(size_t bytes) {
    return Buffer(static_cast<std::byte*>(::operator new(bytes + XNN_EXTRA_BYTES, kAlignment)));
  }

  struct Step {
    Operation operation;
    size_t node;  // of the graph
    std::vector<const Tensor*> inputs, outputs;
    std::unique_ptr<XnnOperator> fast;  // Else the plain kernel runs.
  };

  // An input or output of the graph.
  struct Port {
    size_t value;
    Tensor* tensor;
    bool isInput;
    void* data = nullptr;  // The caller's.
    Buffer staging;        // Used in its place where the kernels can't.
  };

  Network() = default;

  std::deque<Tensor> tensors_;  // Operators keep pointers to them.
  std::vector<Buffer> buffers_;
  std::vector<Port> ports_;
  std::vector<Step> steps_;
  std::shared_ptr<pthreadpool> threads_;
};

// The threads that all networks share, where QUIREN_HOST_THREADS asks for more than one. They start
// with the first network that is worth it and end with the last. Null stands for the calling thread
// alone, as is best where each wouldn't have a core to itself: they spin while they wait, and an
// operation ends when all have had their turn.
std::shared_ptr<pthreadpool> SharedThreads();

}  // namespace quiren::kernels
