#pragma once

#include <concepts>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace quiren {

enum class OptionType : uint8_t { kBool, kInt8, kUInt8, kInt32, kUInt32, kFloat, kText, kTexts };

struct OptionDeclaration {
  const char* names;  // "opt", or "O,opt" with a one-letter short name
  OptionType type;
  const char* argument;  // how the help text names the argument: "<num>"
  const char* help;
  const char* fallback = nullptr;  // what a reader sees while the option is absent
  const char* implicit = nullptr;  // taken when the option is given without an argument
};

// What an options string said. Names are long names without dashes.
class ParsedOptions {
 public:
  // Whether the option occurs, a flag not as "--flag=false"; false for an undeclared name.
  bool Given(std::string_view name) const;

  // The given value, else the declared fallback, else nothing. T is bool (false while absent), any
  // integer type, float, std::string or std::vector<std::string>.
  template <typename T>
  std::optional<T> Get(std::string_view name) const {
    const auto it = options_.find(name);
    if (it == options_.end()) return std::nullopt;
    if constexpr (std::integral<T> && !std::same_as<T, bool>) {
      const auto* value = std::get_if<int64_t>(&it->second.value);
      return value ? std::optional<T>(static_cast<T>(*value)) : std::nullopt;
    } else {
      const T* value = std::get_if<T>(&it->second.value);
      return value ? std::optional<T>(*value) : std::nullopt;
    }
  }

 private:
  friend class OptionSet;
  using Value =
      std::variant<std::monostate, bool, int64_t, float, std::string, std::vector<std::string>>;
  struct Option {
    bool given;
    Value value;
  };
  std::map<std::string, Option, std::less<>> options_;
};

class OptionSet {
 public:
  OptionSet();
  ~OptionSet();

  // Groups order the help text and have no other meaning. Not to be called once parsing has begun.
  void Add(const char* group, std::span<const OptionDeclaration> declarations);

  // The first argument is a program name. Undeclared options are skipped. Nothing, and an ERROR
  // line, for "--", and where a declared one lacks its argument or has one of another type.
  std::optional<ParsedOptions> Parse(std::span<const std::string> arguments) const;

  std::string Help() const;

 private:
  struct Implementation;
  std::unique_ptr<Implementation> implementation_;
};

// Every option that an options string may carry. The system's own are declared in OptionTable.cpp.
OptionSet& GlobalOptions();

}  // namespace quiren
