#pragma once

#include <cstdint>
#include <span>
#include <string_view>

// All options of a compilation, as they are written in its options string. Options.h parses them.
//
// These are accepted, but have no effect: arch, dual-vpu, gen-usi, usi-file, cmodel, predictor,
// show-target-capability and parallel. Even without `parallel`, several devices may work at the
// same time, unless no-parallel is given.

namespace quiren {

enum class OptionType : uint8_t { kBool, kInt8, kUInt8, kInt32, kUInt32, kFloat, kText, kTexts };

struct OptionDeclaration {
  const char* names;  // "opt", or "O,opt" with a one-letter short name
  OptionType type;
  const char* argument;  // how the help text names the argument: "<num>"
  const char* help;
  const char* fallback = nullptr;  // the option's value when it isn't given
  const char* implicit = nullptr;  // its value when it is given without "=<value>"

  // Returns the option's long name, such as "opt".
  constexpr std::string_view GetName() const {
    const std::string_view both = names;
    return both.substr(both.find(',') + 1);
  }
};

namespace option_table {

using enum OptionType;

inline constexpr OptionDeclaration kDefault[] = {
    {"arch", kTexts, "<name,...>", "Specify a list of target architecture names"},
    {"platform", kText, "<name>", "Platform preference as hint for compilation"},
    {"O,opt", kUInt8, "<level>",
     "Specify which optimization level to use:\n[0]: no optimization\n[1]: enable basic "
     "optimization for fast codegen\n[2]: enable most optimizations\n[3]: enable -O2 with other "
     "optimizations that\n     take longer compilation time",
     "2"},
    {"opt-bw", kBool, "", "Optimize for bandwidth"},
    {"opt-aggressive", kBool, "", "Enable optimizations that may lose accuracy"},
    {"relax-fp32", kBool, "", "Run fp32 models using fp16"},
    {"int8-to-uint8", kBool, "", "Convert data types from INT8 to UINT8"},
    {"l1-size-kb", kUInt32, "<size>", "Hint the size of L1 memory", "0"},
    {"l2-size-kb", kUInt32, "<size>", "Hint the size of L2 memory", "0"},
    {"suppress-input", kBool, "", "Suppress input data conversion"},
    {"suppress-output", kBool, "", "Suppress output data conversion"},
    {"gen-debug-info", kBool, "",
     "Produce debugging information in the DLA file. Runtime can work with this info for "
     "profiling"},
    {"show-exec-plan", kBool, "", "Show execution plan"},
    {"show-memory-summary", kBool, "", "Show memory allocation summary"},
    {"intval-color-fast", kBool, "", "Disable exhaustive search in interval coloring"},
    {"decompose-qlstmv2", kBool, "", "Decompose QLSTM V2 to sub-OPs"},
};

inline constexpr OptionDeclaration kZuna[] = {
    {"num-zuna", kUInt8, "<num>", "Use numbers of ZUNA cores", "1"},
    {"zuna-bw", kUInt32, "<num>", "Hint ZUNA bandwidth (MB/s)", "10240"},
    {"zuna-freq", kUInt32, "<num>", "Hint ZUNA frequency (MHz)", "960"},
    {"zuna-wt-pruned", kBool, "", "The weight of given model has been pruned"},
    {"prefer-large-acc", kUInt8, "<num>", "Use large accumulator to improve accuracy"},
    {"use-sw-dilated-conv", kBool, "", "Use software dilated convolution"},
    {"use-sw-deconv", kBool, "", "Convert DeConvolution to Conv2Ds"},
    {"req-per-ch-conv", kBool, "", "Requant invalid per-channel convs"},
    {"trim-io-alignment", kBool, "", "Trim the model IO alignment"},
    {"cascaded-pooling", kUInt32, "<shrink size>", "Use cascaded avg pooling for high accuracy",
     nullptr, "128"},
    {"use-dlf16", kBool, "", "Try to use dlf16 to improve accuracy in some ops"},
};

inline constexpr OptionDeclaration kVpu[] = {
    {"dual-vpu", kBool, "", "Use dual VPU"},
};

inline constexpr OptionDeclaration kGpu[] = {
    {"cltuner-file", kText, "<path>",
     "An output file path for CL tuner that generates optimization settings",
     "/vendor/etc/armnn_app.config"},
    {"cltuning-mode", kInt8, "<mode>", "Set the tuning level of CL tuner", "-1"},
    {"vexl-dir", kText, "<path>", "An output directory for Vexl that dumps infos"},
    {"clprofile", kBool, "", "Enable Vexl clprofile"},
    {"clfinish", kBool, "", "Enable Vexl clfinish"},
};

inline constexpr OptionDeclaration kGno[] = {
    {"gno", kTexts, "<opt1,opt2,...>",
     "Specify a list of graphite quiren optimizations.\nAvailable options: NDF, SMP, BMP"},
};

inline constexpr OptionDeclaration kUndocumented[] = {
    {"zuna-no-wt-early-start", kBool, "", "Turn off weight early start"},
    {"report-dummy-dma", kBool, "", "Log how many flows of ZUNA 3.0 only copy tensors"},
    {"import-tcm-fd", kInt32, "<num>", "Import a reserved TCM from the given file descriptor"},
    {"import-tcm-size", kUInt32, "<size>", "The size of the reserved TCM"},
    {"direct-couple", kTexts, "<mode,...>",
     "Specify a list of direct couple modes: \nAvailable options: isp:smp:{coreNum}"},
    {"gen-usi", kText, "<dir>",
     "Produce default user specific info and qir in user-given directory"},
    {"usi-file", kText, "<path>", "Path to USI file for compilation/exeuction hint"},
    {"show-target-capability", kBool, "", "Show target capability"},
    {"disable-graph-bridging", kBool, "", "Disable graph bridging"},
    {"disable-gba", kBool, "", "Disable global buffer allocation"},
    {"intval-coloring-coverage", kFloat, "<value>", "Set coverage threshold for interval coloring",
     "1"},
    {"h2o-enable", kBool, "", "Run the H2O pass"},
    {"cmodel", kBool, "", "Enable to run on CModel"},
    {"predictor", kBool, "", "Enable to run on Sulmarix"},
    {"parallel", kBool, "", "Enable parallel execution among heterogeneous devices"},
    {"no-parallel", kBool, "",
     "Disable parallel execution among heterogeneous devices. --no-parallel overrides --parallel."},
    {"ga-generation-num", kUInt32, "<number>", "The genearation times of Genetic Algorithm.", "0"},
    {"ga-population-num", kUInt32, "<number>", "The population number of Genetic Algorithm.",
     "100"},
};

// A section of the help text. kGroups has them in the order in which the text lists them.
struct Group {
  const char* name;
  std::span<const OptionDeclaration> options;
};
inline constexpr Group kGroups[] = {{"", kDefault}, {"zuna", kZuna},
                                    {"vpu", kVpu},  {"gpu", kGpu},
                                    {"gno", kGno},  {"undocumented", kUndocumented}};

}  // namespace option_table
}  // namespace quiren
