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

// Returns the paths of the plug-ins in a folder. Logs an error if there are none, or too many.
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

// Tells whether only root or this user can have written the file. An environment variable can name
// any folder, and another user's code mustn't run in this process.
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

// Adds the operation of a plug-in to the registry, or logs why it can't be used.
void LoadPlugin(const std::string& path, CustomOpRegistry& registry) {
  const auto skip = [&](const char* problem) {
    const char* error = dlerror();
    LogError("{} {}, skipping. dlerror = {}", problem, path, error ? error : "");
  };
  if (!IsTrusted(path)) {
    return LogError("{} is no file that only its owner, root or this user, can write, skipping.",
                    path);
  }
  const auto library = util::DynamicLibrary::Open(path);
  if (!library) return skip("Cannot open");
  const auto getInfo =
      reinterpret_cast<decltype(&getCustomOPInfo)>(dlsym(library.get(), "getCustomOPInfo"));
  if (!getInfo) return skip("Cannot find getCustomOPInfo in");

  // The functions that `info` points to stay callable without `library`: see DynamicLibrary.
  CustomOpInfo info = {};
  getInfo(&info);
  if (!IsValid(info)) return;
  registry[std::string(info.opName) + info.vendorName] = info;
  LogInfo("Found {} by {} in {}.", info.opName, info.vendorName, path);
}

// Returns the CustomOpDataType for the elements of a tensor, or for a scalar if the shape has no
// dimensions. Logs an error if there is no such code.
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
    if (code.tensor == code.scalar) {
      LogError("{} scalar is not supported in VPUCustomOP.", GetBaseTypeName(shape.type));
    }
    return code.scalar;
  }
  LogError("Unknown data type which is not supported in VPUCustomOP.");
  return 0;
}

// Describes a tensor to a plug-in. `location` is that of a tensor that isn't constant.
CustomOpTensorDesc MakeCustomOpTensorDesc(const Tensor& tensor, CustomOpLocation location) {
  const Shape& shape = tensor.shape;
  CustomOpTensorDesc desc = {};
  desc.dataType = GetTypeCode(shape);
  desc.rank = shape.GetRank();
  std::copy_n(shape.begin(), std::min<size_t>(desc.rank, std::size(desc.dims)), desc.dims);

  // dims[0], dims[0] * dims[1] and so on, without the last dimension, unless it is the only one.
  uint32_t product = 1;
  for (uint32_t i = 0; i < std::size(desc.dimProducts) && (i == 0 || i + 1 < desc.rank); ++i) {
    desc.dimProducts[i] = product *= desc.dims[i];
  }

  desc.location = location;
  if (desc.dataType == CUSTOM_OP_TENSOR_UINT8) {
    desc.scale = shape.GetScale();
    desc.zeroPoint = shape.GetZeroPoint();
  }

  const Constant* constant = AsConstant(&tensor);
  if (!constant) return desc;
  desc.location = desc.rank > 0 ? CUSTOM_OP_CONSTANT_TENSOR : CUSTOM_OP_CONSTANT_SCALAR;
  if (desc.rank > 0) {
    desc.data.tensor = constant->data;
  } else if (constant->data) {
    uint32_t bits = 0;
    std::memcpy(&bits, constant->data, std::min<size_t>(constant->size, sizeof bits));
    if (desc.dataType == CUSTOM_OP_FLOAT16) {
      desc.data.real = Float16::ToFloat(bits);
    } else {
      desc.data.integer = bits;
    }
  }
  return desc;
}

}  // namespace

CustomOpRegistry LoadCustomOps(const std::string& folder) {
  CustomOpRegistry registry;
  for (const std::string& path : FindPlugins(folder)) LoadPlugin(path, registry);
  return registry;
}

const CustomOpInfo* FindCustomOp(const std::string& opName, const std::string& vendorName) {
  static const CustomOpRegistry registry = LoadCustomOps(tuning::kVpuCustomLibraryPath.Get());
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
