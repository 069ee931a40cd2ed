#include "proprietary/backends/kipu/OperationLibraries.h"

#include "common/Log.h"

namespace quiren::kipu {

// Gets the address of a function in the library. Returns false and logs an error if it doesn't
// exist.
template <class Function>
static bool LookUp(const util::DynamicLibrary& library, const char* name, Function*& function) {
  function = reinterpret_cast<Function*>(library.GetRequiredSymbol(name));
  if (!function) LogError("Load function fail! func:{}", name);
  return function;
}

// Opens an operation library, and adds all of its operations to the table. Returns false and logs
// the reason if the library can't be opened or lacks a function.
bool KipuOpRegistrationTable::Load(const std::string& path) {
  util::DynamicLibrary opened(path);
  if (!opened) return false;
  const util::DynamicLibrary& library = libraries_.emplace_back(std::move(opened));

  // Look up the functions that every operation library must have.
  KipuOpRegistration functions;
  decltype(&GetKipuOpList) getList = nullptr;
  if (!LookUp(library, "CreateKipuOp", functions.CreateKipuOp) ||
      !LookUp(library, "GetKipuOpList", getList) ||
      !LookUp(library, "IsSupportedOp", functions.IsSupportedOp) ||
      !LookUp(library, "IsActivationSupported", functions.IsActivationSupported) ||
      !LookUp(library, "IsDynamicShapeSupported", functions.IsDynamicShapeSupported)) {
    return false;
  }
  functions.library = path;

  // Ask the library for the list of its operations, and add an entry for each of them. Every entry
  // gets the functions that have just been looked up.
  std::vector<KipuOpListEntry> list;
  getList(&list);
  registrations_.reserve(registrations_.size() + list.size());
  for (const KipuOpListEntry& entry : list) {
    KipuOpRegistration& added = registrations_.emplace_back(functions);
    added.type = static_cast<int32_t>(entry.type);
    added.name = entry.name;
    added.secondName = entry.secondName;
  }
  return true;
}

const KipuOpRegistration& KipuOpRegistrationTable::Find(int32_t type,
                                                        const std::string& name) const {
  // Never destroyed, since other threads may still compile while the process ends.
  static const KipuOpRegistration& none = *new KipuOpRegistration;
  // If several entries fit, the latest one counts.
  for (auto entry = registrations_.rbegin(); entry != registrations_.rend(); ++entry) {
    if (entry->type == type && entry->name == name) return *entry;
  }
  return none;
}

}  // namespace quiren::kipu
