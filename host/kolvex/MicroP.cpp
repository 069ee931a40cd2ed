// Simulates the MicroP, the small processor that controls the accelerators in the first generation
// of Kolvex. It gets a binary image with commands for the accelerators, and gives them to their
// simulators.

#include <algorithm>
#include <cstring>
#include <deque>
#include <stdexcept>
#include <string_view>

#include "host/kolvex/Command.h"
#include "host/platform/StandInLog.h"
#include "quiren/proprietary/kolvex/Instance.h"
#include "quiren/proprietary/kolvex/Metadata.h"

namespace quiren::kolvex {
namespace {

namespace soc = host::soc;

// The records of an image. They refer to each other, and to code, by offsets from the start of the
// image.
#pragma pack(push, 1)

struct ImageHeader {
  uint64_t magic;
  uint8_t unused0[10];
  uint16_t abortTime;  // milliseconds, 0 for no limit
  uint16_t unused1[2];
  uint32_t status;    // bits 2 to 5 hold a RunStatus
  uint32_t coreWord;  // kOneCore or kTwoCores
  uint32_t count;     // of sub-commands
  // The offset of a table with a list for each sub-command: first how many sub-commands wait for
  // it, and then their indices. For example, the list is 2, 5, 6 if sub-commands 5 and 6 wait.
  uint32_t successors;
  // The offset of a table with a number for each sub-command: how many sub-commands it waits for.
  uint32_t predecessors;
  // The offsets of the sub-commands follow.
};
static_assert(sizeof(ImageHeader) == 44);

struct SubCommandHeader {
  uint32_t type;
  uint32_t driverTime, executionTime;  // microseconds
  uint32_t unused0[2];
  uint32_t l1Usage;
  uint8_t unused1[4];
  uint32_t l1Context;
};
static_assert(sizeof(SubCommandHeader) == 32);

// A sub-command of ZUNA has three pieces of code: one for a single core, and two, which can be
// empty, for cores that share the same work.
enum Record { kWhole, kFirstCore, kSecondCore, kRecords };

struct ZunaHeader : SubCommandHeader {
  uint32_t recordSize;
  uint32_t records[kRecords];  // the offset of each ZunaRecord
  uint32_t counters;
  uint32_t code[kRecords];  // the offset of each code
};
static_assert(sizeof(ZunaHeader) == 64);

struct ZunaRecord {
  uint32_t code;  // its offset
  uint32_t unused0;
  uint32_t codeSize;
  uint32_t codeAddress;  // its device address
  uint32_t unused1[3];
};
static_assert(sizeof(ZunaRecord) == sizeof(Zuna1Metadata));

struct EdmaHeader : SubCommandHeader {
  uint32_t recordSize;
  uint32_t record;  // the offset of an EdmaRecord
  uint32_t code;    // its offset
};
static_assert(sizeof(EdmaHeader) == 44);

struct EdmaRecord {
  uint32_t unused0[3];
  uint32_t codeAddress;
  uint8_t unused1[5];
};
static_assert(sizeof(EdmaRecord) == sizeof(EdmaMetadata));

struct VpuHeader : SubCommandHeader {
  uint32_t codeSize;
  uint32_t code;  // its offset
  uint32_t unused;
};
static_assert(sizeof(VpuHeader) == 44);

#pragma pack(pop)

constexpr uint64_t kMagic = 0x3D2070ECE309C231;
constexpr uint32_t kOneCore = 0x40000000, kTwoCores = 0x80000000;

// Throws the reason why an image can't be executed. The arguments are taken by value, because C++
// allows no references to the fields of an image: they are packed, and so not always aligned.
template <class... Args>
[[noreturn]] void Refuse(fmt::format_string<Args&...> format, Args... args) {
  throw std::runtime_error("image: " + fmt::format(format, args...));
}

// Reads and executes an image. Any of its bytes could be wrong, so everything is checked. Functions
// throw if something is wrong.
class Image {
 public:
  // `address` is the image's device address.
  Image(std::span<uint8_t> bytes, uint32_t address)
      : bytes_(bytes), address_(address), header_(Read<ImageHeader>(0, "the header")) {
    if (header_.magic != kMagic) Refuse("the magic number is {:#x}", header_.magic);
  }

