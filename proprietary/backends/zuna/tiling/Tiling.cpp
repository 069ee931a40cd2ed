/*
 * Answers whether and how a group of commands can be tiled, and remembers the answers, so that
 * HasTiles and SearchTiles run only for questions that aren't in a cache. The settings, the
 * commands and the query together form the key. CanTile and FindTiles each have a cache of their
 * own, which all threads share.
 */
#include "proprietary/backends/zuna/tiling/Tiling.h"

#include <llvm/ADT/Hashing.h>

#include <algorithm>
#include <mutex>
#include <unordered_map>

#include "compiler/CompilerOptions.h"

namespace quiren::zuna::V1_X::tile {
namespace {

struct Question {
  // Compares all members, so questions with equal hashes still get separate answers.
  bool operator==(const Question&) const = default;

  TilingSettings settings;
  CommandGroup commands;
  TilingQuery query;
};

// The extents tell most questions apart.
struct QuestionHash {
  // Rates, mode and query are left out, which only costs collisions. Whatever is hashed here must
  // also count in the comparison, or equal questions could get different hashes.
  size_t operator()(const Question& question) const {
    llvm::hash_code hash = llvm::hash_value(question.settings.generation.target);
    for (const TileLayerInfo& info : question.commands) {
      const TensorInfo &input = info.input, &output = info.output;
      hash = llvm::hash_combine(hash, info.first().kind, info.members.size(), input.type, input.n,
                                input.h, input.w, input.c, output.h, output.w, output.c,
                                info.first().window.width);
    }
    return hash;
  }
};

// Remembers the latest answers. Two threads may look for the same one at once: both find the same.
template <typename Answer>
class AnswerCache {
 public:
  template <typename F>
  Answer Get(const Question& question, F&& find) {
    {
      // The lock ends before `find` runs, so a long search doesn't hold up other threads.
      const std::lock_guard lock(mutex_);
      for (Answers* answers : {&recent_, &old_}) {
        const auto known = answers->find(question);
        if (known != answers->end()) return known->second;
      }
    }
    Answer answer = find();
    const std::lock_guard lock(mutex_);
    // At 512 recent answers, the older half is dropped and the recent one takes its place, so at
    // most 1024 remain. A hit in `old_` doesn't move the answer to `recent_`.
    if (recent_.size() >= kCapacity / 2) {
      old_ = std::move(recent_);
      recent_.clear();
    }
    // If another thread has stored the same question meanwhile, emplace keeps that entry.
    recent_.emplace(question, answer);
    return answer;
  }

 private:
  static constexpr size_t kCapacity = 1024;
  using Answers = std::unordered_map<Question, Answer, QuestionHash>;

  std::mutex mutex_;
  Answers recent_, old_;
};

}  // namespace

TilingSettings GetTilingSettings(compiler::TargetId::Kind target, const CompilerOptions& options) {
  // Keeps rates within 16 bits and above zero: 0 becomes 1, and 70,000 becomes 65,535.
  const auto limit = [](uint32_t rate) { return std::clamp(rate, 1u, 0xFFFFu); };
  return {.generation = GetGeneration(target),
          .rates = {.bandwidth = limit(options.zunaBandwidth),
                    .frequency = limit(options.zunaFrequency)},
          .mode = static_cast<uint8_t>(std::min(options.optimizationLevel + 1, 3))};
}

bool CanTile(const TilingSettings& settings, const CommandGroup& commands,
             const TilingQuery& query) {
  // Never deleted, so threads that still run while the process exits can go on using it.
  static auto& cache = *new AnswerCache<bool>;
  return cache.Get({settings, commands, query},
                   [&] { return HasTiles(settings, commands, query); });
}

std::vector<TilingResult> FindTiles(const TilingSettings& settings, const CommandGroup& commands) {
  static auto& cache = *new AnswerCache<std::vector<TilingResult>>;
  // This question has no query of its own, so a default one fills the key.
  return cache.Get({settings, commands, {}}, [&] { return SearchTiles(settings, commands); });
}

}  // namespace quiren::zuna::V1_X::tile
