#pragma once

#include <string>
#include <vector>

#include "common/DynamicLibrary.h"
#include "quiren/proprietary/kipu/Operation.h"

namespace quiren::kipu {

// An operation that computes a kind of layer, and the functions of the library that implements it.
struct KipuOpRegistration {
  bool IsInLibrary() const { return type >= 0; }

  int32_t type = -1;  // -1: no library has the operation
  std::string name, secondName;
  std::string library;
  decltype(&::quiren::kipu::CreateKipuOp) CreateKipuOp = nullptr;
  decltype(&::quiren::kipu::IsSupportedOp) IsSupportedOp = nullptr;
  decltype(&::quiren::kipu::IsActivationSupported) IsActivationSupported = nullptr;
  decltype(&::quiren::kipu::IsDynamicShapeSupported) IsDynamicShapeSupported = nullptr;
};

// Knows which library implements which operation. Operations that the libraries have created can
// outlive this table, since DynamicLibrary keeps every library in memory.
class KipuOpRegistrationTable {
 public:
  // Adds the operations of a library. Returns false and logs the reason if the library can't be
  // opened or lacks a function.
  bool Load(const std::string& library);

  // Returns the operation with this type and name. If several libraries have it, the one that was
  // loaded last counts. If no library has it, the result has the type -1.
  const KipuOpRegistration& Find(int32_t type, const std::string& name) const;

 private:
  std::vector<util::DynamicLibrary> libraries_;
  std::vector<KipuOpRegistration> registrations_;
};

}  // namespace quiren::kipu
