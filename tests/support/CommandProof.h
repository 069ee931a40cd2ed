#pragma once

#include <fmt/ranges.h>

#include "proprietary/backends/zuna/v1/ci/LowerQirToCommandInfoPass.h"
#include "proprietary/backends/zuna/v1/passes/Passes.h"
#include "proprietary/backends/zuna/v1/target/CommandRecorder.h"
#include "proprietary/backends/zuna/v1/tiling/TilingApi.h"
#include "tests/support/CommandMachine.h"
#include "tests/support/CommandText.h"
#include "tests/support/ZunaGraph.h"

// Checks that the commands which the compiler makes of a network for ZUNA 1.5 to 2.1 compute the
// same as the network's layers, after all passes. Tests use CommandNetwork, at the end.

namespace quiren::test {
namespace command_proof {

using namespace zuna::V1_X;      // NOLINT: what the compiler is made of
using namespace zuna::V1_X::ci;  // NOLINT
using qir::Tensor;

// Computes all tensors of a graph layer by layer, with the made-up functions of CommandMath.
class Reference {
 public:
  explicit Reference(const qir::Graph& graph) {
    std::minstd_rand random(3);
    for (const qir::Input* input : graph.inputs) {
      Numbers& numbers = values[input] = Numbers(ToExtents(input->shape));
      for (uint32_t& number : numbers.data) number = random() % kPrime;
    }
    for (const qir::Layer& layer : graph) {
      if (layer.GetNumOutputs() == 0) continue;
      Numbers result = Compute(layer);
      result.dims = ToExtents(layer.GetOutput()->shape);
      values[layer.GetOutput()] = std::move(result);
    }
  }

  std::unordered_map<const Tensor*, Numbers> values;

 private:
  Numbers Compute(const qir::Layer& layer) {
    Numbers x = values.at(layer.GetInput(0));
    Numbers result(ToExtents(layer.GetOutput()->shape));
    // Copies `part` into the result, from `offset` on. `steps.width` is the distance from row to
    // row, and `steps.channel` that from column to column: see NNMultiplier.
    const auto copyPart = [&](const qir::Tensor* part, const Extents& offset,
                              const NNMultiplier& steps) {
      values.at(part).ForEach([&](uint32_t number, uint32_t n, uint32_t h, uint32_t w, uint32_t c) {
        result.At(offset[0] + n, offset[1] + h * steps.width, offset[2] + w * steps.channel,
                  offset[3] + c) = number;
      });
    };
    if (const auto* load = layer.As<qir::LoadLayer>()) {
      result.ForEach([&](uint32_t& to, uint32_t n, uint32_t h, uint32_t w, uint32_t c) {
        to = x.At(load->offset.n + n, load->offset.h + h * load->pitchMultiplier.width,
                  load->offset.w + w * load->pitchMultiplier.channel, load->offset.c + c);
      });
      return result;
    }
    if (const auto* store = layer.As<qir::StoreLayer>()) {
      for (uint32_t i = 0; i < layer.GetNumInputs(); ++i) {
        const NNTesseract& offset = store->offsets[i];
        copyPart(layer.GetInput(i), {offset.n, offset.h, offset.w, offset.c},
                 store->pitchMultipliers[i]);
      }
      return result;
    }
    if (const auto* concat = layer.As<qir::ConcatLayer>()) {
      Extents offset{};
      for (const Tensor* part : layer.GetInputTensors()) {
        copyPart(part, offset, /*steps=*/{});
        // `offset` has four axes. If the tensors have fewer, theirs are the last ones.
        offset[4 - part->shape.GetRank() + concat->axis] += part->shape[concat->axis];
      }
      return result;
    }
    if (layer.Is<qir::SpaceToDepthLayer>()) {
      const uint32_t block = layer.As<qir::SpaceToDepthLayer>()->blockSize, channels = x.dims[3];
      result.ForEach([&](uint32_t& to, uint32_t n, uint32_t h, uint32_t w, uint32_t c) {
        to = x.At(n, h * block + c / channels / block, w * block + c / channels % block,
                  c % channels);
      });
      return result;
    }
    if (const auto* transposed = layer.As<qir::TransposeConv2DVariant>()) {
      return Transpose(*transposed, x);
    }
    if (layer.Is<qir::FullyConnectedLayer>()) {
      const uint32_t inputs = layer.GetInput(1)->shape[1];
      x.dims = {uint32_t(x.data.size()) / inputs, 1, 1, inputs};
    }
    return CommandMath().Compute(layer, std::move(x), [&](const Extents&) {
      const bool isFilter = layer.Is<qir::ConvolutionBase>();
      const auto* function = layer.As<qir::ElementWiseBase>();
      return values.at(isFilter || !function ? layer.GetInput(1) : function->GetSecondInput());
    });
  }

