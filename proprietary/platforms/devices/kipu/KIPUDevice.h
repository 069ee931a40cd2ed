#pragma once

#include "proprietary/backends/kipu/platform/KIPUMemoryMgr.h"
#include "proprietary/platforms/devices/kipu/PatternWrapper.h"
#include "proprietary/platforms/devices/kolvex/KolvexEngineDevice.h"
#include "quiren/proprietary/kipu/Section.h"

namespace quiren::platforms::kipu_dev {

// What the device for the KIPU keeps for each loaded result.
struct KIPULoadedSections : CoupledSections {
  std::optional<kipu::KIPUSection> mSection;
  std::shared_ptr<PatternWrapper> mPattern;
  // Where each sub-command writes a CounterSummary. Empty unless the kernel driver runs the pattern
  // and operations are profiled.
  std::vector<kolvex::DriverMemory> mCounterSummaries;
};

// Runs compiled results on the KIPU, the chip's vector processor. The code of such a result is a
// pattern: a program for the KIPU with all its commands and constants. Normally, a library that is
// called the player runs the pattern.
//
// Kolvex is the driver system for several accelerators. On a machine with its second generation,
// the kernel driver of Kolvex runs the pattern, and can run programs for other accelerators in the
// same command.
class KIPUDevice : public Device, public kolvex::SubCommandSource {
 public:
  // `session` is the session with Kolvex's kernel driver. It is nullptr on a machine that doesn't
  // have the second generation of Kolvex.
  KIPUDevice(const RuntimeSettings* settings, std::shared_ptr<kolvex::KolvexSession> session);

  bool IsValid() const override { return player_ != nullptr; }
  std::optional<std::string> CheckCompatibility(const dla::CompiledResult& result) override;
  std::unique_ptr<LoadedSections> DeserializeTargetData(
      std::span<const SectionRecord> sections) override;
  bool PreprocessCompiledResult(dla::CompiledResult& result) override;
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo* qos) override;
  bool CopyToDevice(const DeviceBufferRef& buffer, const void* source, uint64_t length) override;
  bool CopyFromDevice(void* destination, uint64_t length, const DeviceBufferRef& buffer) override;
  std::optional<kolvex::SubCommands> MakeSubCommands(dla::CompiledResult& result,
                                                     kolvex::KolvexSession& session) override;
  void GeneratePerformanceReport(dla::CompiledResult& result, std::string_view name) override;
  util::StaticString GetTypeName() const override { return util::GetTypeName<KIPUDevice>(); }

 private:
  KIPUMemoryMgr& GetManager() const { return static_cast<KIPUMemoryMgr&>(GetMemoryManager()); }
  // Creates the pattern from the result's code. Returns nullptr and logs an error if that fails.
  std::unique_ptr<PatternWrapper> LoadPattern(const dla::CompiledResult& result) const;
  // Allocates the result's inputs and outputs. The kernel driver runs the result by commands that
  // contain the addresses of these buffers.
  bool AllocateOperands(dla::CompiledResult& result);
  // From now on, whenever `buffer` gets other memory, writes its new address into the commands by
  // which the kernel driver runs `pattern`.
  void UpdateAddressWhenMoved(const dla::BufferRecord& buffer,
                              const std::shared_ptr<PatternWrapper>& pattern);
  // Tells the pattern where the result's inputs and outputs are.
  bool BindBuffers(const dla::CompiledResult& result);

  const bool doesDriverRunPatterns_;  // if false, the player runs them
  const std::unique_ptr<const KIPUPlayer> player_;
};

}  // namespace quiren::platforms::kipu_dev
