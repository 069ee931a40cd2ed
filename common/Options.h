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

// Whether ParsedOptions::Get returns a `T` for an option of this type.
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

// Whether OptionTable.h has an option with the long name `name` whose value is a `T`. If `T` is
// void, its type doesn't matter.
template <typename T>
constexpr bool IsDeclared(std::string_view name) {
  for (const auto& group : option_table::kGroups) {
    for (const OptionDeclaration& option : group.options) {
      if (option.GetName() == name) return std::is_void_v<T> || IsReadAs<T>(option.type);
    }
  }
  return false;
}

// The long name of an option, without dashes, such as "opt". A misspelt name doesn't compile: it
// must be in OptionTable.h, with a value of type `T`, or of any type if `T` is void.
template <typename T = void>
struct OptionName {
  consteval OptionName(const char* name) : text(name) {
    if (!IsDeclared<T>(text)) throw "OptionTable.h has no option of this name and type";
  }

  std::string_view text;
};

// The values of all options, as OptionSet::Parse has read them from a list of arguments. In a
// default-constructed object, no option has a value, not even its fallback.
class ParsedOptions {
 public:
  // Whether the arguments contain the option. A flag that is switched off, as in "--opt-bw=false",
  // doesn't count.
  bool Given(OptionName<> name) const {
    const auto it = options_->find(name.text);
    return it != options_->end() && it->second.given;
  }

  // Returns the value that was given, or else the option's fallback in OptionTable.h, or else false
  // for a flag. Returns std::nullopt for any other option, and for all options if this object is
  // default-constructed.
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

// Reads the options of OptionTable.h from command-line arguments.
class OptionSet {
 public:
  OptionSet();
  ~OptionSet();

  // `arguments` begins with the program's name. Options that aren't in OptionTable.h are skipped.
  // Logs an error and returns std::nullopt when an option has an unsuitable argument, when the last
  // option lacks its argument, and when there is an argument "--", since options after it would be
  // ignored.
  std::optional<ParsedOptions> Parse(std::span<const std::string> arguments) const;

  // Returns the help text.
  std::string Help() const;

 private:
  struct Implementation;
  std::unique_ptr<Implementation> implementation_;
};

// Returns the set of all options in OptionTable.h.
const OptionSet& GlobalOptions();

}  // namespace quiren