  // Returns the result of a transposed convolution. Each input pixel adds its product with the
  // filter to a window of the result, and neighbouring windows begin `deconvRate` + 1 pixels apart.
  static Numbers Transpose(const qir::TransposeConv2DVariant& layer, const Numbers& x) {
    const Numbers filter = CommandMath::Read(*AsConstant(layer.GetInput(1)));
    const Numbers bias = CommandMath::Read(*AsConstant(layer.GetInput(2)));
    // How many rows and columns of the result are cut off at its top and left. `layer.padding` has
    // other numbers: it belongs to the convolution with stride 1 that computes the same.
    const uint32_t top = filter.dims[1] - 1 - layer.padding.top,
                   left = filter.dims[2] - 1 - layer.padding.left;
    Numbers result(ToExtents(layer.GetOutput()->shape));
    result.ForEach(
        [&](uint32_t& to, uint32_t, uint32_t, uint32_t, uint32_t c) { to = bias.data[c]; });
    Numbers taps({x.dims[1], x.dims[2], filter.dims[1], filter.dims[2]});
    taps.ForEach([&](uint32_t, uint32_t h, uint32_t w, uint32_t i, uint32_t j) {
      const uint32_t row = h * (layer.deconvRate.height + 1) + i - top;
      const uint32_t column = w * (layer.deconvRate.width + 1) + j - left;
      if (row >= result.dims[1] || column >= result.dims[2]) return;
      for (uint32_t n = 0; n < x.dims[0]; ++n) {
        for (uint32_t o = 0; o < filter.dims[0]; ++o) {
          uint32_t& sum = result.At(n, row, column, o);
          for (uint32_t k = 0; k < x.dims[3]; ++k) {
            sum = (sum + uint64_t{filter.At(o, i, j, k)} * x.At(n, h, w, k)) % kPrime;
          }
        }
      }
    });
    return result;
  }
};

// Hands out memory. Each tensor gets the first gap that is large enough, so that tensors which
// aren't needed at the same time share it.
class Heap {
 public:
  // Returns where the memory of tensor `id` begins.
  uint64_t Take(uint64_t id, uint64_t bytes) {
    uint64_t start = 0;
    for (const auto& [other, block] : taken_) {
      if (start + bytes <= other) break;
      start = std::max(start, (block.end + kAlignment - 1) / kAlignment * kAlignment);
    }
    taken_[start] = {start + std::max<uint64_t>(bytes, 1), id};
    size = std::max(size, start + bytes);
    return start;
  }
  void Free(uint64_t id) {
    std::erase_if(taken_, [&](const auto& block) { return block.second.id == id; });
  }

  uint64_t size = 0;  // of the memory that all tensors need together, in bytes

