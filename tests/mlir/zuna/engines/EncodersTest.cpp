#include <fstream>
#include <sstream>

#include "host/platform/LogRecords.h"
#include "mlir/zuna/engines/EncodeDriver.h"
#include "tests/support/ZunaModule.h"

namespace quiren::test {
namespace {

using mlir::ModuleOp;
using mlir::OwningOpRef;
using testing::HasSubstr;
using zuna::V3_0::CmdStreamAssembler;

std::string ReadFile(const std::string& name) {
  std::ostringstream text;
  text << std::ifstream(QUIREN_TEST_DATA "/" + name).rdbuf();
  return text.str();
}

class EncodersTest : public testing::Test, protected ZunaModules {
 protected:
  // Object n is placed at n * 0x1000.
  std::vector<uint32_t> Encode(ModuleOp module) {
    uint64_t numObjects = 0;
    AssignObjectIds(module, [&](DramBufferInterface) { return ++numObjects; });
    std::array<CmdStreamAssembler, 2> cores;
    EXPECT_TRUE(succeeded(EncodeModule(module, cores))) << errors;
    std::vector<uint32_t> words = cores[0].Words();
    for (const dla::Binding& binding : cores[0].Bindings()) {
      binding.Apply(reinterpret_cast<uint8_t*>(words.data()), binding.mObjId * 0x1000);
    }
    return words;
  }
};

// Operations on one side, commands on the other.
TEST_F(EncodersTest, OperationsBecomeCommands) {
  for (const std::string name : {"Convolution"}) {
    OwningOpRef<ModuleOp> module = Read(ReadFile(name + ".mlir"));
    ASSERT_TRUE(module) << errors;
    const std::string text = zuna3::ToText(Encode(*module));
    const std::string path = testing::TempDir() + name + ".txt";
    std::ofstream(path) << text;
    EXPECT_EQ(text, ReadFile(name + ".txt")) << "If that is right, copy " << path;
  }
}

}  // namespace
}  // namespace quiren::test
