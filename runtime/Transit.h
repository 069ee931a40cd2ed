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

// A transit brings an object, such as a tensor, from the compiled result that writes it to another
// one that reads it. The two results can run on different devices, and each has the object in a
// buffer of its own.

// The object as one of the two results knows it.
struct TransitEnd {
  Device& device;
  MemoryManager& memoryManager;
  uint8_t targetKind;
  dla::CompiledResult& result;
  const dla::IOEntry& entry;
  dla::BufferRecord& buffer;
};

// What the runtime does to bring an object over, before each run of the result that reads it.
// Actions return false when they fail, and can be empty.
struct TransitActions {
  // Moves the data. This runs when the caller's inputs of the reading result are prepared.
  std::function<bool()> afterInputs;
  // Passes on the object's shape. This runs only if the reading result has dynamic shapes, before
  // Device::FitDynamicShape.
  std::function<bool()> beforeFit;
};

// Knows how to bring objects from one device to another. See Runtime::AddTransitHandler.
class TransitHandler {
 public:
  virtual ~TransitHandler() = default;
  // Returns std::nullopt if this handler isn't for these two devices. The runtime then asks the
  // next handler.
  virtual std::optional<TransitActions> MakeTransit(const TransitEnd& source,
                                                    const TransitEnd& destination,
                                                    Runtime& runtime) = 0;
};

// Moves objects between any two devices whose memory the host can reach, by copying them to the
// host's memory and from there.
class DefaultTransitHandler : public TransitHandler {
 public:
  std::optional<TransitActions> MakeTransit(const TransitEnd& source, const TransitEnd& destination,
                                            Runtime& runtime) override;
};

// All transits of one graph.
class TransitRecord {
 public:
  // Records the actions for the object that `destination` reads, unless it already has some.
  void Add(const TransitEnd& source, const TransitEnd& destination, TransitActions actions);

  // Runs an action for an object that `reader` reads: TransitActions::afterInputs or beforeFit.
  // Returns false if the action fails, and true if there is none.
  bool Bring(const dla::CompiledResult& reader, uint64_t objId, bool afterInputs) const;
  // Whether a result writes the object for another one, or reads it from another one. Its buffer
  // can't be in the caller's memory then.
  bool Contains(uint64_t objId) const { return objects_.contains(objId); }

 private:
  // By the reading result and the object's id there.
  std::map<std::pair<const dla::CompiledResult*, uint64_t>, TransitActions> actions_;
  std::set<uint64_t> objects_;  // the ids of all objects that Contains looks for
};

}  // namespace quiren
