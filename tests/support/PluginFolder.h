#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <string>

namespace quiren::test {

// A folder with plug-ins for the vision DSP, until the end of the scope. They are copies of
// NamedPlugin.c, whose names say what they offer.
class PluginFolder {
 public:
  explicit PluginFolder(std::initializer_list<const char*> operations = {})
      : path(testing::TempDir() + "plugins" + std::to_string(getpid())) {
    std::filesystem::remove_all(path);
    std::filesystem::create_directory(path);
    for (const char* operation : operations) Add(operation);
  }
  PluginFolder(const PluginFolder&) = delete;
  ~PluginFolder() { std::filesystem::remove_all(path); }

  // Adds a plug-in, and returns its path. "conv,acme,252" is the operation "conv" of the vendor
  // "acme", with 252 bytes of parameters.
  std::string Add(const std::string& operation) const {
    const std::string file = path + "/libtarnivelle_axu_custom_op_" + operation + ".so";
    std::filesystem::copy_file(QUIREN_TEST_PLUGIN, file);
    return file;
  }

  const std::string path;
};

// Gives the compiler plug-ins for two operations, "conv" and "full". The parameters of "full" have
// 252 bytes, which is the most that a plug-in may have. The compiler loads plug-ins only once in a
// process, so all tests of a program share these two.
inline void UseTestPlugins() {
  static const PluginFolder folder({"conv,acme,24", "full,acme,252"});
  setenv("VYKNN_VPU_CUSTOM_LIBRARY_PATH", folder.path.c_str(), /*overwrite=*/1);
}

}  // namespace quiren::test
