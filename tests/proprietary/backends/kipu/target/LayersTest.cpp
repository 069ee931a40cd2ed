#include "common/Split.h"
#include "tests/support/ExpectedText.h"
#include "tests/support/KipuNetwork.h"
#include "tests/support/ZunaLayers.h"

// Networks of one layer, in every type that the KIPU's operations know. The layers come from two
// tables: `kLayers` in ZunaLayers.h, and `kOthers` below.

namespace quiren::test {
namespace {

using namespace zuna_layers;  // NOLINT: all of it makes layers

// Adds a comparison of two inputs that have the graph's type.
template <typename T>
Tensor* Compare(ZunaGraph& g) {
  return g.Add<T>({DataType::Boolean, {2, 3, 5, 7}},
                  {g.AddInput({2, 3, 5, 7}), g.AddInput({2, 3, 5, 7})});
}

// Adds a layer T that computes a new number from each number of an input.
template <typename T>
Tensor* Map(ZunaGraph& g) {
  return g.Add<T>({g.AddInput({2, 13, 7, 5})});
}

// Adds a layer T, such as a square root, that needs positive numbers: the results of an ExpLayer.
// Returns nullptr for quantised types, since roots can magnify the rounding errors of small
// numbers.
template <typename T>
Tensor* MapPositives(ZunaGraph& g) {
  if (IsQuantized(g.type)) return nullptr;
  return g.Add<T>({g.Add<qir::ExpLayer>({g.AddInput({2, 13, 7, 5})})});
}

// Makes two boxes, each with its left, top, right and bottom edge.
Tensor* MakeBoxes(ZunaGraph& g) {
  return g.MakeConstant(g.Type({2, 4}, 8),
                        [](size_t i) { return (i % 4 < 2 ? 1 : 6) + i * 0.25f; });
}

// Adds the sum of two inputs with 32-bit integers. Those of the second input have the given scale.
// The KIPU only supports a scale of 1.
Tensor* AddScaledIntegers(ZunaGraph& g, float scale) {
  const qir::Shape plain(DataType::Int32Symmetric, {2, 5});
  return g.Add<qir::ElementWiseAddLayer>(
      plain, {g.AddInput(plain), g.AddInput({plain.type, plain, scale})});
}

// Layers that the table for ZUNA doesn't have, and windows of other extents. A window has its
// height, width, stride, padding and dilation. The stride and the dilation begin with the width,
// and the padding has the order top, right, bottom, left.
const ZunaLayer kOthers[] = {
    {"Conv2D 5 x 3, stride 2 x 3, padding 2 1 0 1",
     [](auto& g) {
       return Convolve<qir::Conv2DLayer>(g, {2, 23, 17, 3}, 7, {5, 3, {3, 2}, {2, 1, 0, 1}});
     }},
    {"Conv2D 2 x 4, dilation 3 x 2",
     [](auto& g) {
       return Convolve<qir::Conv2DLayer>(g, {1, 13, 19, 5}, 3,
                                         {2, 4, {1, 2}, {1, 0, 2, 3}, {2, 3}});
     }},
    {"Conv2D 1 x 1, stride 3, of 19 rows",
     [](auto& g) { return Convolve<qir::Conv2DLayer>(g, {1, 19, 19, 4}, 5, {1, 1, {3, 3}}); }},
    {"DepthwiseConv2D 3 x 5, stride 2",
     [](auto& g) {
       return Convolve<qir::DepthwiseConv2DLayer>(g, {1, 21, 15, 6}, 6,
                                                  {3, 5, {2, 2}, {1, 2, 1, 2}});
     }},
    {"DepthwiseConv2D, 3 channels to 6",
     [](auto& g) {
       return Convolve<qir::DepthwiseConv2DLayer>(g, {2, 9, 11, 3}, 6,
                                                  {2, 3, {1, 2}, {1, 0, 0, 1}});
     }},
    {"MaxPool2D 3 x 2, stride 3, padding 1 0 2 1",
     [](auto& g) {
       return Pool<qir::MaxPool2DLayer>(g, {2, 17, 13, 5}, {3, 2, {3, 3}, {1, 0, 2, 1}});
     }},
    {"AvgPool2D 5 x 4, padding 2 1 1 2",
     [](auto& g) {
       return Pool<qir::AvgPool2DLayer>(g, {1, 19, 11, 3}, {5, 4, {1, 2}, {2, 1, 1, 2}});
     }},
    {"L2Pool2D 3 x 3",
     [](auto& g) {
       return Pool<qir::L2Pool2DLayer>(g, {1, 9, 7, 4}, {3, 3, {2, 2}, {1, 1, 1, 1}});
     }},

    {"ReLU", Map<qir::ReLULayer>},
    {"ReLU1", Map<qir::ReLU1Layer>},
    {"ReLU6", Map<qir::ReLU6Layer>},
    {"Sigmoid", Map<qir::SigmoidLayer>},
    {"Tanh", Map<qir::TanhLayer>},
    {"Exp", [](auto& g) { return Make<qir::ExpLayer>(g, {2, 13, 7, 5}, {2, 13, 7, 5}); }},
    {"Neg", Map<qir::NegLayer>},
    {"Abs", Map<qir::AbsLayer>},
    {"Floor", Map<qir::FloorLayer>},
    {"Mul with itself",
     [](auto& g) -> Tensor* {
       Tensor* x = g.AddInput({2, 13, 7, 5});
       return g.template Add<qir::ElementWiseMulLayer>({x, x});
     }},
    {"Mul by a row of constants",
     [](auto& g) {
       return Make<qir::ElementWiseMulLayer>(g, {1, 13, 7, 5}, {1, 13, 7, 5},
                                             {g.MakeConstant({7, 1})});
     }},
    {"Mul by constants of all rows",
     [](auto& g) {
       return Make<qir::ElementWiseMulLayer>(g, {1, 13, 7, 5}, {1, 13, 7, 5},
                                             {g.MakeConstant({13, 7, 5})});
     }},
    {"Min of equal extents",
     [](auto& g) { return Combine<qir::ElementWiseMinLayer>(g, {3, 11, 7}, {3, 11, 7}, 1); }},
    {"Div of equal extents",
     [](auto& g) -> Tensor* {
       if (IsQuantized(g.type)) return nullptr;  // the divisor could be rounded to 0
       Tensor* x = g.AddInput({3, 11, 7});
       return g.template Add<qir::ElementWiseDivLayer>(
           {x, g.template Add<qir::ExpLayer>({g.AddInput({3, 11, 7})})});
     }},
    {"Less", Compare<qir::LessLayer>},
    {"LessEqual", Compare<qir::LessEqualLayer>},
    {"Greater", Compare<qir::GreaterLayer>},
    {"GreaterEqual", Compare<qir::GreaterEqualLayer>},
    {"Equal", Compare<qir::EqualLayer>},
    {"NotEqual", Compare<qir::NotEqualLayer>},
    {"Select",
     [](auto& g) -> Tensor* {
       Tensor* condition = g.template Add<qir::LessLayer>({DataType::Boolean, {5, 7}},
                                                          {g.AddInput({5, 7}), g.AddInput({5, 7})});
       return g.template Add<qir::SelectLayer>(g.Type({5, 7}),
                                               {g.AddInput({5, 7}), g.AddInput({5, 7}), condition});
     }},
    {"LogicalAnd of two comparisons",
     [](auto& g) -> Tensor* {
       Tensor *a = Compare<qir::LessLayer>(g), *b = Compare<qir::EqualLayer>(g);
       return g.template Add<qir::LogicalAndLayer>({g.template Add<qir::LogicalNotLayer>({a}),
                                                    g.template Add<qir::LogicalOrLayer>({a, b})});
     }},

    {"Concat of three, along channels",
     [](auto& g) {
       return Make<qir::ConcatLayer>(g, {1, 3, 5, 2}, {1, 3, 5, 9},
                                     {g.AddInput({1, 3, 5, 3}), g.AddInput({1, 3, 5, 4})}, 3u);
     }},
    {"Gather",
     [](auto& g) {
       return Make<qir::GatherLayer>(g, {3, 5, 4}, {3, 3, 4}, {g.MakeInts({4, 0, 2})}, 1);
     }},
    {"ChannelShuffle",
     [](auto& g) {
       return Make<qir::ChannelShuffleLayer>(g, {1, 3, 5, 12}, {1, 3, 5, 12}, {}, 3, 3u);
     }},
    {"ArgMax",
     [](auto& g) -> Tensor* {
       return g.template Add<qir::ArgMaxLayer>({DataType::Int32, {3, 7}}, {g.AddInput({3, 5, 7})},
                                               1u);
     }},
    {"ArgMin of channels",
     [](auto& g) -> Tensor* {
       return g.template Add<qir::ArgMinLayer>({DataType::Int32, {3, 5}}, {g.AddInput({3, 5, 7})},
                                               2u);
     }},
    {"TopK",
     [](auto& g) -> Tensor* {
       Tensor* count = g.context.template CreateConstant<int32_t>({DataType::Int32, {}}, {4});
       const auto* layer = qir::GraphBuilder(g.graph).Create<qir::TopKLayer>(
           {g.Type({3, 4}), {DataType::Int32, {3, 4}}}, {g.AddInput({3, 10}), count});
       g.AddOutput(layer->GetOutput(1));
       return layer->GetOutput(0);
     }},
    {"LogSoftMax",
     [](auto& g) {
       return g.template Add<qir::LogSoftMaxLayer>(g.Type({2, 5, 7}, 9), {g.AddInput({2, 5, 7})},
                                                   2.0f, 1u);
     }},
    {"L2Norm",
     [](auto& g) {
       return Make<qir::L2NormLayer>(g, {2, 3, 5, 8}, {2, 3, 5, 8}, {g.MakeInts({3})});
     }},
    {"Sqrt", MapPositives<qir::SqrtLayer>},
    {"RSqrt", MapPositives<qir::RSqrtLayer>},
    {"ReduceAny",
     [](auto& g) -> Tensor* {
       return g.template Add<qir::ReduceAnyLayer>(
           {DataType::Boolean, {2, 5}}, {Compare<qir::LessLayer>(g), g.MakeInts({1, 3})}, false);
     }},
    {"ReduceAny of numbers",
     [](auto& g) -> Tensor* {
       return g.template Add<qir::ReduceAnyLayer>(g.Type({2, 5}),
                                                  {g.AddInput({2, 3, 5}), g.MakeInts({1})}, false);
     }},
    {"Add of Int32 with a scale", [](auto& g) { return AddScaledIntegers(g, 0.5f); }},
    {"Add of Int32 with a scale of 1", [](auto& g) { return AddScaledIntegers(g, 1); }},
    {"Fill",
     [](auto& g) {
       return g.template Add<qir::FillLayer>(g.Type({3, 5}), {g.MakeInts({3, 5}), g.AddInput({1})});
     }},
    {"RoiAlign",
     [](auto& g) {
       return g.template Add<qir::RoiAlignLayer>(
           g.Type({2, 4, 3, 5}), {g.AddInput({2, 9, 11, 5}), MakeBoxes(g), g.MakeInts({1, 0})},
           0.5f, 0.75f, 3, 2);
     }},
    {"HeatmapMaxKey",
     [](auto& g) -> Tensor* {
       const auto* layer = qir::GraphBuilder(g.graph).Create<qir::HeatmapMaxKeyLayer>(
           {g.Type({2, 3}), g.Type({2, 3, 2}, 8)}, {g.AddInput({2, 9, 9, 3}), MakeBoxes(g)});
       g.AddOutput(layer->GetOutput(1));
       return layer->GetOutput(0);
     }},
    {"Cast to Float32",
     [](auto& g) -> Tensor* {
       if (IsQuantized(g.type)) return nullptr;
       return g.template Add<qir::CastLayer>({DataType::Float32, {2, 13, 7, 5}},
                                             {g.AddInput({2, 13, 7, 5})});
     }},
};

constexpr DataType kTypes[] = {DataType::UInt8Asymmetric, DataType::Int8Asymmetric,
                               DataType::Float32, DataType::Float16};

// A network of one layer, sometimes with an activation behind it. The types of inputs and results
// are drawn at random: they just hold the tensor's numbers, are coarser, cut some numbers off, or
// are Float32. The network has no outputs if the layer can't have the element type that the seed
// chooses.
class RetypedNetwork : public RandomZunaNetwork {
 public:
  RetypedNetwork(const ZunaLayer& layer, uint32_t seed)
      : RandomZunaNetwork(Empty(), seed, compiler::TargetId::ZUNA_2_1, Purpose::kNumbers,
                          KipuNetwork::TakesLayer) {
    Tensor* result = layer.add(*this);
    if (!result) return;

    // Give some inputs another 8-bit type, if the layers that read them support that.
    for (qir::Input* input : graph.inputs) {
      if (input->shape.type != type) continue;
      const qir::Shape usual = DrawInputType(input->shape);
      input->shape =
          draw_(0, 3) ? usual : test::FitType(DrawBytes(), usual, /*low=*/-1, /*high=*/1);
      const auto isSound = [&](const qir::InputLink& use) { return AreTypesTaken(*use.user); };
      if (!llvm::all_of(input->uses, isSound)) input->shape = usual;
    }

    // Compute the network's numbers, and choose the types of its results.
    auto inputs = GraphRunner::MakeInputs(graph);
    for (size_t i = 0; i < inputs.size(); ++i) {
      numbers_.Set(*graph.inputs[i], std::move(inputs[i]));
    }
    for (qir::Layer& each : graph) {
      if (!each.Is<qir::OutputLayer>()) SetTypes(each);
    }

    // Sometimes add an activation, which can be fused with the layer.
    AddOutput(result->shape.type == type && draw_(0, 1) ? Add<qir::ReLULayer>({result}) : result);
  }

