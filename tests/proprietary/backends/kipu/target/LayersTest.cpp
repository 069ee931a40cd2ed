#include "common/Split.h"
#include "tests/support/ExpectedText.h"
#include "tests/support/KipuNetwork.h"
#include "tests/support/ZunaLayers.h"

// Networks of one layer, in every type that the KIPU's operations know.

namespace quiren::test {
namespace {

using namespace zuna_layers;  // NOLINT: all of it makes layers

// Adds a comparison of two inputs that have the graph's type.
template <typename T>
Tensor* Compare(ZunaGraph& g) {
  return g.Add<T>({DataType::Boolean, {2, 3, 5, 7}},
                  {g.AddInput({2, 3, 5, 7}), g.AddInput({2, 3, 5, 7})});
}

template <typename T>
Tensor* Map(ZunaGraph& g) {
  return g.Add<T>({g.AddInput({2, 13, 7, 5})});
}

template <typename T>
Tensor* OfPositives(ZunaGraph& g) {
  if (IsQuantized(g.type)) return nullptr;  // what is nearly 0 has a far larger result
  return g.Add<T>({g.Add<qir::ExpLayer>({g.AddInput({2, 13, 7, 5})})});
}

// Makes two boxes, each with its left, top, right and bottom edge.
Tensor* MakeBoxes(ZunaGraph& g) {
  return g.MakeConstant(g.Type({2, 4}, 8),
                        [](size_t i) { return (i % 4 < 2 ? 1 : 6) + i * 0.25f; });
}

Tensor* AddScaledIntegers(ZunaGraph& g, float scale) {
  const qir::Shape plain(DataType::Int32Symmetric, {2, 5});
  return g.Add<qir::ElementWiseAddLayer>(
      plain, {g.AddInput(plain), g.AddInput({plain.type, plain, scale})});
}

// Layers that the table for ZUNA doesn't have, and windows of odd extents.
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
       if (IsQuantized(g.type)) return nullptr;  // by 0, too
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
    {"Sqrt", OfPositives<qir::SqrtLayer>},
    {"RSqrt", OfPositives<qir::RSqrtLayer>},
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

// A network of one layer whose tensors have different types. Each type just holds the tensor's
// numbers, or cuts off some.
class RetypedNetwork : public RandomZunaNetwork {
 public:
  RetypedNetwork(const ZunaLayer& layer, uint32_t seed)
      : RandomZunaNetwork(Empty(), seed, compiler::TargetId::ZUNA_2_1, Purpose::kNumbers,
                          KipuNetwork::TakesLayer) {
    Tensor* result = layer.add(*this);
    if (!result) return;
    for (qir::Input* input : graph.inputs) {
      if (input->shape.type != type) continue;
      const qir::Shape usual = DrawInputType(input->shape);
      input->shape = draw_(0, 3) ? usual : test::FitType(DrawBytes(), usual, -1, 1);
      const auto isSound = [&](const qir::InputLink& use) { return AreTypesTaken(*use.user); };
      if (!llvm::all_of(input->uses, isSound)) input->shape = usual;
    }
    auto inputs = GraphRunner::MakeInputs(graph);
    for (size_t i = 0; i < inputs.size(); ++i) {
      numbers_.Set(*graph.inputs[i], std::move(inputs[i]));
    }
    for (qir::Layer& each : graph) {
      if (!each.Is<qir::OutputLayer>()) SetTypes(each);
    }
    // Sometimes add an activation, which can join the layer.
    AddOutput(result->shape.type == type && draw_(0, 1) ? Add<qir::ReLULayer>({result}) : result);
  }

 private:
  DataType DrawBytes() {
    constexpr DataType kBytes[] = {DataType::UInt8Asymmetric, DataType::Int8Asymmetric,
                                   DataType::Int8Symmetric};
    return kBytes[draw_(0, 2)];
  }
  bool AreTypesTaken(const qir::Layer& layer) const {
    return qir::ValidateLayer(layer) && KipuNetwork::TakesLayer(graph, layer);
  }
  // Draws a type that isn't the usual one for these numbers: with a smaller or larger scale,
  // another type, or not quantised.
  qir::Shape DrawOddType(const qir::Shape& given, const GraphRunner::Values& numbers) {
    const qir::Shape usual = FitType(given, numbers);
    if (draw_(0, 2) == 0) return {DataType::Float32, given};
    if (draw_(0, 1) == 0) {
      const auto [lowest, highest] = std::minmax_element(numbers.begin(), numbers.end());
      return test::FitType(DrawBytes(), given, *lowest, std::max(*highest, 0x1p-7f));
    }
    const int exponent = static_cast<int>(draw_(0, 16)) - 8;
    return {usual.type, usual, std::ldexp(usual.GetScale(), exponent), usual.GetZeroPoint()};
  }

