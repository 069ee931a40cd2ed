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

// Loads recorded GPU commands into the library, which keeps all of its programs in one tree. Stores
// the root node of the new program in `program`. Returns nullptr for success, or the reason for a
// failure.
const char* AddToTree(const VexlLibManager& library, std::span<const uint8_t> stream,
                      VexlProgram*& program) {
  VexlHandle* handle = library.GetHandle();
  uint32_t before = 0, after = 0;
  if (!handle) return "Vexl handle is NULL";
  if (library.Vexl_GetTreeNodeCount(handle, &before) != 0) return kNoCount;
  if (library.Vexl_LoadByBuffer(handle, stream.data(), stream.size()) != 0) return kNotLoaded;
  if (library.Vexl_GetTreeNodeCount(handle, &after) != 0) return kNoCount;
  if (after == before) return "Vexl doesn't add any tree node.";
  // The root of the new program is the tree's last node.
  if (library.Vexl_GetTreeNode(handle, after - 1, &program) != 0) return kNoRoot;
  return nullptr;
}

}  // namespace

// Loads the GPU commands that were recorded when a network was compiled. If that fails, the reason
// is logged, and Get() of the returned object returns nullptr.
CommandListProgram CommandListProgram::Load(std::span<const uint8_t> stream) {
  const VexlLibManager& library = *VexlLibManager::GetInstance();
  std::lock_guard lock(VexlLibManager::GetMutex());
  VexlProgram* program = nullptr;
  if (const char* problem = AddToTree(library, stream, program)) LogWarning("{}", problem);
  return {library.ShareHandle(), program};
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

// Returns nullptr if the GPU's driver can run these commands, or the reason why it can't. They were
// recorded when a network was compiled, perhaps with another version of the driver. To check them,
// they are loaded, and then removed again.
const char* FindIncompatibility(std::span<const uint8_t> stream) {
  const VexlLibManager& library = *VexlLibManager::GetInstance();
  std::lock_guard lock(VexlLibManager::GetMutex());
  VexlHandle* handle = library.GetHandle();
  VexlProgram* program = nullptr;
  if (const char* problem = AddToTree(library, stream, program)) return problem;
  const bool compatible = library.Vexl_CheckDriverCompatibility(handle, program) == 0;
  const bool removed = library.Vexl_RemoveTreeNode(handle, program) == 0;
  const bool released = library.Vexl_TreeNodeRelease(program) == 0;
  if (!compatible) return "Vexl is incompatible.";
  if (!removed) return kNotRemoved;
  return released ? nullptr : kNotReleased;
}

}  // namespace quiren::platforms::gpu
