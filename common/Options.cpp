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
    std::string_view long_name;
    std::optional<std::string_view> short_name;  // one letter, if there is one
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
      return option.long_name == argument || option.short_name == argument;
    });
  }

  // Warns of arguments that cxxopts has skipped although they look like options of ours, such as
  // "-opt=3" instead of "--opt=3". "-opt" goes unnoticed, since cxxopts takes it for three options.
  void WarnOfSkippedOptions(const std::vector<std::string>& skipped) const {
    for (const std::string& argument : skipped) {
      if (argument.starts_with('-') && NamesOption(argument)) {
        LogWarning("Skipped {}: options are written --name, --name=value or -x value", argument);
      }
    }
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

// Returns the option's one-letter name, such as "O", or std::nullopt if it has only a long name.
static std::optional<std::string_view> GetShortName(const OptionDeclaration& option) {
  const std::string_view names = option.names;  // "O,opt", or only "opt"
  const size_t comma = names.find(',');
  if (comma == std::string_view::npos) return std::nullopt;
  return names.substr(0, comma);
}

// Declares all options of OptionTable.h to the library cxxopts, which parses them.
OptionSet::OptionSet() : implementation_(std::make_unique<Implementation>()) {
  auto& [options, declared, groups] = *implementation_;
  options.allow_unrecognised_options().set_width(80);
  for (const auto& group : option_table::kGroups) {
    groups.push_back(group.name);
    for (const OptionDeclaration& option : group.options) {
      // Describe the option's value to cxxopts. kTypes tells for each type how to declare a value,
      // and how to read it later. The default value counts if the option isn't given, and the
      // implicit one if it is given without "=<value>".
      const auto* type = &Implementation::kTypes[static_cast<int>(option.type)];
      const auto value = type->declare();
      if (option.fallback) value->default_value(option.fallback);
      if (option.implicit) value->implicit_value(option.implicit);
      options.add_options(group.name)(option.names, option.help, value, option.argument);

      // Remember how Parse can read the value.
      declared.push_back({.long_name = option.GetName(),
                          .short_name = GetShortName(option),
                          .type = type,
                          .has_fallback = value->has_default()});
    }
  }
}

OptionSet::~OptionSet() = default;

// Reads the values of all options from command-line arguments, which begin with the program's name.
// Returns std::nullopt, and logs an error, if an option has an unsuitable value, if the last option
// lacks its value, or if there is an argument "--".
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
    implementation_->WarnOfSkippedOptions(result.unmatched());

    // Store the value of each option: the given one, or else the fallback if there is one.
    for (const auto& [long_name, short_name, type, has_fallback] : implementation_->declared) {
      ParsedOptions::Option& option = (*parsed.options_)[long_name];
      const std::string name(long_name);
      option.given = result.count(name) > 0;
      if (!option.given && !has_fallback) continue;
      option.value = type->read(result[name]);
      // A flag that is switched off, as in --opt-bw=false, counts as not given.
      const bool* flag = std::get_if<bool>(&*option.value);
      if (flag && !*flag) option.given = false;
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
