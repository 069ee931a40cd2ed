// Measures how long Float16 takes to convert a million numbers between half and single precision,
// compared with the bare instructions of the CPU.

#include "qir/Float16.h"

#include <benchmark/benchmark.h>
#include <immintrin.h>

#include <vector>

namespace quiren {
namespace {

// Both benchmarks take a converter as a function pointer and run it over arrays filled before
// timing starts, so the bare loops and Float16 do the same work. The count must stay a multiple of
// 8, since the bare loops handle no remainder.
constexpr size_t kCount = 1'000'000;

struct Arrays {
  std::vector<float> floats = std::vector<float>(kCount);
  std::vector<uint16_t> halves = std::vector<uint16_t>(kCount);
  Arrays() {
    // The inputs run from -500 to almost 500, well within the range of half precision, so none
    // becomes infinite.
    for (size_t i = 0; i < kCount; ++i) floats[i] = 0.001f * static_cast<float>(i) - 500.0f;
    Float16::FromFloats(floats.data(), halves.data(), kCount);
  }
};

// The attribute enables these instructions for this function alone; the CPU must still have them.
__attribute__((target("avx,f16c"))) void BareFromFloats(const float* floats, uint16_t* halves,
                                                        size_t count) {
  for (size_t i = 0; i + 8 <= count; i += 8) {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(halves + i),
                     _mm256_cvtps_ph(_mm256_loadu_ps(floats + i), _MM_FROUND_TO_NEAREST_INT));
  }
}

__attribute__((target("avx,f16c"))) void BareToFloats(const uint16_t* halves, float* floats,
                                                      size_t count) {
  // For a count of 20, this converts 16 numbers and leaves the last 4 untouched.
  for (size_t i = 0; i + 8 <= count; i += 8) {
    _mm256_storeu_ps(
        floats + i, _mm256_cvtph_ps(_mm_loadu_si128(reinterpret_cast<const __m128i*>(halves + i))));
  }
}

void FloatToHalf(benchmark::State& state, void (*convert)(const float*, uint16_t*, size_t)) {
  Arrays arrays;
  for (auto _ : state) {
    convert(arrays.floats.data(), arrays.halves.data(), kCount);
    // Makes the compiler assume that the results are read, so it keeps the stores.
    benchmark::ClobberMemory();
  }
}
BENCHMARK_CAPTURE(FloatToHalf, bare_instructions, BareFromFloats);
BENCHMARK_CAPTURE(FloatToHalf, quiren, Float16::FromFloats);

void HalfToFloat(benchmark::State& state, void (*convert)(const uint16_t*, float*, size_t)) {
  Arrays arrays;
  for (auto _ : state) {
    convert(arrays.halves.data(), arrays.floats.data(), kCount);
    benchmark::ClobberMemory();
  }
}
BENCHMARK_CAPTURE(HalfToFloat, bare_instructions, BareToFloats);
BENCHMARK_CAPTURE(HalfToFloat, quiren, Float16::ToFloats);

}  // namespace
}  // namespace quiren

BENCHMARK_MAIN();
