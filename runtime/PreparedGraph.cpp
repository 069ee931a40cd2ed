#include "runtime/PreparedGraph.h"

#include <algorithm>
#include <utility>

#include "runtime/MemoryManager.h"

namespace quiren {

void PreparedGraph::AddLoan(MemoryManager& manager, uint64_t handle, uint64_t size) {
  const auto loan = std::ranges::find_if(
      loans, [&](const Loan& loan) { return loan.manager == &manager && loan.handle == handle; });
  if (loan == loans.end()) {
    loans.push_back({&manager, handle, size, /*isCurrent=*/true});
  } else {
    loan->isCurrent = true;
  }
}

// Called once for each run, when it begins. Some buffers may still use memory that the caller lent
// only for earlier runs, and that he may have freed since. These buffers stop using it. Returns
// false if one of them can't. The next run then tries again.
bool PreparedGraph::EndOldLoans() {
  bool haveAllEnded = true;
  std::erase_if(loans, [&haveAllEnded](Loan& loan) {
    if (std::exchange(loan.isCurrent, false)) return false;
    // With nullptr as the address, the buffer stops using the caller's memory.
    const bool hasEnded = loan.manager->HintFrontendBuffer(loan.handle, /*address=*/nullptr,
                                                           /*descriptor=*/nullptr, loan.size);
    haveAllEnded &= hasEnded;
    return hasEnded;
  });
  return haveAllEnded;
}

}  // namespace quiren
