// The interface of the command-list library, which records the commands that the GPU receives, and
// can replay them later.
//
//   stream ─► program kRoot ─► programs kInit, kExecute, kEnd
//
// A program is a recorded list of commands. A stream is the form in which programs are stored. Each
// VexlHandle has a tree of loaded programs. Loading a stream adds its root program to this tree.
#pragma once

#include <cstdint>

namespace quiren::gpu {

struct VexlHandle;
struct VexlStream;
struct VexlProgram;

// The phase of a network's life whose commands a program holds: loading, one inference, unloading.
// kRoot marks the parent of these programs. Vexl_Run gets the parent, and replays the program of
// one phase.
enum class VexlPhase : uint32_t { kInit = 1, kExecute = 2, kEnd = 4, kRoot = 0xFFFF };
enum class VexlControl : uint32_t { kPerOpProfile = 1, kClFinish = 2, kClProfile = 3 };
enum class VexlDirection : uint32_t { kInput = 1, kOutput = 2 };

// Calls X(result, name, arguments...) for each function, in the order in which they are looked up
// in the library. Functions that return a number return 0 for success. Those that return a pointer
// return nullptr on failure.
//
// - QJProgramStack_Push makes a program the one that new commands are recorded into, until
//   QJProgramStack_Pop.
// - QJProgram_AttachInputTensor tells at which address the recorded commands read input `index`.
//   Vexl_SetHostPtr replaces that address for later runs.
// - QJStream_SaveToBuffer allocates memory that the caller must free.
// - Vexl_LoadByBuffer copies the bytes that it needs.
#define QUIREN_VEXL_ENTRY_POINTS(X)                                                          \
  X(void, QJConfig_EnableRecord, uint32_t)                                                   \
  X(VexlStream*, QJStream_Create)                                                            \
  X(uint32_t, QJStream_SaveToBuffer, VexlStream*, void** /*data*/, uint32_t* /*size*/)       \
  X(void, QJStream_Insert, VexlStream*, VexlProgram*)                                        \
  X(uint32_t, QJStream_SaveToFile, VexlStream*, const char* /*path*/)                        \
  X(void, QJStream_Release, VexlStream*)                                                     \
  X(VexlProgram*, QJProgram_Create, VexlPhase)                                               \
  X(void, QJProgram_Release, VexlProgram*)                                                   \
  X(void, QJProgram_AttachProgram, VexlProgram* /*parent*/, VexlProgram* /*child*/)          \
  X(void, QJProgramStack_Push, VexlProgram*)                                                 \
  X(void, QJProgramStack_Pop)                                                                \
  X(void, QJProgram_AttachInputTensor, VexlProgram*, uint32_t /*index*/, void*, uint32_t)    \
  X(void, QJProgram_AttachOutputTensor, VexlProgram*, uint32_t /*index*/, void*, uint32_t)   \
  X(void, QJProgram_DumpJsonFile, VexlProgram*, const char* /*path*/)                        \
  X(uint32_t, Vexl_CreateHandle, VexlHandle**)                                               \
  X(uint32_t, Vexl_ReleaseHandle, VexlHandle*)                                               \
  X(uint32_t, Vexl_Run, VexlHandle*, VexlPhase, VexlProgram*)                                \
  X(uint32_t, Vexl_RemoveTreeNode, VexlHandle*, VexlProgram*)                                \
  X(uint32_t, Vexl_TreeNodeRelease, VexlProgram*)                                            \
  X(uint32_t, Vexl_GetTreeNodeCount, VexlHandle*, uint32_t*)                                 \
  X(uint32_t, Vexl_LoadByBuffer, VexlHandle*, const void*, uint32_t /*size*/)                \
  X(uint32_t, Vexl_GetTreeNode, VexlHandle*, uint32_t /*index*/, VexlProgram**)              \
  X(void, Vexl_TreeNodeDumpJsonFile, VexlProgram*, const char* /*path*/)                     \
  X(void, Vexl_SetControl, VexlHandle*, VexlControl, uint32_t /*value*/)                     \
  X(uint32_t, Vexl_SetHostPtr, VexlHandle*, VexlProgram*, VexlDirection, uint32_t /*index*/, \
    void*)                                                                                   \
  X(uint32_t, Vexl_GetProfiledOpSize, VexlHandle*, VexlProgram*, uint32_t* /*count*/)        \
  X(uint32_t, Vexl_GetProfiledOpNameSize, VexlHandle*, VexlProgram*, uint32_t* /*lengths*/)  \
  X(uint32_t, Vexl_GetProfiledOpResult, VexlHandle*, VexlProgram*, char** /*names*/,         \
    double* /*milliseconds*/)                                                                \
  X(uint32_t, Vexl_CheckDriverCompatibility, VexlHandle*, VexlProgram*)

// Only the stand-in for the library, in the folder host/vexl, has this function. It sets `size` to
// how many bytes a run reads or writes at a host pointer. With it, a network from a damaged file
// can be refused before it accesses memory that isn't its own.
#define QUIREN_VEXL_HOST_ENTRY_POINTS(X)                                               \
  X(uint32_t, Vexl_GetHostPtrSize, VexlHandle*, VexlProgram*, VexlDirection, uint32_t, \
    uint64_t* /*size*/)

#pragma GCC visibility push(default)
#define X(result, name, ...) extern "C" result name(__VA_ARGS__);
QUIREN_VEXL_ENTRY_POINTS(X)
QUIREN_VEXL_HOST_ENTRY_POINTS(X)
#undef X
#pragma GCC visibility pop

}  // namespace quiren::gpu
