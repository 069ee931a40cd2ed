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
#include "compiler/CompilerOptions.h"

namespace quiren {

class Runtime;
struct CompilerOptions;

// The settings that StoreCompiledNetwork stores with the network. The L1 size and the caller's
// compiler options aren't among them.
struct CompilationSettings {
  // The operands of each of the model's subgraphs. They are filled in before a network is stored,
  // since the stored format has them. No code needs them when the network is restored.
  std::vector<std::vector<OperandRecord>> subgraphOperands;
  int32_t preference = QUIREN_PREFER_FAST_SINGLE_ANSWER;
  int32_t priority = QUIREN_PRIORITY_MEDIUM;
  uint32_t optimizationHint = 0;  // QuirenOptimizationHint bits
  bool trimIOAlignment = false;
  bool swDilatedConv = false;
  QUIREN_STORED(subgraphOperands, preference, priority, optimizationHint, trimIOAlignment,
                swDilatedConv)
};

// A finished model, the settings to compile it with, and the runtime that holds the compiled
// network.
//
// The public functions do the work of the QuirenCompilation_ functions in quiren.h, which have
// checked their pointers for null. If a setting is refused, the compilation keeps the former
// value. Make all settings before Finish: later ones are refused, or don't change the compiled
// network any more.
class Compilation {
 public:
  // Creates a compilation of `model`, which must outlive it. Returns nullptr, and logs an error, if
  // the model isn't finished.
  //
  // If `forDebug` or the tuning key EnableDebugger is true, executions write reports, and normally
  // run layer by layer. The reports go to the folder `model.reportPath` if `forDebug` is true and
  // the caller has set this path, and otherwise to a default folder.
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

  // Loads the network from the cache if it can. Otherwise compiles the model, and stores the
  // network in the cache if the caller has set one. Debug compilations don't use the cache.
  QuirenResultCode Finish();
  bool IsFinished() const { return finished_; }

  // Returns for each operation of the model whether it can run on the chosen devices. Don't call
  // this after Finish: it replaces `runtime_`, and the compiled network would be lost.
  std::vector<bool> GetSupportedOperations();

  // Creates an execution of a finished compilation, or returns nullptr if its network can't be
  // loaded onto the devices. The first call loads it, unless the network was restored from bytes or
  // from the cache, which loads it at once. May be called from several threads.
  std::unique_ptr<QuirenExecution> CreateExecution();
  QoSHints& GetQoSHints() { return qosHints_; }

  // The shape that an input or output of the finished network has in memory, with the padding that
  // its accelerator needs.
  struct PaddedShape {
    std::array<uint32_t, 4> dimensions;  // N, H, W, C
    uint64_t size;                       // in bytes, or 0 if a dimension isn't known yet
  };
  QuirenResultCode GetPaddedShape(bool isInput, int32_t index, PaddedShape& shape);

  // GetCompiledNetworkSize writes the model, the settings and the compiled network into
  // `storedNetwork_`, and gets the size of `storedNetwork_` in bytes. StoreCompiledNetwork copies
  // these bytes into the caller's buffer.
  QuirenResultCode GetCompiledNetworkSize(size_t& size);
  QuirenResultCode StoreCompiledNetwork(std::span<uint8_t> buffer);
  // Finishes the compilation with stored settings and a stored network, as ReadStoredNetwork
  // returns them.
  QuirenResultCode Restore(std::span<const uint8_t> settings, std::span<const uint8_t> network);

  // Returns the compiler's command line. It depends on the settings, the model, the machine and the
  // tuning keys.
  std::vector<std::string> BuildCompilerArguments() const;

 private:
  // Replaces the runtime by one that is made with the compiler's command line. Returns false if the
  // command line is wrong, for instance because an option lacks its value.
  bool RecreateRuntime();
  // Returns the options to compile the model with: those of the runtime's command line, and the
  // compile targets, see ResolveTargets.
  CompilerOptions GetCompilerOptions() const;
  void SetRuntime(std::unique_ptr<Runtime> runtime);
  QuirenResultCode Compile();
  // Finishes the compilation with the network in the cache. Returns false if that isn't possible:
  // then Finish calls Compile. LoadFromCache and Compile both log an error if the compilation is
  // finished already.
  bool LoadFromCache();
  // Loads the compiled network onto the devices, unless that has happened already.
  bool EnsureNetworkIsLoaded();
  bool IsForDebug() const { return !reportDirectory_.empty(); }
  std::unique_ptr<QuirenExecution> CreateDebugExecution();
  void DumpCompiledNetwork();
  // Returns an error if the compilation isn't finished, or if its network is loaded onto the
  // devices already. Also logs the error, in a text that begins with `function`.
  QuirenResultCode CheckStorable(const char* function) const;

  const ModelBuilder& model_;
  const DeviceSelection devices_;
  const std::string reportDirectory_;  // empty unless this is a debug compilation
  std::unique_ptr<Runtime> runtime_;
  CompilerOptions compilerOptions_;  // that the model was compiled with
  std::mutex prepareMutex_;          // lets only one thread load the network onto the devices
  bool finished_ = false;

  CompilationSettings settings_;
  uint32_t l1SizeKb_;
  std::vector<std::string> optimizationStrings_;  // the caller's compiler options, one word each
  QoSHints qosHints_;
  HmpTimeInfo hmpTimeInfo_{this};
  std::optional<CompilationCache> cache_;
  std::vector<uint8_t> storedNetwork_;  // empty until GetCompiledNetworkSize
};

}  // namespace quiren

struct QuirenCompilation : quiren::Compilation {
  using Compilation::Compilation;
};
