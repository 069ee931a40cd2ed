// The first accelerator system's instance. Its MicroP reads an image with the commands of all
// accelerators, and works through it.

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

// What lies in an image. All places are offsets from its start.
#pragma pack(push, 1)

struct ImageHeader {
  uint64_t magic;
  uint8_t unused0[10];
  uint16_t abortTime;  // milliseconds, 0 for no limit
  uint16_t unused1[2];
  uint32_t status;
  uint32_t coreWord;
  uint32_t count;         // of sub-commands
  uint32_t successors;    // for each sub-command their number, and their indices
  uint32_t predecessors;  // for each sub-command their number
  // Behind it comes the place of each sub-command.
};
static_assert(sizeof(ImageHeader) == 44);

struct SubCommandHeader {
  uint32_t type;
  uint32_t driverTime, executionTime;  // microseconds
  uint32_t unused0[2];
  uint32_t vlmUsage;
  uint8_t unused1[4];
  uint32_t vlmContext;
};
static_assert(sizeof(SubCommandHeader) == 32);

enum Record { kWhole, kFirstCore, kSecondCore, kRecords };

struct ZunaHeader : SubCommandHeader {
  uint32_t recordSize;
  uint32_t records[kRecords];
  uint32_t counters;
  uint32_t code[kRecords];
};
static_assert(sizeof(ZunaHeader) == 64);

struct ZunaRecord {
  uint32_t code;
  uint32_t unused0;
  uint32_t codeSize;
  uint32_t codeAddress;
  uint32_t unused1[3];
};
static_assert(sizeof(ZunaRecord) == sizeof(Zuna1Metadata));

struct EdmaHeader : SubCommandHeader {
  uint32_t recordSize;
  uint32_t record;
  uint32_t code;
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
  uint32_t code;
  uint32_t unused;
};
static_assert(sizeof(VpuHeader) == 44);

#pragma pack(pop)

constexpr uint64_t kMagic = 0x3D2070ECE309C231;
constexpr uint32_t kOneCore = 0x40000000, kTwoCores = 0x80000000;

// Takes values: fields of an image may lie anywhere.
template <class... Args>
[[noreturn]] void Refuse(fmt::format_string<Args&...> format, Args... args) {
  throw std::runtime_error("image: " + fmt::format(format, args...));
}

// Any byte may be damaged. What is wrong is thrown.
class Image {
 public:
  Image(std::span<uint8_t> bytes, uint32_t address)
      : bytes_(bytes), address_(address), header_(Read<ImageHeader>(0, "the header")) {
    if (header_.magic != kMagic) Refuse("the magic number is {:#x}", header_.magic);
  }

  // 0, kTimedOut or -1.
  int Run() {
    if (header_.coreWord != kOneCore && header_.coreWord != kTwoCores) {
      Refuse("the core word is {:#x}", header_.coreWord);
    }
    const std::vector<uint32_t> places =
        ReadWords(sizeof header_, header_.count, "the list of sub-commands");
    std::vector<Pack> packs;
    for (const uint32_t i : GetOrder()) packs.push_back(MakePack(i, places[i]));
    const int result = RunPacks(packs, header_.abortTime);
    for (const auto& [place, pack] : times_) WriteTimes(place, pack);
    return result;
  }

  void WriteStatus(RunStatus status) {
    constexpr uint32_t kShift = 2, kMask = 0xF << kShift;
    auto header = Read<ImageHeader>(0, "the header");
    header.status = (header.status & ~kMask) | static_cast<uint32_t>(status) << kShift;
    std::memcpy(bytes_.data(), &header, sizeof header);
  }

 private:
  std::span<uint8_t> At(uint64_t place, uint64_t size, std::string_view what) const {
    if (place > bytes_.size() || size > bytes_.size() - place) {
      Refuse("{} has {} bytes at {}, but there are {}", what, size, place, bytes_.size());
    }
    return bytes_.subspan(static_cast<size_t>(place), static_cast<size_t>(size));
  }

  template <class T>
  T Read(uint64_t place, std::string_view what) const {
    T value;
    std::memcpy(&value, At(place, sizeof value, what).data(), sizeof value);
    return value;
  }

  std::vector<uint32_t> ReadWords(uint64_t place, uint32_t count, std::string_view what) const {
    const std::span<const uint8_t> bytes = At(place, uint64_t{count} * sizeof(uint32_t), what);
    std::vector<uint32_t> words(count);
    if (count > 0) std::memcpy(words.data(), bytes.data(), bytes.size());
    return words;
  }

