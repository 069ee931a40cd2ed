#include <sys/mman.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <new>
#include <shared_mutex>
#include <tuple>

#include "host/platform/StandInLog.h"
#include "host/soc/Soc.h"

namespace quiren::host::soc {

// Allocates zeroed memory, of which the system provides each page only when it is used. Returns
// MAP_FAILED if that fails, for example for lack of address space.
static void* MapMemory(uint64_t size) {
  if (!std::in_range<size_t>(size)) return MAP_FAILED;
  return mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE,
              -1, 0);
}

// Identifies a file by its device, inode and size. The size belongs to it because a file that has
// grown needs a larger DeviceView.
using FileId = std::tuple<dev_t, ino_t, off_t>;

static FileId GetFileId(const struct stat& status) {
  return {status.st_dev, status.st_ino, status.st_size};
}

// The accelerators' copy of a block that the host caches. On a chip, the host and the accelerators
// may not see what the other side has written until the cache is flushed or invalidated. Here, they
// never see it before `Synchronize` is called. So tests find out if a flush is missing. All blocks
// that are imported from the same file share one copy.
struct DeviceView {
  explicit DeviceView(uint64_t bytes, const FileId& imported = {})
      : file(imported), size(bytes), memory(static_cast<uint8_t*>(MapMemory(2 * size))) {
    if (memory == MAP_FAILED) throw std::bad_alloc();
  }
  ~DeviceView() { munmap(memory, 2 * size); }

  // Copies from `host` to `memory`, the accelerators' copy, or from `memory` to `host` if
  // `toDevice` is false. Like a cache, this only copies lines of 64 bytes that have changed in the
  // source since they were last copied. All other lines of the target stay as they are.
  void Synchronize(uint8_t* host, bool toDevice) {
    constexpr uint64_t kCacheLine = 64;
    const std::lock_guard lock(mutex);
    for (uint64_t i = 0; i < size; i += kCacheLine) {
      uint8_t *const lastSeen = memory + size + i, *const from = (toDevice ? host : memory) + i;
      const size_t bytes = std::min(kCacheLine, size - i);
      if (std::memcmp(lastSeen, from, bytes) == 0) continue;
      std::memcpy(lastSeen, from, bytes);
      std::memcpy((toDevice ? memory : host) + i, lastSeen, bytes);
    }
  }

  const FileId file;
  const uint64_t size;
  // First, `size` bytes that the accelerators see. Then as many bytes, in which Synchronize keeps
  // each line as it was last copied, to find out later whether it has changed.
  uint8_t* const memory;
  std::mutex mutex;
};

namespace {

constexpr uint64_t kPage = 4096;
// The lowest device address of a block. Most offsets are smaller. So if a driver forgets to turn an
// offset into an address, an accelerator finds no block there, and the error is noticed.
constexpr uint64_t kFirstAddress = uint64_t{1} << 28;
constexpr uint64_t kEndOfAddresses = uint64_t{1} << 32;

// All blocks, by device address and by host address.
class AddressSpace {
 public:
  // Makes a block of `memory`, which mmap has returned, and gives it a device address. Returns an
  // empty block if `memory` is MAP_FAILED, or if there are no addresses left. In the second case,
  // also unmaps `memory`.
  Block Add(void* memory, uint64_t size, std::shared_ptr<DeviceView> view) {
    if (memory == MAP_FAILED) return {};
    const std::lock_guard lock(mutex_);
    // Search behind the newest block first. So the address of a released block isn't soon used for
    // another one, and commands that still use it are noticed.
    uint64_t address = FindRoom(next_, size);
    if (address == 0) address = FindRoom(kFirstAddress, size);
    if (address == 0) {
      munmap(memory, size);
      LogError("soc", "there are no addresses left for {} bytes", size);
      return {};
    }
    const Block block = {static_cast<uint8_t*>(memory), static_cast<uint32_t>(address), size,
                         std::move(view)};
    byAddress_.emplace(block.address, block);
    byHost_.emplace(block.host, block);
    next_ = GetNextAddress(block);
    return block;
  }

  bool Remove(const void* host) {
    const std::lock_guard lock(mutex_);
    const auto found = byHost_.find(static_cast<const uint8_t*>(host));
    if (found == byHost_.end()) return false;
    munmap(found->second.host, found->second.size);
    byAddress_.erase(found->second.address);
    byHost_.erase(found);
    return true;
  }

  uint64_t CountBytes() {
    const std::shared_lock lock(mutex_);
    uint64_t bytes = 0;
    for (const auto& [address, block] : byAddress_) bytes += block.size;
    return bytes;
  }

  // Returns the block for `key`, which is a host address, a device address or a file. For a device
  // address, this is the last block that begins there or before. The caller has to check that the
  // block is large enough to contain the address.
  template <class Key>
  Block Find(const Key& key) {
    const std::shared_lock lock(mutex_);
    const Block* block = Search(key);
    return block ? *block : Block();
  }

  template <class Key>
  bool Synchronize(const Key& key, bool toDevice) {
    const std::shared_lock lock(mutex_);  // held to the end, so that the block isn't released
    const Block* block = Search(key);
    if (block && block->view) block->view->Synchronize(block->host, toDevice);
    return block != nullptr;
  }

 private:
  // Returns the lowest device address behind `block` where another one may begin. An unused page
  // lies between the two.
  static uint64_t GetNextAddress(const Block& block) {
    return (block.address + block.size + kPage - 1) / kPage * kPage + kPage;
  }