  // Returns 0, kTimedOut, or -1 if a sub-command fails.
  int Run() {
    if (header_.coreWord != kOneCore && header_.coreWord != kTwoCores) {
      Refuse("the core word is {:#x}", header_.coreWord);
    }
    const std::vector<uint32_t> offsets =
        ReadWords(sizeof header_, header_.count, "the list of sub-commands");
    std::vector<Pack> packs;
    for (const uint32_t i : GetOrder()) packs.push_back(MakePack(i, offsets[i]));
    const int result = RunPacks(packs, header_.abortTime);
    for (const auto& [offset, pack] : packs_) WriteTimes(offset, pack);
    return result;
  }

  void WriteStatus(RunStatus status) {
    constexpr uint32_t kShift = 2, kMask = 0xF << kShift;
    auto header = Read<ImageHeader>(0, "the header");
    header.status = (header.status & ~kMask) | static_cast<uint32_t>(status) << kShift;
    std::memcpy(bytes_.data(), &header, sizeof header);
  }

 private:
  // Returns the `size` bytes at `offset` in the binary image. Throws if the image is too short for
  // that. The error message then calls these bytes `name`, for example "the header".
  std::span<uint8_t> GetBytes(uint64_t offset, uint64_t size, std::string_view name) const {
    if (offset > bytes_.size() || size > bytes_.size() - offset) {
      Refuse("{} has {} bytes at {}, but there are {}", name, size, offset, bytes_.size());
    }
    return bytes_.subspan(static_cast<size_t>(offset), static_cast<size_t>(size));
  }

  template <class T>
  T Read(uint64_t offset, std::string_view name) const {
    T value;
    std::memcpy(&value, GetBytes(offset, sizeof value, name).data(), sizeof value);
    return value;
  }

  std::vector<uint32_t> ReadWords(uint64_t offset, uint32_t count, std::string_view name) const {
    const std::span<const uint8_t> bytes =
        GetBytes(offset, uint64_t{count} * sizeof(uint32_t), name);
    std::vector<uint32_t> words(count);
    if (count > 0) std::memcpy(words.data(), bytes.data(), bytes.size());
    return words;
  }

  // Returns a list for each sub-command, with the indices of the sub-commands that wait for it. In
  // the image, each list begins with its length.
  std::vector<std::vector<uint32_t>> ReadSuccessors() const {
    constexpr char kTable[] = "the table of successors";
    std::vector<std::vector<uint32_t>> successors(header_.count);
    uint64_t offset = header_.successors;
    for (std::vector<uint32_t>& list : successors) {
      const auto length = Read<uint32_t>(offset, kTable);
      list = ReadWords(offset + sizeof length, length, kTable);
      offset += sizeof length * (uint64_t{length} + 1);
      for (const uint32_t successor : list) {
        if (successor >= header_.count) {
          Refuse("{} is a successor, of {}", successor, header_.count);
        }
      }
    }
    return successors;
  }

  // Returns the indices of all sub-commands in an order in which each comes behind those that it
  // waits for.
  std::vector<uint32_t> GetOrder() const {
    const uint32_t count = header_.count;
    if (count == 0) Refuse("there are no sub-commands");

    // For each sub-command, the binary image has the number of sub-commands that it waits for, and
    // a list of its successors, the sub-commands that wait for it. Check that they agree: if a
    // sub-command waits for two others, it must be in two lists.
    std::vector<uint32_t> waitsFor =
        ReadWords(header_.predecessors, count, "the table of predecessors");
    const std::vector<std::vector<uint32_t>> successors = ReadSuccessors();
    std::vector<uint32_t> predecessors(count);
    for (const std::vector<uint32_t>& list : successors) {
      for (const uint32_t successor : list) ++predecessors[successor];
    }
    std::vector<uint32_t> order;
    for (uint32_t i = 0; i < count; ++i) {
      if (waitsFor[i] != predecessors[i]) {
        Refuse("sub-command {} waits for {} others, and is the successor of {}", i, waitsFor[i],
               predecessors[i]);
      }
      if (waitsFor[i] == 0) order.push_back(i);
    }
    for (size_t done = 0; done < order.size(); ++done) {
      for (const uint32_t successor : successors[order[done]]) {
        if (--waitsFor[successor] == 0) order.push_back(successor);
      }
    }
    if (order.size() < count) Refuse("sub-commands wait for each other");
    return order;
  }

