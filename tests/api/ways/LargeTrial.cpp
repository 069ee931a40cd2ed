/*
 * Draws a random machine and compiler options from a seed, and runs a network on that machine with
 * zeros as inputs. DrawSetting composes a Setting as text: first the device, then the options,
 * which depend on the number of cores drawn. FollowSchedule takes such a Setting, prepares the
 * process and then tries the network repeatedly. Each refusal for lack of support takes operations
 * out of its copy of the network, until a run succeeds, a fault shows up or no operation is left.
 */
#include "tests/api/ways/LargeTrial.h"

#include <fmt/format.h>

#include <algorithm>
#include <random>

#include "api/Registrations.h"
#include "host/platform/LogRecords.h"
#include "tests/api/Surroundings.h"
#include "tests/api/ways/Ways.h"

namespace quiren::test {
namespace {

// Draws a setting.
class SettingDraft {
 public:
  explicit SettingDraft(uint32_t seed) : random_(seed) {}

  Setting Draw() {
    // All draws come from one generator, so their order is part of what a seed means. A new or
    // moved draw changes the settings of existing seeds.
    const uint32_t l1Size = Choose({0, 256, 512, 1024, 2048});  // in kilobytes
    // The CPU is left out, since it would compute what it gets.
    if (IsOneIn(4)) {
      DrawVpu();
    } else {
      DrawZuna();
    }
    // Must follow the device, since it reads `cores_`. A VPU leaves that at 1 and so gets no
    // --num-zuna.
    DrawOptions();
    setting_.name += fmt::format(", {} KB of L1", l1Size);
    setting_.machine = fmt::format(
        R"({{"global": {{"kolvex_present": true, "kolvex_version": {}, "tcm_size_kb": {}}},
            "devices": {{{}}}}})",
        kolvexVersion_, l1Size, devices_);
    return setting_;
  }

 private:
  uint32_t Choose(std::initializer_list<uint32_t> choices) {
    return choices.begin()[random_() % choices.size()];
  }
  bool IsOneIn(uint32_t count) { return random_() % count == 0; }

  void DrawZuna() {
    // Repeated entries weigh more: 3000000 has 4 of 8 places, so half of the draws get it. In the
    // name, 2001000 becomes 2.1, from 2001000 / 1000000 and 2001 % 1000.
    const uint32_t version =
        Choose({1005000, 1007000, 2000000, 2001000, 3000000, 3000000, 3000000, 3000000});
    const bool isVersion3 = version == 3000000;
    cores_ = isVersion3 ? Choose({1, 2, 3, 4, 5}) : Choose({1, 2});
    if (!isVersion3 && IsOneIn(3)) kolvexVersion_ = 1000000;
    setting_.name = fmt::format("ZUNA {}.{} with Kolvex {}, {} cores", version / 1000000,
                                version / 1000 % 1000, kolvexVersion_ / 1000000, cores_);
    devices_ = fmt::format(R"("ZUNA": {{"version": {}, "amount": {}}})", version, cores_);
  }

  void DrawVpu() {
    // The sizes of its two memory banks.
    constexpr std::pair<uint32_t, uint32_t> kBanks[] = {
        {101040, 104448}, {119920, 118784}, {65536, 32768}, {32768, 65536}, {20000, 20000}};
    const auto [bank0, bank1] = kBanks[random_() % std::size(kBanks)];
    const uint32_t version = Choose({2000000, 3000000});
    const bool hasFpu = !IsOneIn(3);
    setting_.name = fmt::format("VPU {}{} with banks of {} and {} bytes", version / 1000000,
                                hasFpu ? " with FPU" : "", bank0, bank1);
    devices_ = fmt::format(
        R"("VPU": {{"version": {}, "attributes": {{"fpu": {}, "cv-support": true,
            "memory": {{"bank0": {}, "bank1": {}}}}}}})",
        version, hasFpu, bank0, bank1);
  }

  void DrawOptions() {
    constexpr const char* kLevels[] = {"--opt=0", "--opt=1", "--opt=2",  "--opt=2",
                                       "--opt=3", "--opt=3", "--opt-bw", "--opt-bw"};
    setting_.options = kLevels[random_() % std::size(kLevels)];
    if (cores_ > 1 && !IsOneIn(3)) {
      setting_.options += fmt::format(" --num-zuna={}", cores_);
      if (IsOneIn(2)) setting_.options += " --gno=SMP";
    }
    for (const char* option : {"--gno=NDF", "--gno=BMP", "--use-sw-dilated-conv", "--use-sw-deconv",
                               "--req-per-ch-conv", "--opt-aggressive", "--trim-io-alignment"}) {
      if (IsOneIn(8)) setting_.options += fmt::format(" {}", option);
    }
  }

  std::mt19937 random_;
  Setting setting_;
  uint32_t cores_ = 1;  // of ZUNA
  uint32_t kolvexVersion_ = 2000000;
  std::string devices_;
};

Buffers MakeZeros(const Network& network) {
  Buffers inputs;
  for (const uint32_t input : network.inputs) {
    inputs.emplace_back(CountBytes(network.operands[input]));
  }
  return inputs;
}

// Returns the first error in the log.
std::string FindError() {
  for (const std::string& text : host::TakeLogTexts()) {
    if (text.starts_with("ERROR")) return text;
  }
  return "no error in the log";
}

}  // namespace

// A draft serves for one draw only, as its fields keep what they were given.
Setting DrawSetting(uint32_t seed) { return SettingDraft(seed).Draw(); }

Outcome FollowSchedule(Network network, const Setting& setting) {
  // The environment belongs to the whole process and isn't restored at the end.
  setenv("QUIREN_HOST_ONLY_SCHEDULES", "", /*overwrite=*/1);
  unsetenv("QUIREN_HOST_CACHES");  // no numbers matter, so there is no need to copy them
  const Machine simulated(setting.machine);
  RegisterAll();
  const Way way = {.options = setting.options.c_str()};

  Workload workload = {std::move(network), {}};
  while (!workload.network.operations.empty()) {
    // Printed before the run, so that a crash still leaves the network in the output.
    fmt::print(stderr, "---- {}\n{}", setting.options, workload.network.Print());
    // Made anew each time, because the network may have lost operations, and its inputs may
    // differ.
    workload.inputs = MakeZeros(workload.network);
    const RunResult result = Run(workload, way);
    if (result.kind == RunResult::kComputed) return {.hasRun = true};
    if (result.kind == RunResult::kFailed) {
      return MakeFault("running", fmt::format("{}: {}", result.message, FindError()));
    }
    if (!result.isUnsupported) return MakeFault("compiling", result.message);
    if (!RemoveUnsupported(workload.network)) {
      return MakeFault("compiling", "all operations are supported, but refused: " + result.message);
    }
  }
  // No operation is left to run, which isn't a fault.
  return {};
}

}  // namespace quiren::test
