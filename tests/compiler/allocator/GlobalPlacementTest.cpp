#include <gmock/gmock.h>

#include <algorithm>
#include <random>

#include "compiler/allocator/GlobalPlacement.h"

namespace quiren::compiler {
namespace {

using dla::MemoryAffinity;
using dla::ObjectKind;

// A link is a number that stands for an input or output of a step. Two steps that pass a tensor on
// have the same link for it, with the bit kTransit. Links without this bit stand for inputs and
// outputs of the whole network. Both are numbered from 0.
constexpr uint64_t kTransit = uint64_t{1} << 63;
constexpr uint64_t kNetworkInput = 0;
constexpr uint64_t kNetworkOutput = 0;

// A step that has suspended until its memory is placed. It has an input, an output, a temporary
// object and weights, of `size` bytes each. It needs its input and the temporary object at the same
// time.
struct Emission : EmissionProgress {
  Emission(uint64_t inputLink, uint64_t outputLink, uint64_t size = 100) {
    const std::pair<uint64_t, ObjectKind> kObjects[] = {
        {kInput, ObjectKind::kInput},
        {kTemporary, ObjectKind::kTemporary},
        {kOutput, ObjectKind::kOutput},
        {kWeights, ObjectKind::kConstant},
    };
    for (const auto& [id, kind] : kObjects) {
      dla::ObjectDecl object;
      object.kind = kind;
      object.size = size;
      objects.Insert(id, object);
    }
    ioMaps.mInputMap[inputLink].push_back({.mId = kInput});
    ioMaps.mOutputMap[outputLink].push_back({.mId = kOutput});

    OrderGraph& order = schedule.order;
    order.AddSequence();
    order.AppendInSequence().outputs = {kTemporary};
    order.AppendInSequence().inputs = {kInput, kTemporary, kWeights};
    order.AppendInSequence().outputs = {kOutput};
    state = kScheduleReady;
  }

