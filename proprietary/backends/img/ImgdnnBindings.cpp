#include "proprietary/backends/img/ImgdnnBindings.h"

#include <dlfcn.h>

#include <iterator>

#include "common/Log.h"
#include "common/Platform.h"

namespace quiren::img {
namespace {

constexpr char kLibraryName[] = "libIMGDNN.so";
// The name that is tried if the library can't be opened as kLibraryName. It isn't known which
// machines need this.
constexpr char kOtherLibraryName[] = "libIMGDNN.s";

enum AndroidPriority { kInfo = 4, kWarning = 5, kError = 6 };

template <typename... Args>
void Log(AndroidPriority priority, fmt::format_string<Args...> format, Args&&... args) {
  const std::string text = fmt::format(format, std::forward<Args>(args)...);
  __android_log_write(priority, "imgdnn", text.c_str());
}

// Logs that the GPU vendor's library has been loaded. There have always been two messages for that.
// They name kLibraryName, even if the library was loaded as kOtherLibraryName.
void LogSuccess() {
  Log(kInfo, "Host library '{}' loaded", kLibraryName);
  Log(kInfo, "IMGDNN Dynamic Bindings: Successfully loaded library {}\n", kLibraryName);
}

// Logs that the GPU vendor's library can't be loaded. The error that dlerror() returns is that of
// the last attempt, which was to open kOtherLibraryName.
void LogFailure() {
  if (const char* error = dlerror()) {
    Log(kError, "Could not load host library '{}'", kLibraryName);
    Log(kError, "dlopen failed with error '{}'", error);
  }
  Log(kError, "IMGDNN Dynamic Bindings: Failed to open library {}\n", kLibraryName);
}

// Loads the GPU vendor's library, which can have one of two names. Returns an empty library and
// logs an error if neither can be loaded.
util::DynamicLibrary Load() {
  util::DynamicLibrary library(util::DynamicLibrary::Open(kLibraryName));
  if (!library) library.Reset(util::DynamicLibrary::Open(kOtherLibraryName));
  if (library) {
    LogSuccess();
  } else {
    LogFailure();
  }
  return library;
}

void* LoadFunction(const util::DynamicLibrary& library, const char* name) {
  void* symbol = library.GetSymbol(name, /*required=*/false);
  if (!symbol) {
    Log(kWarning, "Failed to load function [{}] from library '{}'.\n", name, kLibraryName);
  }
  return symbol;
}

const char* GetName(ReportSeverity severity) {
  constexpr const char* kNames[] = {"IMGDNN_REPORT_VERBOSE", "IMGDNN_REPORT_INFO",
                                    "IMGDNN_REPORT_WARNING", "IMGDNN_REPORT_ERROR"};
  const auto i = static_cast<uint32_t>(severity);
  return i < std::size(kNames) ? kNames[i] : "UNKNOWN";
}

const char* GetName(Error error) {
  constexpr const char* kNames[] = {"IMGDNN_SUCCESS",        "IMGDNN_FAILURE",
                                    "IMGDNN_INVALID_DEVICE", "IMGDNN_INVALID_CONTEXT",
                                    "IMGDNN_INVALID_VALUE",  "IMGDNN_INVALID_OPERATION",
                                    "IMGDNN_OUT_OF_MEMORY",  "IMGDNN_UNSUPPORTED"};
  const auto i = static_cast<uint32_t>(error);
  return i < std::size(kNames) ? kNames[i] : "UNKNOWN";
}

// Writes a message of the library to the log, with the names of the tensors that it is about. The
// library calls this function.
void LogReport(ReportSeverity severity, const char* const* tensorNames, uint32_t tensorCount,
               Error error, const char* message) {
  std::string text = fmt::format("IMGDNN callback reported. Severity:{}  Code: {}",
                                 GetName(severity), GetName(error));
  text += "Affected tensors: \n";
  for (uint32_t i = 0; i < tensorCount; ++i) text += fmt::format(" - {}\n", tensorNames[i]);
  text += fmt::format("Message: \n{}\n", message);
  const bool isError = severity == ReportSeverity::kError;
  Log(isError ? kError : severity == ReportSeverity::kWarning ? kWarning : kInfo, "{}", text);
}

}  // namespace

ImgdnnBindings::ImgdnnBindings(const util::DynamicLibrary& library)
    : isLoaded(static_cast<bool>(library)) {
#define CALLED(result, name, ...)                    \
  if (void* symbol = LoadFunction(library, #name)) { \
    name = reinterpret_cast<decltype(name)>(symbol); \
  }
#define UNUSED(name) LoadFunction(library, #name);
#include "quiren/proprietary/img/EntryPoints.def"
}

const ImgdnnBindings& ImgdnnBindings::Get() {
  static const ImgdnnBindings bindings(Load());
  return bindings;
}

// Opens the first GPU that the library finds. `handle`, the library's context for the GPU, stays 0
// if there is no GPU, or if it can't be opened.
ImgdnnContext::ImgdnnContext() {
  constexpr uint32_t kGpu = 3;  // a type of device
  const ImgdnnBindings& library = ImgdnnBindings::Get();
  // `device` has room for one GPU, so the library is asked for one at most.
  uint32_t count = 0;
  if (library.imgdnnGetDevices(kGpu, /*capacity=*/1, &device, &count) != Error::kSuccess) return;
  // This isn't an error, but it has always been logged as one.
  LogError("IMGDnn::init<178>>>> Number of devices found:{}", count);
  if (count == 0) return;
  Error error = Error::kSuccess;
  const Handle context = library.imgdnnCreateContext(count, &device, /*flags=*/0, &error);
  if (error != Error::kSuccess) return;
  handle = ImgdnnHandle(context, library.imgdnnContextDestroy);
  library.imgdnnSetErrorHandler(LogReport);
}

}  // namespace quiren::img