 private:
  static constexpr uint64_t kAlignment = 16;
  struct Block {
    uint64_t end, id;
  };
  std::map<uint64_t, Block> taken_;  // by start
};

// Gives memory to each tensor that a command reads or writes. Temporary tensors share memory,
// unless `recorded` says that they are needed at the same time. So the test can also find mistakes
// in `recorded`.
inline void PlaceTensors(const CollectedTensors& recorded, CommandMachine& machine) {
  std::map<uint64_t, const Tensor*> tensors;
  for (const CommandInfo& command : machine.commands) {
    for (const TensorView& view : command.views) {
      if (view) tensors[view.tensor->GetId()] = view.tensor;
    }
  }
  Heap heap;
  const auto isTemporary = [&](uint64_t id) {
    return recorded.objects.Find(id)->kind == dla::ObjectKind::kTemporary;
  };
  const auto place = [&](uint64_t id) {
    const auto tensor = tensors.find(id);
    if (tensor == tensors.end() || machine.places.contains(tensor->second)) return;
    const uint64_t size = recorded.objects.Find(id)->size;
    machine.places[tensor->second] = {heap.Take(id, size), size};
  };

  // All other tensors, such as inputs and outputs, keep their memory to the end.
  for (const auto& [id, object] : recorded.objects) {
    if (!isTemporary(id)) place(id);
  }

  // Find the last group of commands that uses each tensor. There is a single sequence of groups,
  // since the code is for one core.
  const OrderGraph::Sequence& groups = recorded.order.sequences()[0];
  std::map<uint64_t, size_t> lastUses;
  for (size_t i = 0; i < groups.size(); ++i) {
    for (const auto* ids : {&groups[i].inputs, &groups[i].outputs}) {
      for (const uint64_t id : *ids) lastUses[id] = i;
    }
  }

  // Go through the groups in the order in which they run. A temporary tensor gets its memory when
  // the first group writes it. After its last use, later tensors can have this memory.
  for (size_t i = 0; i < groups.size(); ++i) {
    for (const uint64_t id : groups[i].outputs) place(id);
    for (const auto& [id, last] : lastUses) {
      if (last == i && isTemporary(id)) heap.Free(id);
    }
  }
  machine.Resize(heap.size);
}

// Returns whether the tiles of a command read more rows or columns than its input has. For a
// resize, they may: it reads the last pixel again where there is no further one.
inline bool ReadsBeyondInput(const CommandInfo& command) {
  if (qir::FindLayer<qir::ResizeBase>(*command.layer)) return false;
  const tile::TileEncodeConfig& tiles = command.tiling->current();
  const NNPadding& edges = tiles.iModifier;
  const uint32_t rows =
      (tiles.tileCount.h - 1) * tiles.iStep.h + tiles.iTile.h - edges.top - edges.bottom;
  const uint32_t columns =
      (tiles.tileCount.w - 1) * tiles.iStep.w + tiles.iTile.w - edges.left - edges.right;
  const CIShape& input = command.inputShape;
  return command.readsTransposed ? rows > input.w || columns > input.h
                                 : rows > input.h || columns > input.w;
}

// Returns a line for each layer, such as "%7 = ReLULayer %5 : Float16 1x4x4x16".
inline std::string ToText(const qir::Graph& graph) {
  std::string text;
  for (const qir::Layer& layer : graph) {
    if (layer.GetNumOutputs() != 0) text += fmt::format("%{} = ", layer.GetOutput()->GetId());
    text += layer.GetKindName();
    for (const Tensor* input : layer.GetInputTensors()) {
      text += fmt::format(" {}{}", input->IsConstant() ? "constant " : "%", input->GetId());
    }
    if (layer.GetNumOutputs() != 0) {
      text += fmt::format(" : {} {}", layer.GetOutput()->shape.type,
                          fmt::join(ToExtents(layer.GetOutput()->shape), "x"));
    }
    qir::Dispatch(layer, [&](const auto& l) {
      qir::ForEachParameter(l, [&](const char* name, const auto& value) {
        if constexpr (fmt::is_formattable<std::decay_t<decltype(value)>>::value) {
          text += fmt::format(" {}:{}", name, value);
        }
      });
    });
    text += "\n";
  }
  return text;
}

// Returns the commands, then a line for each with the places where it reads and writes. In
// "%7 at 0,0,0,8 in 4x4x16", tensor 7 has a pitch of 4 rows, 4 columns and 16 channels, and the
// command begins at channel 8.
inline std::string Describe(const CommandInfoList& commands) {
  std::string text = test::ToText(commands);
  for (const CommandInfo& command : commands) {
    text += command.isFusedWithPrevious ? "+" : " ";
    for (const TensorView& view : command.views) {
      if (!view) continue;
      const TensorPitch pitch = view.pitch.value_or(TensorPitch());
      text +=
          fmt::format(" {}%{} at {} in {}x{}x{}", &view == &command.output() ? "-> " : "",
                      view.tensor->GetId(), fmt::join(view.offset, ","), pitch.h, pitch.w, pitch.c);
      if (view.leadingChannels || view.leadingColumns)
        text += fmt::format(" skips {},{}", view.leadingColumns, view.leadingChannels);
    }
    text += command.writesDensely ? " dense\n" : "\n";
  }
  return text;
}

}  // namespace command_proof

// A network for one generation of ZUNA. Prove() compiles it and checks the commands:
//
//   CommandNetwork network(qir::DataType::Int8Symmetric, compiler::TargetId::ZUNA_2_0);
//   qir::Tensor* x = network.AddInput({1, 4, 4, 32});
//   network.AddOutput(network.Add<qir::ReLULayer>({x}));
//   network.Prove();
class CommandNetwork : public ZunaGraph {
 public:
  CommandNetwork(qir::DataType type, compiler::TargetId::Kind generation)
      : ZunaGraph(type, generation) {
    options.targets = {target};
    questions = zuna::V1_X::MakeBufferQuestions(target, options);
  }

