#include "proprietary/backends/vpu/CustomOps.h"

#include <dlfcn.h>
#include <glob.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "common/DynamicLibrary.h"
#include "common/Log.h"
#include "common/TuningKeys.h"
#include "qir/Float16.h"
#include "quiren/proprietary/vpu/CommandRecord.h"

namespace quiren::vpu {

using namespace qir;

namespace {

constexpr size_t kMaxPlugins = 256;

// These layouts mustn't change, because plug-ins can be built with an older or newer version of
// their header.
static_assert(sizeof(CustomOpTensorDesc) == (sizeof(void*) == 8 ? 64 : 56));
static_assert(sizeof(CustomOpInfo) == (sizeof(void*) == 8 ? 40 : 20));

// Returns the paths of the plug-ins in a folder: all files whose name matches the pattern below. If
// there are none or too many, or if the search fails, logs an error and returns an empty list.
std::vector<std::string> FindPlugins(const std::string& folder) {
  const std::string pattern = folder + "/libtarnivelle_axu_custom_op_*.so";
  glob_t found = {};
  const int error = glob(pattern.c_str(), 0, nullptr, &found);
  std::vector<std::string> paths;
  if (error == GLOB_NOMATCH) {
    LogError("Glob didn't find file matching glob pattern {}", pattern);
  } else if (error != 0) {
    LogError("Error when performing glob {}",
             error == GLOB_NOSPACE ? "(GLOB_NOSPACE)" : "(GLOB_ABORTED)");
  } else if (found.gl_pathc > kMaxPlugins) {
    LogError("Max number of custom op allowed is {}, skip register custom ops.", kMaxPlugins);
  } else {
    paths.assign(found.gl_pathv, found.gl_pathv + found.gl_pathc);
  }
  globfree(&found);
  return paths;
}

// Returns whether this is a file that belongs to root or to this user, and that no other user can
// write. An environment variable can name any folder, and another user's code mustn't run in this
// process.
bool IsTrusted(const std::string& path) {
  struct stat status;
  return stat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode) &&
         (status.st_uid == 0 || status.st_uid == geteuid()) &&
         (status.st_mode & (S_IWGRP | S_IWOTH)) == 0;
}

// Returns false, and logs an error, if a plug-in gave no name or function, or too large a size.
bool IsValid(const CustomOpInfo& info) {
  const char* fault = !info.opName                                        ? "opName is NULL"
                      : !info.vendorName                                  ? "vendorName is NULL"
                      : info.paramsSize > sizeof(CustomOperation::params) ? "paramsSize too big"
                      : !info.isSupported                                 ? "isSupported is NULL"
                      : !info.kernelSetup                                 ? "kernelSetup is NULL"
                                                                          : nullptr;
  if (fault) LogError("Bad custom OP info: {}, skipping.", fault);
  return !fault;
}

// Loads a plug-in, and adds its operation to the registry. Logs an error if the plug-in can't be
// used.
void LoadPlugin(const std::string& path, CustomOpRegistry& registry) {
  // Loading a plug-in runs its code in this process. So the file must belong to root or to this
  // user, and other users mustn't be able to change it.
  if (!IsTrusted(path)) {
    LogError("{} is no file that only its owner, root or this user, can write, skipping.", path);
    return;
  }

  const auto logLoadError = [&](const char* problem) {
    const char* error = dlerror();
    LogError("{} {}, skipping. dlerror = {}", problem, path, error ? error : "");
  };
  const auto library = util::DynamicLibrary::Open(path);
  if (!library) return logLoadError("Cannot open");

  // Each plug-in exports the function getCustomOPInfo(), which describes its operation.
  const auto getInfo =
      reinterpret_cast<decltype(&getCustomOPInfo)>(dlsym(library.get(), "getCustomOPInfo"));
  if (!getInfo) return logLoadError("Cannot find getCustomOPInfo in");

  // `info` points to functions of the plug-in. They can still be called after `library` is
  // destroyed: see DynamicLibrary.
  CustomOpInfo info = {};
  getInfo(&info);
  if (!IsValid(info)) return;
  registry[std::string(info.opName) + info.vendorName] = info;
  LogInfo("Found {} by {} in {}.", info.opName, info.vendorName, path);
}

// Returns the CustomOpDataType by which plug-ins know the type of a tensor. Some types have a
// second code for scalars, that is, for shapes without dimensions. For a scalar whose type has no
// such code, logs an error and returns the code for tensors. For a type without any code, logs an
// error and returns 0, although this is also the valid code of a Float32 scalar.
uint32_t GetTypeCode(const Shape& shape) {
  constexpr struct {
    DataType type;
    CustomOpDataType tensor, scalar;
  } kCodes[] = {
      {DataType::Float32, CUSTOM_OP_TENSOR_FLOAT32, CUSTOM_OP_FLOAT32},
      {DataType::Int32, CUSTOM_OP_TENSOR_INT32, CUSTOM_OP_INT32},
      {DataType::UInt32, CUSTOM_OP_TENSOR_UINT32, CUSTOM_OP_UINT32},
      {DataType::Float16, CUSTOM_OP_TENSOR_FLOAT16, CUSTOM_OP_FLOAT16},
      {DataType::Boolean, CUSTOM_OP_TENSOR_BOOL, CUSTOM_OP_BOOL},
      // Scalars of these types have no code of their own.
      {DataType::UInt8, CUSTOM_OP_TENSOR_UINT8, CUSTOM_OP_TENSOR_UINT8},
      {DataType::Int8, CUSTOM_OP_TENSOR_INT8, CUSTOM_OP_TENSOR_INT8},
      {DataType::UInt16, CUSTOM_OP_TENSOR_UINT16, CUSTOM_OP_TENSOR_UINT16},
      {DataType::Int16, CUSTOM_OP_TENSOR_INT16, CUSTOM_OP_TENSOR_INT16},
  };

  for (const auto& code : kCodes) {
    if (code.type != BaseType(shape.type)) continue;
    if (shape.GetRank() > 0) return code.tensor;
    const bool hasCodeForScalars = code.scalar != code.tensor;
    if (!hasCodeForScalars) {
      LogError("{} scalar is not supported in VPUCustomOP.", GetBaseTypeName(shape.type));
    }
    return code.scalar;
  }
  LogError("Unknown data type which is not supported in VPUCustomOP.");
  return 0;
}

// Writes the extents of a tensor, and products of these extents, into the description that a
// plug-in gets. Product i is that of the extents from 0 to i. There is a product for each axis but
// the last one. A tensor with a single axis has one product, its extent.
void SetExtents(const Shape& shape, CustomOpTensorDesc& desc) {
  desc.rank = shape.GetRank();
  std::copy_n(shape.begin(), std::min<size_t>(desc.rank, std::size(desc.dims)), desc.dims);

  const size_t productCount = desc.rank > 2 ? desc.rank - 1 : 1;
  uint32_t product = 1;
  for (size_t i = 0; i < std::min(productCount, std::size(desc.dimProducts)); ++i) {
    product *= desc.dims[i];
    desc.dimProducts[i] = product;
  }
}

// Writes the value of a constant scalar into its description. Plug-ins read floats from `data.real`
// and integers from `data.integer`.
void SetScalar(const Constant& constant, CustomOpTensorDesc& desc) {
  if (!constant.data) return;
  uint32_t bits = 0;
  std::memcpy(&bits, constant.data, std::min<size_t>(constant.size, sizeof bits));
  if (desc.dataType == CUSTOM_OP_FLOAT16) {
    desc.data.real = Float16::ToFloat(bits);
  } else if (desc.dataType == CUSTOM_OP_FLOAT32) {
    std::memcpy(&desc.data.real, &bits, sizeof bits);
  } else {
    desc.data.integer = bits;
  }
}

// Writes the data of a constant into its description, so that the plug-in can read it: that of a
// tensor by its address, that of a scalar by its value.
void SetConstantData(const Constant& constant, CustomOpTensorDesc& desc) {
  const bool isScalar = desc.rank == 0;
  if (isScalar) {
    desc.location = CUSTOM_OP_CONSTANT_SCALAR;
    SetScalar(constant, desc);
  } else {
    desc.location = CUSTOM_OP_CONSTANT_TENSOR;
    desc.data.tensor = constant.data;
  }
}

// Returns the description of a tensor that a plug-in gets: among others its type, its extents and,
// if it is constant, its data. `location` tells whether a tensor that isn't constant is an input or
// an output.
CustomOpTensorDesc MakeCustomOpTensorDesc(const Tensor& tensor, CustomOpLocation location) {
  const Shape& shape = tensor.shape;
  CustomOpTensorDesc desc = {};
  desc.dataType = GetTypeCode(shape);
  SetExtents(shape, desc);
  desc.location = location;

  // Plug-ins learn how elements are quantised only for UInt8. Their interface promises a scale and
  // a zero point of 0 for all other types, also for Int8.
  if (desc.dataType == CUSTOM_OP_TENSOR_UINT8) {
    desc.scale = shape.GetScale();
    desc.zeroPoint = shape.GetZeroPoint();
  }
  if (const Constant* constant = AsConstant(&tensor)) SetConstantData(*constant, desc);
  return desc;
}

}  // namespace

CustomOpRegistry LoadCustomOps(const std::string& folder) {
  CustomOpRegistry registry;
  for (const std::string& path : FindPlugins(folder)) LoadPlugin(path, registry);
  return registry;
}

const CustomOpInfo* FindCustomOp(const std::string& opName, const std::string& vendorName) {
  // Never destroyed, since other threads may still compile while the process ends.
  static const auto& registry =
      *new CustomOpRegistry(LoadCustomOps(tuning::kVpuCustomLibraryPath.Get()));
  const auto found = registry.find(opName + vendorName);
  return found == registry.end() ? nullptr : &found->second;
}

std::vector<CustomOpTensorDesc> MakeCustomOpInputDescs(const Layer& layer) {
  std::vector<CustomOpTensorDesc> descs;
  for (const Tensor* input : layer.GetInputTensors()) {
    descs.push_back(MakeCustomOpTensorDesc(*input, CUSTOM_OP_INPUT));
  }
  return descs;
}

std::vector<CustomOpTensorDesc> MakeCustomOpOutputDescs(const Layer& layer) {
  return {MakeCustomOpTensorDesc(*layer.GetOutput(), CUSTOM_OP_OUTPUT)};
}

}  // namespace quiren::vpu
