// Measures an inference with the GPU's network library: first with a network that stays loaded, as
// a device does it, and then with one that is loaded again for each inference.

#include <benchmark/benchmark.h>

#include "bench/MobileNetGraph.h"
#include "proprietary/backends/img/IMGDnn.h"
#include "proprietary/platforms/devices/img/LoadedNetwork.h"

namespace quiren::bench {
namespace {

using img::IoRecord;
using platforms::img::LoadedNetwork;

// MobileNet V1, compiled, with memory for its input and output.
class Network {
 public:
  Network() {
    if (!compiled_.Build(model_.graph)) std::exit(1);
  }

  img::Blob GetBlob() const { return {{records_, 1}, {records_ + 1, 1}, compiled_.GetBinary()}; }

 private:
  MobileNetGraph model_;
  img::IMGDnn compiled_{/*relaxFp32ToFp16=*/false};

  std::vector<float> input_ = std::vector<float>(kImageSize * kImageSize * 3, 0.5f);
  std::vector<float> output_ = std::vector<float>(kClasses);
  const IoRecord records_[2] = {Describe(output_), Describe(input_)};

  static IoRecord Describe(const std::vector<float>& memory) {
    return {static_cast<uint32_t>(memory.size() * sizeof(float)), 0,
            reinterpret_cast<uint64_t>(memory.data())};
  }
};

void Inference(benchmark::State& state, bool staysLoaded) {
  static const Network network;
  const img::Blob blob = network.GetBlob();
  auto loaded = LoadedNetwork::Load(blob);
  for (auto _ : state) {
    if (!staysLoaded) loaded = LoadedNetwork::Load(blob);
    if (!loaded || !loaded->Run(blob)) return state.SkipWithError("the inference failed");
  }
}

BENCHMARK_CAPTURE(Inference, kept, true)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(Inference, loaded_each_time, false)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace quiren::bench

BENCHMARK_MAIN();