 private:
  // Draws a quantised 8-bit type.
  DataType DrawBytes() {
    constexpr DataType kBytes[] = {DataType::UInt8Asymmetric, DataType::Int8Asymmetric,
                                   DataType::Int8Symmetric};
    return kBytes[draw_(0, 2)];
  }
  // Returns whether the KIPU supports the layer with the types that its tensors have now.
  bool AreTypesTaken(const qir::Layer& layer) const {
    return qir::ValidateLayer(layer) && KipuNetwork::TakesLayer(graph, layer);
  }
  // Draws a type that needn't suit these numbers: Float32, any 8-bit type, or the usual type with a
  // scale that is up to 256 times smaller or larger.
  qir::Shape DrawOddType(const qir::Shape& given, const GraphRunner::Values& numbers) {
    const qir::Shape usual = FitType(given, numbers);
    if (draw_(0, 2) == 0) return {DataType::Float32, given};
    if (draw_(0, 1) == 0) {
      const auto [lowest, highest] = std::minmax_element(numbers.begin(), numbers.end());
      // FitType needs a number other than 0, so the upper end is always above 0.
      return test::FitType(DrawBytes(), given, *lowest, std::max(*highest, 0x1p-7f));
    }
    const int exponent = static_cast<int>(draw_(0, 16)) - 8;
    return {usual.type, usual, std::ldexp(usual.GetScale(), exponent), usual.GetZeroPoint()};
  }

