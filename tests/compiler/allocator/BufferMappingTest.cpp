#include <gmock/gmock.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <set>

#include "compiler/allocator/BufferMapping.h"
#include "host/platform/LogRecords.h"

namespace quiren::compiler {
namespace {

using dla::BufferType;
using dla::MemoryAffinity;
using dla::ObjectKind;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr uint32_t kDynamic = ~0u;  // an extent that isn't known yet
constexpr uint64_t kNotInL1 = ~0u;

// A piece of a network whose objects need places in memory, and the commands that use them.
struct Piece {
  Piece() { schedule.AddSequence(); }

  // Declares an object of `size` bytes.
  void Declare(uint64_t id, uint64_t size, ObjectKind kind = ObjectKind::kTemporary,
               qir::Dimensions dims = {1}) {
    dla::ObjectDecl object;
    object.kind = kind;
    object.size = size;
    object.dims = dims;
    objects.Insert(id, object);
  }
  // Appends a command that reads and writes some objects, which are given by their ids.
  void AddCommand(std::vector<uint64_t> inputs, std::vector<uint64_t> outputs,
                  uint32_t sequence = 0) {
    OrderGraph::Command& command = schedule.AppendInSequence(sequence);
    command.inputs = std::move(inputs);
    command.outputs = std::move(outputs);
  }
  // Places the objects with the strategy `mode`, and stores their places in `result`.
  void PlaceObjects(BufferMappingMode mode) {
    result = CreateBufferMapping({.options = options,
                                  .objects = objects,
                                  .schedule = schedule,
                                  .hints = &hints,
                                  .alignment = alignment,
                                  .mode = mode,
                                  .base = base,
                                  .placeRestInDram = placeRestInDram})
                 ->Allocate();
  }
  // Return the buffer in which an object lies, and its offset there.
  const dla::BufferRecord& BufferOf(uint64_t id) const {
    return result.buffers[result.objects.at(id).bufferId];
  }
  uint64_t OffsetOf(uint64_t id) const { return result.objects.at(id).offsetInBuffer; }

