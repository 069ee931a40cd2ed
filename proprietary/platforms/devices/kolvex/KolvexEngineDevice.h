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

// The sections of a result that runs behind the kernel driver.
struct CoupledSections : LoadedSections {
  std::optional<zuna::DirectCoupleInfo> mDirectCouple;
};

// An accelerator behind the kernel driver. Its device does all that lies around the work; the work
// itself goes to the driver with that of its neighbours.
class KolvexEngineDevice : public Device, public kolvex::SubCommandSource {
 public:
  using KolvexEngine = kolvex::V2_0::KolvexEngine;

  // On an engine of its own, or on that of the runtime.
  KolvexEngineDevice(const RuntimeSettings* settings, std::unique_ptr<KolvexEngine> engine)
      : Device(settings, std::move(engine)) {}
  KolvexEngineDevice(const RuntimeSettings* settings, KolvexEngine& engine)
      : Device(settings, engine) {}

  KolvexEngine& GetEngine() const { return static_cast<KolvexEngine&>(GetMemoryManager()); }

  std::optional<std::string> CheckCompatibility(const dla::CompiledResult&) override { return {}; }
  // For a result that can't run with its neighbours, which nobody runs then.
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo* qos) override;
  bool FinishLoading() override { return GetEngine().FlushStaticPools(); }
  std::unique_ptr<LoadedSections> DeserializeTargetData(
      std::span<const SectionRecord> sections) override;
  static void LoadSection(CoupledSections& loaded, const SectionRecord& section);
  // None yet, with what the result's sections say.
  static kolvex::SubCommands StartSubCommands(const dla::CompiledResult& result,
                                              quiren::kolvex::DeviceType type);

 protected:
  virtual std::string_view GetHardwareName() const = 0;  // as the log calls it

  // Derives the shapes that are open from those of the inputs, and makes room for the objects: in
  // whole blocks of 16 columns and 16 channels, with `extraRows` behind each picture.
  bool FitObjects(dla::CompiledResult& result, uint32_t extraRows);

  // A sub-command for each code object, with two buffers: what `describe` makes of the size of the
  // code, and the code.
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

// Whether this machine has the driver system that the accelerator works behind. If not, the log
// says so: what can't run shouldn't become a target, or networks are compiled for it in vain.
bool HasDriverSystem(compiler::TargetId::Kind kind);

// The device, or null on a machine without an accelerator system that it can use.
template <class DeviceType>
std::unique_ptr<Device> CreateEngineDevice(Runtime& runtime) {
  using compiler::TargetId;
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
