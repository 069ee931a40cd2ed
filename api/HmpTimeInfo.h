#pragma once

#include <cstdint>
#include <map>

namespace quiren {

struct QoSInfo;

// What the vendor's frequency-hint library tells the compiler; null on machines where it says
// nothing.
const char* GetHmpConfigData();

// The best time that each device needed for the inferences of a compilation. The frequency-hint
// library, where there is one, learns them when the compilation is released.
class HmpTimeInfo {
 public:
  struct Record {
    uint32_t deviceKind;
    double seconds;
  };

  // The library knows the owner by its address.
  explicit HmpTimeInfo(const void* owner, bool isEnabled = GetHmpConfigData() != nullptr)
      : owner_(owner), isEnabled_(isEnabled) {}
  ~HmpTimeInfo();
  HmpTimeInfo(const HmpTimeInfo&) = delete;
  HmpTimeInfo& operator=(const HmpTimeInfo&) = delete;

  // Sums up what the sub-commands of an inference measured, into its devices and the network.
  void CollectQoSData(QoSInfo& qos);

  const std::map<uint32_t, double>& GetBestTimes() const { return bestTimes_; }

 private:
  const void* owner_;
  bool isEnabled_;
  std::map<uint32_t, double> bestTimes_;  // seconds by device kind
};

}  // namespace quiren