  // Chooses the types of the layer's results, and computes their numbers. Tries several ways to
  // choose them, until the KIPU supports the layer.
  void SetTypes(qir::Layer& layer) {
    // The scale of a quantised bias is the product of the scales of the input and the filter.
    if (layer.Is<qir::ConvolutionBase>() && layer.GetNumInputs() > 2) {
      const qir::Tensor &x = *layer.GetInput(0), &filter = *layer.GetInput(1);
      const float scale = x.shape.GetScale() * filter.shape.GetScale();
      if (x.shape.IsQuantized()) layer.GetInput(2)->shape.quant = qir::QuantInfo(scale, 0);
    }

    // Compute the results in Float32 first, to know which numbers the types must hold.
    std::vector<qir::Shape> given;
    for (Tensor& result : layer.GetOutputs()) {
      given.push_back(result.shape);
      if (result.shape.type == type) result.shape = {DataType::Float32, result.shape};
    }
    numbers_.Compute(layer);

    // Gives result `i` the type getShape(i), unless it has a fixed type, such as Boolean. Returns
    // whether the KIPU supports the layer then.
    const auto setAll = [&](const auto& getShape) {
      for (size_t i = 0; i < given.size(); ++i) {
        Tensor& result = *layer.GetOutput(i);
        result.shape = given[i].type == type ? getShape(i) : given[i];
      }
      return AreTypesTaken(layer);
    };
    // Try an odd type in half of all cases, and then the type that fits the numbers.
    (draw_(0, 1) &&
     setAll([&](size_t i) { return DrawOddType(given[i], numbers_.Get(*layer.GetOutput(i))); })) ||
        setAll([&](size_t i) { return FitType(given[i], numbers_.Get(*layer.GetOutput(i))); }) ||
        // Some layers only move numbers, so their results need the scale of the input.
        setAll([&](size_t i) {
          qir::Shape shape = given[i];
          shape.quant = layer.GetInput(0)->shape.quant;
          return shape;
        }) ||
        // Others have a result whose range is known beforehand.
        setAll([&](size_t i) { return given[i]; });

    // Compute the results again, now rounded to these types.
    numbers_.Compute(layer);
  }
};

class KipuLayersTest : public testing::Test {
 protected:
  KipuLayersTest() { RegisterAll(); }

