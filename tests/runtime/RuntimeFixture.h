#pragma once

#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "host/platform/LogRecords.h"
#include "runtime/Runtime.h"
#include "tests/support/TestDevice.h"
#include "tests/support/TestNetwork.h"

namespace quiren::test {

using Vector = std::vector<int32_t>;

// A test of a runtime in which a TestDevice runs the parts of a network that are compiled for QVM,
// NEON and GPU. This device only adds numbers: each output becomes the sum of all inputs and
// constants. So a part with a single input and no constants copies its input.
class RuntimeTest : public testing::Test {
 protected:
  RuntimeTest() {
    for (const auto kind : {TargetId::QVM, TargetId::NEON, TargetId::GPU}) {
      TestDevice::Register(kind);
    }
    host::TakeLogTexts();
  }

  // Creates a runtime with these command-line options, and prepares the network in it.
  void Load(TestNetwork& network, const std::vector<std::string>& options = {}) {
    std::vector<std::string> arguments = {"test"};
    arguments.insert(arguments.end(), options.begin(), options.end());
    runtime = Runtime::CreateFromOptions(arguments);
    ASSERT_TRUE(runtime->SetCompiledNetwork(network.Take()));
    ASSERT_TRUE(runtime->Prepare());
  }

  // Bind `input` or `output` to the network's input or output with this index, for one inference.
  // Return false if the runtime refuses.
  bool BindInput(uint64_t index, const Vector& input) {
    return runtime->SetInferenceInput(index, input.data(), input.size() * sizeof(input[0]));
  }
  bool BindOutput(uint64_t index, Vector& output) {
    return runtime->SetInferenceOutput(index, output.data(), output.size() * sizeof(output[0]));
  }

  std::unique_ptr<Runtime> runtime;
  uint32_t status = 0;  // of the last inference that a test has passed it to
};

}  // namespace quiren::test
