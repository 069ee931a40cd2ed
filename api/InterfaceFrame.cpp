#include "api/InterfaceFrame.h"

#include <llvm/Support/ErrorHandling.h>

#include "common/DynamicLibrary.h"
#include "common/TuningKeys.h"
#include "runtime/ExecutionOptions.h"

namespace quiren {
namespace {

// The platform's functions that record in its trace when a section of the code begins and ends. If
// the platform lacks one of them, all are nullptr.
struct Tracer {
  bool (*isEnabled)() = nullptr;
  void (*beginSection)(const char* name) = nullptr;
  void (*endSection)() = nullptr;

  // Returns the functions of the platform's library. It is searched only once.
  static const Tracer& Get() {
    static const Tracer tracer = [] {
      const util::DynamicLibrary library(util::DynamicLibrary::Open("libandroid.so"));
      Tracer found;
      const auto find = [&library]<typename F>(F*& function, const char* name) {
        function = reinterpret_cast<F*>(library.GetSymbol(name, /*required=*/false));
        return function != nullptr;
      };
      const bool complete = find(found.isEnabled, "ATrace_isEnabled") &&
                            find(found.beginSection, "ATrace_beginSection") &&
                            find(found.endSection, "ATrace_endSection");
      return complete ? found : Tracer();
    }();
    return tracer;
  }
};

// When memory runs out, LLVM's containers call a handler. The default one ends the process. This
// one throws std::bad_alloc, as the standard containers do, and CallExported catches it.
[[maybe_unused]] const bool kContainersThrow = [] {
  llvm::install_bad_alloc_error_handler([](void*, const char*, bool) { throw std::bad_alloc(); });
  return true;
}();

}  // namespace

// Returns which details the log should have. On phones that are sold to users, whose system is a
// "user" build, it has none.
uint32_t& AdapterDebugLevel() {
  static uint32_t level = GetStringProperty("ro.build.type", "", "") == "user"
                              ? 0
                              : static_cast<uint32_t>(tuning::kAdapterSetDebugLevel.Get());
  return level;
}

TraceSection::TraceSection(const char* name) {
  const Tracer& tracer = Tracer::Get();
  if (tracer.isEnabled && tracer.isEnabled()) tracer.beginSection(name);
}

// Ends the section. Calls `endSection` even if tracing was off when the constructor ran, although
// no section has begun then.
TraceSection::~TraceSection() {
  if (const auto endSection = Tracer::Get().endSection) endSection();
}

QuirenResultCode RefuseNull(const char* text) {
  LogError("{}", text);
  return QUIREN_UNEXPECTED_NULL;
}

QuirenResultCode StatusToResultCode(uint32_t status) {
  const QuirenResultCode result = status & kStatusOutputTooSmall ? QUIREN_OUTPUT_INSUFFICIENT_SIZE
                                  : status & kStatusTimeout      ? QUIREN_MISSED_DEADLINE
                                                                 : QUIREN_OP_FAILED;
  if (IsDebugging(kDebugExecution)) LogInfo("Cause: {}, result: {}", status, int{result});
  return result;
}

}  // namespace quiren