  // Reads the sub-command at `offset` in the binary image. Returns it as a pack, which the
  // accelerator's simulator can run. A pack has an entry for each core that takes part.
  Pack MakePack(uint32_t index, uint32_t offset) {
    const std::string name = fmt::format("sub-command {}", index);
    const auto header = Read<SubCommandHeader>(offset, name);
    Pack pack;
    const auto addToPack = [&](std::vector<std::span<uint8_t>> buffers) {
      SubCommand& subCommand = subCommands_.emplace_back(DeviceType{header.type});
      subCommand.work = {.type = static_cast<soc::AcceleratorType>(header.type),
                         .core = static_cast<uint32_t>(pack.size()),
                         .buffers = std::move(buffers),
                         .memory = GetMemoryOfAllSessions(header.l1Context, header.l1Usage),
                         .signals = nullptr};
      pack.push_back(&subCommand);
    };
    switch (DeviceType{header.type}) {
      case DeviceType::kZuna: {
        const auto zuna = Read<ZunaHeader>(offset, name);
        const auto readRecord = [&](Record i) { return Read<ZunaRecord>(zuna.records[i], name); };
        const bool usesTwoCores = header_.coreWord == kTwoCores &&
                                  readRecord(kFirstCore).codeSize > 0 &&
                                  readRecord(kSecondCore).codeSize > 0;
        for (const Record i :
             usesTwoCores ? std::vector{kFirstCore, kSecondCore} : std::vector{kWhole}) {
          const ZunaRecord record = readRecord(i);
          if (record.code != zuna.code[i]) {
            Refuse("{} has its code at {} and at {}", name, record.code, zuna.code[i]);
          }
          CheckAddress(record.code, record.codeAddress, name);
          addToPack({GetBytes(zuna.records[i], zuna.recordSize, name),
                     GetBytes(record.code, record.codeSize, name)});
        }
        break;
      }
      case DeviceType::kEdma: {
        const auto edma = Read<EdmaHeader>(offset, name);
        CheckAddress(edma.code, Read<EdmaRecord>(edma.record, name).codeAddress, name);
        // The image doesn't tell where the code ends, so the simulator gets all bytes that follow.
        addToPack({GetBytes(edma.record, edma.recordSize, name),
                   GetBytes(edma.code, bytes_.size() - std::min<uint64_t>(edma.code, bytes_.size()),
                            name)});
        break;
      }
      case DeviceType::kVpu: {
        const auto vpu = Read<VpuHeader>(offset, name);
        addToPack({GetBytes(vpu.code, vpu.codeSize, name)});
        break;
      }
      default:
        Refuse("{} is for an accelerator of type {}", name, header.type);
    }
    packs_.emplace_back(offset, pack);
    return pack;
  }

  // Refuses a sub-command if its code at `offset` doesn't have the device address that its record
  // names.
  void CheckAddress(uint32_t offset, uint32_t address, std::string_view name) const {
    if (address != address_ + offset) {
      Refuse("{} has its code at {:#x}, but names {:#x}", name, address_ + offset, address);
    }
  }

  // Writes the run time of a sub-command into its header, which lies at `offset` in the binary
  // image. `pack` has the time of each core. The cores work at the same time, so the longest time
  // counts.
  void WriteTimes(uint32_t offset, const Pack& pack) {
    auto header = Read<SubCommandHeader>(offset, "a sub-command");
    header.driverTime = header.executionTime = 0;
    for (const SubCommand* subCommand : pack) {
      header.driverTime = std::max<uint32_t>(header.driverTime, subCommand->driverTime);
      header.executionTime = std::max<uint32_t>(header.executionTime, subCommand->ipTime);
    }
    std::memcpy(&bytes_[offset], &header, sizeof header);
  }

