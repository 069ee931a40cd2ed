// The library that runs patterns on the KIPU, called the player. A pattern is a compiled program
// for the KIPU. The player has it in memory that the KIPU can read, writes the addresses of its
// arguments into it, and starts the KIPU unless a kernel driver does so.

#include "quiren/proprietary/kipu/Player.h"

#include <cstring>
#include <mutex>
#include <optional>

#include "host/kipu/Pattern.h"
#include "host/platform/StandInLog.h"
#include "host/soc/Soc.h"

namespace quiren::kipu {

struct PlayerInstance {};

namespace {

namespace soc = host::soc;

constexpr char kLibrary[] = "kipu_pattern";
constexpr int32_t kDone = 0, kFailed = -1, kInvalid = -2;

struct ReleaseBlock {
  void operator()(uint8_t* memory) const { soc::Release(memory); }
};
using Memory = std::unique_ptr<uint8_t, ReleaseBlock>;

Memory Allocate(size_t size) { return Memory(soc::Allocate(size).host); }

template <class... Args>
int32_t Fail(fmt::format_string<Args...> format, Args&&... args) {
  host::LogError(kLibrary, format, std::forward<Args>(args)...);
  return kFailed;
}

// Answers a caller's question: copies `answer` to `value`, which has room for `size` bytes. `value`
// can be nullptr if the caller only wants to know the size of the answer, which `sizeOut` gets.
int32_t Answer(std::span<const std::byte> answer, uint32_t size, void* value, uint32_t* sizeOut) {
  if (sizeOut) *sizeOut = static_cast<uint32_t>(answer.size());
  if (!value) return kDone;
  if (size < answer.size()) return kInvalid;
  if (!answer.empty()) std::memcpy(value, answer.data(), answer.size());
  return kDone;
}
template <class T>
int32_t Answer(const T& value, uint32_t size, void* to, uint32_t* sizeOut) {
  return Answer(std::as_bytes(std::span(&value, 1)), size, to, sizeOut);
}

}  // namespace

struct PlayerPattern {
 public:
  // Returns false if there isn't enough memory, or if the bytes aren't a valid pattern. In the
  // second case, also logs why.
  bool Load(const void* bytes, uint32_t size) {
    memory_ = Allocate(size);
    if (!memory_) return false;
    std::memcpy(memory_.get(), bytes, size);
    memorySize_ = size;
    std::string problem;
    host::kipu::Pattern pattern;
    if (!pattern.Read(GetMemory(), problem)) {
      Fail("{}", problem);
      return false;
    }
    arguments_ = std::move(pattern.arguments);
    records_.resize(arguments_.size());
    return true;
  }

  // Answers a caller's question about the pattern, for instance which arguments it has. `item` says
  // what the question is. See Answer for the other parameters.
  int32_t GetInfo(uint32_t item, uint32_t size, void* value, uint32_t* sizeOut) {
    const std::lock_guard lock(mutex_);
    const auto answerAll = [&](auto&& get) {
      std::vector<uint32_t> values;
      for (size_t i = 0; i < arguments_.size(); ++i) values.push_back(get(i));
      return Answer(std::as_bytes(std::span(values)), size, value, sizeOut);
    };
    const bool hasCounters = counters_ != nullptr;
    constexpr uint32_t kZero = 0;  // both the type and the id of the only buffer for counters
    switch (item) {
      case kArgumentCount:
        return Answer(static_cast<uint32_t>(arguments_.size()), size, value, sizeOut);
      case kArgumentNames: {
        std::string names;
        for (const auto& argument : arguments_) {
          names += (&argument == arguments_.data() ? "" : ";") + argument.name;
        }
        return Answer(std::as_bytes(std::span(names.c_str(), names.size() + 1)), size, value,
                      sizeOut);
      }
      case kArgumentKinds:
        return answerAll([](size_t) { return 0; });
      case kArgumentIndices:
        return answerAll([](size_t i) { return i; });
      case kArgumentSizes:
        return answerAll([&](size_t i) { return arguments_[i].size; });
      case kProfileBufferCount:
        return Answer(uint32_t{hasCounters}, size, value, sizeOut);
      case kProfileBufferTypes:
      case kProfileBufferIds:
        return Answer(std::as_bytes(std::span(&kZero, hasCounters)), size, value, sizeOut);
      case kCounterSummary:
        return Answer(summary_, size, value, sizeOut);
      default:
        return kInvalid;
    }
  }

