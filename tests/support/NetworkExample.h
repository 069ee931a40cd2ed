#pragma once

#include <cstring>
#include <optional>

#include "runtime/Runtime.h"
#include "tests/support/GraphRunner.h"

namespace quiren::test {

// Inputs for a network, and the outputs that the plain kernels compute from them. It has to be made
// before the graph is compiled, since compiling changes the graph:
//
//   const NetworkExample example(graph);
//   const auto runtime = compiler::Compile(graph.module, options).runtime;
//   runtime->Prepare();
//   const auto outputs = example.Infer(*runtime);  // compare them with example.outputs
class NetworkExample {
 public:
  using Values = GraphRunner::Values;

  // The inputs are random numbers from `low` to `high`.
  explicit NetworkExample(const qir::Graph& graph,
                          GraphRunner::Functions functions = GraphRunner::Functions::kExact,
                          float low = -1, float high = 1)
      : inputs(GraphRunner::MakeInputs(graph, low, high)),
        outputs(GraphRunner::Run(graph, low, high, functions)) {
    SetShapes(graph);
  }

  // Takes over the extents of `graph`, which is the same network with other extents, such as
  // another batch. The inputs keep their numbers, as many as fit. `outputs` stay as they are.
  void SetShapes(const qir::Graph& graph) {
    inputShapes.clear();
    outputShapes.clear();
    for (const qir::Input* input : graph.inputs) {
      inputShapes.push_back(input->shape);
      inputs[inputShapes.size() - 1].resize(input->shape.GetNumElements());
    }
    for (const qir::OutputLayer* output : graph.outputs) {
      outputShapes.push_back(output->GetInput(0)->shape);
    }
  }

  // Returns the outputs of a compiled network, or std::nullopt if it doesn't run.
  std::optional<std::vector<Values>> Infer(Runtime& runtime) const {
    const Buffers inputBuffers = StoreInputs();
    Buffers outputBuffers = MakeOutputs();
    for (size_t i = 0; i < inputs.size(); ++i) {
      const std::vector<uint8_t>& data = inputBuffers[i];
      if ((i < isOpen.size() && isOpen[i] && !runtime.SetInferenceInputShape(i, inputShapes[i])) ||
          !runtime.SetInferenceInput(i, data.data(), data.size())) {
        return std::nullopt;
      }
    }
    for (size_t i = 0; i < outputs.size(); ++i) {
      std::vector<uint8_t>& data = outputBuffers[i];
      if (!runtime.SetInferenceOutput(i, data.data(), data.size())) return std::nullopt;
    }
    if (!runtime.Inference()) return std::nullopt;
    return ReadOutputs(outputBuffers);
  }

  // Runs the network twice, first with the numbers of each input in reverse order, then as Infer
  // does. Returns the outputs of the second inference, which mustn't depend on the first one, or
  // std::nullopt if an inference fails.
  std::optional<std::vector<Values>> InferAgain(Runtime& runtime) const {
    NetworkExample other = *this;
    for (Values& values : other.inputs) std::reverse(values.begin(), values.end());
    return other.Infer(runtime) ? Infer(runtime) : std::nullopt;
  }

  // The caller's memory, a buffer for each input or output. Tests that run the network without
  // Infer can use the next three functions.
  using Buffers = std::vector<std::vector<uint8_t>>;
  Buffers StoreInputs() const {
    Buffers buffers;
    for (size_t i = 0; i < inputs.size(); ++i) {
      buffers.push_back(Store(inputShapes[i], inputs[i]));
    }
    return buffers;
  }
  Buffers MakeOutputs() const {
    Buffers buffers;
    for (const qir::Shape& shape : outputShapes) buffers.emplace_back(shape.GetByteSize());
    return buffers;
  }
  std::vector<Values> ReadOutputs(const Buffers& buffers) const {
    qir::Context context;
    std::vector<Values> values;
    for (size_t i = 0; i < outputs.size(); ++i) {
      values.push_back(
          GraphRunner::Read(*context.CreateConstant(outputShapes[i], buffers[i].data())));
    }
    return values;
  }

  // Returns real numbers as the elements of a tensor, in the form of its type.
  static std::vector<uint8_t> Store(const qir::Shape& shape, const Values& values) {
    const size_t size = GetDataTypeSize(shape.type);
    std::vector<uint8_t> bytes(values.size() * size);
    for (size_t i = 0; i < values.size(); ++i) {
      int32_t stored;  // the element is in the lowest `size` bytes
      if (shape.IsQuantized()) {
        stored = std::lround(values[i] / shape.GetScale()) + shape.GetZeroPoint();
      } else if (shape.type == qir::DataType::Float16) {
        stored = Float16::FromFloat(values[i]);
      } else if (shape.type == qir::DataType::Float32) {
        std::memcpy(&stored, &values[i], sizeof stored);
      } else {
        stored = std::lround(values[i]);
        if (shape.type == qir::DataType::Boolean) stored = stored != 0;
      }
      std::memcpy(&bytes[i * size], &stored, size);
    }
    return bytes;
  }

  std::vector<qir::Shape> inputShapes, outputShapes;
  std::vector<Values> inputs, outputs;
  // Whether each input has dynamic dimensions, so that Infer must tell the runtime its extents. If
  // this is empty, no input has any.
  std::vector<bool> isOpen;
};

}  // namespace quiren::test
