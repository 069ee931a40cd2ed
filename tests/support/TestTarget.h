#pragma once

#include <functional>
#include <map>
#include <utility>

#include "compiler/TargetRegistry.h"
#include "qir/SupportChecker.h"
#include "runtime/Device.h"
#include "runtime/DeviceFactory.h"

namespace quiren::test {

// A backend that supports the layers that a test chooses. It compiles nothing, unless a test
// derives from it and overrides Compile. TestBackend.h has a class that does.
//
//   TestTargets targets;
//   targets.Add(compiler::TargetId::VPU, Only<qir::ReLULayer, qir::TanhLayer>());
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

// Returns a predicate for a target that supports only layers of these classes. With `Only<>()`, it
// supports no layer.
template <typename... T>
TestTarget::Predicate Only() {
  return []([[maybe_unused]] const qir::Layer& layer) { return (layer.Is<T>() || ...); };
}

// Replaces all registered targets by those of a test, until the end of the scope. Devices stay,
// except those that the test replaces.
class TestTargets {
 public:
  TestTargets() : savedTargets_(std::exchange(TargetRegistry::Get(), {})) {}
  ~TestTargets() {
    TargetRegistry::Get() = std::move(savedTargets_);
    for (auto& [kind, factory] : savedDevices_) RegisterDeviceFactory(kind, std::move(factory));
  }

  // Registers a target of class T. Its constructor gets the kind, the compiler's options, and then
  // `arguments`.
  template <typename T = TestTarget, typename... Args>
  void Add(compiler::TargetId::Kind kind, Args... arguments) {
    TargetRegistry::Get().Register(kind, [=](auto targetKind, const CompilerOptions& options) {
      return std::make_unique<T>(targetKind, options, arguments...);
    });
  }

  // Replaces the device for targets of `kind`, until the end of the scope.
  void SetDevice(compiler::TargetId::Kind kind, DeviceFactory factory) {
    const DeviceFactory* known = FindDeviceFactory(kind);
    savedDevices_.emplace(kind, known ? *known : [](Runtime&) { return nullptr; });
    RegisterDeviceFactory(kind, std::move(factory));
  }

 private:
  TargetRegistry savedTargets_;
  std::map<compiler::TargetId::Kind, DeviceFactory> savedDevices_;
};

}  // namespace quiren::test