  // Gets the whole memory for CounterRecords, which tell when kernels have started and ended. Each
  // run writes its records to the first CounterSummary::bytes bytes of this memory.
  int32_t GetCounters(uint32_t buffer, uint32_t size, void* value, uint32_t* sizeOut) {
    const std::lock_guard lock(mutex_);
    if (!counters_ || buffer != 0) return kInvalid;
    return Answer(std::as_bytes(std::span(counters_.get(), countersSize_)), size, value, sizeOut);
  }

  // Answers how Kolvex's kernel driver can run the pattern: by one command with one buffer, the
  // pattern itself.
  int32_t GetCommandInfo(uint32_t item, uint32_t size, void* value, uint32_t* sizeOut) const {
    constexpr uint32_t kOne = 1, kToDevice = 1;
    switch (item) {
      case kCommandCount:
      case kBufferCounts:
        return Answer(kOne, size, value, sizeOut);
      case kBufferAddresses:
        return Answer(memory_.get(), size, value, sizeOut);
      case kBufferDirections:
        return Answer(kToDevice, size, value, sizeOut);
      case kCommandTypes:
        return Answer(soc::AcceleratorType::kKipu, size, value, sizeOut);
      default:
        return kInvalid;
    }
  }

  int32_t SetArgument(uint32_t argument, const EngineMemoryRecord& record) {
    const std::lock_guard lock(mutex_);
    if (argument >= records_.size()) return kInvalid;
    records_[argument] = record;
    isDecoded_ = false;
    return kDone;
  }

  // Sets a property of how the times of kernels are measured. The simulated KIPU only needs
  // kCounterBytes: the size of the memory to which it writes these times.
  int32_t SetProperty(uint32_t property, uint32_t value) {
    const std::lock_guard lock(mutex_);
    if (property == kCounterMode || property == kCounterKind) return kDone;  // has no effect
    if (property != kCounterBytes) return kInvalid;
    const soc::Block block = value > 0 ? soc::Allocate(value) : soc::Block();
    if (value > 0 && !block.host) return kFailed;
    counters_.reset(block.host);
    countersSize_ = value;
    countersAddress_ = block.address;
    isDecoded_ = false;
    return kDone;
  }

  // Writes the addresses of arguments and counters into the pattern. In the player's interface,
  // this is called decoding the pattern.
  int32_t Decode() {
    const std::lock_guard lock(mutex_);
    return DecodeWhileLocked();
  }

  // Runs the pattern on the simulated KIPU, and returns when it is done.
  int32_t Play() {
    const std::lock_guard lock(mutex_);
    if (!isDecoded_) {
      if (const int32_t result = DecodeWhileLocked(); result != kDone) return result;
    }
    soc::Simulator* simulator = soc::FindSimulator(soc::AcceleratorType::kKipu);
    if (!simulator) return kFailed;
    soc::Signals signals;
    const auto job = simulator->Start(
        {.type = soc::AcceleratorType::kKipu,
         .core = 0,
         .buffers = {GetMemory(), {reinterpret_cast<uint8_t*>(&summary_), sizeof summary_}},
         .memory = {},
         .signals = &signals});
    if (!job) return kFailed;
    switch (job->Run()) {
      case soc::Job::State::kDone:
        return kDone;
      case soc::Job::State::kWaiting:
        return Fail("a pattern waits for another accelerator, and runs alone");
      default:
        return kFailed;
    }
  }

 private:
  std::span<uint8_t> GetMemory() const { return {memory_.get(), memorySize_}; }

