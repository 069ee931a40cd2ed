#include "proprietary/backends/zuna/v1/tiling/Tiling.h"

#include <llvm/ADT/Hashing.h>

#include <algorithm>

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/AnswerCache.h"

namespace quiren::zuna::V1_X::tile {
namespace {

// The key of a TilingCache, which remembers whether commands can be cut into tiles, or which tiles
// are the best. The key has everything that these answers depend on.
struct Question {
  bool operator==(const Question&) const = default;

  TilingSettings settings;
  CommandGroup commands;
  TilingQuery query;
};

// Computes the hash of a Question from a few of its members, such as the extents of inputs and
// outputs. Most questions already differ in these.
struct QuestionHash {
  size_t operator()(const Question& question) const {
    llvm::hash_code hash = llvm::hash_value(question.settings.target);
    for (const TileLayerInfo& info : question.commands) {
      const TensorInfo &input = info.input, &output = info.output;
      hash = llvm::hash_combine(hash, info.first().kind, info.members.size(), input.type, input.n,
                                input.h, input.w, input.c, output.h, output.w, output.c,
                                info.first().window.width);
    }
    return hash;
  }
};

template <typename Answer>
using TilingCache = AnswerCache<Question, Answer, QuestionHash>;

}  // namespace

TilingSettings GetTilingSettings(compiler::TargetId::Kind target, const CompilerOptions& options) {
  const auto limit = [](uint32_t rate) { return std::clamp<uint32_t>(rate, 1, UINT16_MAX); };
  return {.target = target,
          .rates = {.bandwidth = limit(options.zunaBandwidth),
                    .frequency = limit(options.zunaFrequency)},
          .mode = static_cast<uint8_t>(std::min(options.optimizationLevel + 1, 3))};
}

bool CanTile(const TilingSettings& settings, const CommandGroup& commands,
             const TilingQuery& query) {
  static auto& cache = *new TilingCache<bool>;
  return cache.Get({settings, commands, query},
                   [&] { return HasTiles(settings, commands, query); });
}

std::vector<TilingResult> FindTiles(const TilingSettings& settings, const CommandGroup& commands) {
  static auto& cache = *new TilingCache<std::vector<TilingResult>>;
  return cache.Get({settings, commands, {}}, [&] { return SearchTiles(settings, commands); });
}

}  // namespace quiren::zuna::V1_X::tile
