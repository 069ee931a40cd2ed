// The command-list library: it records what the GPU is told to do, and does it again.
//
//   stream ─► program kRoot ─► programs kInit, kExecute, kEnd
//
// A stream is what is stored. Loading one adds its root to the tree of a handle.
#pragma once

#include <cstdint>

namespace quiren::gpu {

struct VexlHandle;
struct VexlStream;
struct VexlProgram;

// Of a program, and of the run that replays it.
enum class VexlPhase : uint32_t { kInit = 1, kExecute = 2, kEnd = 4, kRoot = 0xFFFF };
enum class VexlControl : uint32_t { kPerOpProfile = 1, kClFinish = 2, kClProfile = 3 };
enum class VexlDirection : uint32_t { kInput = 1, kOutput = 2 };

// X(result, name, arguments...) in the order in which they are looked up. Numbers that come back
// are 0 for success, pointers null for a failure.
//
// QJStream_SaveToBuffer hands out memory that the caller frees. Recorded commands go to the program
// on top of the stack. QJProgram_AttachInputTensor says which of the recorded addresses is input
// `index`; Vexl_SetHostPtr then puts another in its place. Vexl_LoadByBuffer keeps nothing of the
// bytes it is given.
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

// Only the library of the host layer has this one: how many bytes a run reads or writes at a host
// pointer. Networks come back from files, so that has to be known before they run.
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
