#include <algorithm>

#include "api/Compilation.h"
#include "api/InterfaceFrame.h"
#include "api/StoredNetwork.h"

using namespace quiren;

namespace {

// Returns whether a function that creates a compilation was given both `model` and `compilation`.
// Sets `*compilation` to nullptr, which is what the caller gets if the function fails.
bool HasPointers(const QuirenModel* model, QuirenCompilation** compilation) {
  if (compilation) *compilation = nullptr;
  return model && compilation;
}

QuirenResultCode Create(QuirenModel& model, DeviceSelection devices,
                        QuirenCompilation** compilation, bool forDebug = false) {
  *compilation = Compilation::Create(model, std::move(devices), forDebug).release();
  return *compilation ? QUIREN_NO_ERROR : QUIREN_BAD_STATE;
}

QuirenResultCode GetSupportedOperations(const QuirenModel& model, DeviceSelection devices,
                                        std::span<bool> supported) {
  const auto compilation = Compilation::Create(model, std::move(devices));
  if (!compilation) return QUIREN_BAD_STATE;
  const std::vector<bool> operations = compilation->GetSupportedOperations();
  std::copy_n(operations.begin(), std::min(operations.size(), supported.size()), supported.begin());
  return QUIREN_NO_ERROR;
}

// Changes a setting by calling `body`, and returns its result. `function` is the name of the
// exported function that the caller has called. If he has passed a null pointer to it,
// `hasArguments` is false, and the call is refused.
template <typename Body>
int ChangeSetting(const char* function, bool hasArguments, Body body) {
  return CallExported(function, [&]() -> QuirenResultCode {
    if (!hasArguments) return RefuseNull(fmt::format("{} passed a nullptr", function).c_str());
    return body();
  });
}

// Gets N, H, W and C of an input or output, with the padding that its accelerator needs.
// `function` is the name of the exported function that the caller has called.
int GetPaddedDimensions(const char* function, QuirenCompilation* compilation, bool isInput,
                        int32_t index, uint32_t* dimensions) {
  return CallExported(function, [&] {
    if (!compilation) {
      // The text is the same for inputs and outputs.
      return RefuseNull("QuirenCompilation_getInputOutputDimensions passed a nullptr");
    }
    if (!dimensions) return QUIREN_UNEXPECTED_NULL;
    Compilation::PaddedShape shape;
    const QuirenResultCode code = compilation->GetPaddedShape(isInput, index, shape);
    if (code == QUIREN_NO_ERROR) std::ranges::copy(shape.dimensions, dimensions);
    return code;
  });
}

// Gets the size in bytes of an input or output, with the padding that its accelerator needs.
// `function` is the name of the exported function that the caller has called.
int GetPaddedSize(const char* function, QuirenCompilation* compilation, bool isInput, int32_t index,
                  size_t* size) {
  return CallExported(function, [&] {
    if (!compilation) return RefuseNull("QuirenCompilation_getInputOutputSize passed a nullptr");
    if (!size) return QUIREN_UNEXPECTED_NULL;
    Compilation::PaddedShape shape;
    const QuirenResultCode code = compilation->GetPaddedShape(isInput, index, shape);
    if (code == QUIREN_NO_ERROR) *size = shape.size;
    return code;
  });
}

}  // namespace

int QuirenModel_getSupportedOperations(QuirenModel* model, bool* supported,
                                       uint32_t operationCount) {
  return CallExported(__func__, [&] {
    if (!model) return RefuseNull("QuirenModel_getSupportedOperations passed a nullptr.");
    if (!supported) return QUIREN_UNEXPECTED_NULL;
    return GetSupportedOperations(*model, {}, {supported, operationCount});
  });
}

// Tells for each operation of the model whether it can run on the chosen devices, so that a
// framework can run the others itself.
int QuirenModel_getSupportedOperationsForDevices(QuirenModel* model,
                                                 const QuirenDevice* const* devices,
                                                 uint32_t deviceCount, bool* supported) {
  return CallExported(__func__, [&] {
    if (!model || !supported) {
      return RefuseNull("QuirenModel_getSupportedOperationsForDevices passed a nullptr");
    }
    DeviceSelection selection;
    const QuirenResultCode code = SelectDevices(devices, deviceCount, selection);
    if (code != QUIREN_NO_ERROR) {
      LogError("QuirenModel_getSupportedOperationsForDevices failed with incorrect arguments");
      return code;
    }
    return GetSupportedOperations(*model, selection, {supported, model->graph.operations.size()});
  });
}

// Restores a compilation from bytes that QuirenCompilation_storeCompiledNetwork has written, and
// the model that belongs to it. The caller must release both.
int QuirenModel_restoreFromCompiledNetwork(QuirenModel** model, QuirenCompilation** compilation,
                                           const void* buffer, size_t size) {
  return CallExported(__func__, [&] {
    // If the function fails, the caller gets null pointers.
    if (model) *model = nullptr;
    if (compilation) *compilation = nullptr;
    if (!model || !compilation || !buffer || size == 0) {
      return RefuseNull("QuirenCompilation_restoreFromCompiledNetwork passed a nullptr.");
    }

    // Read the model, and make a compilation that has the stored settings and the compiled network.
    auto restoredModel = std::make_unique<QuirenModel>();
    const auto stored =
        ReadStoredNetwork({static_cast<const uint8_t*>(buffer), size}, *restoredModel);
    if (!stored) return QUIREN_BAD_DATA;
    auto restored = Compilation::Create(*restoredModel);
    if (!restored) return QUIREN_BAD_STATE;
    const QuirenResultCode code = restored->Restore(stored->settings, stored->network);
    if (code != QUIREN_NO_ERROR) return code;

    // From now on, both belong to the caller.
    *model = restoredModel.release();
    *compilation = restored.release();
    return QUIREN_NO_ERROR;
  });
}

