#include "common/Options.h"

#include <algorithm>
#include <utility>

#include "common/Log.h"

// Without this, cxxopts would use std::regex, which recurses for every character: a long argument
// would overflow the stack.
#define CXXOPTS_NO_REGEX true
#include <cxxopts.hpp>

namespace quiren {

struct OptionSet::Implementation {
  // How the values of one OptionType are declared to cxxopts and read from it.
  struct Type {
    std::shared_ptr<cxxopts::Value> (*declare)();
    ParsedOptions::Value (*read)(const cxxopts::OptionValue&);
  };
  static const Type kTypes[];  // by OptionType

  struct Declared {
    std::string_view name;
    std::string_view letter;  // the short name; the same as `name` for an option without one
    const Type* type;
    bool has_fallback;
  };

  cxxopts::Options options{"", ""};
  std::vector<Declared> declared;
  std::vector<std::string> groups;

  // Whether `argument` names one of the options, even with the wrong number of dashes.
  bool NamesOption(std::string_view argument) const {
    argument = argument.substr(0, argument.find('='));
    argument.remove_prefix(std::min(argument.find_first_not_of('-'), argument.size()));
    return std::ranges::any_of(declared, [&](const Declared& option) {
      return option.name == argument || option.letter == argument;
    });
  }

  template <typename T>
  static std::shared_ptr<cxxopts::Value> Declare() {
    return cxxopts::value<T>();
  }
  template <typename T>
  static ParsedOptions::Value Read(const cxxopts::OptionValue& option) {
    return option.as<T>();
  }
  // Lets cxxopts read an int64_t and checks its range here, since cxxopts overlooks some overflows
  // of narrower types.
  template <typename T>
  static ParsedOptions::Value ReadInteger(const cxxopts::OptionValue& option) {
    const auto value = option.as<int64_t>();
    if (std::in_range<T>(value)) return static_cast<T>(value);
    throw cxxopts::exceptions::incorrect_argument_type(std::to_string(value));
  }
};

const OptionSet::Implementation::Type OptionSet::Implementation::kTypes[] = {
    {Declare<bool>, Read<bool>},
    {Declare<int64_t>, ReadInteger<int8_t>},
    {Declare<int64_t>, ReadInteger<uint8_t>},
    {Declare<int64_t>, ReadInteger<int32_t>},
    {Declare<int64_t>, ReadInteger<uint32_t>},
    {Declare<float>, Read<float>},
    {Declare<std::string>, Read<std::string>},
    {Declare<std::vector<std::string>>, Read<std::vector<std::string>>},
};

OptionSet::OptionSet() : implementation_(std::make_unique<Implementation>()) {
  auto& [options, declared, groups] = *implementation_;
  options.allow_unrecognised_options().set_width(80);
  for (const auto& group : option_table::kGroups) {
    groups.push_back(group.name);
    for (const OptionDeclaration& option : group.options) {
      const auto* type = &Implementation::kTypes[static_cast<int>(option.type)];
      const auto value = type->declare();
      if (option.fallback) value->default_value(option.fallback);
      if (option.implicit) value->implicit_value(option.implicit);
      options.add_options(group.name)(option.names, option.help, value, option.argument);
      const std::string_view names = option.names;
      declared.push_back(
          {option.GetName(), names.substr(0, names.find(',')), type, value->has_default()});
    }
  }
}

OptionSet::~OptionSet() = default;

std::optional<ParsedOptions> OptionSet::Parse(std::span<const std::string> arguments) const {
  if (std::ranges::count(arguments, "--") != 0) {
    LogError("Options behind \"--\" would go unseen");
    return std::nullopt;
  }

  std::vector<const char*> argv;
  for (const std::string& argument : arguments) argv.push_back(argument.c_str());
  if (argv.empty()) argv.push_back("");  // the program's name, which cxxopts expects

  ParsedOptions parsed;
  try {
    // Parsing doesn't change the options, although cxxopts doesn't declare parse() as const.
    const auto result = const_cast<cxxopts::Options&>(implementation_->options)
                            .parse(static_cast<int>(argv.size()), argv.data());

    // Warn of options that are written wrongly, for instance with a single dash.
    for (const std::string& argument : result.unmatched()) {
      if (argument.starts_with('-') && implementation_->NamesOption(argument)) {
        LogWarning("Skipped {}: options are written --name, --name=value or -x value", argument);
      }
    }

    for (const auto& [name, letter, type, has_fallback] : implementation_->declared) {
      ParsedOptions::Option& option = (*parsed.options_)[name];
      const std::string text(name);
      option.given = result.count(text) > 0;
      if (!option.given && !has_fallback) continue;
      option.value = type->read(result[text]);
      // A flag that is switched off counts as not given.
      if (const bool* flag = std::get_if<bool>(&*option.value)) option.given &= *flag;
    }
  } catch (const cxxopts::exceptions::exception& error) {
    LogError("{}", error.what());
    return std::nullopt;
  }
  return parsed;
}

std::string OptionSet::Help() const {
  return implementation_->options.help(implementation_->groups);
}

const OptionSet& GlobalOptions() {
  // Never destroyed, since other threads may still parse options while the process ends.
  static const auto& options = *new OptionSet;
  return options;
}

}  // namespace quiren
