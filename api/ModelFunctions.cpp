/*
 * Plain functions through which a caller builds a model: they create it, add operands and
 * operations, name its inputs and outputs, finish it and free it. All but QuirenModel_free run
 * their work as a lambda in CallExported and return a result code. Each lambda refuses null
 * pointers first, since the ModelBuilder methods leave that check to this layer. Operations, flags
 * and the report path are written straight into the model. Operations refer to operands by index,
 * so the order in which operands are added matters.
 */
#include "api/DeviceTable.h"
#include "api/InterfaceFrame.h"
#include "api/ModelBuilder.h"

using namespace quiren;

namespace {

// Copies the indexes, so the caller may reuse its array afterwards. A count of 3 copies indexes[0]
// to indexes[2], and 0 gives an empty vector.
std::vector<uint32_t> ToVector(uint32_t count, const uint32_t* indexes) {
  return {indexes, indexes + count};
}

// `flag` selects the member to set, so one body serves several settings. Callers pass their own
// __func__, because in here it would be "SetFlag".
int SetFlag(const char* function, QuirenModel* model, bool ModelBuilder::* flag, bool value) {
  return CallExported(function, [&] {
    if (!model) return QUIREN_UNEXPECTED_NULL;
    model->*flag = value;
    return QUIREN_NO_ERROR;
  });
}

}  // namespace

// The caller owns the new model until it passes it to QuirenModel_free. If memory for the object
// runs out, this form of new yields nullptr instead of throwing, and *model becomes null.
int QuirenModel_create(QuirenModel** model) {
  return CallExported(__func__, [&] {
    if (!model) return QUIREN_UNEXPECTED_NULL;
    *model = new (std::nothrow) QuirenModel;
    return *model ? QUIREN_NO_ERROR : QUIREN_OUT_OF_MEMORY;
  });
}

// Accepts nullptr, for which delete does nothing. ModelBuilder has no virtual destructor, so the
// model must be deleted as the QuirenModel that it was created as.
void QuirenModel_free(QuirenModel* model) {
  const TraceSection section(__func__);
  delete model;
}

int QuirenModel_finish(QuirenModel* model) {
  return CallExported(__func__, [&] { return model ? model->Finish() : QUIREN_UNEXPECTED_NULL; });
}

int QuirenModel_addOperand(QuirenModel* model, const QuirenOperandType* type) {
  return CallExported(
      __func__, [&] { return model && type ? model->AddOperand(*type) : QUIREN_UNEXPECTED_NULL; });
}

int QuirenModel_setOperandValue(QuirenModel* model, uint32_t index, const void* buffer,
                                size_t length) {
  return CallExported(__func__, [&] {
    // A null buffer is refused even if `length` is 0, unlike in
    // QuirenModel_setOperandExtensionData.
    if (!model || !buffer) return QUIREN_UNEXPECTED_NULL;
    return model->SetOperandValue(index, buffer, length);
  });
}

// The model doesn't own `value`: referencedModels holds plain pointers, so `value` must outlive
// their use.
int QuirenModel_setOperandValueFromModel(QuirenModel* model, uint32_t index,
                                         const QuirenModel* value) {
  return CallExported(__func__, [&] {
    if (!model || !value) {
      return RefuseNull("QuirenModel_setOperandValueFromModel passed a nullptr");
    }
    return model->SetOperandValueFromModel(index, *value);
  });
}

int QuirenModel_setOperandSymmPerChannelQuantParams(
    QuirenModel* model, uint32_t index, const QuirenSymmPerChannelQuantParams* channelQuant) {
  return CallExported(__func__, [&] {
    if (!model || !channelQuant) {
      return RefuseNull("QuirenModel_setOperandSymmPerChannelQuantParams passed a nullptr");
    }
    return model->SetOperandSymmPerChannelQuantParams(index, *channelQuant);
  });
}

int QuirenModel_setOperandExtensionData(QuirenModel* model, uint32_t index, const void* data,
                                        size_t length) {
  return CallExported(__func__, [&] {
    // Null data is valid with length 0, which means no data. Null with length 4, for example, is
    // refused.
    if (!model || (!data && length != 0)) {
      return RefuseNull("QuirenModel_setOperandExtensionData passed a nullptr");
    }
    return model->SetOperandExtensionData(index, data, length);
  });
}

