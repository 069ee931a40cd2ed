/*
 * Decides for each filter whether its most frequent item makes up enough of it to be worth
 * compressing. The constructor collects the constant Conv2D filters of a graph and judges them in
 * a future, possibly on other threads. IsWorthCompressing looks verdicts up by address and size,
 * so the weights must stay in place and unchanged.
 */
#include "proprietary/backends/zuna/v3/passes/FilterSurvey.h"

#include <numeric>

#include "common/ParallelFor.h"
#include "proprietary/backends/zuna/v3/weight/Compression.h"
#include "proprietary/backends/zuna/v3/weight/Weights.h"
#include "proprietary/backends/zuna/weights/ByteCount.h"
#include "qir/Layers.h"

namespace quiren::zuna::V3_0 {
namespace {

bool Decide(const qir::Shape& filter, const void* weights) {
  const uint32_t itemSize = GetItemSize(filter.type);
  const size_t size = size_t{filter.GetNumElements()} * GetWeightSize(filter.type);
  const WeightBytes bytes(weights, filter);
  const auto isWorthIt = [&](uint32_t leftOut) {
    // Both limits mean one item in eight: of 1024 bytes, 64 of 512 two-byte items (64 / 1024 =
    // 0.0625), or 128 single bytes.
    return static_cast<double>(leftOut) / size >= (itemSize == 2 ? 0.0625 : 0.125);
  };
  // An item can't occur more often than its low byte, so a rare low byte spares the full search.
  if (itemSize == 2 && !isWorthIt(CountMostFrequentLowByte(bytes.data(), size / 2))) return false;
  return isWorthIt(FindMostFrequentItem({bytes.data(), size}, itemSize).count);
}

}  // namespace

FilterSurvey::FilterSurvey(const qir::Graph& graph) {
  std::vector<const qir::Constant*> filters;
  std::vector<uint64_t> bytes;
  for (const qir::Layer& layer : graph) {
    const qir::Constant* const filter =
        layer.Is<qir::Conv2DLayer>() ? qir::AsConstant(layer.GetInput(1)) : nullptr;
    if (!filter || !filter->data) continue;
    filters.push_back(filter);
    bytes.push_back(filter->size);
  }
  // Whoever asks first does it for a few bytes, and where no thread can be started.
  constexpr uint64_t kWorthAThread = 1 << 20;
  const bool isLarge = std::accumulate(bytes.begin(), bytes.end(), uint64_t{0}) >= kWorthAThread;
  const auto start = isLarge ? std::launch::async | std::launch::deferred : std::launch::deferred;
  verdicts_ = std::async(start, [filters, bytes] {
    // Not std::vector<bool>, whose packed bits threads couldn't write at the same time.
    std::vector<uint8_t> isWorthIt(filters.size());
    ParallelFor(bytes,
                [&](size_t i) { isWorthIt[i] = Decide(filters[i]->shape, filters[i]->data); });
    Verdicts verdicts;
    for (size_t i = 0; i < filters.size(); ++i) {
      verdicts[{filters[i]->data, filters[i]->size}] = isWorthIt[i];
    }
    return verdicts;
  });
}

bool FilterSurvey::IsWorthCompressing(const qir::Shape& filter,
                                      llvm::ArrayRef<uint8_t> weights) const {
  if (verdicts_.valid()) {
    // The first get() waits for the survey, or runs it here if it was deferred.
    const auto verdict = verdicts_.get().find({weights.data(), weights.size()});
    if (verdict != verdicts_.get().end()) return verdict->second;
  }
  // Weights that the survey hasn't seen are judged on the spot.
  return Decide(filter, weights.data());
}

}  // namespace quiren::zuna::V3_0
