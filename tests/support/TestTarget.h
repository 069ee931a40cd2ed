#pragma once

#include <functional>
#include <map>
#include <utility>

#include "compiler/TargetRegistry.h"
#include "qir/SupportChecker.h"
#include "runtime/Device.h"
#include "runtime/DeviceFactory.h"

namespace quiren::test {

// A backend that takes the layers a test chooses, and compiles nothing unless a test derives from
// it.
class TestTarget : public compiler::Target {
 public:
  using Predicate = std::function<bool(const qir::Layer&)>;

  TestTarget(
      compiler::TargetId::Kind kind, const CompilerOptions& compilerOptions,
      Predicate supports = [](const qir::Layer&) { return true; })
      : Target(kind, compilerOptions), supports_(std::move(supports)) {}

  compiler::Task Compile(qir::Graph&, Device&) override { return nullptr; }

 private:
  class Checker : public SupportChecker {
   public:
    Checker(const TestTarget& target, const qir::Graph& checkedGraph)
        : SupportChecker(target.GetName(), target.options, checkedGraph),
          supports_(target.supports_) {}
    void VisitLayer(const qir::Layer& layer) override {
      supports_(layer) ? MarkSupported() : SupportChecker::VisitLayer(layer);
    }

   private:
    const Predicate& supports_;
  };
  std::unique_ptr<SupportChecker> MakeSupportChecker(const qir::Graph& graph) const override {
    return std::make_unique<Checker>(*this, graph);
  }

  Predicate supports_;
};

// For a target that takes layers of these classes alone.
template <typename... T>
TestTarget::Predicate Only() {
  return []([[maybe_unused]] const qir::Layer& layer) { return (layer.Is<T>() || ...); };
}

// The targets of a test, and its devices, in place of those that this machine has.
class TestTargets {
 public:
  TestTargets() : saved_(std::exchange(TargetRegistry::Get(), {})) {}
  ~TestTargets() {
    TargetRegistry::Get() = std::move(saved_);
    for (auto& [kind, factory] : savedDevices_) RegisterDeviceFactory(kind, std::move(factory));
  }

  // `arguments` go to the constructor of every target made, behind kind and options.
  template <typename T = TestTarget, typename... Args>
  void Add(compiler::TargetId::Kind kind, Args... arguments) {
    TargetRegistry::Get().Register(kind, [=](auto targetKind, const CompilerOptions& options) {
      return std::make_unique<T>(targetKind, options, arguments...);
    });
  }

  void SetDevice(compiler::TargetId::Kind kind, DeviceFactory factory) {
    const DeviceFactory* known = FindDeviceFactory(kind);
    savedDevices_.emplace(
        kind, known ? *known : [](Runtime&) { return nullptr; });
    RegisterDeviceFactory(kind, std::move(factory));
  }

 private:
  TargetRegistry saved_;
  std::map<compiler::TargetId::Kind, DeviceFactory> savedDevices_;
};

}  // namespace quiren::test
