#include "api/InterfaceFrame.h"

using namespace quiren;

// None of these is built yet.

int QuirenExecution_create(QuirenCompilation*, QuirenExecution**) {
  return RefuseUnbuilt(__func__);
}
void QuirenExecution_free(QuirenExecution*) {}
int QuirenExecution_setInput(QuirenExecution*, int32_t, const QuirenOperandType*, const void*,
                             size_t) {
  return RefuseUnbuilt(__func__);
}
int QuirenExecution_setOutput(QuirenExecution*, int32_t, const QuirenOperandType*, void*, size_t) {
  return RefuseUnbuilt(__func__);
}
int QuirenExecution_setInputFromMemory(QuirenExecution*, uint32_t, const QuirenOperandType*,
                                       const QuirenMemory*, size_t, size_t) {
  return RefuseUnbuilt(__func__);
}
int QuirenExecution_setOutputFromMemory(QuirenExecution*, uint32_t, const QuirenOperandType*,
                                        const QuirenMemory*, size_t, size_t) {
  return RefuseUnbuilt(__func__);
}
int QuirenExecution_compute(QuirenExecution*) { return RefuseUnbuilt(__func__); }
int QuirenExecution_startComputeWithDependencies(QuirenExecution*, const QuirenEvent* const*,
                                                 uint32_t, uint64_t, QuirenEvent**) {
  return RefuseUnbuilt(__func__);
}
int QuirenExecution_setLoopTimeout(QuirenExecution*, uint64_t) { return RefuseUnbuilt(__func__); }
int QuirenExecution_setBoostHint(QuirenExecution*, uint8_t) { return RefuseUnbuilt(__func__); }
int QuirenExecution_getOutputOperandRank(QuirenExecution*, int32_t, uint32_t*) {
  return RefuseUnbuilt(__func__);
}
int QuirenExecution_getOutputOperandDimensions(QuirenExecution*, int32_t, uint32_t*) {
  return RefuseUnbuilt(__func__);
}
int QuirenMemory_createFromFd(size_t, int32_t, int32_t, size_t, QuirenMemory**) {
  return RefuseUnbuilt(__func__);
}
int QuirenMemory_createFromAHardwareBuffer(const AHardwareBuffer*, QuirenMemory**) {
  return RefuseUnbuilt(__func__);
}
void QuirenMemory_free(QuirenMemory*) {}
int QuirenEvent_createFromSyncFenceFd(int32_t, QuirenEvent**) { return RefuseUnbuilt(__func__); }
int QuirenEvent_getSyncFenceFd(const QuirenEvent*, int32_t*) { return RefuseUnbuilt(__func__); }
int QuirenEvent_wait(QuirenEvent*) { return RefuseUnbuilt(__func__); }
void QuirenEvent_free(QuirenEvent*) {}
