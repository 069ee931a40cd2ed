#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <utility>

namespace quiren::dla {
struct BufferRecord;
struct CompiledResult;
struct IOEntry;
}  // namespace quiren::dla

namespace quiren {

class Device;
class MemoryManager;
class Runtime;

// The compiler cuts a graph into compiled results, which run on one device each. A transit brings
// an object, such as a tensor, from the compiled result that writes it to another one that reads
// it. Each of the two has a buffer of its own for the object, but both buffers can use the same
// memory.

// One end of a transit: the compiled result that writes the object, or the one that reads the
// object, and where the object lies there.
struct TransitEnd {
  Device& device;
  MemoryManager& memoryManager;
  uint8_t targetKind;  // of the device, a TargetId::Kind
  dla::CompiledResult& result;
  const dla::IOEntry& entry;  // names the object in `result`
  dla::BufferRecord& buffer;  // holds the object
};

// The functions that the runtime calls before each run of a compiled result to fetch an object that
// another result has written. They return false when they fail. An empty function does nothing.
struct TransitActions {
  // Moves the object's data to the device that reads the object. The runtime calls this after it
  // has copied the caller's inputs.
  std::function<bool()> afterInputs;
  // Passes on the object's current shape to the compiled result that reads the object. The runtime
  // calls this only if that compiled result has dynamic shapes. Afterwards, the runtime calls
  // Device::FitDynamicShape, which adapts the compiled result to the current shapes.
  std::function<bool()> beforeFit;
};

// Knows how to bring objects from one compiled result to another. Devices can add a handler to the
// runtime if they have a better way than DefaultTransitHandler.
class TransitHandler {
 public:
  virtual ~TransitHandler() = default;
  // Returns the functions that move an object from `source` to `destination`, which can be on the
  // same device. Returns std::nullopt if this handler can't move the object. The runtime then asks
  // the next handler.
  virtual std::optional<TransitActions> MakeTransit(const TransitEnd& source,
                                                    const TransitEnd& destination,
                                                    Runtime& runtime) = 0;
};

// Moves objects between any two devices whose memory the host can reach, through a block of the
// host's memory.
class DefaultTransitHandler : public TransitHandler {
 public:
  std::optional<TransitActions> MakeTransit(const TransitEnd& source, const TransitEnd& destination,
                                            Runtime& runtime) override;
};

// Keeps all transits of one graph, that is, how each object gets from the compiled result that
// writes it to those that read it.
class TransitRecord {
 public:
  // Records the `actions` that bring an object from `source` to `destination`. If `destination`
  // already has actions for this object, keeps them and drops the new ones.
  void Add(const TransitEnd& source, const TransitEnd& destination, TransitActions actions);

  // Fetches the data or the shape of an object that another compiled result has written for
  // `reader`. If `afterInputs` is true, calls TransitActions::afterInputs, which moves the data.
  // Otherwise calls TransitActions::beforeFit, which only tells `reader` the shape. Returns false
  // if the called function fails, and true if there is no such function.
  bool FetchObject(const dla::CompiledResult& reader, uint64_t objId, bool afterInputs) const;
  // Whether the object passes from one compiled result to another. Such an object can't lie in the
  // caller's memory.
  bool Contains(uint64_t objId) const { return objects_.contains(objId); }

 private:
  // The functions that fetch an object. The key is the compiled result that reads the object, and
  // the object's id in this compiled result.
  std::map<std::pair<const dla::CompiledResult*, uint64_t>, TransitActions> actions_;
  std::set<uint64_t> objects_;  // the ids of the objects on both ends of all transits
};

}  // namespace quiren