  // Each sub-command behind its predecessors.
  std::vector<uint32_t> GetOrder() const {
    const uint32_t count = header_.count;
    if (count == 0) Refuse("there are no sub-commands");
    std::vector<uint32_t> waitsFor =
        ReadWords(header_.predecessors, count, "the table of predecessors");
    std::vector<uint32_t> predecessors(count);
    std::vector<std::vector<uint32_t>> successors(count);
    uint64_t place = header_.successors;
    for (std::vector<uint32_t>& list : successors) {
      constexpr char kTable[] = "the table of successors";
      const auto length = Read<uint32_t>(place, kTable);
      list = ReadWords(place + sizeof length, length, kTable);
      place += sizeof length * (uint64_t{length} + 1);
      for (const uint32_t successor : list) {
        if (successor >= count) Refuse("{} is a successor, of {}", successor, count);
        ++predecessors[successor];
      }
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

  Pack MakePack(uint32_t index, uint32_t place) {
    const std::string what = fmt::format("sub-command {}", index);
    const auto header = Read<SubCommandHeader>(place, what);
    Pack pack;
    const auto add = [&](std::vector<std::span<uint8_t>> buffers) {
      SubCommand& subCommand = subCommands_.emplace_back(DeviceType{header.type});
      subCommand.work = {.type = static_cast<soc::EngineType>(header.type),
                         .core = static_cast<uint32_t>(pack.size()),
                         .buffers = std::move(buffers),
                         .memory = GetMemoryOfAllSessions(header.vlmContext, header.vlmUsage),
                         .signals = nullptr};
      pack.push_back(&subCommand);
    };
    switch (DeviceType{header.type}) {
      case DeviceType::kZuna: {
        const auto zuna = Read<ZunaHeader>(place, what);
        const auto read = [&](Record i) { return Read<ZunaRecord>(zuna.records[i], what); };
        const bool isSplit = header_.coreWord == kTwoCores && read(kFirstCore).codeSize > 0 &&
                             read(kSecondCore).codeSize > 0;
        for (const Record i :
             isSplit ? std::vector{kFirstCore, kSecondCore} : std::vector{kWhole}) {
          const ZunaRecord record = read(i);
          if (record.code != zuna.code[i]) {
            Refuse("{} has its code at {} and at {}", what, record.code, zuna.code[i]);
          }
          CheckAddress(record.code, record.codeAddress, what);
          add({At(zuna.records[i], zuna.recordSize, what), At(record.code, record.codeSize, what)});
        }
        break;
      }
      case DeviceType::kEdma: {
        const auto edma = Read<EdmaHeader>(place, what);
        CheckAddress(edma.code, Read<EdmaRecord>(edma.record, what).codeAddress, what);
        // Nothing tells where the code ends.
        add({At(edma.record, edma.recordSize, what),
             At(edma.code, bytes_.size() - std::min<uint64_t>(edma.code, bytes_.size()), what)});
        break;
      }
      case DeviceType::kVpu: {
        const auto vpu = Read<VpuHeader>(place, what);
        add({At(vpu.code, vpu.codeSize, what)});
        break;
      }
      default:
        Refuse("{} is for an accelerator of type {}", what, header.type);
    }
    times_.emplace_back(place, pack);
    return pack;
  }

  void CheckAddress(uint32_t place, uint32_t address, std::string_view what) const {
    if (address != address_ + place) {
      Refuse("{} has its code at {:#x}, but names {:#x}", what, address_ + place, address);
    }
  }

  // The cores of a pack work at the same time.
  void WriteTimes(uint32_t place, const Pack& pack) {
    auto header = Read<SubCommandHeader>(place, "a sub-command");
    header.driverTime = header.executionTime = 0;
    for (const SubCommand* subCommand : pack) {
      header.driverTime = std::max<uint32_t>(header.driverTime, subCommand->driverTime);
      header.executionTime = std::max<uint32_t>(header.executionTime, subCommand->ipTime);
    }
    std::memcpy(&bytes_[place], &header, sizeof header);
  }

  std::span<uint8_t> bytes_;
  const uint32_t address_;
  const ImageHeader header_;
  std::deque<SubCommand> subCommands_;
  std::vector<std::pair<uint32_t, Pack>> times_;  // whose times go where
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

  uint32_t Run(InstanceBuffer* buffer) override {
    return host::Guard(kLibrary, uint32_t{0}, [&]() -> uint32_t {
      const soc::Block block = Find(buffer);
      if (!block.host) return 0;
      static std::mutex isRunning;  // there is one such processor
      const std::lock_guard lock(isRunning);
      Image image({soc::Memory().At(block.address, block.size), static_cast<size_t>(block.size)},
                  block.address);
      const int result = host::Guard(kLibrary, -1, [&] { return image.Run(); });
      ForgetMemoryOfAllSessions();
      image.WriteStatus(result == 0           ? RunStatus::kDone
                        : result == kTimedOut ? RunStatus::kTimedOut
                                              : RunStatus::kFailed);
      soc::Synchronize(block.host, /*toDevice=*/false);  // callers read the answer at once
      return result == 0;
    });
  }

  InstanceBuffer* Alloc(uint32_t size, uint32_t alignment) override {
    return host::Guard(kLibrary, static_cast<InstanceBuffer*>(nullptr), [&]() -> InstanceBuffer* {
      constexpr uint32_t kPage = 4096;  // blocks begin on one
      const soc::Block block = alignment <= kPage ? soc::Allocate(size, true) : soc::Block();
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
    const soc::Block block = Find(buffer);
    if (!block.host) return;
    const std::lock_guard lock(mutex_);
    buffers_.erase(buffer);
    soc::Release(block.host);
  }

  uint32_t Flush(InstanceBuffer* buffer) override {
    return soc::Synchronize(Find(buffer).host, true);
  }
  uint32_t Invalidate(InstanceBuffer* buffer) override {
    return soc::Synchronize(Find(buffer).host, false);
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

  soc::Block Find(const InstanceBuffer* buffer) {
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