  // Writes the addresses of the arguments and of the performance counters into the pattern. Fails
  // if an argument has too little memory.
  int32_t DecodeWhileLocked() {
    std::vector<uint32_t> addresses;
    for (size_t i = 0; i < records_.size(); ++i) {
      const EngineMemoryRecord& record = records_[i];
      if (!record.deviceAddress || record.size < arguments_[i].size) {
        return Fail("argument {} (\"{}\") has {} of {} bytes", i, arguments_[i].name, record.size,
                    arguments_[i].size);
      }
      addresses.push_back(record.deviceAddress);
    }
    host::kipu::PatternHeader header;
    std::memcpy(&header, memory_.get(), sizeof header);
    header.counters = countersAddress_;
    header.counterBytes = countersSize_;
    std::memcpy(memory_.get(), &header, sizeof header);
    if (!addresses.empty()) {
      std::memcpy(memory_.get() + host::kipu::kOffsetOfAddresses, addresses.data(),
                  addresses.size() * sizeof addresses[0]);
    }
    isDecoded_ = true;
    return kDone;
  }

  std::mutex mutex_;
  Memory memory_;  // holds the pattern
  uint32_t memorySize_ = 0;
  std::vector<host::kipu::Argument> arguments_;
  std::vector<EngineMemoryRecord> records_;  // by argument: its memory
  bool isDecoded_ = false;                   // whether the pattern has all current addresses

  Memory counters_;  // for the CounterRecords of an execution
  uint32_t countersSize_ = 0, countersAddress_ = 0;
  CounterSummary summary_;
};

namespace {

// Returns body(pattern), or an error code if `pattern` is nullptr or `body` throws.
template <class F>
int32_t CallFor(PlayerPattern* pattern, F&& body) {
  if (!pattern) return kInvalid;
  return host::Guard(kLibrary, kFailed, [&] { return body(*pattern); });
}

}  // namespace

PlayerInstance* kipu_player_createInstance() { return new PlayerInstance; }
void kipu_player_deleteInstance(PlayerInstance* instance) { delete instance; }

int32_t kipu_player_is_version_support(PlayerInstance* instance, const char* version) {
  return instance && version && std::strcmp(version, "1.0") == 0;
}

PlayerPattern* kipu_player_createPatternBinary(PlayerInstance* instance, const void* pattern,
                                               uint32_t size, uint32_t* error, void*) {
  auto* loaded = host::Guard<PlayerPattern*>(kLibrary, nullptr, [&]() -> PlayerPattern* {
    auto made = std::make_unique<PlayerPattern>();
    return instance && pattern && made->Load(pattern, size) ? made.release() : nullptr;
  });
  if (error) *error = !loaded;
  return loaded;
}
void kipu_player_closePatternBinary(PlayerPattern* pattern) { delete pattern; }

int32_t kipu_player_getPatternInfo(PlayerPattern* pattern, uint32_t item, uint32_t size,
                                   void* value, uint32_t* sizeOut) {
  return CallFor(pattern, [&](auto& known) { return known.GetInfo(item, size, value, sizeOut); });
}
int32_t kipu_player_getPatternSubInfo(PlayerPattern* pattern, uint32_t buffer, uint32_t,
                                      uint32_t size, void* value, uint32_t* sizeOut) {
  return CallFor(pattern,
                 [&](auto& known) { return known.GetCounters(buffer, size, value, sizeOut); });
}
int32_t kipu_player_getPatternCmdsInfo(PlayerPattern* pattern, uint32_t item, uint32_t size,
                                       void* value, uint32_t* sizeOut) {
  return CallFor(pattern,
                 [&](auto& known) { return known.GetCommandInfo(item, size, value, sizeOut); });
}

int32_t kipu_player_setPatternInfo(PlayerPattern* pattern, uint32_t argument, uint32_t size,
                                   const EngineMemoryRecord* record) {
  return CallFor(pattern, [&](auto& known) {
    return record && size == sizeof *record ? known.SetArgument(argument, *record) : kInvalid;
  });
}
int32_t kipu_player_setPatternProperty(PlayerPattern* pattern, uint32_t property, uint32_t value) {
  return CallFor(pattern, [&](auto& known) { return known.SetProperty(property, value); });
}

int32_t kipu_player_decodePattern(PlayerPattern* pattern) {
  return CallFor(pattern, [](auto& known) { return known.Decode(); });
}
int32_t kipu_player_playPattern(PlayerPattern* pattern) {
  return CallFor(pattern, [](auto& known) { return known.Play(); });
}

}  // namespace quiren::kipu
