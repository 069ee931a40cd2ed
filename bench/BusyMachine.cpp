// Networks of three sizes on a quiet machine and beside a busy loop on every core: with one thread,
// and with as many as the host layer sees fit to use.

#include <atomic>
#include <thread>

#include "bench/SideBySide.h"
#include "host/kernels/Network.h"

namespace quiren::bench {
namespace {

using kernels::Graph;
using kernels::Op;
using kernels::Type;

// Pairs of a depthwise and a dense convolution. Each stage has half the pixels in both directions.
class Chain {
 public:
  // A stage halves the size in its first pair only, so it needs at least one pair to have an
  // effect. The first stage's channels are also those of the input.
  struct Stage {
    int32_t channels, pairs;
  };

  Chain(int32_t size, const std::vector<Stage>& stages) {
    int32_t channels = stages[0].channels;
    size_t x = Add({1, size, size, channels}, Graph::Role::kInput);
    for (const Stage& stage : stages) {
      for (int i = 0; i < stage.pairs; ++i) {
        const int32_t stride = i == 0 ? 2 : 1;
        // The size must be even here. With padding 1 and a 3x3 filter, 128 pixels give (128 + 2 -
        // 3) / 2 + 1 = 64, as the division does, but an odd size would round up instead of down.
        // The four stages of "small" go from 128 to 8.
        size /= stride;
        x = Convolve(Op::kDepthwiseConv2D, x, {1, 3, 3, channels}, {1, size, size, channels},
                     stride);
        // The 1x1 convolution changes the number of channels; the depthwise one before it keeps
        // them.
        x = Convolve(Op::kConv2D, x, {stage.channels, 1, 1, channels},
                     {1, size, size, stage.channels}, 1);
        channels = stage.channels;
      }
    }
    // Convolve marks each result as temporary, so the last one becomes the output only here.
    graph_.values[x].role = Graph::Role::kOutput;
    std::string problem;
    network_ = kernels::Network::Create(graph_, problem);
    Require(network_ != nullptr);
    // The input was added first, so its index is 0.
    for (const size_t port : {size_t{0}, x}) {
      // XNNPACK may read past the end of a buffer, hence the extra elements.
      memory_.emplace_back(graph_.values[port].tensor.Count() + XNN_EXTRA_BYTES);
      Require(network_->Bind(port, memory_.back().data()));
    }
  }

  std::vector<double> Run(int count) {
    std::vector<double> times;
    for (int i = 0; i < count; ++i) {
      times.push_back(Milliseconds([this] { Require(network_->Run()); }));
    }
    return times;
  }

 private:
  size_t Add(const kernels::Shape& shape, Graph::Role role) {
    graph_.values.push_back({{.type = Type::kFloat32, .shape = shape}, role});
    return graph_.values.size() - 1;
  }
  size_t AddWeights(const kernels::Shape& shape) {
    const size_t value = Add(shape, Graph::Role::kConstant);
    kernels::Tensor& tensor = graph_.values[value].tensor;
    tensor.data = memory_.emplace_back(tensor.Count(), 0.01f).data();
    return value;
  }
  size_t Convolve(Op op, size_t x, const kernels::Shape& filter, const kernels::Shape& result,
                  int32_t stride) {
    Graph::Node node;
    node.operation = {op, {.stride = {stride, stride}}};
    if (op == Op::kDepthwiseConv2D) node.operation.attributes.padding = {1, 1, 1, 1};
    // The braces evaluate from left to right, so the filter gets its index before the bias, which
    // has one element per output channel.
    node.inputs = {x, AddWeights(filter), AddWeights({result[3]})};
    node.outputs = {Add(result, Graph::Role::kTemporary)};
    graph_.nodes.push_back(node);
    return graph_.nodes.back().outputs[0];
  }

  Graph graph_;
  // Owns the weights and the bound buffers. It is declared before network_, so it outlives the
  // network that uses them.
  std::deque<std::vector<float>> memory_;
  std::unique_ptr<kernels::Network> network_;
};

void Print(const char* machine, const char* name, Chain& single, Chain& free) {
  std::printf("%-5s %-6s", machine, name);
  for (Chain* chain : {&single, &free}) {
    // Runs to warm up, whose times are dropped.
    chain->Run(3);
    const std::vector<double> times = chain->Run(30);
    std::printf("  %s %6.2f ms, slowest %7.2f",
                chain == &single ? "one thread" : "; as many as it likes", Median(times),
                *std::ranges::max_element(times));
  }
  std::printf("\n");
}

}  // namespace
}  // namespace quiren::bench

int main() {
  using namespace quiren::bench;
  const struct {
    const char* name;
    int32_t size;
    std::vector<Chain::Stage> stages;
  } networks[] = {{"small", 128, {{24, 4}, {48, 4}, {96, 6}, {96, 6}}},
                  {"medium", 256, {{16, 2}, {24, 4}, {48, 6}, {96, 6}, {128, 4}}},
                  {"large", 256, {{32, 2}, {64, 4}, {128, 6}, {192, 6}, {256, 6}}}};
  std::deque<Chain> single, free;
  // The variable is set only while the chains of the first group are constructed. All runs come
  // after it is unset.
  setenv("QUIREN_HOST_THREADS", "1", 1);
  for (const auto& [name, size, stages] : networks) single.emplace_back(size, stages);
  unsetenv("QUIREN_HOST_THREADS");
  for (const auto& [name, size, stages] : networks) free.emplace_back(size, stages);

  const auto print = [&](const char* machine) {
    for (size_t i = 0; i < std::size(networks); ++i) {
      Print(machine, networks[i].name, single[i], free[i]);
    }
  };
  print("quiet");
  std::atomic<bool> stop = false;
  std::vector<std::thread> loops;
  // If the number of cores is unknown, this is 0 and no loop starts.
  for (unsigned i = 0; i < std::thread::hardware_concurrency(); ++i) {
    loops.emplace_back([&stop] {
      while (!stop) {
      }
    });
  }
  print("busy");
  // The loops end only when they see this, so it must come before the joins.
  stop = true;
  for (std::thread& loop : loops) loop.join();
}
