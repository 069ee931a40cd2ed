#include <gmock/gmock.h>

#include "compiler/allocator/GlobalPlacement.h"

namespace quiren::compiler {
namespace {

using dla::MemoryAffinity;
using dla::ObjectKind;

constexpr uint64_t kTransit = uint64_t{1} << 63;
constexpr uint64_t kNetworkInput = 0;
constexpr uint64_t kNetworkOutput = 0;

// A step that turns one object into the next by way of a temporary.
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
  const MemoryHint& HintOf(uint64_t id) const { return memoryHints->at(id); }
};

TEST(GlobalPlacement, AnObjectThatIsPassedOnHasOnePlace) {
  Emission first(kNetworkInput, kTransit | 1);
  Emission second(kTransit | 1, kTransit | 2, 160);
  Emission third(kTransit | 2, kNetworkOutput);
  // The first also hands its output to a fourth, by another link.
  first.ioMaps.mOutputMap[kTransit | 3].push_back({.mId = Emission::kOutput});
  Emission fourth(kTransit | 3, kNetworkOutput + 1);

  CompilerOptions options;
  options.l1Size = 1024;
  EmissionProgress* emissions[] = {&first, &second, &third, &fourth};
  ASSERT_TRUE(PlaceGlobally(options, emissions));

  const MemoryHint& passedOn = first.HintOf(Emission::kOutput);
  EXPECT_TRUE(passedOn.FixesL1Placement());
  EXPECT_EQ(passedOn.size, 160u) << "that of the largest object";
  EXPECT_EQ(second.HintOf(Emission::kInput), passedOn);
  EXPECT_EQ(fourth.HintOf(Emission::kInput), passedOn);
  EXPECT_EQ(third.HintOf(Emission::kInput), second.HintOf(Emission::kOutput));

  // What lives while the second step runs lies side by side.
  const MemoryHint& temporary = second.HintOf(Emission::kTemporary);
  EXPECT_TRUE(*temporary.offset >= *passedOn.offset + *passedOn.size ||
              *passedOn.offset >= *temporary.offset + *temporary.size);

  const MemoryHint inDram = {dla::AddressGroup::kNone, MemoryAffinity::kDram, {}, {}};
  EXPECT_EQ(first.HintOf(Emission::kInput), inDram) << "the caller's memory";
  EXPECT_EQ(third.HintOf(Emission::kOutput), inDram);
  EXPECT_EQ(first.memoryHints->count(Emission::kWeights), 0u);
}

TEST(GlobalPlacement, EarlierWishesCount) {
  Emission first(kNetworkInput, kTransit | 1);
  Emission second(kTransit | 1, kNetworkOutput);
  second.memoryHints = {{Emission::kInput, {{}, MemoryAffinity::kDram, {}, {}}}};
  CompilerOptions options;
  options.l1Size = 1024;
  for (const bool sequenceOrdering : {true, false}) {
    options.sequenceOrdering = sequenceOrdering;
    EmissionProgress* emissions[] = {&first, &second};
    ASSERT_TRUE(PlaceGlobally(options, emissions));
    EXPECT_EQ(first.HintOf(Emission::kOutput).affinity, MemoryAffinity::kDram);
    EXPECT_EQ(first.HintOf(Emission::kTemporary).affinity, MemoryAffinity::kL1);
  }
}

TEST(GlobalPlacement, RefusesAnUndeclaredObject) {
  Emission first(kNetworkInput, kTransit | 1);
  first.ioMaps.mOutputMap[kTransit | 1].front().mId = 99;
  EmissionProgress* emissions[] = {&first};
  EXPECT_FALSE(PlaceGlobally({}, emissions));
  EXPECT_FALSE(first.memoryHints);
}

}  // namespace
}  // namespace quiren::compiler
