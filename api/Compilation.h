#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "api/CompilationCache.h"
#include "api/HmpTimeInfo.h"
#include "api/ModelBuilder.h"
#include "api/QoSHints.h"
#include "api/TargetSelection.h"

namespace quiren {

class Runtime;
struct CompilerOptions;

// What is stored with a compiled network, beside the L1 size, which belongs to the machine.
struct CompilationSettings {
  // Of each of the model's subgraphs. Filled in when it is stored; nobody reads it back.
  std::vector<std::vector<OperandRecord>> subgraphOperands;
  int32_t preference = QUIREN_PREFER_FAST_SINGLE_ANSWER;
  int32_t priority = QUIREN_PRIORITY_MEDIUM;
  uint32_t optimizationHint = 0;  // QuirenOptimizationHint bits
  bool trimIOAlignment = false;
  bool swDilatedConv = false;
  QUIREN_STORED(subgraphOperands, preference, priority, optimizationHint, trimIOAlignment,
                swDilatedConv)
};

// A finished model, the settings to compile it with, and the runtime that holds the result. The
// operations below are those of the C interface, after its null checks; those that refuse leave the
// compilation as it was.
class Compilation {
 public:
  // Null, and a line in the log, for a model that isn't finished. The model must outlive the
  // compilation. The tuning key EnableDebugger makes every compilation one for debugging.
  static std::unique_ptr<QuirenCompilation> Create(const ModelBuilder& model,
                                                   DeviceSelection devices = {},
                                                   bool forDebug = false);
  Compilation(const ModelBuilder& model, DeviceSelection devices, std::string reportDirectory);
  ~Compilation();
  Compilation(const Compilation&) = delete;
  Compilation& operator=(const Compilation&) = delete;

  QuirenResultCode SetCaching(std::string directory, const CacheToken& token);
  QuirenResultCode SetPreference(int32_t preference);
  QuirenResultCode SetPriority(int32_t priority);
  QuirenResultCode SetL1MemorySizeKb(uint32_t sizeKb);
  QuirenResultCode SetOptimizationHint(uint32_t hint);
  QuirenResultCode AddOptimizationString(const std::string& text);
  void SetTrimIOAlignment(bool enable) { settings_.trimIOAlignment = enable; }
  void SetSWDilatedConv(bool enable) { settings_.swDilatedConv = enable; }

  // Takes the network from the cache, or compiles it and fills the cache. There is none for
  // debugging.
  QuirenResultCode Finish();
  bool IsFinished() const { return finished_; }

  // One flag for each operation of the model. For a compilation that serves nothing else.
  std::vector<bool> GetSupportedOperations();

  // For a finished compilation. The first execution prepares the network, unless it was restored.
  // Null when that fails. May be called from several threads.
  std::unique_ptr<QuirenExecution> CreateExecution();
  QoSHints& GetQoSHints() { return qosHints_; }

  // How an input or output of the finished network lies in memory.
  struct PaddedShape {
    std::array<uint32_t, 4> dimensions;  // N, H, W, C
    uint64_t size;                       // in bytes
  };
  QuirenResultCode GetPaddedShape(bool isInput, int32_t index, PaddedShape& shape);

  // The model, the settings and the network as one row of bytes, which stays in the compilation.
  QuirenResultCode GetCompiledNetworkSize(size_t& size);
  QuirenResultCode StoreCompiledNetwork(std::span<uint8_t> buffer);
  // Takes over the parts of a StoredNetwork.
  QuirenResultCode Restore(std::span<const uint8_t> settings, std::span<const uint8_t> network);

  // The arguments that the settings, the model, the machine and the tuning keys make for the
  // compiler.
  std::vector<std::string> BuildCompilerArguments() const;

 private:
  // Makes the runtime from the arguments. False when they are wrong.
  bool PrepareCompiler();
  CompilerOptions GetCompilerOptions() const;  // those that the runtime was made with
  void SetRuntime(std::unique_ptr<Runtime> runtime);
  QuirenResultCode Compile();
  bool LoadFromCache();
  bool IsForDebug() const { return !reportDirectory_.empty(); }
  std::unique_ptr<QuirenExecution> CreateDebugExecution();
  void DumpCompiledNetwork();
  QuirenResultCode CheckStorable(const char* function) const;

  const ModelBuilder& model_;
  const DeviceSelection devices_;
  const std::string reportDirectory_;  // empty unless it is for debugging
  std::unique_ptr<Runtime> runtime_;
  std::mutex preparation_;  // of the runtime
  bool finished_ = false;

  CompilationSettings settings_;
  uint32_t l1SizeKb_;
  std::vector<std::string> optimizationStrings_;
  QoSHints qosHints_;
  HmpTimeInfo hmpTimeInfo_{this};
  std::optional<CompilationCache> cache_;
  std::vector<uint8_t> storedNetwork_;
};

}  // namespace quiren

struct QuirenCompilation : quiren::Compilation {
  using Compilation::Compilation;
};
