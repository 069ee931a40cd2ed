#include "proprietary/platforms/devices/gpu/CommandListProgram.h"

#include "common/Log.h"

namespace quiren::platforms::gpu {
namespace {

using quiren::gpu::VexlLibManager;
using quiren::gpu::VexlPhase;

constexpr char kNoCount[] = "Getting Vexl node count is failed.";
constexpr char kNotLoaded[] = "Loading Vexl program is failed.";
constexpr char kNoRoot[] = "Finding Vexl program root is failed.";
constexpr char kNotRemoved[] = "Removing Vexl tree node from handle is failed.";
constexpr char kNotReleased[] = "Release Vexl tree node is failed.";

// A program that the library has loaded, or the reason why it couldn't.
struct LoadedProgram {
  VexlProgram* program = nullptr;
  const char* error = nullptr;
};

// Loads recorded GPU commands into the library, as a new program. The library keeps all programs in
// one tree.
LoadedProgram LoadProgram(const VexlLibManager& library, std::span<const uint8_t> stream) {
  VexlHandle* handle = library.GetHandle();
  uint32_t before = 0, after = 0;
  if (!handle) return {.error = "Vexl handle is NULL"};
  if (library.Vexl_GetTreeNodeCount(handle, &before) != 0) return {.error = kNoCount};
  if (library.Vexl_LoadByBuffer(handle, stream.data(), stream.size()) != 0) {
    return {.error = kNotLoaded};
  }
  if (library.Vexl_GetTreeNodeCount(handle, &after) != 0) return {.error = kNoCount};
  if (after == before) return {.error = "Vexl doesn't add any tree node."};

  // The root of the new program is the tree's last node.
  VexlProgram* root = nullptr;
  if (library.Vexl_GetTreeNode(handle, after - 1, &root) != 0) return {.error = kNoRoot};
  return {.program = root};
}

}  // namespace

// Loads the GPU commands that were recorded when a network was compiled. If that fails, the reason
// is logged, and Get() of the returned object returns nullptr.
CommandListProgram CommandListProgram::Load(std::span<const uint8_t> stream) {
  const VexlLibManager& library = *VexlLibManager::GetInstance();
  std::lock_guard lock(VexlLibManager::GetMutex());
  const LoadedProgram loaded = LoadProgram(library, stream);
  if (loaded.error) LogWarning("{}", loaded.error);
  return {library.ShareHandle(), loaded.program};
}

CommandListProgram::~CommandListProgram() {
  if (!program_) return;
  const VexlLibManager& library = *VexlLibManager::GetInstance();
  std::lock_guard lock(VexlLibManager::GetMutex());
  if (library.Vexl_Run(handle_.get(), VexlPhase::kEnd, program_) != 0) {
    LogWarning("Running Vexl END program is failed.");
  }
  if (library.Vexl_RemoveTreeNode(handle_.get(), program_) != 0) LogWarning("{}", kNotRemoved);
  if (library.Vexl_TreeNodeRelease(program_) != 0) LogWarning("{}", kNotReleased);
}

// Returns the reason why these commands can't be used, or nullptr if they can. They were recorded
// when a network was compiled, perhaps with another version of the GPU's driver.
const char* FindIncompatibility(std::span<const uint8_t> stream) {
  const VexlLibManager& library = *VexlLibManager::GetInstance();
  std::lock_guard lock(VexlLibManager::GetMutex());
  // The library can only check a program that it has loaded.
  const auto [program, error] = LoadProgram(library, stream);
  if (error) return error;
  VexlHandle* handle = library.GetHandle();
  const bool isCompatible = library.Vexl_CheckDriverCompatibility(handle, program) == 0;

  // Unload the program again: remove it from the tree of all loaded programs, and free it.
  const bool isRemoved = library.Vexl_RemoveTreeNode(handle, program) == 0;
  const bool isReleased = library.Vexl_TreeNodeRelease(program) == 0;
  if (!isCompatible) return "Vexl is incompatible.";
  if (!isRemoved) return kNotRemoved;
  if (!isReleased) return kNotReleased;
  return nullptr;
}

}  // namespace quiren::platforms::gpu
