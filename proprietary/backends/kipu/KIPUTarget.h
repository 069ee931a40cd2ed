#pragma once

#include "compiler/Target.h"
#include "proprietary/backends/kipu/OperationLibraries.h"
#include "proprietary/backends/kipu/platform/KIPUMemoryMgr.h"

namespace quiren::kipu {

// Compiles graphs for the vector processor, into one pattern each.
class KIPUTarget : public compiler::Target {
 public:
  // Null, and the reason in the log, on a machine without the KIPU's runtime.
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
  bool FindDevice();
  // Runs the passes from the network to its commands. Null, and the reason in the log, when one
  // fails.
  std::unique_ptr<Recording> Record(qir::Graph& graph, KIPUMemoryMgr& manager,
                                    uint32_t reservedL1) const;
  // What the runtime itself needs of L1, when it is so much that planning without it pays off.
  uint32_t GetReservedL1(const KIPURuntimeConfig& config) const;

  DeviceLimits limits_;
  KipuOpRegistrationTable operations_;
};

}  // namespace quiren::kipu
