// Whatever the checker takes can be rewritten, gives the numbers that it should, and is encoded.
// Layers of every kind come here with something about them changed, as no table thinks of:
// QUIREN_RANDOM_LAYERS of each.

#include <random>

#include "proprietary/backends/zuna/ci/LowerQirToCommandInfoPass.h"
#include "proprietary/backends/zuna/encoding/CommandEncoder.h"
#include "proprietary/backends/zuna/tiling/TilingApi.h"
#include "qir/ShapeDerivation.h"
#include "tests/support/PlannedCommands.h"
#include "tests/support/ZunaConversion.h"
#include "tests/support/ZunaSupport.h"

namespace quiren::zuna::V1_X {
namespace {

using compiler::TargetId;
using qir::DataType;

class Changer {
 public:
  explicit Changer(uint32_t seed) : random_(seed) {}

  uint32_t Pick(uint32_t count) { return random_() % count; }

  // Changes a result, an operand or the parameters of a layer.
  void Change(test::ZunaGraph& graph) {
    auto position = graph.graph.begin();
    std::advance(position, Pick(graph.graph.size() - 1));
    qir::Layer& layer = *position;
    if (layer.Is<qir::OutputLayer>()) return;
    switch (Pick(4)) {
      case 0:
        return ChangeExtent(layer.GetOutput()->shape, MakeAnyNumber());
      case 1:
        ChangeOperand(graph, layer, Pick(layer.GetNumInputs()));
        break;
      case 2:
        Dispatch(layer, [&](auto& concrete) {
          std::apply([&](auto&... value) { (ChangeParameter(value), ...); },
                     GetParameters(concrete));
        });
        break;
      default:
        break;
    }
    layer.DeriveParameters();
    // The results follow.
    if (!ValidateLayer(layer)) return;
    const auto results = DeriveOutputShapes(layer);
    if (!results) return;
    for (uint32_t i = 0; i < results->size(); ++i) {
      layer.GetOutput(i)->shape.SetDimensions((*results)[i]);
    }
  }

 private:
  uint32_t MakeNumber() { return Pick(8) ? 1 + Pick(20) : Pick(3) * 255; }
  // Also what nobody could compute.
  uint32_t MakeAnyNumber() {
    constexpr uint32_t kOdd[] = {qir::kDynamic, qir::kDynamic - 1, 0x80000000, 65536};
    return Pick(8) ? MakeNumber() : kOdd[Pick(std::size(kOdd))];
  }

  void ChangeExtent(qir::Shape& shape, uint32_t extent) {
    if (!shape.empty()) shape[size_t{Pick(shape.size())}] = extent;
  }

  template <typename T>
  void ChangeParameter(T& value) {
    if (Pick(3) == 0) return;
    if constexpr (std::is_same_v<T, bool>) {
      value = Pick(2);
    } else if constexpr (std::is_same_v<T, NNSize>) {
      (Pick(2) ? value.width : value.height) = 1 + Pick(20);
    } else if constexpr (std::is_same_v<T, NNPadding>) {
      (Pick(2) ? value.top : value.right) = Pick(4);
    } else if constexpr (std::is_arithmetic_v<T>) {
      value = static_cast<T>(MakeNumber());
    }
  }

  // Another extent, or another number where the operand says what to do.
  void ChangeOperand(test::ZunaGraph& graph, qir::Layer& layer, uint32_t i) {
    qir::Tensor* operand = layer.GetInput(i);
    if (!operand) return;
    if (operand->IsConstant() && Pick(4) == 0) {  // computed
      return layer.SetInput(i, graph.AddInput(operand->shape));
    }
    if (operand->shape.type == DataType::Int32) {
      std::vector<int32_t> values = qir::GetConstantValues<int32_t>(operand).vec();
      if (!values.empty()) values[Pick(values.size())] = static_cast<int32_t>(Pick(8)) - 3;
      layer.SetInput(i, graph.context.CreateConstant<int32_t>(operand->shape, values));
      return;
    }
    if (!operand->IsConstant()) return ChangeExtent(operand->shape, MakeAnyNumber());
    qir::Shape shape = operand->shape;
    ChangeExtent(shape, MakeNumber());
    layer.SetInput(i, graph.MakeConstant(shape, [](size_t n) { return std::sin(n * 1.7f); }));
  }