  // Compiles the network, runs its commands and compares their results with those of the layers.
  // Returns false, without having compared anything, if the accelerator can't run a layer, or runs
  // others in its place that don't only move data: these have other made-up functions, and thus
  // other results.
  bool Prove() {
    using namespace command_proof;  // NOLINT
    // Compute the expected outputs before the passes change the graph.
    const std::string layers = ToText(graph);
    const Reference reference(graph);
    std::vector<const Numbers*> expected;
    for (const qir::OutputLayer* output : graph.outputs) {
      expected.push_back(&reference.values.at(output->GetInput(0)));
    }
    if (!Legalize()) return false;

    // Compile the graph to commands, and run all passes over them.
    PassContext passes(context, options, target);
    PrepareGraph(passes);
    LowerQirToCommandInfoPass lowering(target);
    EXPECT_TRUE(lowering.Run(graph));
    CommandInfoList& commands = lowering.commands;
    const std::string before = layers + "\nlowered to\n" + Describe(commands);
    CollectedTensors recorded;
    if (!RunCommandPasses(commands, passes) || !CollectTensors(commands, passes, recorded)) {
      ADD_FAILURE() << "doesn't compile:\n" << before;
      return true;
    }

    // Write the inputs to memory, and run the commands.
    const CommandMath math{passes.dummyConvolutions};
    CommandMachine machine(commands, math);
    PlaceTensors(recorded, machine);
    for (const qir::Input* input : graph.inputs) {
      if (!machine.places.contains(input)) continue;  // no command reads it
      VisitElements(*input, recorded, machine, reference.values.at(input),
                    [&](auto... element) { machine.Store(element...); });
    }
    for (const CommandInfo& command : commands) machine.Run(command);
    EXPECT_TRUE(llvm::none_of(commands, ReadsBeyondInput)) << before << "\nbecame\n"
                                                           << Describe(commands);

    // Compare the outputs in memory with the expected ones.
    uint32_t wrong = 0;
    for (size_t i = 0; i < expected.size(); ++i) {
      VisitElements(*graph.outputs[i]->GetInput(0), recorded, machine, *expected[i],
                    [&](uint64_t address, uint32_t size, uint32_t number) {
                      wrong += machine.Load(address, size) != number;
                    });
    }
    EXPECT_TRUE(wrong == 0 && machine.problem.empty())
        << wrong << " wrong numbers. " << machine.problem << "\n"
        << before << "\nbecame\n"
        << Describe(commands);
    return true;
  }

  bool fuses = true;         // whether one command may run several layers
  bool bridgesEnds = false;  // whether convolutions are added that copy inputs and outputs

 private:
  // Returns whether the layer only moves elements, and computes nothing.
  static bool MovesData(const qir::Layer& layer) {
    return layer.Is<qir::LoadLayer, qir::StoreLayer, qir::ConcatLayer, qir::ReshapeLayer,
                    qir::TransposeLayer, qir::DepthToSpaceLayer, qir::SpaceToDepthLayer>();
  }

  // Replaces each layer by the layers that the accelerator runs in its place. Returns false in the
  // cases in which Prove() does.
  bool Legalize() {
    for (auto position = graph.begin(); position != graph.end();) {
      qir::Layer& layer = *position++;
      auto expansion = zuna::V1_X::Legalize(context, layer, target, options, questions);
      if (!expansion) return false;
      if (!expansion->layers.empty() &&
          !(MovesData(layer) && llvm::all_of(expansion->layers, MovesData))) {
        return false;
      }
      if (qir::ReplaceLayerWith(layer, expansion->layers, expansion->results,
                                /*copyAnnotations=*/false)) {
        graph.Erase(&layer);
      }
    }
    return true;
  }

  // Runs the passes over the graph that fuse layers, and add convolutions which copy tensors.
  void PrepareGraph(zuna::V1_X::ci::PassContext& passes) {
    using namespace zuna::V1_X;  // NOLINT
    const PassSettings settings{target, options, questions};
    if (fuses) BaselineOperationFusionPass(settings).Run(graph);
    InsertPitchBridgingLayersPass bridges(settings);
    bridges.Run(graph);
    InsertDummyConv2DAtIOPass ends(settings);
    if (bridgesEnds) ends.Run(graph);
    for (const auto* dummies : {&bridges.dummies, &ends.dummies}) {
      passes.dummyConvolutions.insert(dummies->begin(), dummies->end());
    }
  }

  // Calls `visit(address, size, number)` for each element of an input or output, which holds
  // `numbers`.
  template <typename F>
  static void VisitElements(const qir::Tensor& tensor, const zuna::V1_X::CollectedTensors& recorded,
                            const CommandMachine& machine, Numbers numbers, F visit) {
    const uint64_t start = machine.places.at(&tensor).start;
    const uint32_t size = zuna::GetElementByteSize(tensor.shape.type);
    const qir::Dimensions& pitch = recorded.objects.Find(tensor.GetId())->pitch;
    numbers.ForEach([&](uint32_t number, uint32_t n, uint32_t h, uint32_t w, uint32_t c) {
      const uint64_t element = uint64_t{n} * pitch[2] + h * pitch[1] + w * pitch[0] + c;
      visit(start + element * size, size, number);
    });
  }
};

}  // namespace quiren::test
