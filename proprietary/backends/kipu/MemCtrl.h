#pragma once

#include <map>
#include <vector>

#include "proprietary/backends/kipu/NetworkInfo.h"
#include "proprietary/backends/kipu/platform/RuntimeConfig.h"

namespace quiren::kipu {

// Where a request would like to lie, and what happens when there is no room. The names are those of
// MemoryController::AddMemoryRequest.
enum RequestType : uint32_t {
  kL1First = 1,  // else L2, else DRAM
  kL2First = 2,  // else DRAM
  kDramOnly = 3,
  kL1Only = 4,
  kL2Only = 5,
  kL2ThenL1 = 6,  // else DRAM
};
enum RequestAccess : uint32_t { kReadWrite, kWriteOnly, kReadOnly };

// What a pass or an operation wants to have to itself while layers `first` to `last` run.
struct MemoryRequest {
  int32_t first = 0, last = 0;
  uint32_t size = 0;
  uint32_t type = kDramOnly;
  uint32_t access = kReadWrite;
  std::string name;
  uint8_t leadingShift = 0;  // bytes that stay free in front of it
};

struct Lifespan {
  int32_t first = -1, last = -1;
};

// The book of all memory that one compilation asks for: requests, which the planner gives a place,
// constants that operations make, and, in the end, the buffer behind each id.
class MemCtrl final : public MemoryController {
 public:
  // Both outlive it.
  MemCtrl(const NetworkInfo& network, const KIPURuntimeConfig& config)
      : network_(network), config_(config) {}

  // An end of -1 comes from the layers that use a result of `owner`.
  Id AddMemoryRequest(int32_t owner, uint32_t size, int32_t first, int32_t last, uint32_t type,
                      uint32_t access, const std::string& name, uint8_t leadingShift) override;
  // For memory that belongs to no layer's results.
  Id CreateMemoryRequest(uint32_t size, int32_t first, int32_t last, uint32_t type, uint32_t access,
                         const std::string& name, uint8_t leadingShift);
  void RemoveMemoryRequest(Id id);
  // Widens the span; -1 leaves that end as it is.
  void ExtendMemoryLifespan(Id id, int32_t first, int32_t last);
  Lifespan GetMemoryLifespan(Id id) const;
  uint32_t GetRequestedMemSize(Id id) const;
  const std::map<Id, MemoryRequest>& GetRequests() const { return requests_; }

  // From the first to the last layer that computes or reads the tensor. {-1, -1} when none does.
  Lifespan GetTensorSpan(Id tensor) const;
  // The same of all results of a layer, and the layer itself.
  Lifespan GetLayerSpan(int32_t layer) const;

  void* AddProprietaryConstTensor(int32_t layer, uint32_t size, const std::string& name) override;
  // A constant that an operation made.
  struct ProprietaryConst {
    Id id = 0;
    uint32_t size = 0;
    std::string name;
  };
  const std::map<int32_t, std::vector<ProprietaryConst>>& GetProprietaryConsts() const {
    return constants_;
  }
  // Ends the time in which operations may write their constants. False when one of them couldn't be
  // made, or didn't reach its buffer.
  bool FinishProprietaryConsts();

  MemoryObject GetMemoryObject(Id id, uint32_t offset) override;
  bool HasMemoryObject(Id id) const { return objects_.count(id) != 0; }
  // The id may be that of a tensor, too. What has a buffer keeps it.
  void SetMemoryObject(Id id, const MemoryObject& object) { objects_.emplace(id, object); }

  const NetworkInfo& GetNetwork() const { return network_; }
  const KIPURuntimeConfig& GetConfig() const { return config_; }

 private:
  struct MappedConst {
    void* host;
    Buffer buffer;
  };

  MemoryObject Carve(const MemoryObject& object, uint32_t offset);

  const NetworkInfo& network_;
  const KIPURuntimeConfig& config_;
  std::map<Id, MemoryRequest> requests_;
  std::map<int32_t, std::vector<ProprietaryConst>> constants_;
  std::vector<MappedConst> mapped_;
  bool constantsAreSound_ = true;
  std::map<Id, MemoryObject> objects_;
  std::vector<Buffer> carved_;
};

// "L1", "L2", "DRAM", and "UNKNOWN" for anything else.
const char* GetLevelName(uint32_t level);

}  // namespace quiren::kipu