int QuirenModel_addOperation(QuirenModel* model, int32_t type, uint32_t inputCount,
                             const uint32_t* inputs, uint32_t outputCount,
                             const uint32_t* outputs) {
  return CallExported(__func__, [&] {
    if (!model || !inputs || !outputs) return QUIREN_UNEXPECTED_NULL;
    // The record is complete before push_back, so running out of memory while copying the indexes
    // leaves the model as it was. Its position in `operations` is the index under which
    // QuerySupportedOperations reports on it.
    model->graph.operations.push_back(
        {type, ToVector(inputCount, inputs), ToVector(outputCount, outputs), {}, {}, {}});
    return QUIREN_NO_ERROR;
  });
}

// Adds an operation that a vendor defines and that is known by its name. If a plug-in of a device
// provides the operation, `device` must be that device. For operations on images, such as
// "qcv_GaussianBlur", it may be nullptr.
int QuirenModel_addOperationExtension(QuirenModel* model, const char* name, const char* vendor,
                                      const QuirenDevice* device, uint32_t inputCount,
                                      const uint32_t* inputs, uint32_t outputCount,
                                      const uint32_t* outputs) {
  return CallExported(__func__, [&] {
    if (!model || !name || !vendor || !inputs || !outputs) return QUIREN_UNEXPECTED_NULL;
    // Keeps the device's name, not the pointer. Without a device, deviceName stays empty.
    model->graph.operations.push_back({kNamedOperationType, ToVector(inputCount, inputs),
                                       ToVector(outputCount, outputs), name, vendor,
                                       device ? device->name : std::string()});
    return QUIREN_NO_ERROR;
  });
}

int QuirenModel_identifyInputsAndOutputs(QuirenModel* model, uint32_t inputCount,
                                         const uint32_t* inputs, uint32_t outputCount,
                                         const uint32_t* outputs) {
  return CallExported(__func__, [&] {
    if (!model || !inputs || !outputs) return QUIREN_UNEXPECTED_NULL;
    return model->IdentifyInputsAndOutputs(ToVector(inputCount, inputs),
                                           ToVector(outputCount, outputs));
  });
}

int QuirenModel_relaxComputationFloat32toFloat16(QuirenModel* model, bool allow) {
  return SetFlag(__func__, model, &ModelBuilder::relaxFloat32toFloat16, allow);
}

int QuirenModel_suppressInputConversion(QuirenModel* model, bool suppress) {
  return SetFlag(__func__, model, &ModelBuilder::suppressInputConversion, suppress);
}

int QuirenModel_suppressOutputConversion(QuirenModel* model, bool suppress) {
  return SetFlag(__func__, model, &ModelBuilder::suppressOutputConversion, suppress);
}

// The code holds only for this model, as the prefix is a position in its own extensionPrefixes.
// For the second name there and type 3, it is 2 * 65536 + 3 = 131075.
int QuirenModel_getExtensionOperandType(QuirenModel* model, const char* extensionName,
                                        uint16_t typeWithinExtension, int32_t* type) {
  return CallExported(__func__, [&] {
    if (!model || !extensionName || !type) {
      // The text names another function by mistake, but log texts don't change.
      return RefuseNull("QuirenDevice_getExtensionSupport passed a nullptr");
    }
    return model->GetExtensionType(extensionName, typeWithinExtension, *type);
  });
}

// Shares GetExtensionType with operand types, so both kinds use the same prefix for an extension.
int QuirenModel_getExtensionOperationType(QuirenModel* model, const char* extensionName,
                                          uint16_t typeWithinExtension, int32_t* type) {
  return CallExported(__func__, [&] {
    if (!model || !extensionName || !type) {
      return RefuseNull("QuirenModel_getExtensionOperationType passed a nullptr");
    }
    return model->GetExtensionType(extensionName, typeWithinExtension, *type);
  });
}

int QuirenDebug_setReportPath(QuirenModel* model, const char* path) {
  return CallExported(__func__, [&] {
    if (!model || !path) return RefuseNull("QuirenDebug_setReportPath passed a nullptr.");
    // An empty reportPath stands for the default folder, so it isn't accepted as a path here.
    if (!*path) {
      LogError("QuirenDebug_setReportPath passed an empty path");
      return QUIREN_BAD_DATA;
    }
    model->reportPath = path;
    return QUIREN_NO_ERROR;
  });
}