  std::span<uint8_t> bytes_;
  const uint32_t address_;
  const ImageHeader header_;
  std::deque<SubCommand> subCommands_;
  std::vector<std::pair<uint32_t, Pack>> packs_;  // each with the offset of its sub-command
};

class MicroP : public Instance {
 public:
  ~MicroP() override {
    for (const auto& [buffer, owned] : buffers_) {
      const soc::Block& block = owned->block;
      host::LogError(kLibrary, "an instance ends with its buffer at {}",
                     static_cast<void*>(block.host));
      soc::Release(block.host);
    }
  }

  // Executes the image in `buffer`, and writes into it how that ended. Returns 1 for success, or 0.
  uint32_t Run(InstanceBuffer* buffer) override {
    return host::Guard(kLibrary, uint32_t{0}, [&]() -> uint32_t {
      const soc::Block block = FindBlock(buffer);
      if (!block.host) return 0;
      static std::mutex isRunning;  // the chip has only one MicroP
      const std::lock_guard lock(isRunning);
      Image image({soc::Memory().At(block.address, block.size), static_cast<size_t>(block.size)},
                  block.address);
      const int result = host::Guard(kLibrary, -1, [&] { return image.Run(); });
      ClearContextsOfAllSessions();
      image.WriteStatus(result == 0           ? RunStatus::kDone
                        : result == kTimedOut ? RunStatus::kTimedOut
                                              : RunStatus::kFailed);
      // Make the status and the times visible to the CPU. Callers read them without invalidating
      // the cache before.
      soc::Synchronize(block.host, /*toDevice=*/false);
      return result == 0;
    });
  }

  // Allocates memory for an image. Returns nullptr if there isn't enough, or if `alignment` is
  // larger than a page.
  InstanceBuffer* Alloc(uint32_t size, uint32_t alignment) override {
    return host::Guard(kLibrary, static_cast<InstanceBuffer*>(nullptr), [&]() -> InstanceBuffer* {
      constexpr uint32_t kPage = 4096;  // each block begins at a multiple of it
      const soc::Block block =
          alignment <= kPage ? soc::Allocate(size, /*isCached=*/true) : soc::Block();
      if (!block.host) return nullptr;
      auto buffer = std::make_unique<Buffer>();
      buffer->hostAddress = block.host;
      buffer->deviceAddress = block.address;
      buffer->block = block;
      const std::lock_guard lock(mutex_);
      return (buffers_[buffer.get()] = std::move(buffer)).get();
    });
  }

  void Free(InstanceBuffer* buffer) override {
    const soc::Block block = FindBlock(buffer);
    if (!block.host) return;
    const std::lock_guard lock(mutex_);
    buffers_.erase(buffer);
    soc::Release(block.host);
  }

  uint32_t Flush(InstanceBuffer* buffer) override {
    return soc::Synchronize(FindBlock(buffer).host, /*toDevice=*/true);
  }
  uint32_t Invalidate(InstanceBuffer* buffer) override {
    return soc::Synchronize(FindBlock(buffer).host, /*toDevice=*/false);
  }

  uint32_t GetCoreCount(DeviceType type) override { return type == DeviceType::kZuna ? 2 : 1; }

  void Unused3() override {}
  void Unused5() override {}
  void Unused6() override {}
  void Unused10() override {}
  void Unused11() override {}

 private:
  struct Buffer : InstanceBuffer {
    soc::Block block;
  };

  // Returns the memory of a buffer. If the buffer doesn't belong to this instance, logs an error
  // and returns an empty block.
  soc::Block FindBlock(const InstanceBuffer* buffer) {
    const std::lock_guard lock(mutex_);
    const auto found = buffers_.find(buffer);
    if (found != buffers_.end()) return found->second->block;
    host::LogError(kLibrary, "an instance has no buffer {}", static_cast<const void*>(buffer));
    return {};
  }

  std::mutex mutex_;
  std::map<const InstanceBuffer*, std::unique_ptr<Buffer>> buffers_;
};

}  // namespace

Instance* createKolvexInstanceInternal(const char* name) {
  return host::Guard(kLibrary, static_cast<Instance*>(nullptr), [&]() -> Instance* {
    if (name && std::string_view(name) == "microp_kolvex") return new MicroP;
    host::LogError(kLibrary, "there is no instance {}", name ? name : "without a name");
    return nullptr;
  });
}

void deleteKolvexInstanceInternal(Instance* instance) { delete instance; }

}  // namespace quiren::kolvex
