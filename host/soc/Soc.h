// The memory that the simulated accelerators share, and the accelerators themselves. Each
// accelerator is an engine, in a library of its own. All stand-ins for drivers allocate their
// memory here, so that a device address means the same to every accelerator.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#pragma GCC visibility push(default)

namespace quiren::host::soc {

// Memory that host and accelerators use. Its device address has nothing to do with its host
// address. At least one unused page follows each block, so a device address just behind a block
// leads nowhere.
struct Block {
  uint8_t* host = nullptr;  // nullptr if there is no such block
  uint32_t address = 0;     // the device address
  uint64_t size = 0;
  // The accelerators' copy of the contents, if the host caches the block. nullptr if host and
  // accelerators see the same memory.
  std::shared_ptr<struct DeviceView> view = nullptr;
};

// Allocates a zeroed block on pages of its own.
Block Allocate(uint64_t size, bool isCached = false);
// Maps a whole file as a block that the host caches.
Block Import(int fd);

// Shows the accelerators what the host has written to a block (`toDevice`), or the host what the
// accelerators have written. `host` is any address in the block. Returns false if it lies in none.
bool Synchronize(const void* host, bool toDevice);
// Does the same for all blocks that were imported from a file.
void SynchronizeFile(int fd, bool toDevice);

// Releases the block that begins at `host`.
void Release(const void* host);
// Returns the block that `host` lies in.
Block Find(const void* host);
// Returns the size of all blocks together.
uint64_t CountBytes();

// The memory as one sub-command sees it: all blocks, some of which may be hidden by blocks that
// only this sub-command has. The VLM is such a case: at the same device address, each context finds
// contents of its own.
class Memory {
 public:
  Memory() = default;
  explicit Memory(const Block& own) : own_{own} {}
  // Adds a block that only this sub-command has. It hides any other block at its device address.
  void Add(const Block& own) { own_.push_back(own); }

  // Returns where the host finds the `size` bytes from a device address on, as the accelerators see
  // them. Returns nullptr, and logs an error, unless they all lie in one block.
  uint8_t* At(uint32_t address, uint64_t size) const;

 private:
  std::vector<Block> own_;
};

enum class EngineType : uint32_t { kZuna = 2, kVpu = 3, kEdma = 4, kKipu = 6 };

// The signals that were sent and not taken yet: their number, by {sending core, receiving core}. A
// hardware semaphore has the key {~0u, its number}.
using Signals = std::map<std::pair<uint32_t, uint32_t>, uint32_t>;

// A piece of work that one accelerator does in one go. Sub-commands that run side by side, and can
// send each other signals, form a pack.
struct SubCommand {
  EngineType type;
  uint32_t core;                            // its index among those of its type in its pack
  std::vector<std::span<uint8_t>> buffers;  // in the order in which they were attached
  Memory memory;
  Signals* signals;  // shared by the pack
};

// A sub-command that an engine is executing.
class Job {
 public:
  enum class State { kDone, kWaiting, kFailed };
  virtual ~Job() = default;
  // Executes the sub-command to its end, or until it needs a signal that isn't there yet. Then it
  // returns kWaiting, and can be called again to go on.
  virtual State Run() = 0;
};

class Engine {
 public:
  virtual ~Engine() = default;
  // Returns nullptr if the engine refuses the sub-command.
  virtual std::unique_ptr<Job> Start(const SubCommand& command) = 0;
};

// Returns the engine for a type of accelerator, whose library is loaded when it is first needed.
// Returns nullptr, and logs an error, if there is none.
Engine* FindEngine(EngineType type);
// Makes `FindEngine` return an engine of a test. nullptr restores the usual one.
void SetEngine(EngineType type, Engine* engine);

}  // namespace quiren::host::soc

// What libengine_zuna.so, libengine_vpu.so, libengine_edma.so and libengine_kipu.so export.
extern "C" quiren::host::soc::Engine* quirenEngine();

#pragma GCC visibility pop
