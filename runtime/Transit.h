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

// An object that one compiled result makes and another one reads, as one of them knows it.
struct TransitEnd {
  Device& device;
  MemoryManager& memoryManager;
  uint8_t targetKind;
  dla::CompiledResult& result;
  const dla::IOEntry& entry;
  dla::BufferRecord& buffer;
};

// What brings the object over, before its reader runs. An empty action does nothing.
struct TransitActions {
  std::function<bool()> afterInputs;  // moves the data; the caller's inputs are in place by then
  std::function<bool()> beforeFit;    // hands on the shape, for a reader with dynamic shapes
};

// Knows how an object gets from one device to another.
class TransitHandler {
 public:
  virtual ~TransitHandler() = default;
  // Nothing when it is not for this handler; the next one is asked then.
  virtual std::optional<TransitActions> MakeTransit(const TransitEnd& source,
                                                    const TransitEnd& destination,
                                                    Runtime& runtime) = 0;
};

// Moves objects by way of the host, from any device to any other.
class DefaultTransitHandler : public TransitHandler {
 public:
  std::optional<TransitActions> MakeTransit(const TransitEnd& source, const TransitEnd& destination,
                                            Runtime& runtime) override;
};

// All transits of one graph.
class TransitRecord {
 public:
  // The first actions for an object of a reader stay.
  void Add(const TransitEnd& source, const TransitEnd& destination, TransitActions actions);

  // Runs one of the actions for an object of a reader. True, too, when it takes no transit.
  bool Bring(const dla::CompiledResult& reader, uint64_t objId, bool afterInputs) const;
  // Whether the object is at either end of a transit. Its buffer can't be the caller's then.
  bool Contains(uint64_t objId) const { return objects_.contains(objId); }

 private:
  std::map<std::pair<const dla::CompiledResult*, uint64_t>, TransitActions> actions_;
  std::set<uint64_t> objects_;
};

}  // namespace quiren
