#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "quiren/quiren.h"

namespace quiren {

// The bytes by which a caller identifies a compiled network in the cache.
using CacheToken = std::array<uint8_t, 32>;

// Keeps a compiled network in two files, whose names are made from the caller's token. The first
// file holds the network. The second one holds a line of text with two settings of the compilation
// and with checksums, by which Load recognises damaged files.
class CompilationCache {
 public:
  struct Settings {
    int32_t preference;
    int32_t priority;
  };

  // An empty `directory` stands for the working directory.
  CompilationCache(std::string directory, const CacheToken& token);

  // Calls `restore` with the stored network and returns the stored settings. Returns std::nullopt,
  // and logs why, if a file can't be read or is damaged, or if `restore` returns false.
  std::optional<Settings> Load(
      const std::function<bool(std::span<const uint8_t> network)>& restore) const;

  // Writes the network to one file and `settings` to another. `write` has to append the network to
  // `out`, and return false if it can't. If one of the two files can't be opened, logs an error and
  // writes nothing. If a later step fails, logs an error and removes both files.
  void Store(const Settings& settings,
             const std::function<bool(std::vector<uint8_t>& out)>& write) const;

 private:
  std::string token_;  // a hash of the caller's token, as text; both files contain it
  std::string networkPath_;
  std::string settingsPath_;
};

}  // namespace quiren
