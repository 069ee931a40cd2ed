#pragma once

#include <concepts>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <variant>
#include <vector>

#include "common/OptionTable.h"

namespace quiren {

// Whether options of this type are read as a T.
template <typename T>
constexpr bool IsReadAs(OptionType type) {
  switch (type) {
    case OptionType::kBool:
      return std::same_as<T, bool>;
    case OptionType::kInt8:
      return std::same_as<T, int8_t>;
    case OptionType::kUInt8:
      return std::same_as<T, uint8_t>;
    case OptionType::kInt32:
      return std::same_as<T, int32_t>;
    case OptionType::kUInt32:
      return std::same_as<T, uint32_t>;
    case OptionType::kFloat:
      return std::same_as<T, float>;
    case OptionType::kText:
      return std::same_as<T, std::string>;
    case OptionType::kTexts:
      return std::same_as<T, std::vector<std::string>>;
  }
  return false;
}

// Whether OptionTable.h has an option of this long name that is read as a T, or at all.
template <typename T>
constexpr bool IsDeclared(std::string_view name) {
  for (const auto& group : option_table::kGroups) {
    for (const OptionDeclaration& option : group.options) {
      if (option.GetName() == name) return std::is_void_v<T> || IsReadAs<T>(option.type);
    }
  }
  return false;
}

// The long name of an option, without dashes. One that isn't declared doesn't compile.
template <typename T = void>
struct OptionName {
  consteval OptionName(const char* name) : text(name) {
    if (!IsDeclared<T>(text)) throw "OptionTable.h has no option of this name and type";
  }

  std::string_view text;
};

// What an options string said.
class ParsedOptions {
 public:
  // Whether the option occurs, a flag not as "--flag=false".
  bool Given(OptionName<> name) const {
    const auto it = options_->find(name.text);
    return it != options_->end() && it->second.given;
  }

  // The given value, else the declared fallback, else nothing; for a flag false.
  template <typename T>
  std::optional<T> Get(OptionName<T> name) const {
    const auto it = options_->find(name.text);
    if (it == options_->end() || !it->second.value) return std::nullopt;
    return std::get<T>(*it->second.value);
  }

 private:
  friend class OptionSet;
  using Value = std::variant<bool, int8_t, uint8_t, int32_t, uint32_t, float, std::string,
                             std::vector<std::string>>;
  struct Option {
    bool given;
    std::optional<Value> value;
  };
  using Options = std::map<std::string_view, Option>;
  std::shared_ptr<Options> options_ = std::make_shared<Options>();  // shared by copies
};

class OptionSet {
 public:
  OptionSet();
  ~OptionSet();

  // The first argument is a program name. Undeclared options are skipped. Nothing, and an ERROR
  // line, for "--", and where a declared one lacks its argument or has one of another type.
  std::optional<ParsedOptions> Parse(std::span<const std::string> arguments) const;

  std::string Help() const;

 private:
  struct Implementation;
  std::unique_ptr<Implementation> implementation_;
};

// The options of OptionTable.h.
const OptionSet& GlobalOptions();

}  // namespace quiren