int QuirenCompilation_create(QuirenModel* model, QuirenCompilation** compilation) {
  return CallExported(__func__, [&] {
    if (!HasPointers(model, compilation)) {
      return RefuseNull("QuirenCompilation_create passed a nullptr.");
    }
    return Create(*model, {}, compilation);
  });
}

// Creates a compilation that uses only the chosen devices, apart from EDMA, a copy engine, and the
// interpreter QVM, which serve all devices.
int QuirenCompilation_createForDevices(QuirenModel* model, const QuirenDevice* const* devices,
                                       uint32_t deviceCount, QuirenCompilation** compilation) {
  return CallExported(__func__, [&] {
    if (!HasPointers(model, compilation)) {
      return RefuseNull("QuirenCompilation_createForDevices passed a nullptr");
    }
    DeviceSelection selection;
    const QuirenResultCode code = SelectDevices(devices, deviceCount, selection);
    if (code != QUIREN_NO_ERROR) {
      LogError("QuirenCompilation_createForDevices failed with incorrect arguments");
      return code;
    }
    return Create(*model, std::move(selection), compilation);
  });
}

int QuirenCompilation_createForDebug(QuirenModel* model, QuirenCompilation** compilation) {
  return CallExported(__func__, [&] {
    if (!HasPointers(model, compilation)) {
      return RefuseNull("QuirenCompilation_create passed a nullptr.");
    }
    return Create(*model, {}, compilation, /*forDebug=*/true);
  });
}

void QuirenCompilation_free(QuirenCompilation* compilation) {
  const TraceSection section(__func__);
  delete compilation;
}

int QuirenCompilation_finish(QuirenCompilation* compilation) {
  return CallExported(__func__, [&] {
    if (!compilation) return RefuseNull("QuirenCompilation_finish passed a nullptr.");
    return compilation->Finish();
  });
}

int QuirenCompilation_setCaching(QuirenCompilation* compilation, const char* cacheDir,
                                 const uint8_t* token) {
  return ChangeSetting(__func__, compilation && cacheDir && token, [&] {
    CacheToken copy;
    std::copy_n(token, copy.size(), copy.begin());
    return compilation->SetCaching(cacheDir, copy);
  });
}

int QuirenCompilation_setPreference(QuirenCompilation* compilation, int32_t preference) {
  return ChangeSetting(__func__, compilation,
                       [&] { return compilation->SetPreference(preference); });
}

int QuirenCompilation_setPriority(QuirenCompilation* compilation, int32_t priority) {
  return ChangeSetting(__func__, compilation, [&] { return compilation->SetPriority(priority); });
}

int QuirenCompilation_setL1MemorySizeKb(QuirenCompilation* compilation, uint32_t sizeKb) {
  return ChangeSetting(__func__, compilation,
                       [&] { return compilation->SetL1MemorySizeKb(sizeKb); });
}

int QuirenCompilation_setOptimizationHint(QuirenCompilation* compilation, uint32_t hint) {
  return ChangeSetting(__func__, compilation,
                       [&] { return compilation->SetOptimizationHint(hint); });
}

int QuirenCompilation_setOptimizationString(QuirenCompilation* compilation, const char* options) {
  return ChangeSetting(__func__, compilation && options,
                       [&] { return compilation->AddOptimizationString(options); });
}

int QuirenCompilation_setTrimIOAlignment(QuirenCompilation* compilation, bool enable) {
  return ChangeSetting(__func__, compilation, [&] {
    compilation->SetTrimIOAlignment(enable);
    return QUIREN_NO_ERROR;
  });
}

int QuirenCompilation_setSWDilatedConv(QuirenCompilation* compilation, bool enable) {
  return ChangeSetting(__func__, compilation, [&] {
    compilation->SetSWDilatedConv(enable);
    return QUIREN_NO_ERROR;
  });
}

int QuirenCompilation_getInputPaddedDimensions(QuirenCompilation* compilation, int32_t index,
                                               uint32_t* dimensions) {
  return GetPaddedDimensions(__func__, compilation, /*isInput=*/true, index, dimensions);
}

int QuirenCompilation_getOutputPaddedDimensions(QuirenCompilation* compilation, int32_t index,
                                                uint32_t* dimensions) {
  return GetPaddedDimensions(__func__, compilation, /*isInput=*/false, index, dimensions);
}

int QuirenCompilation_getInputPaddedSize(QuirenCompilation* compilation, int32_t index,
                                         size_t* size) {
  return GetPaddedSize(__func__, compilation, /*isInput=*/true, index, size);
}

int QuirenCompilation_getOutputPaddedSize(QuirenCompilation* compilation, int32_t index,
                                          size_t* size) {
  return GetPaddedSize(__func__, compilation, /*isInput=*/false, index, size);
}

int QuirenCompilation_getCompiledNetworkSize(QuirenCompilation* compilation, size_t* size) {
  return CallExported(__func__, [&] {
    if (!compilation || !size) {
      return RefuseNull("QuirenCompilation_getCompiledNetworkSize passed a nullptr.");
    }
    return compilation->GetCompiledNetworkSize(*size);
  });
}

int QuirenCompilation_storeCompiledNetwork(QuirenCompilation* compilation, void* buffer,
                                           size_t size) {
  return CallExported(__func__, [&] {
    if (!compilation || !buffer) {
      return RefuseNull("QuirenCompilation_getCompiledNetwork passed a nullptr.");
    }
    return compilation->StoreCompiledNetwork({static_cast<uint8_t*>(buffer), size});
  });
}