  enum : uint64_t { kInput = 10, kTemporary, kOutput, kWeights };
  // Returns where PlaceGlobally has put an object.
  const MemoryHint& HintOf(uint64_t id) const { return memoryHints->at(id); }
};

// Three steps run one after the other, and each passes its output on to the next. The first step's
// output also goes to a fourth step, by another link.
TEST(GlobalPlacement, ATensorLiesAtTheSamePlaceForAllStepsThatUseIt) {
  Emission first(kNetworkInput, kTransit | 1);
  Emission second(kTransit | 1, kTransit | 2, /*size=*/160);
  Emission third(kTransit | 2, kNetworkOutput);
  first.ioMaps.mOutputMap[kTransit | 3].push_back({.mId = Emission::kOutput});
  Emission fourth(kTransit | 3, kNetworkOutput + 1);

  CompilerOptions options;
  options.l1Size = 1024;
  EmissionProgress* emissions[] = {&first, &second, &third, &fourth};
  ASSERT_TRUE(PlaceGlobally(options, emissions));

  const MemoryHint& passedOn = first.HintOf(Emission::kOutput);
  EXPECT_TRUE(passedOn.FixesL1Placement());
  EXPECT_EQ(passedOn.size, 160u) << "the size that the second step needs";
  EXPECT_EQ(second.HintOf(Emission::kInput), passedOn);
  EXPECT_EQ(fourth.HintOf(Emission::kInput), passedOn);
  EXPECT_EQ(third.HintOf(Emission::kInput), second.HintOf(Emission::kOutput));

  // The second step's input and its temporary object are in use at the same time.
  const MemoryHint& temporary = second.HintOf(Emission::kTemporary);
  EXPECT_TRUE(*temporary.offset >= *passedOn.offset + *passedOn.size ||
              *passedOn.offset >= *temporary.offset + *temporary.size);

  // The caller's memory isn't in L1, and backends place constants such as weights themselves.
  const MemoryHint inDram = {dla::AddressGroup::kNone, MemoryAffinity::kDram, {}, {}};
  EXPECT_EQ(first.HintOf(Emission::kInput), inDram);
  EXPECT_EQ(third.HintOf(Emission::kOutput), inDram);
  EXPECT_EQ(first.memoryHints->count(Emission::kWeights), 0u);
}

// The second step wants its input in DRAM, so the first one has to write it there.
TEST(GlobalPlacement, KeepsTheHintsThatAStepBringsAlong) {
  CompilerOptions options;
  options.l1Size = 1024;
  for (const bool sequenceOrdering : {true, false}) {
    options.sequenceOrdering = sequenceOrdering;
    Emission first(kNetworkInput, kTransit | 1);
    Emission second(kTransit | 1, kNetworkOutput);
    second.memoryHints = {{Emission::kInput, {{}, MemoryAffinity::kDram, {}, {}}}};
    EmissionProgress* emissions[] = {&first, &second};
    ASSERT_TRUE(PlaceGlobally(options, emissions));
    EXPECT_EQ(first.HintOf(Emission::kOutput).affinity, MemoryAffinity::kDram);
    EXPECT_EQ(first.HintOf(Emission::kTemporary).affinity, MemoryAffinity::kL1);
  }
}

// Places random steps, and then simulates how they run one after the other: no step may overwrite
// an object in L1 that this or a later step still reads.
TEST(GlobalPlacement, NoStepOverwritesAnObjectThatIsStillNeeded) {
  for (uint32_t seed = 0; seed < 40; ++seed) {
    std::mt19937 random(seed);
    std::vector<EmissionProgress> steps(2 + random() % 6);
    struct Passed {
      uint64_t link;
      uint64_t size;
    };
    std::vector<Passed> passed;  // the tensors that earlier steps pass on
    uint64_t nextId = 0;

    for (EmissionProgress& step : steps) {
      OrderGraph& order = step.schedule.order;
      order.AddSequence();
      std::vector<uint64_t> readable;  // ids of the objects that the next command can read
      const auto declare = [&](uint64_t size) {
        dla::ObjectDecl object;
        object.size = size;
        step.objects.Insert(nextId, object);
        return nextId++;
      };

      // The step reads about half of the tensors that earlier steps pass on.
      for (const Passed& tensor : passed) {
        if (random() % 2) continue;
        readable.push_back(declare(tensor.size));
        step.ioMaps.mInputMap[tensor.link].push_back({.mId = readable.back()});
      }

      // Each of its commands writes a new object, and passes one in three on.
      for (int command = 0; command < 6; ++command) {
        const uint64_t size = 1 + random() % 300;
        OrderGraph::Command& scheduled = order.AppendInSequence();
        for (int reads = random() % 3; reads > 0 && !readable.empty(); --reads) {
          scheduled.inputs.push_back(readable[random() % readable.size()]);
        }
        readable.push_back(declare(size));
        scheduled.outputs = {readable.back()};
        if (random() % 3) continue;
        passed.push_back({kTransit | nextId, size});
        step.ioMaps.mOutputMap[passed.back().link].push_back({.mId = readable.back()});
      }
    }

    CompilerOptions options;
    options.l1Size = 1024;
    std::vector<EmissionProgress*> emissions;
    for (EmissionProgress& step : steps) emissions.push_back(&step);
    ASSERT_TRUE(PlaceGlobally(options, emissions));

    // For each byte of L1, the name of the object that was last written there. A tensor that steps
    // share is named by its link, any other object by its id.
    std::vector<uint64_t> memory(options.l1Size, ~uint64_t{0});
    size_t checked = 0;  // bytes
    for (const EmissionProgress& step : steps) {
      std::map<uint64_t, uint64_t> names;
      for (const auto* map : {&step.ioMaps.mInputMap, &step.ioMaps.mOutputMap}) {
        for (const auto& [link, entries] : *map) names[entries.front().mId] = link;
      }
      const auto findBytes = [&](uint64_t id) -> std::span<uint64_t> {
        const MemoryHint& hint = step.memoryHints->at(id);
        if (!hint.FixesL1Placement()) return {};
        return std::span(memory).subspan(*hint.offset, step.objects.Find(id)->size);
      };
      const auto nameOf = [&](uint64_t id) { return names.count(id) ? names[id] : id; };

      // What a command reads must still be what was written there.
      for (const OrderGraph::Command& command : step.schedule.order.sequences()[0]) {
        for (uint64_t id : command.outputs) std::ranges::fill(findBytes(id), nameOf(id));
        for (uint64_t id : command.inputs) {
          ASSERT_THAT(findBytes(id), testing::Each(nameOf(id))) << "seed " << seed;
          checked += findBytes(id).size();
        }
      }
    }
    EXPECT_GT(checked, 0u) << "seed " << seed;
  }
}

TEST(GlobalPlacement, RefusesAnUndeclaredObject) {
  Emission first(kNetworkInput, kTransit | 1);
  first.ioMaps.mOutputMap[kTransit | 1].front().mId = 99;  // the step has no such object
  EmissionProgress* emissions[] = {&first};
  EXPECT_FALSE(PlaceGlobally({}, emissions));
  EXPECT_FALSE(first.memoryHints);
}

TEST(GlobalPlacement, RefusesAStepWithoutObjects) {
  EmissionProgress idle;
  EmissionProgress* emissions[] = {&idle};
  EXPECT_FALSE(PlaceGlobally({}, emissions));
}

}  // namespace
}  // namespace quiren::compiler
