#include <fmt/ranges.h>

#include "tests/support/ZunaSupport.h"

namespace quiren::zuna::V1_X {
namespace {

using compiler::TargetId;
using qir::DataType;

// SupportTable.txt shows which generation runs which layer, and the reasons why the others don't.
TEST(ZunaSupportChecker, GivesTheVerdictsOfTheTable) {
  test::ExpectLayerTable(
      QUIREN_TEST_DATA "/SupportTable.txt",
      [](const test::ZunaLayer& layer, DataType type,
         TargetId::Kind target) -> std::optional<std::string> {
        test::ZunaGraph graph(type, target);
        qir::Tensor* result = layer.add(graph);
        if (!result) return std::nullopt;
        graph.AddOutput(result);
        const auto checker = test::CheckZunaSupport(graph);

        // A reason can come up several times. The table has it once, and all reasons in one line.
        std::vector<std::string> reasons;
        for (const std::string& message : checker->GetMessages()) {
          std::istringstream lines(message);
          for (std::string line; std::getline(lines, line);) {
            const std::string reason = line.substr(line.find(": ") + 2);
            if (!llvm::is_contained(reasons, reason)) reasons.push_back(reason);
          }
        }
        // There must be a reason if a layer is refused, and none if all are supported.
        EXPECT_EQ(reasons.empty(), !llvm::is_contained(checker->GetVerdicts(), false));
        if (type == DataType::Int8Asymmetric && target == TargetId::ZUNA_1_5) {
          EXPECT_THAT(reasons[0], testing::StartsWith("cannot support Int8-Asymmetric"));
          return std::nullopt;  // ZUNA 1.5 doesn't have the type: the table leaves it out
        }
        return reasons.empty() ? "runs" : fmt::format("{}", fmt::join(reasons, "; "));
      });
}

// When a network is cut into tiles, a resize computes only a part of its image. An annotation says
// where that part begins, which generations before ZUNA 3.0 can't follow.
TEST(ZunaSupportChecker, PartsOfResizesNeedZuna30) {
  for (const TargetId::Kind target : {TargetId::ZUNA_2_1, TargetId::ZUNA_3_0}) {
    test::ZunaGraph graph(DataType::Float16, target);
    qir::Tensor* part =
        graph.Add<qir::ResizeLayer>(graph.Type({1, 8, 8, 4}), {graph.AddInput({1, 4, 4, 4})},
                                    qir::ResizeMode::kBilinear, /*alignCorners=*/false,
                                    /*halfPixelCenters=*/false);
    // Without the annotation, the resize makes a whole image, and there is no reason to refuse it.
    EXPECT_THAT(test::CheckZunaSupport(graph)->GetMessages(), testing::ElementsAre(""));

    // Only the presence of the annotation matters here, not its number.
    part->GetProducer()->annotations.Set(graph.context.InternString(qir::kResizeParameter),
                                         graph.context.CreateAnnotation(0.25));
    const bool runs = target == TargetId::ZUNA_3_0;
    EXPECT_THAT(
        test::CheckZunaSupport(graph)->GetMessages(),
        testing::ElementsAre(runs ? "" : " ├ ZUNA: makes only a part of a resized picture\n"));
  }
}

}  // namespace
}  // namespace quiren::zuna::V1_X
