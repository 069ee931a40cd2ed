// The memory that the simulated accelerators share, and a list of their simulators, each of which
// is in a library of its own. The stand-ins for the drivers of these accelerators allocate memory
// here, so that a device address normally means the same to every accelerator.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#pragma GCC visibility push(default)

namespace quiren::host::soc {

// Memory that the host (the CPU) and the accelerators use. The host finds it at another address
// than the accelerators do. At least one unused page of device addresses follows each block, so
// that an accelerator's access just behind a block fails.
struct Block {
  // The address for the host. nullptr in a block without memory, to which any access fails, and in
  // the empty Block that functions such as Find return if there is no block to return.
  uint8_t* host = nullptr;
  uint32_t address = 0;  // the device address
  uint64_t size = 0;
  // The accelerators' copy of the contents, if the host's cache is simulated for the block. nullptr
  // if host and accelerators see the same memory.
  std::shared_ptr<struct DeviceView> view = nullptr;
};

// Allocates a block of zeros. `isCached` tells whether the host caches it, so that Synchronize is
// needed.
Block Allocate(uint64_t size, bool isCached = false);
// Maps a whole file as a block that the host caches.
Block Import(int fd);

// Makes what the host has written to a block visible to the accelerators, or the other way round if
// `toDevice` is false. `host` is any address in the block. Returns false if there is no such block.
bool Synchronize(const void* host, bool toDevice);
// Does the same as Synchronize for all blocks that were imported from a file.
void SynchronizeFile(int fd, bool toDevice);

// Releases the block that begins at `host`.
void Release(const void* host);
// Returns the block that contains the address `host`. If no block contains it, returns an
// empty Block, whose member `host` is nullptr.
Block Find(const void* host);
// Returns the size of all blocks together.
uint64_t CountBytes();

// The memory as one sub-command sees it: the blocks that all sub-commands share, and blocks of its
// own. The latter are needed for L1, the fast memory on the chip, where sub-commands of different
// contexts find different contents at the same device address.
class Memory {
 public:
  Memory() = default;
  explicit Memory(const Block& own) : own_{own} {}
  // Adds a block for this sub-command only. It hides the shared block at the same device address.
  void Add(const Block& own) { own_.push_back(own); }

  // Converts a device address to a pointer, by which this process can access the same `size` bytes
  // as the accelerators. Returns nullptr, and logs an error, if the bytes don't all lie in one
  // block.
  uint8_t* At(uint32_t address, uint64_t size) const;

 private:
  std::vector<Block> own_;
};

enum class AcceleratorType : uint32_t { kZuna = 2, kVpu = 3, kEdma = 4, kKipu = 6 };

// The number of signals that were sent and not taken yet, by {sending core, receiving core}.
// Signals of a hardware semaphore have the key {~0u, its number}.
using Signals = std::map<std::pair<uint32_t, uint32_t>, uint32_t>;

// A piece of work for one accelerator. Sub-commands that run at the same time, and can send each
// other signals, form a pack.
struct SubCommand {
  AcceleratorType type;
  uint32_t core;                            // its index among the pack's sub-commands of this type
  std::vector<std::span<uint8_t>> buffers;  // in the order in which they were attached
  Memory memory;
  Signals* signals;  // those of the pack
};

// A sub-command that a simulator is executing.
class Job {
 public:
  enum class State { kDone, kWaiting, kFailed };
  virtual ~Job() = default;
  // Executes the sub-command to its end. If it has to wait for a signal that wasn't sent yet, this
  // returns kWaiting, and can be called again to go on.
  virtual State Run() = 0;
};

// Executes the commands of one type of accelerator.
class Simulator {
 public:
  virtual ~Simulator() = default;
  // Returns a job that executes the sub-command, or nullptr if it can't be started. Some wrong
  // commands are only noticed by Job::Run.
  virtual std::unique_ptr<Job> Start(const SubCommand& command) = 0;
};

// Returns whether the environment variable QUIREN_HOST_ONLY_SCHEDULES is set. Then the simulators of
// ZUNA and of the VPU only follow how commands schedule their work, such as tiles and signals. They
// compute nothing, so that tests can check the commands of large networks within milliseconds.
bool OnlyFollowsSchedules();

// Returns the simulator of a type of accelerator. Its library is loaded when it is first needed.
// Returns nullptr, and logs an error, if there is no such simulator.
Simulator* FindSimulator(AcceleratorType type);
// For tests: makes FindSimulator return another simulator. nullptr restores the usual one.
void SetSimulator(AcceleratorType type, Simulator* simulator);

}  // namespace quiren::host::soc

// The function that each simulator's library exports. It returns the simulator.
extern "C" quiren::host::soc::Simulator* quirenSimulator();

#pragma GCC visibility pop
