#pragma once

#include "compiler/Target.h"
#include "proprietary/backends/kipu/OperationLibraries.h"
#include "proprietary/backends/kipu/platform/KIPUMemoryMgr.h"

namespace quiren::kipu {

// Compiles graphs for the KIPU, the chip's vector processor. Each graph becomes one pattern: a list
// of commands for the KIPU and the chip's copy engine.
class KIPUTarget : public compiler::Target {
 public:
  // Returns nullptr and logs the reason if the KIPU's runtime is missing or finds no usable KIPU.
  static std::unique_ptr<KIPUTarget> Create(compiler::TargetId::Kind kind,
                                            const CompilerOptions& options);

  compiler::Task Compile(qir::Graph& graph, Device& device) override;
  qir::PassPipeline BuildQirPipeline() const override;

 protected:
  std::unique_ptr<SupportChecker> MakeSupportChecker(const qir::Graph& graph) const override;

 private:
  using KIPUMemoryMgr = platforms::kipu_dev::KIPUMemoryMgr;
  struct Recording;

  using Target::Target;
  // Finds the KIPU, fills `limits_`, and sets the sizes of the runtime's own buffers. Returns false
  // and logs the reason on failure.
  bool FindDevice();
  // Turns a graph into a compiled result with a pattern. Returns nullptr and logs the reason on
  // failure.
  std::unique_ptr<dla::CompiledResult> CompileToPattern(qir::Graph& graph,
                                                        KIPUMemoryMgr& manager) const;
  // Runs all passes that turn the graph into commands, and records these in a batch of the runtime.
  // Returns nullptr and logs the reason on failure. `reservedL1` is how many bytes of L1 the
  // runtime needs itself, or 0 if that isn't known yet.
  std::unique_ptr<Recording> Record(qir::Graph& graph, KIPUMemoryMgr& manager,
                                    uint32_t reservedL1) const;
  // Like Record(), but records the commands a second time if it turns out that the runtime needs
  // much of L1 itself, and if the settings allow it.
  std::unique_ptr<Recording> RecordWithKnownL1(qir::Graph& graph, KIPUMemoryMgr& manager) const;
  // Returns how many bytes of L1 the runtime needs itself to run the commands that are recorded in
  // `config.batch`. RecordWithKnownL1() then records the graph's commands a second time, so that
  // their buffers only use the rest of L1. Returns 0 if there should be no second recording: the
  // runtime uses little of L1, or the settings forbid it.
  uint32_t GetReservedL1(const KIPURuntimeConfig& config) const;

  DeviceLimits limits_;
  KipuOpRegistrationTable operations_;
};

}  // namespace quiren::kipu