  void SetTypes(qir::Layer& layer) {
    if (layer.Is<qir::ConvolutionBase>() && layer.GetNumInputs() > 2) {
      const qir::Tensor &x = *layer.GetInput(0), &filter = *layer.GetInput(1);
      const float scale = x.shape.GetScale() * filter.shape.GetScale();
      if (x.shape.IsQuantized()) layer.GetInput(2)->shape.quant = qir::QuantInfo(scale, 0);
    }
    std::vector<qir::Shape> given;
    for (Tensor& result : layer.GetOutputs()) {
      given.push_back(result.shape);
      if (result.shape.type == type) result.shape = {DataType::Float32, result.shape};
    }
    numbers_.Compute(layer);
    const auto setAll = [&](const auto& getShape) {
      for (size_t i = 0; i < given.size(); ++i) {
        Tensor& result = *layer.GetOutput(i);
        result.shape = given[i].type == type ? getShape(i) : given[i];
      }
      return AreTypesTaken(layer);
    };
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
    numbers_.Compute(layer);
  }
};

class KipuLayersTest : public testing::Test {
 protected:
  KipuLayersTest() { RegisterAll(); }

  struct Network : ZunaGraph {
    Network(const ZunaLayer& layer, DataType type)
        : ZunaGraph(type, compiler::TargetId::ZUNA_2_1), result(layer.add(*this)) {}
    Tensor* result;
  };
  // Leaves out the layer whose biases don't fit its weights. It is only in the table because ZUNA
  // refuses it.
  template <class Visit>
  static void ForEachLayer(const Visit& visit) {
    for (const llvm::ArrayRef<ZunaLayer> table :
         {llvm::ArrayRef(kLayers), llvm::ArrayRef(kOthers)}) {
      for (const ZunaLayer& layer : table) {
        if (layer.name != std::string_view("QLSTM with a gate of another scale")) visit(layer);
      }
    }
  }

  static std::vector<std::string> GetReasons(const qir::Graph& graph) {
    const CompilerOptions options;
    kipu::QirConverter checker(options, graph, KipuNetwork::GetOperations());
    checker.VisitGraph();
    std::vector<std::string> reasons;
    for (const std::string& message : checker.GetMessages()) {
      for (const std::string& line : util::Split(message, "\n")) {
        const size_t begin = line.find("KIPU: ");
        if (begin != line.npos) reasons.push_back(line.substr(begin));
      }
    }
    return reasons;
  }

  // Returns how far the KIPU's results are off, in steps of the result's type.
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

 private:
  const Machine machine_{kKipuMachine};
};

TEST_F(KipuLayersTest, SupportedLayersGiveRightNumbers) {
  uint32_t count = 0;
  ForEachLayer([&](const ZunaLayer& layer) {
    for (const DataType type : kTypes) {
      for (const bool isSmall : {false, true}) {
        SCOPED_TRACE(fmt::format("{}, {}, {}", layer.name, qir::GetBaseTypeName(type), isSmall));
        const std::unique_ptr<Variable> settings[] = {
            isSmall ? std::make_unique<Variable>("VYKNN_KIPU_INIT_TILE_SIZE", "64") : nullptr,
            isSmall ? std::make_unique<Variable>("VYKNN_KIPU_MAX_AT_LOOP", "1") : nullptr};
        Network network(layer, type);
        if (!network.result) continue;
        network.AddOutput(network.result);
        if (!GetReasons(network.graph).empty()) continue;
        ++count;
        EXPECT_LE(RunAndCompare(network), layer.steps * 1.01f);

        // Runs the layer once more with an activation behind it, which may be fused with the layer.
        for (const bool isReLU : {true, false}) {
          Network fused(layer, type);
          Tensor* x = fused.result;
          if (x->shape.type != type) continue;
          fused.AddOutput(isReLU ? fused.Add<qir::ReLULayer>({x})
                                 : fused.Add<qir::ReLU1Layer>({x}));
          if (GetReasons(fused.graph).empty()) {
            EXPECT_LE(RunAndCompare(fused), layer.steps * 1.01f);
          }
        }
      }
    }
  });
  EXPECT_GT(count, 400u);
}

// QUIREN_RANDOM_LAYERS says how many networks there are for each layer.
TEST_F(KipuLayersTest, SupportedLayersGiveRightNumbersInMixedTypes) {
  const char* given = std::getenv("QUIREN_RANDOM_LAYERS");
  const uint32_t seeds = given ? std::atoi(given) : 4;
  uint32_t count = 0, taken = 0;
  ForEachLayer([&](const ZunaLayer& layer) {
    for (uint32_t i = 0; i < seeds; ++i, ++count) {
      RetypedNetwork network(layer, 16 * count + 4 + i % 2);  // of bytes
      if (network.graph.outputs.empty() || !network.graph.Verify() ||
          !GetReasons(network.graph).empty()) {
        continue;
      }
      ++taken;
      SCOPED_TRACE(fmt::format("{}, {}\n{}", layer.name, i, network.Print()));
      EXPECT_LE(RunAndCompare(network), layer.steps * 1.01f);
    }
  });
  if (given) std::printf("%u of %u taken\n", taken, count);
  EXPECT_GT(taken, count / 4);
}

TEST_F(KipuLayersTest, UnsupportedLayersHaveAReason) {
  std::ostringstream text;
  ForEachLayer([&](const ZunaLayer& layer) {
    std::vector<std::pair<std::string, std::string>> lines;  // types, reason
    for (const DataType type : kTypes) {
      Network network(layer, type);
      if (!network.result) continue;
      network.AddOutput(network.result);
      std::string reasons;
      for (const std::string& reason : GetReasons(network.graph)) reasons += "\n    " + reason;
      if (reasons.empty()) reasons = " runs";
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
