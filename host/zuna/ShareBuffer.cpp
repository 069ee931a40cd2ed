// Checks which banks of the share buffer the stages of a group use. Each stage writes its result to
// some banks, where the next stage reads it. The buffer has 16 banks of 4 KB.
//
// All stages of a group work at the same time: while one computes a block of a tile, the next one
// reads earlier blocks. So the result of each stage needs banks of its own.

#include <vector>

#include "host/zuna/Schedule.h"

namespace quiren::host::zuna {
namespace {

constexpr int64_t kBanks = 16;

// The fields with the numbers of the first and the last bank that a stage reads or writes.
struct Banks {
  Field first, last;
};

constexpr Banks kLoaded = {Field::loadBankFirst, Field::loadBankLast};
constexpr Banks kConvolved = {Field::convolutionBankFirst, Field::convolutionBankLast};
constexpr Banks kFunctionInput = {Field::functionInputBankFirst, Field::functionInputBankLast};
constexpr Banks kFunctionResult = {Field::functionResultBankFirst, Field::functionResultBankLast};
constexpr Banks kPoolInput = {Field::poolInputBankFirst, Field::poolInputBankLast};
constexpr Banks kPoolResult = {Field::poolResultBankFirst, Field::poolResultBankLast};
constexpr Banks kSwapInput = {Field::swapInputBankFirst, Field::swapInputBankLast};
constexpr Banks kSwapResult = {Field::swapResultBankFirst, Field::swapResultBankLast};
// What the accelerator writes to memory in the end.
constexpr Banks kStored = {Field::storeBankFirst, Field::storeBankLast};
// What it moves to the convolution buffer instead, for the second command of a group.
constexpr Banks kPassedOn = {Field::convolutionLoadBankFirst, Field::convolutionLoadBankLast};

// Goes through the stages of a group in their order, and checks the banks of each.
class BankChecker {
 public:
  // Checks all stages of a command. `isStored` tells whether the command stores its result. If not,
  // the second command of the group reads it.
  void CheckCommand(const Command& command, bool isStored) {
    if (command[Field::stores] != isStored) {
      command.Refuse(Field::stores, "endsGroup says something else");
    }
    // The first stage doesn't read the share buffer: it loads the input from memory, or convolves
    // what lies in the convolution buffer.
    ReserveForResult(command, command.Convolves() ? kConvolved : kLoaded);

    const bool pools = command[Field::poolFunction], poolsFirst = command[Field::poolsFirst];
    if (pools && poolsFirst) CheckStage(command, kPoolInput, kPoolResult);
    if (command[Field::function] || command[Field::activation]) CheckFunctions(command);
    if (pools && !poolsFirst) CheckStage(command, kPoolInput, kPoolResult);
    if (command[Field::swapsColumns]) CheckStage(command, kSwapInput, kSwapResult);
    ExpectSameBanks(command, isStored ? kStored : kPassedOn, lastResult_);
  }

 private:
  // Checks a stage that reads the result of the stage before it from the banks `input`, and writes
  // its own result to the banks `result`.
  void CheckStage(const Command& command, Banks input, Banks result) {
    ExpectSameBanks(command, input, lastResult_);
    ReserveForResult(command, result);
  }

  // Checks the stage for the element-wise operation and the activation.
  void CheckFunctions(const Command& command) {
    // The value of `loader` if the command convolves, and then combines the result with a second
    // tensor, which it loads from memory.
    constexpr int64_t kSecondBehindConvolution = 3;
    if (command[Field::loader] == kSecondBehindConvolution) {
      // Both pairs of fields name the same banks, where the two operands lie side by side.
      ExpectSameBanks(command, kFunctionInput, kLoaded);
      Reserve(command, kLoaded);
    }
    if (command[Field::inPlace]) {
      // The functions write their result where the convolution has written its own.
      ExpectSameBanks(command, kFunctionResult, lastResult_);
    } else {
      CheckStage(command, kFunctionInput, kFunctionResult);
    }
  }

  // Refuses the command unless the fields `banks` have the same values as the fields `expected`.
  static void ExpectSameBanks(const Command& command, Banks banks, Banks expected) {
    for (const auto& [field, other] :
         {std::pair(banks.first, expected.first), std::pair(banks.last, expected.last)}) {
      if (command[field] == command[other]) continue;
      command.Refuse(field, fmt::format("the data lies elsewhere, as {} is {:#x}",
                                        zuna1::InfoOf(other).name, command[other]));
    }
  }

  // Reserves the banks to which a stage writes its result, and where the next stage must read it.
  void ReserveForResult(const Command& command, Banks banks) {
    Reserve(command, banks);
    lastResult_ = banks;
  }

  // Refuses the command if its group already uses one of these banks for other data.
  void Reserve(const Command& command, Banks banks) {
    const int64_t first = command[banks.first], last = command[banks.last];
    if (first > last || last >= kBanks) {
      command.Refuse(banks.last, fmt::format("the first bank is {:#x}", first));
    }
    for (const auto& [otherCommand, other] : reserved_) {
      const int64_t otherFirst = (*otherCommand)[other.first];
      const int64_t otherLast = (*otherCommand)[other.last];
      if (first <= otherLast && otherFirst <= last) {
        command.Refuse(banks.first,
                       fmt::format("banks from there on overlap those from {} {:#x} on",
                                   zuna1::InfoOf(other.first).name, otherFirst));
      }
    }
    reserved_.emplace_back(&command, banks);
  }

  // The banks that the group uses, with the command whose fields tell their numbers.
  std::vector<std::pair<const Command*, Banks>> reserved_;
  Banks lastResult_ = kLoaded;  // where the last stage so far has written its result
};

}  // namespace

void CheckBanksOfShareBuffer(const Command& first, const Command* second) {
  BankChecker checker;
  checker.CheckCommand(first, /*isStored=*/!second);
  if (second) checker.CheckCommand(*second, /*isStored=*/true);
}

}  // namespace quiren::host::zuna
