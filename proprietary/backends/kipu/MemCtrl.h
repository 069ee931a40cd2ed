#pragma once

#include <map>
#include <vector>

#include "proprietary/backends/kipu/NetworkInfo.h"
#include "proprietary/backends/kipu/platform/RuntimeConfig.h"

namespace quiren::kipu {

// Which memory a request for memory prefers, and which it takes if that is full. L1 and L2 are on
// the chip. The numbers are those of MemoryController::AddMemoryRequest.
enum RequestType : uint32_t {
  kL1First = 1,  // then L2, then DRAM
  kL2First = 2,  // then DRAM
  kDramOnly = 3,
  kL1Only = 4,
  kL2Only = 5,
  kL2ThenL1 = 6,  // then DRAM
};
enum RequestAccess : uint32_t { kReadWrite, kWriteOnly, kReadOnly };

// Memory that a pass or an operation needs while the layers `first` to `last` run. Two requests can
// get the same memory if no layer needs both.
struct MemoryRequest {
  int32_t first = 0, last = 0;
  uint32_t size = 0;             // in bytes
  uint32_t type = kDramOnly;     // a RequestType
  uint32_t access = kReadWrite;  // a RequestAccess
  std::string name;
  uint8_t leadingShift = 0;  // bytes that an operation needs free in front of its data
};

// The first and the last layer, by index, that use a tensor or its memory.
struct Lifespan {
  int32_t first = -1, last = -1;
};

// Keeps track of all memory that one compilation asks for. First, passes and operations add their
// memory requests here, and operations also add proprietary constants, which they make for
// themselves. When all requests have a place in memory, this object also knows the buffer that
// belongs to each id.
class MemCtrl final : public MemoryController {
 public:
  // `network` and `config` must outlive this object.
  MemCtrl(const NetworkInfo& network, const KIPURuntimeConfig& config)
      : network_(network), config_(config) {}

  Id AddMemoryRequest(int32_t owner, uint32_t size, int32_t first, int32_t last, uint32_t type,
                      uint32_t access, const std::string& name, uint8_t leadingShift) override;
  // Requests memory that is reserved while the layers `first` to `last` run. Both arguments must be
  // indices of layers. Only AddMemoryRequest() accepts -1 instead.
  Id CreateMemoryRequest(uint32_t size, int32_t first, int32_t last, uint32_t type, uint32_t access,
                         const std::string& name, uint8_t leadingShift);
  void RemoveMemoryRequest(Id id);
  // Extends the lifespan of a request so that it includes the layers `first` and `last`. An
  // argument of -1 changes nothing.
  void ExtendMemoryLifespan(Id id, int32_t first, int32_t last);
  Lifespan GetMemoryLifespan(Id id) const;
  uint32_t GetRequestedMemSize(Id id) const;
  const std::map<Id, MemoryRequest>& GetRequests() const { return requests_; }

  // Returns the first and the last layer that compute or read the tensor, or {-1, -1} if no layer
  // does. Also returns {-1, -1} for a proprietary constant, which an operation made for itself: the
  // graph has no tensor for it.
  Lifespan GetTensorSpan(Id tensor) const;
  // Returns the lifespan of all results of `layer` together: from `layer` itself to the last layer
  // that reads one of them.
  Lifespan GetLayerSpan(int32_t layer) const;

  void* AddProprietaryConstTensor(int32_t layer, uint32_t size, const std::string& name) override;
  // A constant that an operation made for itself.
  struct ProprietaryConst {
    Id id = 0;
    uint32_t size = 0;
    std::string name;
  };
  // Returns the proprietary constants by the index of their layer.
  const std::map<int32_t, std::vector<ProprietaryConst>>& GetProprietaryConsts() const {
    return constants_;
  }
  // Unmaps the buffers of all proprietary constants, so that operations can't write to them any
  // more. Returns false if that fails, or if an earlier call of AddProprietaryConstTensor() has
  // failed.
  bool FinishProprietaryConsts();

  MemoryObject GetMemoryObject(Id id, uint32_t offset) override;
  bool HasMemoryObject(Id id) const { return objects_.count(id) != 0; }
  // Sets the buffer of a request or a tensor. An id that has a buffer already keeps it.
  void SetMemoryObject(Id id, const MemoryObject& object) { objects_.emplace(id, object); }

  const NetworkInfo& GetNetwork() const { return network_; }
  const KIPURuntimeConfig& GetConfig() const { return config_; }

 private:
  // A proprietary constant, which an operation makes for itself. The operation can write its data
  // to the address `host` until FinishProprietaryConsts() is called.
  struct MappedConst {
    void* host;
    Buffer buffer;
  };

  // Creates a buffer for the part of `object` that begins `offset` bytes behind its start.
  MemoryObject CarveBuffer(const MemoryObject& object, uint32_t offset);

  const NetworkInfo& network_;
  const KIPURuntimeConfig& config_;
  std::map<Id, MemoryRequest> requests_;
  std::map<int32_t, std::vector<ProprietaryConst>> constants_;
  std::vector<MappedConst> mappedConstants_;
  bool hasAllConstants_ = true;  // false once a proprietary constant couldn't be made
  std::map<Id, MemoryObject> objects_;
  // The results of CarveBuffer(), which are kept until this object is destroyed.
  std::vector<Buffer> carvedBuffers_;
};

// Returns the name of a MemoryObject::Level: "L1", "L2", "DRAM", or "UNKNOWN" for other numbers.
const char* GetLevelName(uint32_t level);

}  // namespace quiren::kipu
