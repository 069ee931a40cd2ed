#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "api/HmpTimeInfo.h"
#include "api/ModelBuilder.h"
#include "api/QoSHints.h"
#include "common/TargetId.h"

namespace quiren {

class Runtime;
struct CompilerOptions;

// The devices that a caller chose; nothing stands for all of them.
using DeviceSelection = std::optional<std::vector<const QuirenDevice*>>;

// A finished model, the settings to compile it with, and the runtime that holds the result. The
// operations below are those of the C interface, after its null checks; those that refuse leave the
// compilation as it was.
class Compilation {
 public:
  using CacheToken = std::array<uint8_t, 32>;

  // The model must outlive the compilation.
  Compilation(const ModelBuilder& model, std::unique_ptr<Runtime> runtime, DeviceSelection devices);
  ~Compilation();
  Compilation(const Compilation&) = delete;
  Compilation& operator=(const Compilation&) = delete;

  QuirenResultCode SetCaching(std::string directory, const CacheToken& token);
  QuirenResultCode SetPreference(int32_t preference);
  QuirenResultCode SetPriority(int32_t priority);
  QuirenResultCode SetL1MemorySizeKb(uint32_t sizeKb);
  QuirenResultCode SetOptimizationHint(uint32_t hint);
  QuirenResultCode AddOptimizationString(const std::string& text);
  void SetTrimIOAlignment(bool enable) { trimIOAlignment_ = enable; }
  void SetSWDilatedConv(bool enable) { swDilatedConv_ = enable; }

  // Takes the network from the cache, or compiles it and fills the cache.
  QuirenResultCode Finish();
  bool IsFinished() const { return finished_; }

  // What executions work with. The runtime stays the same once the compilation is finished; the
  // first execution prepares it, unless the network was restored.
  const ModelBuilder& GetModel() const { return model_; }
  Runtime& GetRuntime() { return *runtime_; }
  QoSHints& GetQoSHints() { return qosHints_; }
  HmpTimeInfo& GetHmpTimeInfo() { return hmpTimeInfo_; }

  // How an input or output of the finished network lies in memory.
  struct PaddedShape {
    std::array<uint32_t, 4> dimensions;  // N, H, W, C
    size_t size;                         // in bytes
  };
  QuirenResultCode GetPaddedShape(bool isInput, int32_t index, PaddedShape& shape);

 private:
  const ModelBuilder& model_;
  const DeviceSelection devices_;
  std::unique_ptr<Runtime> runtime_;
  bool finished_ = false;

  std::set<compiler::TargetId::Kind> targets_;
  int32_t preference_ = QUIREN_PREFER_FAST_SINGLE_ANSWER;
  int32_t priority_ = QUIREN_PRIORITY_MEDIUM;
  uint32_t l1SizeKb_ = 0;
  uint32_t optimizationHint_ = 0;  // QuirenOptimizationHint bits
  bool trimIOAlignment_ = false;
  bool swDilatedConv_ = false;
  std::vector<std::string> optimizationStrings_;
  QoSHints qosHints_;
  HmpTimeInfo hmpTimeInfo_{this};

  struct Caching {
    std::string directory;  // empty, or with a slash at its end
    CacheToken token;
  };
  std::optional<Caching> caching_;
};

}  // namespace quiren

struct QuirenCompilation : quiren::Compilation {
  using Compilation::Compilation;
};