  CompilerOptions options;
  dla::ObjectDeclTable objects;
  OrderGraph schedule;
  MemoryHints hints;
  uint32_t alignment = 1;
  uint64_t base = 0;
  bool placeRestInDram = true;
  AllocationResult result;
};

// A hint that names a kind of memory, but no place in it.
MemoryHint Prefer(MemoryAffinity affinity) { return {{}, affinity, {}, {}}; }

TEST(PerObjectBuffers, EachObjectIsAloneInABufferOfItsKind) {
  Piece piece;
  piece.Declare(7, 10, ObjectKind::kInput);
  piece.Declare(5, 20, ObjectKind::kConstant);
  piece.Declare(6, 30);
  piece.Declare(4, 0, ObjectKind::kOutput, {kDynamic});  // has no size yet
  piece.PlaceObjects(BufferMappingMode::kPerObject);

  // The id, type and size of each object's buffer.
  std::vector<std::tuple<uint64_t, BufferType, uint64_t>> buffers;
  for (const uint64_t id : {7, 5, 6, 4}) {
    const dla::BufferRecord& buffer = piece.BufferOf(id);
    EXPECT_EQ(buffer.memoryAffinity, MemoryAffinity::kDram);
    EXPECT_EQ(piece.OffsetOf(id), 0u);
    buffers.push_back({buffer.id, buffer.bufferType, buffer.targetSize});
  }
  EXPECT_THAT(buffers, ElementsAre(std::tuple(0, BufferType::kInput, 10),
                                   std::tuple(1, BufferType::kStatic, 20),
                                   std::tuple(2, BufferType::kTemporary, 30),
                                   std::tuple(3, BufferType::kOutput, 0)));
}

// The backend asks for kPerObject, which never uses L1. So an object in L1 shows that another
// strategy was used. The options can name one: 0 is kAutomatic and 2 is kTiered. If the first
// `base` bytes of L1 are taken, interval colouring is used in any case.
TEST(CreateBufferMapping, OptionsAndBaseGoBeforeTheModeThatTheBackendAsksFor) {
  // Returns the offset of an object in L1, or kNotInL1 if it lies elsewhere.
  const auto findOffsetInL1 = [](uint8_t optionsMode, uint64_t base) {
    Piece piece;
    piece.options.l1Size = 1024;
    piece.options.bufferMapping = optionsMode;
    piece.base = base;
    piece.Declare(1, 100);
    piece.AddCommand({}, {1});
    piece.PlaceObjects(BufferMappingMode::kPerObject);
    return piece.BufferOf(1).memoryAffinity == MemoryAffinity::kL1 ? piece.OffsetOf(1) : kNotInL1;
  };
  EXPECT_EQ(findOffsetInL1(/*optionsMode=*/0, /*base=*/0), kNotInL1);
  EXPECT_EQ(findOffsetInL1(/*optionsMode=*/2, /*base=*/0), 0u);
  EXPECT_EQ(findOffsetInL1(/*optionsMode=*/2, /*base=*/512), 512u)
      << "only interval colouring can start there";
  EXPECT_DEATH(findOffsetInL1(/*optionsMode=*/9, /*base=*/0), "Unknown buffer mapping strategy");
}

TEST(GetTransferCost, L1IsFiveTimesAsFast) {
  // A byte costs 1/40 in L1, and 1/8 in other memory.
  EXPECT_EQ(GetTransferCost(/*bytesInL1=*/400, /*otherBytes=*/80, /*weight=*/3),
            3 * (400 / 40 + 80 / 8));
  EXPECT_EQ(GetTransferCost(/*bytesInL1=*/0, /*otherBytes=*/0, /*weight=*/7), 0.0);
}

// A chain: command i writes object i and reads object i - 1. So two neighbouring objects need
// different buffers, but object i + 2 can have the buffer of object i. Sizes count as multiples of
// 256 bytes, and L1 has room for four of these.
TEST(TieredBufferMapping, ABufferIsUsedAgainOnceItsObjectHasBeenRead) {
  Piece piece;
  piece.options.l1Size = 1024;
  piece.options.l2Size = 4096;
  const uint64_t kSizes[] = {256, 200, 250, 512, 700, 100, 64};
  for (uint64_t id = 0; id < 7; ++id) {
    piece.Declare(id, kSizes[id], id == 6 ? ObjectKind::kOutput : ObjectKind::kTemporary);
    piece.AddCommand(id == 0 ? std::vector<uint64_t>{} : std::vector{id - 1}, {id});
  }
  piece.hints[5] = Prefer(MemoryAffinity::kDram);
  piece.PlaceObjects(BufferMappingMode::kTiered);

  EXPECT_NE(piece.BufferOf(0).id, piece.BufferOf(1).id) << "command 1 uses both objects";
  EXPECT_EQ(piece.BufferOf(2).id, piece.BufferOf(0).id);
  EXPECT_EQ(piece.BufferOf(3).id, piece.BufferOf(1).id);
  EXPECT_EQ(piece.BufferOf(3).targetSize, 512u) << "the buffer had 200 bytes, and has grown";
  EXPECT_EQ(piece.BufferOf(3).memoryAffinity, MemoryAffinity::kL1);
  EXPECT_EQ(piece.BufferOf(4).memoryAffinity, MemoryAffinity::kL2)
      << "L1 has no room for 700 bytes";
  EXPECT_EQ(piece.BufferOf(5).memoryAffinity, MemoryAffinity::kDram) << "as hinted";
  EXPECT_EQ(piece.BufferOf(6).memoryAffinity, MemoryAffinity::kDram) << "an output";
  EXPECT_EQ(piece.BufferOf(6).bufferType, BufferType::kOutput);
}

TEST(TieredBufferMapping, PlacesEveryObjectThatACommandWrites) {
  Piece piece;
  piece.Declare(0, 100, ObjectKind::kOutput);
  piece.Declare(1, 200);
  piece.Declare(2, 300, ObjectKind::kOutput);
  piece.AddCommand({}, {0, 1, 2});
  piece.PlaceObjects(BufferMappingMode::kTiered);
  for (const uint64_t id : {0, 1, 2}) EXPECT_EQ(piece.BufferOf(id).targetSize, 100 * (id + 1));
}

// L1 is cut into four slots of 256 bytes. An object of 300 bytes takes two of them.
TEST(TieredBufferMapping, WithSlotsObjectsLieSideBySideInL1) {
  Piece piece;
  piece.options.l1Size = 1024;
  piece.options.bufferMapping = 3;  // kTieredWithSlots
  for (uint64_t id = 0; id < 4; ++id) piece.Declare(id, 300);
  piece.AddCommand({}, {0});
  piece.AddCommand({}, {1});
  piece.AddCommand({}, {2});
  piece.AddCommand({0}, {});  // the last command that reads object 0, so its slots become free
  piece.AddCommand({}, {3});
  piece.PlaceObjects(BufferMappingMode::kAutomatic);
  EXPECT_EQ(piece.OffsetOf(0), 0u);
  EXPECT_EQ(piece.OffsetOf(1), 512u);
  EXPECT_EQ(piece.BufferOf(2).memoryAffinity, MemoryAffinity::kDram) << "L1 is full";
  EXPECT_EQ(piece.BufferOf(3).memoryAffinity, MemoryAffinity::kL1);
  EXPECT_EQ(piece.OffsetOf(3), 0u) << "in the former slots of object 0";
}

TEST(IntervalColoring, OnlyTemporariesOfAKnownSizeThatFitGoToL1) {
  Piece piece;
  piece.options.l1Size = 1024;
  piece.Declare(1, 10, ObjectKind::kInput);
  piece.Declare(2, 20);
  piece.Declare(3, 0, ObjectKind::kTemporary, {kDynamic});
  piece.Declare(4, 2000);
  piece.Declare(5, 40, ObjectKind::kOutput);
  piece.AddCommand({1}, {2});
  piece.AddCommand({2}, {3});
  piece.AddCommand({3}, {4});
  piece.AddCommand({4}, {5});
  piece.PlaceObjects(BufferMappingMode::kIntervalColoring);

  EXPECT_EQ(piece.BufferOf(1).bufferType, BufferType::kInput);
  EXPECT_EQ(piece.BufferOf(2).memoryAffinity, MemoryAffinity::kL1);
  EXPECT_EQ(piece.BufferOf(2).addrGroupId.mGroupId, 254) << "the group of L1 without a hint";
  EXPECT_EQ(piece.BufferOf(2).targetSize, 1024u) << "the buffer stands for all of L1";
  EXPECT_EQ(piece.BufferOf(3).bufferType, BufferType::kTemporary);
  EXPECT_EQ(piece.BufferOf(4).memoryAffinity, MemoryAffinity::kDram) << "larger than L1";
  EXPECT_EQ(piece.BufferOf(5).bufferType, BufferType::kOutput);
  EXPECT_EQ(piece.result.buffers.size(), 5u) << "each object has a buffer of its own here";

  // Without `placeRestInDram`, object 4, which is too large for L1, gets no place.
  piece.placeRestInDram = false;
  piece.PlaceObjects(BufferMappingMode::kIntervalColoring);
  EXPECT_EQ(piece.result.objects.count(4), 0u);
}

// Only two commands use the object. In L1, it would take up room all the time between them.
TEST(IntervalColoring, AnObjectThatIsReadSixteenCommandsLaterStaysOutOfL1) {
  for (const uint32_t distance : {15, 16}) {
    Piece piece;
    piece.options.l1Size = 1024;
    piece.Declare(1, 10);
    piece.AddCommand({}, {1});
    for (uint32_t i = 1; i < distance; ++i) piece.AddCommand({}, {});
    piece.AddCommand({1}, {});
    piece.PlaceObjects(BufferMappingMode::kIntervalColoring);
    EXPECT_EQ(piece.BufferOf(1).memoryAffinity,
              distance == 16 ? MemoryAffinity::kDram : MemoryAffinity::kL1);
  }
}

// All 5,000 objects are in use at the same time. That makes too many pairs to lay out all of them
// together. So the 904 smallest ones, of 1 byte, are a group of their own.
TEST(IntervalColoring, LaysOutThousandsOfObjectsInGroups) {
  Piece piece;
  std::vector<uint64_t> ids(5000);
  std::iota(ids.begin(), ids.end(), 0);
  for (const uint64_t id : ids) piece.Declare(id, id < 4096 ? 2 : 1);
  piece.AddCommand({}, ids);
  piece.PlaceObjects(BufferMappingMode::kIntervalColoring);

  std::set<std::pair<uint32_t, uint64_t>> takenBytes;  // buffers and offsets in them
  for (const uint64_t id : ids) {
    const dla::BufferRecord& buffer = piece.BufferOf(id);
    EXPECT_EQ(buffer.targetSize, id < 4096 ? 2 * 4096 : 904);
    for (uint64_t byte = 0; byte < (id < 4096 ? 2 : 1); ++byte) {
      EXPECT_TRUE(takenBytes.insert({buffer.id, piece.OffsetOf(id) + byte}).second);
    }
  }
}

TEST(IntervalColoring, HintsThatFixAPlaceAreObeyed) {
  Piece piece;
  piece.options.l1Size = 1024;
  for (uint64_t id = 1; id <= 4; ++id) piece.Declare(id, 100);
  piece.AddCommand({}, {1, 2, 3, 4});
  piece.AddCommand({1, 2, 3, 4}, {});
  // By object id: the address group, which stands for an L1 buffer, the memory, the offset and the
  // size. Only the hints for objects 1 and 2 fix a place. Object 4 has no hint.
  piece.hints = {{1, {5, MemoryAffinity::kL1, 64, 128}},
                 {2, {7, MemoryAffinity::kL1, 0, 128}},
                 {3, {5, MemoryAffinity::kL1, {}, 128}}};  // names no offset
  host::TakeLogRecords();
  piece.PlaceObjects(BufferMappingMode::kIntervalColoring);

  EXPECT_EQ(piece.BufferOf(1).addrGroupId.mGroupId, 5);
  EXPECT_EQ(piece.OffsetOf(1), 64u);
  EXPECT_EQ(piece.result.objects.at(1).objSize, 128u) << "as hinted, though it needs only 100";
  EXPECT_EQ(piece.BufferOf(2).addrGroupId.mGroupId, 7);
  for (const uint64_t id : {3, 4}) {
    EXPECT_EQ(piece.BufferOf(id).addrGroupId.mGroupId, 5);
    EXPECT_GE(piece.OffsetOf(id), 64u + 128u) << "behind the objects whose place is fixed";
  }
  EXPECT_EQ(host::TakeLogRecords().size(), 1u)
      << "hints with two address groups are worth a warning";

  // A hint can also keep an object out of L1.
  piece.hints = {{4, Prefer(MemoryAffinity::kDram)}};
  piece.PlaceObjects(BufferMappingMode::kIntervalColoring);
  EXPECT_EQ(piece.BufferOf(4).memoryAffinity, MemoryAffinity::kDram);
  EXPECT_THAT(host::TakeLogRecords(), IsEmpty());
}

// Returns whether two objects may be in use at the same time: unless all commands that use one run
// before all commands that use the other.
bool MayBeAliveTogether(const Piece& piece, uint64_t a, uint64_t b) {
  const auto findUses = [&](uint64_t id) {
    std::vector<OrderGraph::Key> uses;
    for (const OrderGraph::Sequence& sequence : piece.schedule.sequences()) {
      for (const OrderGraph::Command& command : sequence) {
        if (std::count(command.inputs.begin(), command.inputs.end(), id) ||
            std::count(command.outputs.begin(), command.outputs.end(), id)) {
          uses.push_back(command.key);
        }
      }
    }
    return uses;
  };
  const auto precedes = [&](const auto& first, const auto& second) {
    for (const auto& x : first) {
      for (const auto& y : second) {
        if (x == y || !piece.schedule.Reaches(x, y)) return false;
      }
    }
    return true;
  };
  const auto usesOfA = findUses(a);
  const auto usesOfB = findUses(b);
  return !precedes(usesOfA, usesOfB) && !precedes(usesOfB, usesOfA);
}

// Places random objects of random schedules.
TEST(IntervalColoring, ObjectsThatMayBeAliveTogetherNeverOverlap) {
  for (uint32_t seed = 0; seed < 60; ++seed) {
    std::mt19937 random(seed);
    Piece piece;
    piece.alignment = 16;
    piece.options.l1Size = 1024 * (random() % 4);
    piece.options.optimizationLevel = 2 + random() % 2;  // level 3 searches exhaustively
    piece.base = random() % 3 ? 0 : 256;                 // the first free byte of L1

    const uint32_t sequences = 1 + random() % 3;
    while (piece.schedule.sequences().size() < sequences) piece.schedule.AddSequence();
    constexpr uint64_t kObjects = 40;
    for (uint64_t id = 0; id < kObjects; ++id) piece.Declare(id, 1 + random() % 600);

    // Command number `id` writes the object of that id, and reads some of the ten before.
    std::vector<OrderGraph::Key> commands;
    for (uint64_t id = 0; id < kObjects; ++id) {
      std::vector<uint64_t> inputs;
      for (int reads = random() % 4; reads > 0 && id > 0; --reads) {
        inputs.push_back(id - 1 - random() % std::min<uint64_t>(id, 10));
      }
      const uint32_t sequence = random() % sequences;
      piece.AddCommand(inputs, {id}, sequence);
      const OrderGraph::Key command = piece.schedule.sequences()[sequence].back().key;
      for (uint64_t input : inputs) piece.schedule.Order(commands[input], command);
      commands.push_back(command);
    }
    piece.PlaceObjects(BufferMappingMode::kIntervalColoring);

    // Each object lies within its buffer, and apart from those that may be in use at the same time.
    const auto endOf = [&](uint64_t id) {
      return piece.OffsetOf(id) + piece.result.objects.at(id).objSize;
    };
    for (uint64_t a = 0; a < kObjects; ++a) {
      ASSERT_LE(endOf(a), piece.BufferOf(a).targetSize) << "seed " << seed;
      ASSERT_EQ(piece.OffsetOf(a) % piece.alignment, 0u) << "seed " << seed;
      if (piece.BufferOf(a).memoryAffinity == MemoryAffinity::kL1) {
        ASSERT_GE(piece.OffsetOf(a), piece.base) << "seed " << seed;
      }
      for (uint64_t b = 0; b < a; ++b) {
        if (piece.BufferOf(a).id != piece.BufferOf(b).id) continue;
        if (!MayBeAliveTogether(piece, a, b)) continue;
        ASSERT_TRUE(endOf(a) <= piece.OffsetOf(b) || endOf(b) <= piece.OffsetOf(a))
            << "seed " << seed << ": " << a << " and " << b;
      }
    }

    // The same request gets the same places again.
    const AllocationResult first = piece.result;
    piece.PlaceObjects(BufferMappingMode::kIntervalColoring);
    for (uint64_t id = 0; id < kObjects; ++id) {
      ASSERT_EQ(piece.OffsetOf(id), first.objects.at(id).offsetInBuffer);
      ASSERT_EQ(piece.BufferOf(id).id, first.objects.at(id).bufferId);
    }
  }
}

}  // namespace
}  // namespace quiren::compiler
