// Compares MobileNets that a part of Quiren runs with the same layers directly on XNNPACK.
#pragma once

#include <chrono>
#include <cmath>
#include <functional>
#include <string>
#include <thread>

#include "bench/MobileNet.h"

namespace quiren::bench {

inline void Require(bool success) {
  if (success) return;
  std::fprintf(stderr, "Quiren fails, or its results differ\n");
  std::exit(1);
}

inline double Milliseconds(const std::function<void()>& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start)
      .count();
}

inline double Median(std::vector<double> values) {
  std::nth_element(values.begin(), values.begin() + values.size() / 2, values.end());
  return values[values.size() / 2];
}

template <class T>
std::vector<T> MakeImage() {
  std::vector<T> image(kImageSize * kImageSize * 3 + XNN_EXTRA_BYTES);
  std::mt19937 random(2);
  for (T& value : image) value = static_cast<T>(std::is_same_v<T, float> ? random() % 7 : random());
  return image;
}

struct Times {
  double straight, ours;  // medians, in milliseconds
};

// Returns the times of `straight` and of `run`. `run` must write its result to `classes`, and the
// result must be the same as that of `straight`.
template <class T>
Times RunSideBySide(StraightNetwork<T>& straight, const std::function<void()>& run,
                    const std::vector<T>& classes) {
  // Both run in turns, so that other work of the machine slows down both. There is a pause between
  // them, because the threads of one network stay busy for a while after it has ended.
  std::vector<double> theirs, ours;
  const auto measure = [](std::vector<double>& times, const std::function<void()>& work) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    work();
    for (int i = 0; i < 10; ++i) times.push_back(Milliseconds(work));
  };
  for (int turn = 0; turn < 5; ++turn) {
    measure(theirs, [&] { straight.Run(); });
    measure(ours, run);
  }
  Require(std::equal(classes.begin(), classes.end(), straight.Run(),
                     [](T a, T b) { return std::abs(a - b) <= 1e-5f; }));
  return {Median(theirs), Median(ours)};
}

// Calls compare(name, layers, threads, T()) for MobileNet V1 and V2, in floats and in 8 bits, with
// one thread and with four. T is the type of the elements.
template <class Compare>
void CompareAll(Compare compare) {
  for (const size_t threads : {1, 4}) {
    setenv("QUIREN_HOST_THREADS", std::to_string(threads).c_str(), 1);
    compare("v1 float", MobileNetV1(), threads, float());
    compare("v2 float", MobileNetV2(), threads, float());
    compare("v1 UInt8", MobileNetV1(), threads, uint8_t());
    compare("v2 UInt8", MobileNetV2(), threads, uint8_t());
  }
}

}  // namespace quiren::bench
