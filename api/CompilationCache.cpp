#include "api/CompilationCache.h"

#include <fcntl.h>
#include <llvm/ADT/ScopeExit.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <charconv>
#include <cstdio>

#include "common/Hash.h"
#include "common/HostMemory.h"
#include "common/Log.h"
#include "common/Split.h"

namespace quiren {
namespace {

constexpr char kNetworkFile = '1';
constexpr char kSettingsFile = '2';

// The two halves of a hash in decimal, the high one first.
std::string HashText(std::span<const uint8_t> bytes) {
  const auto [low, high] = util::FarmHash128(bytes.data(), bytes.size());
  return std::to_string(high) + std::to_string(low);
}

// 32 letters, each for four bits of the token's hash.
std::string FileStem(const CacheToken& token) {
  const auto [low, high] = util::FarmHash128(token.data(), token.size());
  std::string stem;
  for (int shift = 0; shift < 64; shift += 4) {
    stem += static_cast<char>('A' + (high >> shift & 0xF));
    stem += static_cast<char>('A' + (low >> shift & 0xF));
  }
  return stem;
}

std::string Checksum(std::string_view text) {
  return std::to_string(util::FarmHash64(text.data(), text.size()));
}

// 0 for text that is no number.
int32_t ToInt(std::string_view text) {
  int32_t value = 0;
  std::from_chars(text.data(), text.data() + text.size(), value);
  return value;
}

class File {
 public:
  File(const std::string& path, int flags)
      : fd_(open(path.c_str(), O_RDWR | O_CLOEXEC | flags, 0600)) {}
  File(const File&) = delete;
  ~File() { Close(); }

  bool IsOpen() const { return fd_ >= 0; }
  bool Close() {
    const int fd = std::exchange(fd_, -1);
    return fd < 0 || close(fd) == 0;
  }

  struct Contents {
    std::span<const uint8_t> bytes() const { return {memory.get(), size}; }
    std::string_view text() const { return {reinterpret_cast<const char*>(memory.get()), size}; }
    HostMemory memory;
    size_t size = 0;
  };
  std::optional<Contents> Read() const {
    struct stat info;
    if (fstat(fd_, &info) != 0 || !S_ISREG(info.st_mode)) return {};
    Contents contents;
    contents.memory = MakeHostMemory(info.st_size);
    if (!contents.memory) return {};
    const auto readSome = [this](uint8_t* to, size_t size) { return read(fd_, to, size); };
    const auto size = Repeat(readSome, contents.memory.get(), info.st_size);
    if (!size) return {};
    contents.size = *size;
    return contents;
  }

  // Replaces what the file held.
  bool Write(std::span<const uint8_t> bytes) const {
    const auto writeSome = [this](const uint8_t* from, size_t size) {
      return write(fd_, from, size);
    };
    return Repeat(writeSome, bytes.data(), bytes.size()) == bytes.size() &&
           ftruncate(fd_, static_cast<off_t>(bytes.size())) == 0;
  }

 private:
  // How far it came until there was no more, or nothing after an error.
  template <typename Transfer, typename T>
  static std::optional<size_t> Repeat(const Transfer& transfer, T* memory, size_t size) {
    size_t done = 0;
    while (done < size) {
      const ssize_t step = transfer(memory + done, size - done);
      if (step == 0) break;
      if (step > 0) {
        done += step;
      } else if (errno != EINTR) {
        return {};
      }
    }
    return done;
  }

  int fd_;
};

std::span<const uint8_t> AsBytes(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

// The line: hash of the network's file | token | preference | priority | checksum of all before it.
std::optional<std::vector<std::string>> ReadSettings(const File& file, const std::string& token) {
  const auto contents = file.Read();
  if (!contents) {
    LogError("Failed to read data cache from fd");
    return {};
  }
  const std::string_view line = contents->text();
  std::vector<std::string> fields = util::Split(line, "|");
  if (fields.size() == 5 && fields[1] == token &&
      fields[4] == Checksum(line.substr(0, line.rfind('|')))) {
    return fields;
  }
  LogError("Corrupted data cache");
  return {};
}

bool LoadNetwork(const File& file, const std::string& hash, const std::string& token,
                 const std::function<bool(std::span<const uint8_t>)>& restore) {
  const auto contents = file.Read();
  const char* problem = nullptr;
  if (!contents) {
    problem = "Failed to read compilation cache from fd";
  } else if (HashText(contents->bytes()) != hash) {
    problem = "Corrupted compilation cache";
  } else if (!contents->text().starts_with(token)) {
    problem = "Failed to compare with token";
  } else if (!restore(contents->bytes().subspan(token.size()))) {
    problem = "Failed to load compiled network";
  }
  if (problem) LogError("{}", problem);
  return !problem;
}

}  // namespace

CompilationCache::CompilationCache(std::string directory, const CacheToken& token)
    : token_(HashText(token)) {
  if (!directory.empty() && !directory.ends_with('/')) directory += '/';
  const std::string stem = directory + FileStem(token);
  networkPath_ = stem + kNetworkFile;
  settingsPath_ = stem + kSettingsFile;
}

std::optional<CompilationCache::Settings> CompilationCache::Load(
    const std::function<bool(std::span<const uint8_t>)>& restore) const {
  File network(networkPath_, 0), settings(settingsPath_, 0);
  if (!network.IsOpen() || !settings.IsOpen()) {
    LogInfo("Cache is not available");
    return {};
  }
  const auto fields = ReadSettings(settings, token_);
  if (!fields) {
    LogError("Invalid data cache");
    return {};
  }
  if (!LoadNetwork(network, fields->front(), token_, restore)) {
    LogError("Failed to load compilation");
    return {};
  }
  return Settings{ToInt((*fields)[2]), ToInt((*fields)[3])};
}

void CompilationCache::Store(const Settings& settings,
                             const std::function<bool(std::vector<uint8_t>&)>& write) const {
  File networkFile(networkPath_, O_CREAT), settingsFile(settingsPath_, O_CREAT);
  if (!networkFile.IsOpen() || !settingsFile.IsOpen()) {
    LogError("Failed to create cache");
    return;
  }
  // A full disk takes some of a file, which serves nobody.
  auto removeFiles = llvm::make_scope_exit([this] {
    std::remove(networkPath_.c_str());
    std::remove(settingsPath_.c_str());
  });
  std::vector<uint8_t> bytes(token_.begin(), token_.end());
  if (!write(bytes) || !networkFile.Write(bytes)) {
    LogError("Failed to wite compilation cache to fd");
    LogError("Failed to save compilation cache");
    return;
  }
  std::string line =
      fmt::format("{}|{}|{}|{}", HashText(bytes), token_, settings.preference, settings.priority);
  line += '|' + Checksum(line);
  if (!settingsFile.Write(AsBytes(line))) {
    LogError("Failed to save data cache");
    return;
  }
  const bool closed = networkFile.Close();
  if (!settingsFile.Close() || !closed) {
    LogError("Failed to close cache");
    return;
  }
  removeFiles.release();
}

}  // namespace quiren
