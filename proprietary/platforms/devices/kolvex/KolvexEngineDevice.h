#pragma once

#include <memory>

#include "common/HwConfig.h"
#include "common/TargetId.h"
#include "proprietary/platforms/devices/kolvex/KolvexEngine.h"
#include "proprietary/platforms/devices/kolvex/SubCommandSource.h"
#include "qir/serialization/CompiledResult.h"
#include "qir/serialization/LoadedSections.h"
#include "runtime/Device.h"
#include "runtime/Runtime.h"

namespace quiren::platforms {

// The sections of a compiled result for an accelerator that gets its work from the kernel driver.
struct CoupledSections : LoadedSections {
  // Which results run at the same time, and how they use hardware semaphores.
  std::optional<zuna::DirectCoupleInfo> mDirectCouple;
};

// The base of devices for accelerators that get their work from the kernel driver. Such a device
// loads results, adapts them to dynamic shapes and describes their sub-commands. It doesn't run
// them: neighbouring results are folded into one, which KolvexDevice or MicroPDevice runs.
class KolvexEngineDevice : public Device, public kolvex::SubCommandSource {
 public:
  using KolvexEngine = kolvex::V2_0::KolvexEngine;

  // The device has an engine of its own (first accelerator system), or shares that of the runtime.
  KolvexEngineDevice(const RuntimeSettings* settings, std::unique_ptr<KolvexEngine> engine)
      : Device(settings, std::move(engine)) {}
  KolvexEngineDevice(const RuntimeSettings* settings, KolvexEngine& engine)
      : Device(settings, engine) {}

  KolvexEngine& GetEngine() const { return static_cast<KolvexEngine&>(GetMemoryManager()); }

  std::optional<std::string> CheckCompatibility(const dla::CompiledResult&) override { return {}; }
  // Only called for a result that couldn't be folded. Logs an error and returns false.
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo* qos) override;
  bool FinishLoading() override { return GetEngine().FlushStaticPools(); }
  std::unique_ptr<LoadedSections> DeserializeTargetData(
      std::span<const SectionRecord> sections) override;
  // Reads one section into `loaded`.
  static void LoadSection(CoupledSections& loaded, const SectionRecord& section);
  // Returns an empty list of sub-commands with the DirectCoupleInfo from the result's sections.
  static kolvex::SubCommands StartSubCommands(const dla::CompiledResult& result,
                                              quiren::kolvex::DeviceType type);

 protected:
  virtual std::string_view GetHardwareName() const = 0;  // for the log

  // Derives the dynamic dimensions of all tensors from those of the inputs, and makes buffers large
  // enough for them. Accelerators work in blocks of 16 columns and 16 channels, so both are rounded
  // up, and each image has `extraRows` rows of padding at its end.
  bool FitObjects(dla::CompiledResult& result, uint32_t extraRows);

  // Returns a sub-command with two buffers for each code object of the result: a record from
  // Metadata.h, which `describe` returns for the size of the code, and the code itself.
  template <class Describe>
  std::optional<kolvex::SubCommands> DescribeCode(const dla::CompiledResult& result,
                                                  kolvex::KolvexSession& session,
                                                  quiren::kolvex::DeviceType type,
                                                  quiren::kolvex::Direction descriptionDirection,
                                                  Describe&& describe) const {
    kolvex::SubCommands commands = StartSubCommands(result, type);
    for (size_t i = 0; i < result.mCodeInfoTable.size(); ++i) {
      const std::span<uint8_t> code = GetCode(result, i);
      kolvex::DriverMemory description = session.MakeRecord(describe(code.size()));
      if (!description) return std::nullopt;
      commands.buffers.push_back({{std::move(description), descriptionDirection}, UseCode(code)});
    }
    return commands;
  }
  static kolvex::SubCommands::Buffer UseCode(std::span<uint8_t> code) {
    return {kolvex::Borrow(code.data()), quiren::kolvex::Direction::kToDevice};
  }
};

// Returns whether this machine has the accelerator system that devices of this kind need, and logs
// a warning if not. Such an accelerator must not be registered as a target, since networks would be
// compiled for it that can't run.
bool HasDriverSystem(compiler::TargetId::Kind kind);

// Creates a device for an accelerator. Returns nullptr if the machine has no accelerator system.
template <class DeviceType>
std::unique_ptr<Device> CreateEngineDevice(Runtime& runtime) {
  using compiler::TargetId;
  // The accelerator system's own device has to exist before those of its accelerators.
  if (HwConfig::IsKolvexV1()) {
    if (!runtime.GetOrCreateDevice(TargetId::KOLVEX_1_0)) return nullptr;
    auto engine = KolvexEngineDevice::KolvexEngine::Create(&runtime.GetSettings());
    return engine ? std::make_unique<DeviceType>(&runtime.GetSettings(), std::move(engine))
                  : nullptr;
  }
  if (!HwConfig::IsKolvexV2() || !runtime.GetOrCreateDevice(TargetId::KOLVEX_2_0)) return nullptr;
  auto& engine = static_cast<KolvexEngineDevice::KolvexEngine&>(runtime.GetHostDevice());
  return std::make_unique<DeviceType>(&runtime.GetSettings(), engine);
}

}  // namespace quiren::platforms
