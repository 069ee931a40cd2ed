#include "api/HmpTimeInfo.h"

#include <algorithm>
#include <new>
#include <vector>

#include "common/TargetId.h"
#include "common/UtilsLibrary.h"
#include "runtime/QoSInfo.h"

namespace quiren {
namespace {

// Sub-commands are the pieces of work that devices do in an inference. Calls visit(device, command)
// for each of them, with the record of its device, unless the network has no record for that
// device.
template <typename Visit>
void ForEachSubCommand(QoSInfo& qos, Visit visit) {
  for (const SubgraphQoSInfo& subgraph : qos.subgraphs) {
    for (const SubCmdQoSInfo& command : subgraph.subCommands) {
      if (DeviceQoSInfo* device = qos.GetDeviceQoS(command.kind)) visit(*device, command);
    }
  }
}

// Sets the measurements of each device: the sum of its sub-commands' times, their largest
// bandwidth, and the average of their boost values, weighted by time.
void SumUpDevices(QoSInfo& qos) {
  for (auto& [kind, device] : qos.devices) {
    device.executionTime = 0;
    device.boostValue = 0;
    device.bandwidth = 0;
  }
  ForEachSubCommand(qos, [](DeviceQoSInfo& device, const SubCmdQoSInfo& command) {
    device.executionTime += command.executionTime;
    device.bandwidth = std::max(device.bandwidth, command.bandwidth);
  });

  std::map<const DeviceQoSInfo*, float> boosts;
  ForEachSubCommand(qos, [&boosts](DeviceQoSInfo& device, const SubCmdQoSInfo& command) {
    if (device.executionTime == 0) return;
    boosts[&device] += static_cast<float>(command.executionTime * command.boostValue) /
                       static_cast<float>(device.executionTime);
  });
  for (auto& [kind, device] : qos.devices) {
    device.boostValue = static_cast<uint8_t>(static_cast<uint32_t>(boosts[&device]));
  }
}

// Sets the measurements of the network in the same way, from those of its devices. Then gives each
// device the network's bandwidth.
void SumUpNetwork(QoSInfo& qos) {
  constexpr uint64_t kNsPerUs = 1000;
  uint64_t time = 0;  // microseconds
  qos.Bandwidth = 0;
  for (const auto& [kind, device] : qos.devices) {
    time += device.executionTime;
    qos.Bandwidth = std::max(qos.Bandwidth, device.bandwidth);
  }
  qos.ExecTime = time * kNsPerUs;
  qos.ExecBoostValue = 0;
  for (auto& [kind, device] : qos.devices) {
    device.bandwidth = qos.Bandwidth;
    if (time != 0) qos.ExecBoostValue += device.executionTime * device.boostValue / time;
  }
}

}  // namespace

const char* GetHmpConfigData() {
  static const char* const data = []() -> const char* {
    const auto load =
        reinterpret_cast<const char* (*)()>(LoadHmpSymbol("LoadHMPConfigFileDataInternal"));
    const char* loaded = load ? load() : nullptr;
    return loaded && *loaded ? loaded : nullptr;
  }();
  return data;
}

HmpTimeInfo::~HmpTimeInfo() {
  if (!isEnabled_) return;
  using SetTimeInfo = void (*)(const void* owner, std::vector<Record> records);
  try {
    static const auto setTimeInfo =
        reinterpret_cast<SetTimeInfo>(LoadHmpSymbol("HMPSetTimeInfoInternal"));
    if (!setTimeInfo) return;
    std::vector<Record> records;
    for (const auto& [kind, seconds] : bestTimes_) records.push_back({kind, seconds});
    setTimeInfo(owner_, std::move(records));
  } catch (const std::bad_alloc&) {
    // The times are only hints. They can be reported after a later run.
  }
}

void HmpTimeInfo::CollectQoSData(QoSInfo& qos) {
  if (!isEnabled_) return;
  SumUpDevices(qos);
  SumUpNetwork(qos);
  for (const auto& [kind, device] : qos.devices) {
    // The library gets no times of EDMA, which only moves data.
    if (device.executionTime == 0 || compiler::TargetId::KindName(kind).starts_with("EDMA")) {
      continue;
    }
    constexpr double kUsPerSecond = 1e6;
    const double seconds = device.executionTime / kUsPerSecond;
    const auto [best, isNew] = bestTimes_.try_emplace(kind, seconds);
    if (!isNew) best->second = std::min(best->second, seconds);
  }
}

}  // namespace quiren
