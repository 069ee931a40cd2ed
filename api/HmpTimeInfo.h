#pragma once

#include <cstdint>
#include <map>

namespace quiren {

struct QoSInfo;

// The chip's vendor may provide a frequency-hint library ("HMP"). It has configuration data for the
// compiler, and takes the times that inferences needed.

// Returns the configuration data, or nullptr if there is no such library or it has no data.
const char* GetHmpConfigData();

// Remembers the shortest time that each device needed for an inference of one compilation. The
// destructor reports these times to the frequency-hint library.
class HmpTimeInfo {
 public:
  // A device's time, as the library takes it.
  struct Record {
    uint32_t deviceKind;  // a TargetId::Kind
    double seconds;
  };

  // `owner` is the compilation. The library uses its address to tell compilations apart.
  explicit HmpTimeInfo(const void* owner, bool isEnabled = GetHmpConfigData() != nullptr)
      : owner_(owner), isEnabled_(isEnabled) {}
  ~HmpTimeInfo();
  HmpTimeInfo(const HmpTimeInfo&) = delete;
  HmpTimeInfo& operator=(const HmpTimeInfo&) = delete;

  // To be called after each successful inference, with the record of what the devices have measured
  // for each of their commands. Adds these measurements up for each device and for the network,
  // writes the sums into `qos`, and remembers the devices' times.
  void CollectQoSData(QoSInfo& qos);

  const std::map<uint32_t, double>& GetBestTimes() const { return bestTimes_; }

 private:
  const void* owner_;
  bool isEnabled_;
  std::map<uint32_t, double> bestTimes_;  // seconds by device kind
};

}  // namespace quiren
