// Operations on 131,072 pairs of elements, or on as many and a slope for each channel, as the CPU's
// driver runs them. In 8 bits XNNPACK only has ADD; the others should take no more than a few times
// as long.

#include <benchmark/benchmark.h>

#include <vector>

#include "host/kernels/Network.h"

namespace quiren::kernels {
namespace {

void Run(benchmark::State& state, Op op, Type type) {
  const Shape shape = {1, 32, 32, 128};
  const bool isPRelu = op == Op::kPRelu;
  std::vector<float> memory(shape.Count() + XNN_EXTRA_BYTES, 0.3f);
  const Tensor x{type, shape, memory.data(), 0.1f, 3}, slopes{type, {128}, memory.data(), 0.01f, 5};
  Graph graph;
  graph.values = {{x, Graph::Role::kInput},
                  {isPRelu ? slopes : x, isPRelu ? Graph::Role::kConstant : Graph::Role::kInput},
                  {x, Graph::Role::kOutput}};
  Graph::Node& node = graph.nodes.emplace_back();
  node.operation.op = op;
  node.inputs = {0, 1};
  node.outputs = {2};
  std::string problem;
  const auto network = Network::Create(graph, problem);
  if (!network) return state.SkipWithError(problem.c_str());
  std::vector<float> result(memory);
  network->Bind(0, memory.data());
  network->Bind(1, memory.data());
  network->Bind(2, result.data());
  for (auto _ : state) network->Run();
}
#define OPERATION(op)                               \
  BENCHMARK_CAPTURE(Run, op, Op::op, Type::kUInt8); \
  BENCHMARK_CAPTURE(Run, op##_floats, Op::op, Type::kFloat32)
OPERATION(kAdd);
OPERATION(kMaximum);
OPERATION(kMinimum);
OPERATION(kPRelu);

}  // namespace
}  // namespace quiren::kernels

BENCHMARK_MAIN();
