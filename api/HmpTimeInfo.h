#pragma once

#include <cstdint>
#include <map>

namespace quiren {

struct QoSInfo;

// The chip's vendor may provide a library for frequency hints ("HMP"). It has configuration data
// for our compiler, and we tell it how long inferences took.

// Returns the configuration data that the vendor's frequency-hint library has for the compiler, or
// nullptr if there is no such library or it has no data.
const char* GetHmpConfigData();

// Remembers the shortest time that each device, except for EDMA, measured for an inference of one
// compilation. The destructor reports these times to the frequency-hint library.
class HmpTimeInfo {
 public:
  // A device's time, in the form that the frequency-hint library takes.
  struct Record {
    uint32_t deviceKind;  // a TargetId::Kind
    double seconds;
  };

  // `owner` is the compilation. The frequency-hint library tells compilations apart by this
  // address.
  explicit HmpTimeInfo(const void* owner, bool isEnabled = GetHmpConfigData() != nullptr)
      : owner_(owner), isEnabled_(isEnabled) {}
  ~HmpTimeInfo();
  HmpTimeInfo(const HmpTimeInfo&) = delete;
  HmpTimeInfo& operator=(const HmpTimeInfo&) = delete;

  // Call this after a successful inference, when `qos` has what the devices have measured for each
  // of their commands. Writes a summary for each device and for the whole network into `qos`, and
  // updates `bestTimes_`. Does nothing if the constructor's argument `isEnabled` was false.
  void CollectQoSData(QoSInfo& qos);

  const std::map<uint32_t, double>& GetBestTimes() const { return bestTimes_; }

 private:
  const void* owner_;
  bool isEnabled_;
  std::map<uint32_t, double> bestTimes_;  // seconds by device kind
};

}  // namespace quiren
