#include "api/InterfaceFrame.h"

using namespace quiren;

// None of these is built yet.

int QuirenModel_getSupportedOperations(QuirenModel*, bool*, uint32_t) {
  return RefuseUnbuilt(__func__);
}
int QuirenModel_getSupportedOperationsForDevices(QuirenModel*, const QuirenDevice* const*, uint32_t,
                                                 bool*) {
  return RefuseUnbuilt(__func__);
}
int QuirenModel_restoreFromCompiledNetwork(QuirenModel**, QuirenCompilation**, const void*,
                                           size_t) {
  return RefuseUnbuilt(__func__);
}
int QuirenCompilation_create(QuirenModel*, QuirenCompilation**) { return RefuseUnbuilt(__func__); }
int QuirenCompilation_createForDevices(QuirenModel*, const QuirenDevice* const*, uint32_t,
                                       QuirenCompilation**) {
  return RefuseUnbuilt(__func__);
}
int QuirenCompilation_createForDebug(QuirenModel*, QuirenCompilation**) {
  return RefuseUnbuilt(__func__);
}
void QuirenCompilation_free(QuirenCompilation*) {}
int QuirenCompilation_finish(QuirenCompilation*) { return RefuseUnbuilt(__func__); }
int QuirenCompilation_setCaching(QuirenCompilation*, const char*, const uint8_t*) {
  return RefuseUnbuilt(__func__);
}
int QuirenCompilation_setPreference(QuirenCompilation*, int32_t) { return RefuseUnbuilt(__func__); }
int QuirenCompilation_setPriority(QuirenCompilation*, int32_t) { return RefuseUnbuilt(__func__); }
int QuirenCompilation_setL1MemorySizeKb(QuirenCompilation*, uint32_t) {
  return RefuseUnbuilt(__func__);
}
int QuirenCompilation_setOptimizationHint(QuirenCompilation*, uint32_t) {
  return RefuseUnbuilt(__func__);
}
int QuirenCompilation_setOptimizationString(QuirenCompilation*, const char*) {
  return RefuseUnbuilt(__func__);
}
int QuirenCompilation_setTrimIOAlignment(QuirenCompilation*, bool) {
  return RefuseUnbuilt(__func__);
}
int QuirenCompilation_setSWDilatedConv(QuirenCompilation*, bool) { return RefuseUnbuilt(__func__); }
int QuirenCompilation_getInputPaddedDimensions(QuirenCompilation*, int32_t, uint32_t*) {
  return RefuseUnbuilt(__func__);
}
int QuirenCompilation_getOutputPaddedDimensions(QuirenCompilation*, int32_t, uint32_t*) {
  return RefuseUnbuilt(__func__);
}
int QuirenCompilation_getInputPaddedSize(QuirenCompilation*, int32_t, size_t*) {
  return RefuseUnbuilt(__func__);
}
int QuirenCompilation_getOutputPaddedSize(QuirenCompilation*, int32_t, size_t*) {
  return RefuseUnbuilt(__func__);
}
int QuirenCompilation_getCompiledNetworkSize(QuirenCompilation*, size_t*) {
  return RefuseUnbuilt(__func__);
}
int QuirenCompilation_storeCompiledNetwork(QuirenCompilation*, void*, size_t) {
  return RefuseUnbuilt(__func__);
}
