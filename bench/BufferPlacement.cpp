// Measures how long interval colouring takes to place the objects of a network, at the default
// level of optimisation and at -O3. The counter peak/bound compares the memory that the placement
// needs with the size of the objects that are in use at the busiest command. No placement can need
// less.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <random>

#include "compiler/allocator/GlobalPlacement.h"
#include "compiler/allocator/IntervalColoringAllocator.h"

namespace quiren::compiler {
namespace {

// The memory objects of a network that runs in steps, one after another.
struct Network {
  // Command i writes object i, and command lastReads[i] reads it for the last time.
  explicit Network(const std::vector<uint32_t>& lastReads) {
    order.AddSequence();
    const uint32_t count = lastReads.size();
    std::vector<OrderGraph::Command*> commands;
    for (uint32_t i = 0; i <= *std::max_element(lastReads.begin(), lastReads.end()); ++i) {
      commands.push_back(&order.AppendInSequence());
    }
    std::mt19937 random(1);
    std::vector<uint64_t> bytesInUse(commands.size());  // at each command
    for (uint32_t i = 0; i < count; ++i) {
      dla::ObjectDecl object;
      object.size = 128 * (1 + random() % 512);
      objects.Insert(i, object);
      commands[i]->outputs.push_back(i);
      commands[lastReads[i]]->inputs.push_back(i);
      for (uint32_t command = i; command <= lastReads[i]; ++command)
        bytesInUse[command] += object.size;
    }
    bound = *std::max_element(bytesInUse.begin(), bytesInUse.end());
  }

  dla::ObjectDeclTable objects;
  OrderGraph order;
  uint64_t bound;  // the least memory that a placement can need, in bytes
};

// Each object is in use for one to nine commands.
Network MakeRandom(uint32_t count) {
  std::mt19937 random(2);
  std::vector<uint32_t> lastReads(count);
  for (uint32_t i = 0; i < count; ++i) lastReads[i] = i + 1 + random() % 9;
  return Network(lastReads);
}

// Each object is only read by the next command.
Network MakeChain(uint32_t count) {
  std::vector<uint32_t> lastReads(count);
  for (uint32_t i = 0; i < count; ++i) lastReads[i] = i + 1;
  return Network(lastReads);
}

// Blocks of four layers. The last one also reads the first object of the block.
Network MakeResidual(uint32_t count) {
  std::vector<uint32_t> lastReads(count);
  for (uint32_t i = 0; i < count; ++i) lastReads[i] = i + (i % 4 == 0 ? 4 : 1);
  return Network(lastReads);
}

// Measures how long it takes to place the objects of a network in memory. The benchmark's arguments
// are the number of objects, and the size of L1 in KB. Without L1, also compares the memory that
// the placement needs with the size of the objects that are in use at the busiest command.
void Place(benchmark::State& state, Network (*make)(uint32_t), uint8_t level) {
  const Network network = make(state.range(0));
  CompilerOptions options;
  options.l1Size = state.range(1) * 1024;
  options.optimizationLevel = level;
  AllocationResult result;
  for (auto _ : state) {
    result = IntervalColoringAllocator({.options = options,
                                        .objects = network.objects,
                                        .schedule = network.order,
                                        .alignment = 128})
                 .Allocate();
  }
  if (options.l1Size == 0) {
    state.counters["peak/bound"] =
        static_cast<double>(result.buffers.back().targetSize) / network.bound;
  }
}

const std::vector<std::vector<int64_t>> kObjectsAndL1Kilobytes = {{100, 1'000, 10'000}, {0, 256}};
BENCHMARK_CAPTURE(Place, random, MakeRandom, 2)
    ->ArgsProduct(kObjectsAndL1Kilobytes)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Place, chain, MakeChain, 2)
    ->ArgsProduct(kObjectsAndL1Kilobytes)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Place, residual, MakeResidual, 2)
    ->ArgsProduct(kObjectsAndL1Kilobytes)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Place, random_O3, MakeRandom, 3)
    ->ArgsProduct({{100, 1'000, 10'000}, {256}})
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Place, residual_O3, MakeResidual, 3)
    ->ArgsProduct({{100, 1'000, 10'000}, {64}})
    ->Unit(benchmark::kMillisecond);

// Measures how long it takes to place many tensors that a copy engine converts for an accelerator.
// Each conversion is a compiled part of its own, which writes one tensor. The last part reads all
// of them.
void PlaceConverted(benchmark::State& state) {
  constexpr uint64_t kTransit = uint64_t{1} << 63;  // marks links between parts of a network
  const uint32_t count = state.range(0);
  dla::ObjectDecl object;
  object.size = 1024;
  CompilerOptions options;
  options.l1Size = 256 << 10;
  for (auto _ : state) {
    // Describe the compiled parts: `count` conversions, and the part that reads their results.
    std::vector<EmissionProgress> emissions(count + 1);
    EmissionProgress& reader = emissions.back();
    reader.schedule.order.AddSequence();
    for (uint32_t i = 0; i < count; ++i) {
      // A conversion has one command, which writes its object 0.
      EmissionProgress& converter = emissions[i];
      converter.objects.Insert(0, object);
      converter.ioMaps.mOutputMap[kTransit | i].push_back({.mId = 0});
      converter.schedule.order.AddSequence();
      converter.schedule.order.AppendInSequence().outputs = {0};
      // The reader gets that as its object i, and reads it with one command.
      reader.objects.Insert(i, object);
      reader.ioMaps.mInputMap[kTransit | i].push_back({.mId = i});
      reader.schedule.order.AppendInSequence().inputs = {i};
    }

    std::vector<EmissionProgress*> pointers;
    for (EmissionProgress& emission : emissions) pointers.push_back(&emission);
    if (!PlaceGlobally(options, pointers)) return state.SkipWithError("there is no placement");
  }
}
BENCHMARK(PlaceConverted)->Arg(1'000)->Arg(4'000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace quiren::compiler

BENCHMARK_MAIN();