  // A graph with a layer of the tables. Its `result` isn't an output yet, and is nullptr if the
  // layer can't have the type.
  struct Network : ZunaGraph {
    Network(const ZunaLayer& layer, DataType type)
        : ZunaGraph(type, compiler::TargetId::ZUNA_2_1), result(layer.add(*this)) {}
    Tensor* result;
  };
  // Calls `visit` with each layer of both tables. Leaves out the layer whose biases don't fit its
  // weights. It is only in the table because ZUNA refuses it.
  template <class Visit>
  static void ForEachLayer(const Visit& visit) {
    for (const llvm::ArrayRef<ZunaLayer> table :
         {llvm::ArrayRef(kLayers), llvm::ArrayRef(kOthers)}) {
      for (const ZunaLayer& layer : table) {
        if (layer.name != std::string_view("QLSTM with a gate of another scale")) visit(layer);
      }
    }
  }

  // Returns why the KIPU doesn't support the graph, as lines such as "KIPU: Conv3DLayerQIR
  // Converter Fail.". The list is empty if it supports all layers.
  static std::vector<std::string> GetReasons(const qir::Graph& graph) {
    const CompilerOptions options;
    kipu::QirConverter checker(options, graph, KipuNetwork::GetOperations());
    checker.VisitGraph();
    std::vector<std::string> reasons;
    for (const std::string& message : checker.GetMessages()) {
      for (const std::string& line : util::Split(message, "\n")) {
        const size_t begin = line.find("KIPU: ");  // behind a mark for the log
        if (begin != line.npos) reasons.push_back(line.substr(begin));
      }
    }
    return reasons;
  }

