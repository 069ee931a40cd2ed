#include "api/HmpTimeInfo.h"

#include <algorithm>
#include <new>
#include <vector>

#include "common/TargetId.h"
#include "common/UtilsLibrary.h"
#include "runtime/QoSInfo.h"

namespace quiren {
namespace {

// Calls visit(device, command) for each sub-command in `qos`, that is, a piece of work that a
// device does in an inference. `device` is the record that sums up what the device has measured.
// Sub-commands whose device has no record are left out.
template <typename Visit>
void ForEachSubCommand(QoSInfo& qos, Visit visit) {
  for (const SubgraphQoSInfo& subgraph : qos.subgraphs) {
    for (const SubCmdQoSInfo& command : subgraph.subCommands) {
      if (DeviceQoSInfo* device = qos.GetDeviceQoS(command.kind)) visit(*device, command);
    }
  }
}

// Sets the boost value of each device (how far it may raise its clock, in percent) to the average
// of its sub-commands' boost values, weighted by their times. `executionTime` of each device must
// be the sum of these times already. If it is 0, the boost value becomes 0, too.
void SetAverageBoostValues(QoSInfo& qos) {
  std::map<const DeviceQoSInfo*, float> averages;
  ForEachSubCommand(qos, [&averages](DeviceQoSInfo& device, const SubCmdQoSInfo& command) {
    if (device.executionTime == 0) return;
    const auto weightedBoost = static_cast<float>(command.executionTime * command.boostValue);
    averages[&device] += weightedBoost / static_cast<float>(device.executionTime);
  });
  for (auto& [kind, device] : qos.devices) {
    device.boostValue = static_cast<uint8_t>(averages[&device]);  // drops the fraction
  }
}

// Sums up for each device what it has measured for its sub-commands, the pieces of work that it did
// in an inference: the sum of their times, their largest bandwidth and their average boost value.
void SumUpDevices(QoSInfo& qos) {
  for (auto& [kind, device] : qos.devices) {
    device.executionTime = 0;
    device.bandwidth = 0;
  }
  ForEachSubCommand(qos, [](DeviceQoSInfo& device, const SubCmdQoSInfo& command) {
    device.executionTime += command.executionTime;
    device.bandwidth = std::max(device.bandwidth, command.bandwidth);
  });
  SetAverageBoostValues(qos);
}

// Sums up for the whole network what its devices have measured: the sum of their times, the average
// of their boost values, weighted by time, and their largest bandwidth. Also sets the bandwidth in
// the record of each device to this largest one.
void SumUpNetwork(QoSInfo& qos) {
  constexpr uint64_t kNsPerUs = 1000;
  uint64_t time = 0;  // microseconds
  qos.Bandwidth = 0;
  for (const auto& [kind, device] : qos.devices) {
    time += device.executionTime;
    qos.Bandwidth = std::max(qos.Bandwidth, device.bandwidth);
  }
  qos.ExecTime = time * kNsPerUs;

  // The boost value of a device counts by its share of the time. Each summand is rounded down.
  qos.ExecBoostValue = 0;
  for (const auto& [kind, device] : qos.devices) {
    if (time != 0) qos.ExecBoostValue += device.executionTime * device.boostValue / time;
  }

  // In the next inference, the runtime passes the bandwidth in these records on to the devices. All
  // of them get the network's bandwidth.
  for (auto& [kind, device] : qos.devices) device.bandwidth = qos.Bandwidth;
}

// Tells the vendor's frequency-hint library ("HMP"), if there is one, how long the inferences of a
// compilation took. `bestTimes` has the shortest times, in seconds, by device kind. The library
// tells compilations apart by the address `owner`.
void ReportTimes(const void* owner, const std::map<uint32_t, double>& bestTimes) {
  using Record = HmpTimeInfo::Record;
  using SetTimeInfo = void (*)(const void* owner, std::vector<Record> records);
  static const auto setTimeInfo =
      reinterpret_cast<SetTimeInfo>(LoadHmpSymbol("HMPSetTimeInfoInternal"));
  if (!setTimeInfo) return;
  std::vector<Record> records;
  for (const auto& [kind, seconds] : bestTimes) records.push_back({kind, seconds});
  setTimeInfo(owner, std::move(records));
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

// Reports the shortest inference times to the vendor's frequency-hint library. This object is
// destroyed with its compilation, so no more inferences can follow that change these times.
HmpTimeInfo::~HmpTimeInfo() {
  if (!isEnabled_) return;
  try {
    ReportTimes(owner_, bestTimes_);
  } catch (const std::bad_alloc&) {
    // There isn't enough memory to report the times. Ignore that: a destructor must not throw.
  }
}

// Sums up in `qos` what the devices have measured in the last inference. Also remembers the
// shortest time so far of each device but EDMA. The destructor reports these times to the vendor's
// frequency-hint library.
void HmpTimeInfo::CollectQoSData(QoSInfo& qos) {
  if (!isEnabled_) return;
  SumUpDevices(qos);  // sets the sums for each device
  SumUpNetwork(qos);  // sets the sums for the whole network
  for (const auto& [kind, device] : qos.devices) {
    // The times of EDMA, the copy engine, aren't reported.
    const bool isEdma = compiler::TargetId::KindName(kind).starts_with("EDMA");
    const bool hasRun = device.executionTime != 0;
    if (isEdma || !hasRun) continue;

    constexpr double kUsPerSecond = 1e6;
    const double seconds = device.executionTime / kUsPerSecond;
    const auto [best, isNew] = bestTimes_.try_emplace(kind, seconds);
    if (!isNew) best->second = std::min(best->second, seconds);
  }
}

}  // namespace quiren
