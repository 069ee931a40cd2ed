// Measures element-wise operations on 131,072 elements, as the CPU's driver runs them, with second
// operands of several shapes. For 8-bit numbers, the driver has loops of its own for all of them
// but ADD, which XNNPACK computes. They should take no more than ten times as long as ADD.

#include <benchmark/benchmark.h>

#include <vector>

#include "host/kernels/Network.h"

namespace quiren::kernels {
namespace {

// Measures how long the CPU's driver takes for a network with a single operation.
void Run(benchmark::State& state, Op op, const std::vector<Tensor>& inputs, const Tensor& result) {
  Graph graph;
  Graph::Node& node = graph.nodes.emplace_back();
  node.operation.op = op;
  for (const Tensor& input : inputs) {
    node.inputs.push_back(graph.values.size());
    graph.values.push_back({input, Graph::Role::kInput});
  }
  node.outputs = {graph.values.size()};
  graph.values.push_back({result, Graph::Role::kOutput});
  std::string problem;
  const auto network = Network::Create(graph, problem);
  if (!network) return state.SkipWithError(problem.c_str());
  std::vector<float> in(result.Count() + XNN_EXTRA_BYTES, 0.3f), out(in);
  for (size_t value : node.inputs) network->Bind(value, in.data());
  network->Bind(node.outputs[0], out.data());
  for (auto _ : state) network->Run();
}

void Register(Op op, const std::string& name, const std::vector<Tensor>& inputs,
              const Tensor& result) {
  benchmark::RegisterBenchmark((NameOf(op) + (", " + name)).c_str(), Run, op, inputs, result);
}

// Registers a benchmark for each operation and each shape of its second operand. The names tell the
// shape of the second operand. If it has fewer elements than the first one, its elements are
// repeated.
void RegisterAll() {
  const Shape image = {1, 32, 32, 128}, flat = {1, 128, 128, 8};
  const struct {
    const char* name;
    Shape first, second;
  } kShapes[] = {{"two images", image, image},
                 {"one for each of 128 channels", image, {128}},
                 {"one for each of 8 channels", flat, {8}},
                 {"one for each pixel", image, {1, 32, 32, 1}},
                 {"one", image, {1}}};
  for (Op op : {Op::kAdd, Op::kMaximum, Op::kMinimum, Op::kPRelu, Op::kAbsoluteDifference}) {
    for (const auto& [name, first, second] : kShapes) {
      const Tensor x{Type::kUInt8, first, nullptr, 0.1f, 3};
      Register(op, name, {x, {Type::kUInt8, second, nullptr, 0.01f, 5}}, x);
    }
    const Tensor x{Type::kFloat32, image};
    Register(op, "two images of floats", {x, x}, x);
  }

  // Operations that take other operands: tensors of one scale, of different scales, or of other
  // types.
  const Tensor x{Type::kUInt8, image, nullptr, 0.1f, 3}, y{Type::kUInt8, image, nullptr, 0.2f, 9},
      floats{Type::kFloat32, image}, truths{Type::kBool, image};
  Register(Op::kMaximum, "two images of one scale", {x, x}, x);
  Register(Op::kLess, "two images", {x, y}, truths);
  Register(Op::kSelect, "two images", {truths, x, y}, x);
  Register(Op::kHardSwish, "an image", {x}, y);
  Register(Op::kConvert, "to another scale", {x}, y);
  Register(Op::kConvert, "from floats", {floats}, x);
  Register(Op::kConvert, "to floats", {x}, floats);
}

}  // namespace
}  // namespace quiren::kernels

int main(int argc, char** argv) {
  benchmark::Initialize(&argc, argv);
  quiren::kernels::RegisterAll();
  benchmark::RunSpecifiedBenchmarks();
}