  // Compiles the network for the KIPU, runs it, and compares its outputs with those of the plain
  // kernels. Returns the largest error in steps. For a quantised type, a step is its scale. For
  // Float16 it is 2^-10, and for Float32 1e-5, or that part of the expected number if it is
  // above 1. Returns INFINITY if the network doesn't compile or run, or if a result isn't a number.
  static float RunAndCompare(ZunaGraph& network) {
    const NetworkExample example(network.graph);
    const auto computed = KipuNetwork::Run(example, network);
    if (computed.size() != example.outputs.size()) return INFINITY;
    float largest = 0;
    for (size_t i = 0; i < computed.size(); ++i) {
      const qir::Shape& shape = example.outputShapes[i];
      for (size_t j = 0; j < computed[i].size(); ++j) {
        const float expected = example.outputs[i][j];
        const float unit = shape.IsQuantized()
                               ? shape.GetScale()
                               : (shape.type == DataType::Float16 ? 0x1p-10f : 1e-5f) *
                                     std::max(1.0f, std::abs(expected));
        const float distance = std::abs(computed[i][j] - expected) / unit;
        largest = std::max(largest, std::isnan(distance) ? INFINITY : distance);
      }
    }
    return largest;
  }

  // Returns the largest error that RunAndCompare may return for a layer. The 1 % is for the
  // rounding of RunAndCompare itself.
  static float GetTolerance(const ZunaLayer& layer) { return layer.steps * 1.01f; }

