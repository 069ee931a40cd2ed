#include <gmock/gmock.h>

#include "proprietary/platforms/devices/kolvex/MicroPSupport.h"
#include "proprietary/platforms/devices/kolvex/SegmentAnalysis.h"
#include "tests/api/Surroundings.h"
#include "tests/support/TestNetwork.h"

namespace quiren::platforms::kolvex {
namespace {

using test::TargetId;
using test::TestNetwork;
using test::Transit;
using testing::ElementsAre;
using testing::Pair;

constexpr auto kQvm = TargetId::QVM, kZuna = TargetId::ZUNA_2_0;

// A compiled result for a target, with its inputs and outputs. Transit(0) is a tensor that one
// result passes to another. Other numbers are inputs and outputs of the whole network.
struct Result {
  TargetId::Kind kind;
  std::vector<TestNetwork::Operand> inputs, outputs;
  uint8_t group = 0;  // Kolvex only folds results of the same device group
};

// Adds the results to `network`, and returns its list of compiled results.
const SegmentAnalysis::Results& Build(TestNetwork& network, const std::vector<Result>& results) {
  for (const auto& [kind, inputs, outputs, group] : results) {
    network.Add(kind, inputs, outputs).SetDeviceGroup(group);
  }
  return (*network).GetFirstGraph().mCompiledResults;
}

// A segment consists of results that Kolvex can run as one command. They are folded into a single
// result.
TEST(SegmentAnalysis, FoldsResultsThatCanRunTogether) {
  const Result first = {kZuna, /*inputs=*/{{0}}, /*outputs=*/{{Transit(0)}}};
  const Result second = {kZuna, /*inputs=*/{{0}}, /*outputs=*/{{Transit(1)}}};
  const struct {
    const char* segments;  // the numbers of the results in order, folded ones in brackets
    std::vector<Result> results;
  } cases[] = {
      // Each result reads from the one before it. Kolvex runs ZUNA and EDMA, but not the QVM.
      {"0 [1 2 ] 3 ",
       {{kQvm, {{0}}, {{Transit(0)}}},
        {kZuna, {{Transit(0)}}, {{Transit(1)}}},
        {TargetId::EDMA_2_0, {{Transit(1)}}, {{Transit(2)}}},
        {kQvm, {{Transit(2)}}, {{0}}}}},
      // Result 2, for the QVM, only needs result 0. It still comes after result 1, so that Kolvex
      // can run 0 and 1 together.
      {"[0 1 ] 2 [3 ] ",
       {first, second, {kQvm, {{Transit(0)}}, {{Transit(2)}}}, {kZuna, {{Transit(2)}}, {{0}}}}},
      // Result 2 reads from no other result, so it can move before result 1.
      {"[0 2 ] 1 ", {first, {kQvm, {{Transit(0)}}, {{1}}}, {kZuna, {{0}}, {{0}}}}},
      // These results belong to different device groups.
      {"[0 ] [1 ] ", {first, {kZuna, {{Transit(0)}}, {{0}}, /*group=*/3}}},
      // Kolvex runs neither of these targets.
      {"0 1 ", {{TargetId::ZUNA_1_0, {{0}}, {{0}}}, {TargetId::NEON, {{0}}, {{1}}}}},
  };
  for (const auto& [expected, results] : cases) {
    TestNetwork network;
    std::string text;
    const SegmentAnalysis analysis(Build(network, results));
    for (const ResultSegment& segment : analysis.GetSegments()) {
      if (segment.isFolded) text += "[";
      for (const uint32_t result : segment.results) text += std::to_string(result) + " ";
      if (segment.isFolded) text += "] ";
    }
    EXPECT_EQ(text, expected);
  }
}

// Kolvex can run the VPU on a machine whose configuration has "microp-support", unless an
// environment variable turns that off.
TEST(SegmentAnalysis, IncludesTheVpuIfTheMachineAllowsIt) {
  const test::Machine machine(R"({"devices": {"VPU": {"attributes": {"microp-support": true}}}})");
  EXPECT_TRUE(IsMicroPSupported(TargetId::VPU));
  const test::Variable isOff("VYKNN_VPU_ENABLE_VPU_IN_MICROP", "0");
  EXPECT_FALSE(IsMicroPSupported(TargetId::VPU));
}

// A folded result has the inputs and outputs of its members. Tensors that only its members use
// aren't among them. Here, results 0 and 1 are the members. Only result 1 reads Transit(0), so that
// tensor is left out. Result 2, which isn't a member, reads Transit(1), so that stays an output.
TEST(SegmentAnalysis, HidesTensorsWithinASegment) {
  TestNetwork network;
  const SegmentAnalysis analysis(Build(network, {{kZuna, {{0}}, {{Transit(0)}, {Transit(1)}}},
                                                 {kZuna, {{0}, {Transit(0)}, {Transit(1)}}, {{0}}},
                                                 {kQvm, {{Transit(1)}}, {{1}}}}));
  const std::vector<uint32_t> members = {0, 1};
  const dla::IOOpndToTensorMap merged = MergeOperands(analysis, members);

  // Both members read the network's input 0, and each has an object of its own for it. TestNetwork
  // numbers the objects of all results in turn: the outputs of a result, its inputs and its code.
  // Result 0 has the outputs 1 and 2, the input 3 and the code 4. Result 1 has the output 5, and
  // its first input is 6.
  ASSERT_THAT(merged.mInputMap, ElementsAre(Pair(0, testing::SizeIs(2))));
  EXPECT_EQ(merged.mInputMap.at(0)[0].mId, 3u);
  EXPECT_EQ(merged.mInputMap.at(0)[1].mId, 6u);

  EXPECT_THAT(merged.mOutputMap,
              ElementsAre(Pair(0, testing::SizeIs(1)), Pair(Transit(1), testing::SizeIs(1))));
}

}  // namespace
}  // namespace quiren::platforms::kolvex
