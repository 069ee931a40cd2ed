// The memory that the accelerators share, and the accelerators themselves: engines, each in a
// library of its own. Whoever stands in for a driver takes its memory here, so that an address
// means the same to all of them.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#pragma GCC visibility push(default)

namespace quiren::host::soc {

// Device addresses are numbers of their own. Behind each block lies a page that belongs to nobody.
struct Block {  // host is null: there is none
  uint8_t* host = nullptr;
  uint32_t address = 0;
  uint64_t size = 0;
  // What the accelerators see of it. Null: the same as the host, which doesn't cache it.
  std::shared_ptr<struct DeviceView> view = nullptr;
};

Block Allocate(uint64_t size, bool isCached = false);  // zeroed, on pages of its own
Block Import(int fd);                                  // the whole file, shared and cached
// Shows the accelerators what the host has written to the block that this address lies in, or the
// host what is there. False when there is no block.
bool Synchronize(const void* host, bool toDevice);
void SynchronizeFile(int fd, bool toDevice);
void Release(const void* host);
Block Find(const void* host);  // the block that this address lies in
uint64_t CountBytes();         // in all blocks

// As one sub-command sees it.
class Memory {
 public:
  Memory() = default;
  // Where the addresses of such a block lead to its host memory, whatever else lies there.
  explicit Memory(const Block& own) : own_{own} {}
  void Add(const Block& own) { own_.push_back(own); }

  // Null, and a line in the log, unless all of it lies in one block.
  uint8_t* At(uint32_t address, uint64_t size) const;

 private:
  std::vector<Block> own_;
};

enum class EngineType : uint32_t { kZuna = 2, kVpu = 3, kEdma = 4, kKipu = 6 };

// How many wait to be taken, by sender and receiver. Hardware semaphores are {~0u, number}.
using Signals = std::map<std::pair<uint32_t, uint32_t>, uint32_t>;

struct SubCommand {
  EngineType type;
  uint32_t core;                            // which one of its type in its pack
  std::vector<std::span<uint8_t>> buffers;  // in the order in which they were attached
  Memory memory;
  Signals* signals;  // shared by the pack
};

// A sub-command at work.
class Job {
 public:
  enum class State { kDone, kWaiting, kFailed };
  virtual ~Job() = default;
  virtual State Run() = 0;  // to its end, or to a signal that isn't there yet
};

class Engine {
 public:
  virtual ~Engine() = default;
  virtual std::unique_ptr<Job> Start(const SubCommand& command) = 0;  // null: refused
};

Engine* FindEngine(EngineType type);              // null, and a line in the log: there is none
void SetEngine(EngineType type, Engine* engine);  // for tests; null takes it back

}  // namespace quiren::host::soc

// What libengine_zuna.so, libengine_vpu.so, libengine_edma.so and libengine_kipu.so export.
extern "C" quiren::host::soc::Engine* quirenEngine();

#pragma GCC visibility pop
