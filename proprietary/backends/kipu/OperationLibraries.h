#pragma once

#include <string>
#include <vector>

#include "common/DynamicLibrary.h"
#include "quiren/proprietary/kipu/Operation.h"

namespace quiren::kipu {

// An operation, and the functions of the library that has it.
struct KipuOpRegistration {
  int32_t type = -1;  // there is none
  std::string name, secondName;
  std::string library;
  decltype(&::quiren::kipu::CreateKipuOp) CreateKipuOp = nullptr;
  decltype(&::quiren::kipu::IsSupportedOp) IsSupportedOp = nullptr;
  decltype(&::quiren::kipu::IsActivationSupported) IsActivationSupported = nullptr;
  decltype(&::quiren::kipu::IsDynamicShapeSupported) IsDynamicShapeSupported = nullptr;
};

// Who has which operation. Outlives every operation that is made through it.
class KipuOpRegistrationTable {
 public:
  // False, and the reason in the log, when the library isn't there or isn't complete.
  bool Load(const std::string& library);

  // The latest one, with type -1 when nobody has it.
  const KipuOpRegistration& Find(int32_t type, const std::string& name) const;

 private:
  std::vector<util::DynamicLibrary> libraries_;
  std::vector<KipuOpRegistration> registrations_;
};

}  // namespace quiren::kipu
