// Measures how long it takes to write and to read a network with 50 MB of constants, compared with
// a memcpy of as many bytes into new memory. The goals are 1.5 times as long as memcpy for writing,
// and 0.2 times as long for reading.

#include <benchmark/benchmark.h>

#include <cstring>
#include <memory>

#include "common/Log.h"
#include "qir/serialization/CompiledNetworkLoader.h"
#include "qir/serialization/CompiledNetworkWriter.h"

namespace quiren::dla {
namespace {

constexpr size_t kConstants = 500;
constexpr size_t kConstantSize = 100'000;

const std::vector<uint8_t>& Weights() {
  static const std::vector<uint8_t> weights(kConstants * kConstantSize, 0x5A);
  return weights;
}

uint8_t* HostAddress(compiler::TargetId::Kind, uint64_t handle) {
  return reinterpret_cast<uint8_t*>(handle);
}

// Makes a compiled network with 500 constants. It consists of a single compiled part, whose
// commands contain the address of each constant.
CompiledNetwork MakeNetwork() {
  constexpr size_t kAddressSize = 8;
  static std::vector<uint8_t> code(kAddressSize * kConstants);
  const uint64_t codeId = kConstants;
  MemoryMap map;
  BindingList bindings;
  for (size_t i = 0; i < kConstants; ++i) {
    const auto address = reinterpret_cast<uint64_t>(&Weights()[i * kConstantSize]);
    map.AddBuffer(kConstantSize, BufferType::kStatic, MemoryAffinity::kDram, 0, address);
    map.mObjectMap.push_back(MemoryObject::MakeRaw(i, kConstantSize, i));
    bindings.Add(kAddressSize * i, i, /*sizeCode=*/3);
  }
  map.AddCodeObject(codeId, code.size(), reinterpret_cast<uint64_t>(code.data()));
  auto graph = std::make_unique<CompiledGraph>();
  graph->AddCompiledResult(std::make_unique<CompiledResult>(
      compiler::TargetId::NEON, std::move(bindings), std::move(map), IOOpndToTensorMap(), codeId));
  CompiledNetwork network;
  network.mGraphs.push_back(std::move(graph));
  return network;
}

void CopyIntoFreshMemory(benchmark::State& state) {
  for (auto _ : state) {
    auto copy = std::make_unique_for_overwrite<uint8_t[]>(Weights().size());
    std::memcpy(copy.get(), Weights().data(), Weights().size());
    benchmark::DoNotOptimize(copy.get());
  }
}
BENCHMARK(CopyIntoFreshMemory)->Unit(benchmark::kMillisecond);

void Write(benchmark::State& state) {
  for (auto _ : state) {
    CompiledNetwork network = MakeNetwork();
    std::vector<uint8_t> bytes;
    QUIREN_CHECK(WriteCompiledNetwork(network, HostAddress, bytes));
    benchmark::DoNotOptimize(bytes.data());
  }
}
BENCHMARK(Write)->Unit(benchmark::kMillisecond);

void Read(benchmark::State& state) {
  CompiledNetwork network = MakeNetwork();
  std::vector<uint8_t> bytes;
  QUIREN_CHECK(WriteCompiledNetwork(network, HostAddress, bytes));
  for (auto _ : state) {
    const auto loaded = CompiledNetworkLoader::Load(bytes);
    QUIREN_CHECK(loaded != nullptr);
  }
}
BENCHMARK(Read)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace quiren::dla

BENCHMARK_MAIN();
