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

// The last characters of the names of the cache's two files.
constexpr char kNetworkFile = '1';
constexpr char kSettingsFile = '2';

// Returns the 128-bit hash of `bytes` as text: its high half in decimal, then its low half.
std::string HashText(std::span<const uint8_t> bytes) {
  const auto [low, high] = util::FarmHash128(bytes.data(), bytes.size());
  return std::to_string(high) + std::to_string(low);
}

// Returns the beginning of the names of the cache's files: 32 letters from A to P. Each letter
// stands for four bits of a hash of the caller's token. The letters alternate between the high and
// the low half of the hash, and begin with the lowest bits of each.
std::string GetFileStem(const CacheToken& token) {
  const auto [low, high] = util::FarmHash128(token.data(), token.size());
  std::string stem;
  for (int shift = 0; shift < 64; shift += 4) {
    stem += static_cast<char>('A' + (high >> shift & 0xF));
    stem += static_cast<char>('A' + (low >> shift & 0xF));
  }
  return stem;
}

std::string GetChecksum(std::string_view text) {
  return std::to_string(util::FarmHash64(text.data(), text.size()));
}

// Returns the number that `text` begins with, or 0 if there is none.
int32_t ToInt(std::string_view text) {
  int32_t value = 0;
  std::from_chars(text.data(), text.data() + text.size(), value);
  return value;
}

// A file of the cache, opened for reading and writing.
class File {
 public:
  // `flags` are additional ones for open, such as O_CREAT.
  File(const std::string& path, int flags)
      : fd_(open(path.c_str(), O_RDWR | O_CLOEXEC | flags, kOwnerMayReadAndWrite)) {}
  File(const File&) = delete;
  ~File() { Close(); }

  bool IsOpen() const { return fd_ >= 0; }
  // Returns false if the system reports only now that it couldn't write all bytes.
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
  // Returns std::nullopt if this is no regular file or can't be read.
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

  // Replaces the contents of a file that was just opened. Returns false if that fails.
  bool Write(std::span<const uint8_t> bytes) const {
    const auto writeSome = [this](const uint8_t* from, size_t size) {
      return write(fd_, from, size);
    };
    return Repeat(writeSome, bytes.data(), bytes.size()) == bytes.size() &&
           ftruncate(fd_, static_cast<off_t>(bytes.size())) == 0;
  }

 private:
  static constexpr mode_t kOwnerMayReadAndWrite = 0600;

  // Calls `transfer`, which reads or writes a part of `memory`, until all of it is done or the file
  // has no more bytes. Returns the number of bytes that were transferred, or std::nullopt after an
  // error.
  template <typename Transfer, typename T>
  static std::optional<size_t> Repeat(const Transfer& transfer, T* memory, size_t size) {
    size_t done = 0;
    while (done < size) {
      const ssize_t step = transfer(memory + done, size - done);
      if (step == 0) break;
      if (step > 0) {
        done += step;
      } else if (errno != EINTR) {  // after a signal, the same call is repeated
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

// The fields of the line in the settings file, which are separated by "|".
enum SettingsField {
  kNetworkHash,   // of all bytes of the network file
  kTokenHash,     // as in CompilationCache::token_
  kPreference,    // a QuirenPreference
  kPriority,      // a QuirenPriority
  kLineChecksum,  // of the line up to here
  kNumFields
};

// Returns the fields of the settings file. Returns std::nullopt, and logs an error, if the file
// can't be read, is damaged or belongs to another token.
std::optional<std::vector<std::string>> ReadSettings(const File& file, const std::string& token) {
  const auto contents = file.Read();
  if (!contents) {
    LogError("Failed to read data cache from fd");
    return {};
  }

  // Check that the line has all fields, that it belongs to this token, and that its last field is
  // the checksum of the others.
  const std::string_view line = contents->text();
  std::vector<std::string> fields = util::Split(line, "|");
  if (fields.size() == kNumFields && fields[kTokenHash] == token &&
      fields[kLineChecksum] == GetChecksum(line.substr(0, line.rfind('|')))) {
    return fields;
  }
  LogError("Corrupted data cache");
  return {};
}

// Reads a compiled network from its file in the cache and hands it to `restore`. Returns false, and
// logs an error, if any step fails.
//
// The file has to begin with `token`, which identifies the network. `hash` is the hash that the
// whole file should have.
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
  const std::string stem = directory + GetFileStem(token);
  networkPath_ = stem + kNetworkFile;
  settingsPath_ = stem + kSettingsFile;
}

// Looks for the two files of a compiled network, hands the network to `restore`, and returns the
// settings that are stored with it. Returns std::nullopt if that fails, so that the caller
// compiles the model again.
std::optional<CompilationCache::Settings> CompilationCache::Load(
    const std::function<bool(std::span<const uint8_t>)>& restore) const {
  File network(networkPath_, /*flags=*/0), settings(settingsPath_, /*flags=*/0);
  if (!network.IsOpen() || !settings.IsOpen()) {
    LogInfo("Cache is not available");
    return {};
  }

  // Read the settings first: they have the hash by which LoadNetwork checks the network's file.
  const auto fields = ReadSettings(settings, token_);
  if (!fields) {
    LogError("Invalid data cache");
    return {};
  }
  if (!LoadNetwork(network, (*fields)[kNetworkHash], token_, restore)) {
    LogError("Failed to load compilation");
    return {};
  }
  return Settings{ToInt((*fields)[kPreference]), ToInt((*fields)[kPriority])};
}

// Writes a compiled network and its settings to two files, from which a later Load restores them.
// `write` appends the network to the vector that it gets.
void CompilationCache::Store(const Settings& settings,
                             const std::function<bool(std::vector<uint8_t>&)>& write) const {
  File networkFile(networkPath_, O_CREAT), settingsFile(settingsPath_, O_CREAT);
  if (!networkFile.IsOpen() || !settingsFile.IsOpen()) {
    LogError("Failed to create cache");
    return;
  }
  // If anything fails from here on, remove both files. When the disk is full, for instance, only
  // the first part of a file is written.
  auto removeFiles = llvm::make_scope_exit([this] {
    std::remove(networkPath_.c_str());
    std::remove(settingsPath_.c_str());
  });

  // Write `token_`, the hash of the caller's token, and then the network. By the hash, Load
  // recognises that the file belongs to the token.
  std::vector<uint8_t> bytes(token_.begin(), token_.end());
  if (!write(bytes) || !networkFile.Write(bytes)) {
    LogError("Failed to wite compilation cache to fd");
    LogError("Failed to save compilation cache");
    return;
  }

  // The settings file has one line. SettingsField lists its fields.
  std::string line =
      fmt::format("{}|{}|{}|{}", HashText(bytes), token_, settings.preference, settings.priority);
  line += '|' + GetChecksum(line);
  if (!settingsFile.Write(AsBytes(line))) {
    LogError("Failed to save data cache");
    return;
  }

  // Close both files here: some systems report only then that they couldn't write all bytes.
  const bool isNetworkClosed = networkFile.Close();
  const bool isSettingsClosed = settingsFile.Close();
  if (!isNetworkClosed || !isSettingsClosed) {
    LogError("Failed to close cache");
    return;
  }
  removeFiles.release();
}

}  // namespace quiren
