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

// What the compiler has stored with a compiled result for an accelerator that Kolvex runs. The
// accelerator's device reads it.
struct CoupledSections : LoadedSections {
  // Tells which other compiled results run at the same time as this compiled result, and how it
  // uses hardware semaphores.
  std::optional<zuna::DirectCoupleInfo> mDirectCouple;
};

// The base of devices for accelerators that get their commands from Kolvex's kernel driver, except
// the VPU and the KIPU, whose devices have memory managers of their own. Such a device loads
// compiled results, the compiled parts of a network, and describes their sub-commands. It doesn't
// run the compiled results: those that follow each other are folded into one, which KolvexDevice or
// MicroPDevice runs.
class KolvexEngineDevice : public Device, public kolvex::SubCommandSource {
 public:
  using KolvexEngine = kolvex::V2_0::KolvexEngine;

  // In the first generation of Kolvex, each device has a KolvexEngine of its own. In the second
  // one, all devices share that of the runtime.
  KolvexEngineDevice(const RuntimeSettings* settings, std::unique_ptr<KolvexEngine> engine)
      : Device(settings, std::move(engine)) {}
  KolvexEngineDevice(const RuntimeSettings* settings, KolvexEngine& engine)
      : Device(settings, engine) {}

  KolvexEngine& GetEngine() const { return static_cast<KolvexEngine&>(GetMemoryManager()); }

  std::optional<std::string> CheckCompatibility(const dla::CompiledResult&) override { return {}; }
  // Logs an error and returns false, since this device can't run a compiled result. KolvexDevice or
  // MicroPDevice runs it, as a part of a folded result.
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo* qos) override;
  bool FinishLoading() override { return GetEngine().FlushStaticPools(); }
  std::unique_ptr<LoadedSections> DeserializeTargetData(
      std::span<const SectionRecord> sections) override;
  // Reads one section of a compiled result into `loaded`. Ignores sections that only a single kind
  // of accelerator has.
  static void LoadSection(CoupledSections& loaded, const SectionRecord& section);
  // Returns a SubCommands object whose list `buffers` is still empty. The caller must add an
  // element to this list for each sub-command. The other members are already set.
  static kolvex::SubCommands MakeEmptySubCommands(const dla::CompiledResult& result,
                                                  quiren::kolvex::DeviceType type);

 protected:
  virtual std::string_view GetHardwareName() const = 0;  // for the log

  // Computes the dimensions of all tensors from those that the inputs have in this inference, and
  // enlarges buffers that are too small for them. The buffers get room for columns and channels
  // that are rounded up to multiples of 16, and for `paddingRows` more rows in each image.
  bool ResizeTensors(dla::CompiledResult& result, uint32_t paddingRows);

  // Returns a sub-command for each code object of the result, or std::nullopt if the driver has no
  // memory. A sub-command has two buffers: a record of Metadata.h that describes the code to the
  // driver, and the code itself. `describe` takes the size of the code in bytes and returns that
  // record.
  template <class Describe>
  std::optional<kolvex::SubCommands> DescribeCode(const dla::CompiledResult& result,
                                                  kolvex::KolvexSession& session,
                                                  quiren::kolvex::DeviceType type,
                                                  quiren::kolvex::Direction descriptionDirection,
                                                  Describe&& describe) const {
    kolvex::SubCommands commands = MakeEmptySubCommands(result, type);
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

// Returns whether this machine has a generation of Kolvex that accelerators of this kind work with,
// and logs a warning if not. Without it, an accelerator must not be registered as a target:
// networks would be compiled for it, and then couldn't run. Don't call this for version 2 of the
// VPU, which works without Kolvex.
bool HasKolvexFor(compiler::TargetId::Kind kind);

// Creates a device of class `DeviceType` for an accelerator that Kolvex, the driver system, runs.
// Returns nullptr if this machine has no Kolvex, or if its driver can't be used.
template <class DeviceType>
std::unique_ptr<Device> CreateEngineDevice(Runtime& runtime) {
  using compiler::TargetId;
  // Kolvex's own device has to exist before those of its accelerators.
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