  std::mt19937 random_;
};

// Or of unknown size.
bool IsTooLarge(const qir::Layer& layer) {
  const auto isLarge = [](const qir::Tensor* tensor) {
    return tensor && tensor->shape.GetNumElements64().value_or(UINT64_MAX) > 1'000'000;
  };
  return llvm::any_of(layer.GetInputTensors(), isLarge) ||
         llvm::any_of(layer.GetOutputs(), [&](const qir::Tensor& t) { return isLarge(&t); });
}

// Whether records can hold the commands of all layers. Some that change the channels have tiles
// only in pitches that a pass would choose.
bool CanEncode(test::ZunaGraph& graph) {
  ci::CommandInfoList commands(graph.target);
  for (qir::Layer& layer : graph.graph) {
    if (!ci::LowerLayer(layer, commands)) return false;
  }
  if (const auto* command = test::PlanCommands(commands, graph.options)) {
    return command->layer->Is<qir::ReshapeLayer, qir::DepthToSpaceLayer>();
  }
  PackedFilters filters;
  std::vector<zuna1::CommandRecord> records(commands.size());
  return filters.Pack(graph.context, commands) &&
         EncodeCommands(GetGeneration(graph.target), commands, filters, records);
}

class PromiseTest : public testing::TestWithParam<test::ZunaGeneration> {};

TEST_P(PromiseTest, IsKept) {
  const TargetId::Kind target = GetParam().target;
  const test::Machine machine(GetParam().device);
  const char* given = std::getenv("QUIREN_RANDOM_LAYERS");
  const uint32_t seeds = given ? std::atoi(given) : 2;
  uint32_t changed = 0, taken = 0;
  for (uint32_t i = 0; i < seeds * std::size(test::kLayers); ++i) {
    const test::ZunaLayer& row = test::kLayers[i % std::size(test::kLayers)];
    Changer changer(i);
    constexpr DataType kTypes[] = {DataType::Float16, DataType::UInt8Asymmetric,
                                   DataType::Int8Asymmetric, DataType::Int16Symmetric};
    test::ZunaGraph graph(kTypes[changer.Pick(4)], target);
    const bool isZuna30 = target == TargetId::ZUNA_3_0;
    if (!isZuna30) graph.questions = MakeBufferQuestions(target, graph.options);
    qir::Tensor* result = row.add(graph);
    if (!result) continue;
    graph.AddOutput(result);
    changer.Change(graph);
    if (!graph.graph.Verify()) continue;
    ++changed;
    if (llvm::is_contained(test::CheckZunaSupport(graph, false)->GetVerdicts(), false)) continue;
    ++taken;
    if (llvm::any_of(graph.graph, IsTooLarge)) continue;
    SCOPED_TRACE(fmt::format("{}: {}\n{}", i, row.name, graph.Print()));
    try {
      graph.LegalizeAndCompare(16);  // sums of hundreds of halves come here, too
    } catch (const std::exception& error) {
      ADD_FAILURE() << error.what();
    }
    if (HasFailure()) return;
    ASSERT_TRUE(isZuna30 ? llvm::all_of(graph.graph, test::HasZunaFlows) : CanEncode(graph))
        << graph.Print();
  }
  if (given) std::printf("%u of %u taken\n", taken, changed);
  EXPECT_GT(taken, changed / 4);
}
INSTANTIATE_TEST_SUITE_P(Zuna, PromiseTest, testing::ValuesIn(test::AllZunaGenerations()),
                         [](const auto& info) { return "_" + std::to_string(info.param.target); });

}  // namespace
}  // namespace quiren::zuna::V1_X
