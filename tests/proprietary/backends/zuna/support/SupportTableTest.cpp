#include <fmt/format.h>

#include "tests/support/ZunaSupport.h"

namespace quiren::zuna::V1_X {
namespace {

using compiler::TargetId;
using qir::DataType;

// Which generation runs which layer, and what is against it on the others.
TEST(ZunaSupportChecker, SupportTable) {
  test::ExpectLayerTable(
      QUIREN_TEST_DATA "/SupportTable.txt",
      [](const test::ZunaLayer& layer, DataType type,
         TargetId::Kind target) -> std::optional<std::string> {
        test::ZunaGraph graph(type, target);
        qir::Tensor* result = layer.add(graph);
        if (!result) return std::nullopt;
        graph.AddOutput(result);
        const auto checker = test::CheckZunaSupport(graph);

        // Once each, joined to a line.
        std::vector<std::string> reasons;
        for (const std::string& message : checker->GetMessages()) {
          std::istringstream lines(message);
          for (std::string line; std::getline(lines, line);) {
            const std::string reason = line.substr(line.find(": ") + 2);
            if (!llvm::is_contained(reasons, reason)) reasons.push_back(reason);
          }
        }
        EXPECT_EQ(reasons.empty(), !llvm::is_contained(checker->GetVerdicts(), false));
        if (type == DataType::Int8Asymmetric && target == TargetId::ZUNA_1_5) {
          EXPECT_THAT(reasons[0], testing::StartsWith("cannot support Int8-Asymmetric"));
          return std::nullopt;  // this generation doesn't have the type
        }
        return reasons.empty() ? "runs" : fmt::format("{}", fmt::join(reasons, "; "));
      });
}

}  // namespace
}  // namespace quiren::zuna::V1_X