  // Returns the first device address from `start` on where there is room for `size` bytes and an
  // unused page, or 0 if there is no room.
  uint64_t FindRoom(uint64_t start, uint64_t size) const {
    if (start >= kEndOfAddresses) return 0;
    for (auto next = byAddress_.lower_bound(static_cast<uint32_t>(start));; ++next) {
      const uint64_t end = next == byAddress_.end() ? kEndOfAddresses : next->first;
      if (start + size + kPage <= end) return start;
      if (next == byAddress_.end()) return 0;
      start = GetNextAddress(next->second);
    }
  }

  // Returns the last block that begins at the address `key` or before, or nullptr. It may end
  // before `key`.
  template <class Key>
  static const Block* FindBefore(const std::map<Key, Block>& blocks, Key key) {
    const auto behind = blocks.upper_bound(key);
    return behind == blocks.begin() ? nullptr : &std::prev(behind)->second;
  }

  const Block* Search(const uint8_t* host) const {
    const Block* block = FindBefore(byHost_, host);
    return block && static_cast<size_t>(host - block->host) < block->size ? block : nullptr;
  }
  const Block* Search(uint32_t address) const { return FindBefore(byAddress_, address); }
  const Block* Search(const FileId& file) const {
    const auto found = std::ranges::find_if(byHost_, [&](const auto& entry) {
      return entry.second.view && entry.second.view->file == file;
    });
    return found == byHost_.end() ? nullptr : &found->second;
  }

  std::shared_mutex mutex_;
  std::map<uint32_t, Block> byAddress_;
  std::map<const uint8_t*, Block> byHost_;
  uint64_t next_ = kFirstAddress;  // where the search for the next block's address begins
};

// Returns the list of all blocks. It is never destroyed, because other libraries may still release
// blocks while the process destroys static objects.
AddressSpace& GetAddressSpace() {
  static AddressSpace& space = *new AddressSpace;
  return space;
}

// Returns whether accelerators have their own copy, a DeviceView, of blocks that the host caches.
// Otherwise, the host and the accelerators see at once what the other side writes.
bool SimulatesCaches() {
  static const bool simulatesCaches = std::getenv("QUIREN_HOST_CACHES");
  return simulatesCaches;
}

// Returns the accelerators' copy of an imported file, which all blocks from this file share. If
// there are no such blocks, makes the copy from `memory`, where the file is mapped.
std::shared_ptr<DeviceView> GetSharedView(const FileId& file, uint64_t size, uint8_t* memory) {
  std::shared_ptr<DeviceView> view = GetAddressSpace().Find(file).view;
  if (!view) {
    view = std::make_shared<DeviceView>(size, file);
    view->Synchronize(memory, /*toDevice=*/true);
  }
  return view;
}

bool Covers(const Block& block, uint32_t address) {
  return address >= block.address && address - block.address < block.size;
}

}  // namespace

Block Allocate(uint64_t size, bool isCached) {
  if (size == 0 || size >= kEndOfAddresses) return {};
  auto view = isCached && SimulatesCaches() ? std::make_shared<DeviceView>(size) : nullptr;
  return GetAddressSpace().Add(MapMemory(size), size, std::move(view));
}

// Maps a whole file as a block that the host caches, and that accelerators can use. Phones pass
// memory between libraries in this way. Returns an empty block if the file can't be mapped, for
// instance because it is empty or too large.
Block Import(int fd) {
  struct stat status;
  if (fstat(fd, &status) != 0 || status.st_size <= 0 ||
      static_cast<uint64_t>(status.st_size) >= kEndOfAddresses) {
    return {};
  }
  const uint64_t size = status.st_size;
  void* const memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0);
  if (memory == MAP_FAILED) return {};
  if (!SimulatesCaches()) return GetAddressSpace().Add(memory, size, /*view=*/nullptr);

  // To simulate the host's cache, accelerators get a copy of the file. Only `Synchronize` copies
  // the host's changes to it. If two threads import the same file at the same time, the mutex makes
  // sure that they share one copy.
  static std::mutex mutex;
  const std::lock_guard lock(mutex);
  std::shared_ptr<DeviceView> view =
      GetSharedView(GetFileId(status), size, static_cast<uint8_t*>(memory));
  return GetAddressSpace().Add(memory, size, std::move(view));
}

uint64_t CountBytes() { return GetAddressSpace().CountBytes(); }

void Release(const void* host) {
  if (!GetAddressSpace().Remove(host)) LogError("soc", "no block begins at {}", host);
}

Block Find(const void* host) { return GetAddressSpace().Find(static_cast<const uint8_t*>(host)); }

bool Synchronize(const void* host, bool toDevice) {
  return GetAddressSpace().Synchronize(static_cast<const uint8_t*>(host), toDevice);
}

void SynchronizeFile(int fd, bool toDevice) {
  struct stat status;
  if (fstat(fd, &status) == 0) GetAddressSpace().Synchronize(GetFileId(status), toDevice);
}

// Converts a device address to a pointer, by which this process can access the same `size` bytes as
// the accelerators. Returns nullptr, and logs an error, if the bytes don't all lie in one block,
// for example because the accelerator's commands are wrong.
uint8_t* Memory::At(uint32_t address, uint64_t size) const {
  // Search the sub-command's own blocks first, and then the blocks that all sub-commands share.
  const auto ownBlock =
      std::ranges::find_if(own_, [&](const Block& block) { return Covers(block, address); });
  const Block block = ownBlock != own_.end() ? *ownBlock : GetAddressSpace().Find(address);
  const uint64_t offset = uint64_t{address} - block.address;
  if (!block.host || offset > block.size || size > block.size - offset) {
    LogError("soc", "{} bytes at {:#x} don't lie in any block", size, address);
    return nullptr;
  }

  // If the host's cache is simulated for this block, accelerators see their own copy, the view.
  uint8_t* const seenByAccelerators = block.view ? block.view->memory : block.host;
  return seenByAccelerators + offset;
}

}  // namespace quiren::host::soc
