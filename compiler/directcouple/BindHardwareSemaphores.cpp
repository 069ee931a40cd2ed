#include "compiler/directcouple/BindHardwareSemaphores.h"

#include <map>
#include <optional>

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

// Returns for each semaphore which command buffers it connects. The key is the semaphore's id in
// the bindings.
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

// Chooses a number for each semaphore, and returns the numbers. The key is the semaphore's id in
// the bindings. Semaphores share a number if they connect the same command buffers in the same
// direction: for instance, buffer 0 signals two semaphores, and buffer 1 waits for both. Returns
// std::nullopt and logs an error if nothing signals a semaphore, or nothing waits for it.
std::optional<std::map<uint64_t, uint32_t>> NumberSemaphores(const dla::CompiledResult& result) {
  std::map<uint64_t, uint32_t> numbers;
  std::map<Ends, uint32_t> numbersByEnds;
  for (const auto& [id, ends] : FindSemaphores(result)) {
    if (ends.signaller == kNoBuffer || ends.waiter == kNoBuffer) {
      LogError("Nothing {} the hardware semaphore {}",
               ends.signaller == kNoBuffer ? "signals" : "waits for", id);
      return std::nullopt;
    }
    const uint32_t nextNumber = numbersByEnds.size();
    // `ends` tells which command buffer signals the semaphore, and which one waits for it.
    // Semaphores with equal `ends` get the same number.
    const auto entry = numbersByEnds.try_emplace(ends, nextNumber).first;
    numbers[id] = entry->second;
  }
  return numbers;
}

}  // namespace

// Numbers the hardware semaphores by which the command buffers of a result wait for each other, and
// writes the numbers into the commands. The backend has left a binding for each place in the
// commands where such a number belongs. Returns false if a semaphore is signalled but nothing waits
// for it, or the other way round.
bool BindHardwareSemaphores(dla::CompiledResult& result, MemoryManager& manager) {
  const auto numbers = NumberSemaphores(result);
  if (!numbers) return false;

  for (size_t i = 0; i < result.mCodeInfoTable.size(); ++i) {
    dla::BindingList& list = result.mCodeInfoTable[i].mBindings;
    if (llvm::none_of(list.mBindings, IsSemaphore)) continue;

    uint8_t* commands = manager.GetHostPtr(result.GetCodeBuffer(i).handle);
    for (const Binding& binding : list.mBindings) {
      if (IsSemaphore(binding)) binding.Apply(commands, numbers->at(binding.mObjId));
    }

    // The bindings of semaphores have been applied, so remove them. The runtime will apply the
    // remaining bindings. MakeAllPending updates the list's count of bindings that still have to be
    // applied.
    std::erase_if(list.mBindings, IsSemaphore);
    list.MakeAllPending();
  }
  return true;
}

}  // namespace quiren::compiler
