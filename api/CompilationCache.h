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

using CacheToken = std::array<uint8_t, 32>;

// Two files that keep the result of a compilation, under names made from the caller's token: one
// with the network, and a line of text that vouches for it and has two of the settings.
class CompilationCache {
 public:
  struct Settings {
    int32_t preference;
    int32_t priority;
  };

  // An empty directory is the working directory.
  CompilationCache(std::string directory, const CacheToken& token);

  // Hands the stored network to `restore`. Nothing, and a line in the log, when there is none, a
  // file is damaged, or `restore` refuses it.
  std::optional<Settings> Load(
      const std::function<bool(std::span<const uint8_t> network)>& restore) const;

  // `write` appends the network to the bytes that it is given. A failure leaves lines in the log,
  // and removes both files, unless one of them can't be opened.
  void Store(const Settings& settings,
             const std::function<bool(std::vector<uint8_t>& out)>& write) const;

 private:
  std::string token_;  // as both files have it
  std::string networkPath_;
  std::string settingsPath_;
};

}  // namespace quiren
