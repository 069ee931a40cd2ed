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

// A binding is a place in the code that must be filled in later. Returns whether the number of a
// hardware semaphore goes there, and not an address.
bool IsSemaphore(const Binding& binding) {
  return binding.mAttrs.GetClass() == BindingAttrs::kSignals ||
         binding.mAttrs.GetClass() == BindingAttrs::kWaits;
}

// The command buffers that a semaphore connects, by their position in mCodeInfoTable.
struct Ends {
  size_t signaller = kNoBuffer;
  size_t waiter = kNoBuffer;
  auto operator<=>(const Ends&) const = default;
};

// Returns which command buffers each semaphore connects, by the id that the bindings give it.
std::map<uint64_t, Ends> FindSemaphores(const dla::CompiledResult& result) {
  std::map<uint64_t, Ends> semaphores;
  for (size_t i = 0; i < result.mCodeInfoTable.size(); ++i) {
    for (const Binding& binding : result.mCodeInfoTable[i].mBindings.mBindings) {
      if (binding.mAttrs.GetClass() == BindingAttrs::kSignals) {
        semaphores[binding.mObjId].signaller = i;
      } else if (binding.mAttrs.GetClass() == BindingAttrs::kWaits) {
        semaphores[binding.mObjId].waiter = i;
      }
    }
  }
  return semaphores;
}

}  // namespace

// Numbers the hardware semaphores by which the command buffers of a result wait for each other, and
// writes the numbers into the commands. The backend has left a binding for each place in the
// commands where such a number belongs.
bool BindHardwareSemaphores(dla::CompiledResult& result, MemoryManager& manager) {
  // Semaphores with the same ends share a number. The ends are the command buffer that signals the
  // semaphore, and the one that waits for it.
  const std::map<uint64_t, Ends> semaphores = FindSemaphores(result);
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
      if (IsSemaphore(binding)) binding.Apply(code, numbers.at(semaphores.at(binding.mObjId)));
    }
    std::erase_if(list.mBindings, IsSemaphore);
    list.MakeAllPending();  // updates the number of bindings that must still be applied
  }
  return true;
}

}  // namespace quiren::compiler