 private:
  const Machine machine_{kKipuMachine};
};

// Runs each layer on the KIPU in each type that it supports, and compares the results with those of
// the plain kernels. Does so with the usual tiles, and again with small ones, so that the KIPU
// computes the same layer in more pieces.
TEST_F(KipuLayersTest, SupportedLayersGiveRightNumbers) {
  uint32_t count = 0;  // of supported networks
  ForEachLayer([&](const ZunaLayer& layer) {
    for (const DataType type : kTypes) {
      for (const bool hasSmallTiles : {false, true}) {
        SCOPED_TRACE(fmt::format("{}, {}, small tiles: {}", layer.name, qir::GetBaseTypeName(type),
                                 hasSmallTiles));
        // The search for the best tiles begins with small ones, and only tries one size.
        const std::unique_ptr<Variable> settings[] = {
            hasSmallTiles ? std::make_unique<Variable>("VYKNN_KIPU_INIT_TILE_SIZE", "64") : nullptr,
            hasSmallTiles ? std::make_unique<Variable>("VYKNN_KIPU_MAX_AT_LOOP", "1") : nullptr};

        // Run the layer alone, unless the KIPU doesn't support it.
        Network network(layer, type);
        if (!network.result) continue;
        network.AddOutput(network.result);
        if (!GetReasons(network.graph).empty()) continue;
        ++count;
        EXPECT_LE(RunAndCompare(network), GetTolerance(layer));

        // Run the layer twice more with an activation behind it, which may be fused with the layer.
        for (const bool isReLU : {true, false}) {
          Network fused(layer, type);
          Tensor* x = fused.result;
          if (x->shape.type != type) continue;
          fused.AddOutput(isReLU ? fused.Add<qir::ReLULayer>({x})
                                 : fused.Add<qir::ReLU1Layer>({x}));
          if (GetReasons(fused.graph).empty()) {
            EXPECT_LE(RunAndCompare(fused), GetTolerance(layer));
          }
        }
      }
    }
  });
  EXPECT_GT(count, 400u);  // otherwise, the KIPU has refused most networks
}

// Runs each layer in networks whose tensors have different types, chosen at random, and compares
// the results with those of the plain kernels. The environment variable QUIREN_RANDOM_LAYERS tells
// how many networks there are for each layer.
TEST_F(KipuLayersTest, SupportedLayersGiveRightNumbersInMixedTypes) {
  const char* given = std::getenv("QUIREN_RANDOM_LAYERS");
  const uint32_t networksPerLayer = given ? std::atoi(given) : 4;
  uint32_t count = 0;      // of all networks
  uint32_t supported = 0;  // of those that the KIPU supports
  ForEachLayer([&](const ZunaLayer& layer) {
    for (uint32_t i = 0; i < networksPerLayer; ++i, ++count) {
      // A RandomZunaNetwork reads its seed like this: the remainder by 4 chooses the element type,
      // and 0 and 1 are the 8-bit types. The 4 gives each tensor a scale of its own.
      RetypedNetwork network(layer, 16 * count + 4 + i % 2);
      if (network.graph.outputs.empty() || !network.graph.Verify() ||
          !GetReasons(network.graph).empty()) {
        continue;
      }
      ++supported;
      SCOPED_TRACE(fmt::format("{}, {}\n{}", layer.name, i, network.Print()));
      EXPECT_LE(RunAndCompare(network), GetTolerance(layer));
    }
  });
  if (given) std::printf("%u of %u taken\n", supported, count);
  EXPECT_GT(supported, count / 4);  // otherwise, the test has compared too little
}

// Layers.txt lists for each layer in which types it runs on the KIPU, and why it doesn't in others:
//
//   Fill
//     UInt8, Int8, Float32, Float16: runs
//
// The test makes this list anew, and expects it to be the same.
TEST_F(KipuLayersTest, LayersAreSupportedOrRefusedAsListed) {
  std::ostringstream text;
  ForEachLayer([&](const ZunaLayer& layer) {
    std::vector<std::pair<std::string, std::string>> lines;  // types, and " runs" or the reasons
    for (const DataType type : kTypes) {
      Network network(layer, type);
      if (!network.result) continue;
      network.AddOutput(network.result);
      std::string reasons;
      for (const std::string& reason : GetReasons(network.graph)) reasons += "\n    " + reason;
      if (reasons.empty()) reasons = " runs";

      // Types with the same reasons share a line.
      const auto known =
          llvm::find_if(lines, [&](const auto& line) { return line.second == reasons; });
      const std::string name(qir::GetBaseTypeName(type));
      if (known == lines.end()) {
        lines.emplace_back(name, reasons);
      } else {
        known->first += ", " + name;
      }
    }
    text << layer.name << "\n";
    for (const auto& [types, reason] : lines) text << "  " << types << ":" << reason << "\n";
  });
  ExpectText(text.str(), QUIREN_TEST_DATA "/Layers.txt");
}

}  // namespace
}  // namespace quiren::test
