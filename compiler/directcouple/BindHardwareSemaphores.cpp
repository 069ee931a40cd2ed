#include "compiler/directcouple/BindHardwareSemaphores.h"

#include <map>

#include "common/Log.h"
#include "qir/serialization/CompiledResult.h"
#include "runtime/MemoryManager.h"

namespace quiren::compiler {

using dla::Binding;
using dla::BindingAttrs;

namespace {

constexpr size_t kNoBuffer = SIZE_MAX;

// Whether the binding tells where the number of a semaphore goes in the code, not an address.
bool IsSemaphore(const Binding& binding) {
  return binding.mAttrs.GetClass() == BindingAttrs::kSignals ||
         binding.mAttrs.GetClass() == BindingAttrs::kWaits;
}

}  // namespace

bool BindHardwareSemaphores(dla::CompiledResult& result, MemoryManager& manager) {
  // The command buffers that a semaphore connects, by their position in mCodeInfoTable.
  struct Ends {
    size_t signaller = kNoBuffer, waiter = kNoBuffer;
    auto operator<=>(const Ends&) const = default;
  };
  std::map<uint64_t, Ends> semaphores;  // by the id that the bindings give them
  for (size_t i = 0; i < result.mCodeInfoTable.size(); ++i) {
    for (const Binding& binding : result.mCodeInfoTable[i].mBindings.mBindings) {
      if (!IsSemaphore(binding)) continue;
      Ends& ends = semaphores[binding.mObjId];
      (binding.mAttrs.GetClass() == BindingAttrs::kWaits ? ends.waiter : ends.signaller) = i;
    }
  }

  // One number for each pair of buffers.
  std::map<Ends, uint32_t> numbers;
  for (const auto& [id, ends] : semaphores) {
    if (ends.signaller == kNoBuffer || ends.waiter == kNoBuffer) {
      LogError("Nothing {} the hardware semaphore {}",
               ends.signaller == kNoBuffer ? "signals" : "waits for", id);
      return false;
    }
    numbers.try_emplace(ends, numbers.size());
  }

  // Write the numbers into the code and remove the bindings, which the runtime needn't apply then.
  for (size_t i = 0; i < result.mCodeInfoTable.size(); ++i) {
    dla::BindingList& list = result.mCodeInfoTable[i].mBindings;
    if (llvm::none_of(list.mBindings, IsSemaphore)) continue;
    uint8_t* code =
        result.GetCodeHostAddress([&](uint64_t handle) { return manager.GetHostPtr(handle); }, i);
    for (const Binding& binding : list.mBindings) {
      if (IsSemaphore(binding)) binding.Apply(code, numbers[semaphores[binding.mObjId]]);
    }
    std::erase_if(list.mBindings, IsSemaphore);
    list.MakeAllPending();
  }
  return true;
}

}  // namespace quiren::compiler
