// Follows a group through the share buffer, in which each stage leaves its result for the next one.
// The buffer has 16 banks of 4 KB. All stages work at the same time: while one computes a block of
// a tile, the next one reads earlier blocks. So the result of each stage needs banks of its own.

#include <vector>

#include "host/zuna/Schedule.h"

namespace quiren::host::zuna {
namespace {

constexpr int64_t kBanks = 16;

// The fields for the first and the last bank that a stage reads or writes.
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
constexpr Banks kStored = {Field::storeBankFirst, Field::storeBankLast};
// What a group's second command loads into the convolution buffer.
constexpr Banks kPassedOn = {Field::convolutionLoadBankFirst, Field::convolutionLoadBankLast};

// Follows the data of a group from stage to stage, and collects the banks that it needs.
class Places {
 public:
  // Goes through the stages of a command. `isStored` tells whether the command stores its result,
  // or passes it on to the next one.
  void Follow(const Command& command, bool isStored) {
    if (command[Field::stores] != isStored) {
      command.Refuse(Field::stores, "endsGroup says something else");
    }
    const bool pools = command[Field::poolFunction], poolsFirst = command[Field::poolsFirst];
    Write(command, command.Convolves() ? kConvolved : kLoaded);
    if (pools && poolsFirst) Pass(command, kPoolInput, kPoolResult);
    if (command[Field::function] || command[Field::activation]) ApplyFunctions(command);
    if (pools && !poolsFirst) Pass(command, kPoolInput, kPoolResult);
    if (command[Field::swapsColumns]) Pass(command, kSwapInput, kSwapResult);
    Expect(command, isStored ? kStored : kPassedOn, current_);
  }

 private:
  // Refuses `banks` unless they are the same as `others`.
  static void Expect(const Command& command, Banks banks, Banks others) {
    for (const auto& [field, other] :
         {std::pair(banks.first, others.first), std::pair(banks.last, others.last)}) {
      if (command[field] == command[other]) continue;
      command.Refuse(field, fmt::format("the data lies elsewhere, as {} is {:#x}",
                                        zuna1::InfoOf(other).name, command[other]));
    }
  }

  // Refuses `banks` if the group needs one of them for something else.
  void Reserve(const Command& command, Banks banks) {
    const int64_t first = command[banks.first], last = command[banks.last];
    if (first > last || last >= kBanks) {
      command.Refuse(banks.last, fmt::format("the first bank is {:#x}", first));
    }
    for (const auto& [otherCommand, other] : reserved_) {
      if (first <= (*otherCommand)[other.last] && (*otherCommand)[other.first] <= last) {
        command.Refuse(banks.first,
                       fmt::format("banks from there on overlap those from {} {:#x} on",
                                   zuna1::InfoOf(other.first).name, (*otherCommand)[other.first]));
      }
    }
    reserved_.emplace_back(&command, banks);
  }

  // The next stage writes its result to `banks`.
  void Write(const Command& command, Banks banks) {
    Reserve(command, banks);
    current_ = banks;
  }

  // The next stage reads `input`, and writes its result to `result`.
  void Pass(const Command& command, Banks input, Banks result) {
    Expect(command, input, current_);
    Write(command, result);
  }

  void ApplyFunctions(const Command& command) {
    constexpr int64_t kSecondBehindConvolution = 3;
    if (command[Field::loader] == kSecondBehindConvolution) {
      // The two operands lie side by side.
      Expect(command, kFunctionInput, kLoaded);
      Reserve(command, kLoaded);
    }
    if (command[Field::inPlace]) {
      Expect(command, kFunctionResult, current_);
    } else {
      Pass(command, kFunctionInput, kFunctionResult);
    }
  }

  std::vector<std::pair<const Command*, Banks>> reserved_;
  Banks current_ = kLoaded;  // where the last stage has left its result
};

}  // namespace

void CheckShareBuffer(const Command& first, const Command* second) {
  Places places;
  places.Follow(first, /*isStored=*/!second);
  if (second) places.Follow(*second, /*isStored=*/true);
}

}  // namespace quiren::host::zuna
