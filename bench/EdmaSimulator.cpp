// Measures how long the simulated copy engine takes to convert an image, which many networks need.
// The goal is 0.1 milliseconds.

#include <benchmark/benchmark.h>

#include "host/soc/Soc.h"
#include "quiren/proprietary/kolvex/Metadata.h"

namespace quiren::bench {

namespace soc = host::soc;

namespace {

constexpr uint32_t kSize = 224;                        // width and height of the image
constexpr uint32_t kSizeOfBoth = kSize << 16 | kSize;  // of the result and of the source

// The bytes of a pixel, and the distance in bytes from one pixel to the next.
struct Pixels {
  uint32_t bytes, distance;
};

// The conversions that the second word of a descriptor can ask for.
enum Conversion : uint32_t { kCopy = 0, kFloat32ToFloat16 = 3 };

// Measures how long the copy engine takes to convert an image from one layout of pixels to another.
// Writes a descriptor, the record of 16 words by which the engine gets its work, and runs it again
// and again.
void Convert(benchmark::State& state, uint32_t conversion, Pixels from, Pixels to) {
  const soc::Block source = soc::Allocate(kSize * kSize * from.distance),
                   destination = soc::Allocate(kSize * kSize * to.distance);
  uint32_t words[16] = {/*code of a plain descriptor=*/0xA0, conversion};
  words[7] = source.address;
  words[8] = destination.address;
  words[9] = from.distance;  // between pixels
  words[10] = to.distance;
  words[11] = kSize * from.distance;  // between rows
  words[12] = kSize * to.distance;
  words[13] = to.bytes << 16 | from.bytes;
  words[14] = words[15] = kSizeOfBoth;  // pixels of a row, and rows

  // Hand the descriptor to the engine as the accelerators' driver does.
  kolvex::EdmaMetadata metadata;
  metadata.descriptorCount = 1;
  soc::Signals signals;
  const soc::SubCommand work = {soc::AcceleratorType::kEdma,
                                0,
                                {{reinterpret_cast<uint8_t*>(&metadata), sizeof metadata},
                                 {reinterpret_cast<uint8_t*>(words), sizeof words}},
                                {},
                                &signals};
  soc::Simulator* simulator = soc::FindSimulator(work.type);
  for (auto _ : state) {
    const auto job = simulator ? simulator->Start(work) : nullptr;
    if (!job || job->Run() != soc::Job::State::kDone) {
      state.SkipWithError("the descriptor has failed");
      break;
    }
  }
  soc::Release(source.host);
  soc::Release(destination.host);
}

BENCHMARK_CAPTURE(Convert, FloatsToHalves, kFloat32ToFloat16, {12, 12}, {6, 6})
    ->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(Convert, FloatsTo16Halves, kFloat32ToFloat16, {12, 12}, {6, 32})
    ->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(Convert, BytesTo16Channels, kCopy, {3, 3}, {3, 16})
    ->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace quiren::bench

BENCHMARK_MAIN();
