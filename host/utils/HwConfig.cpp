#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>
#include <string>

#include "host/platform/StandInLog.h"

// The accelerators of a plain Linux machine: only its CPU, which is called NEON.
static const char kDefaultConfig[] = R"({"devices": {"NEON": {"version": 1000000}}})";

// Returns a description of the accelerators as JSON. This text is the content of the file that the
// environment variable QUIREN_HOST_DEVICES names, or kDefaultConfig if the variable isn't set.
// `size` gets the length of the text, and the caller frees the text. Returns nullptr on failure,
// for example if the file can't be read.
extern "C" __attribute__((visibility("default"))) char* queryHwConfigInternal(uint32_t* size) {
  return quiren::host::Guard<char*>("utilities", nullptr, [&]() -> char* {
    std::string text = kDefaultConfig;
    if (const char* path = std::getenv("QUIREN_HOST_DEVICES")) {
      std::ifstream file(path);
      if (!file) {
        quiren::host::LogError("utilities", "QUIREN_HOST_DEVICES: can't read {}", path);
        return nullptr;
      }
      text.assign(std::istreambuf_iterator<char>(file), {});
    }
    char* copy = static_cast<char*>(std::malloc(text.size() + 1));
    if (!copy) return nullptr;
    std::memcpy(copy, text.c_str(), text.size() + 1);
    *size = static_cast<uint32_t>(text.size());
    return copy;
  });
}
