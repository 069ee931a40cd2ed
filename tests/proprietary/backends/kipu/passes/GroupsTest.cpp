#include <deque>
#include <fstream>

#include "host/platform/LogRecords.h"
#include "host/platform/Properties.h"
#include "proprietary/backends/kipu/Csv.h"
#include "tests/support/GraphTest.h"
#include "tests/support/KipuGroups.h"

namespace quiren::kipu {
namespace {

using testing::Contains;
using testing::HasSubstr;

// Groups layers that run together. The class of a layer's operation, which the test chooses,
// decides which layers it may join.
class KipuGroupsTest : public test::GraphTest {
 protected:
  ~KipuGroupsTest() override {
    host::ResetSystemProperties();
    std::remove(path.c_str());
  }

  qir::Tensor* AddLayer(uint32_t fusionClass, std::vector<qir::Tensor*> inputs,
                        const char* name = "", std::vector<Shape> tiles = {}) {
    KipuOp& made = operations.emplace_back();
    made.context = &contexts.emplace_back();
    made.info.fusionClass = fusionClass;
    made.info.description.name = name;
    for (const qir::Tensor* input : inputs) {
      made.info.description.inputs.emplace_back().dimensions = MakeShape(input->shape);
    }
    made.tiling.basicTileShapes = std::move(tiles);
    return inputs.size() == 1 ? Add<qir::ReLULayer>(inputs) : Add<qir::ElementWiseAddLayer>(inputs);
  }

  // Returns the groups of layers, such as "0 | 1 2", or "no" on failure.
  std::string Run() {
    const auto groups = test::GroupOperations(graph, operations);
    if (!groups) return "no";
    std::string text;
    for (const std::vector<uint32_t>& group : *groups) {
      text += (&group == &groups->front() ? "" : " | ") + JoinInts(group);
      for (const uint32_t layer : group) EXPECT_EQ(contexts[layer].group, group);
    }
    return text;
  }

  const std::string path = testing::TempDir() + "kipu-groups-" + std::to_string(getpid()) + ".csv";
  qir::Tensor* input = AddInput({1, 8, 8, 1});
  std::vector<KipuOp> operations;
  std::deque<OperationContext> contexts;
};

constexpr uint32_t kElements = 1, kWindow = 2;

class KipuAutomaticGroupsTest : public KipuGroupsTest {
 protected:
  KipuAutomaticGroupsTest() { host::SetSystemProperty("debug.quiren.kipu.KIPUAutoFusion", "1"); }
};

TEST_F(KipuAutomaticGroupsTest, AResultWithSeveralReadersEndsAGroup) {
  qir::Tensor *a = AddLayer(kWindow, {input}), *b = AddLayer(kWindow, {a}),
              *c = AddLayer(kWindow, {b});
  AddOutput(b);
  AddOutput(AddLayer(kElements, {a, c}));
  EXPECT_EQ(Run(), "0 | 1 2 | 3");
}

TEST_F(KipuAutomaticGroupsTest, NeighboursJoinByTheirClasses) {
  qir::Tensor* x = AddLayer(kElements, {input});
  x = AddLayer(kElements, {x, x});
  x = AddLayer(kWindow, {x}, "qcv_MatrixHarris");
  x = AddLayer(kElements, {x}, "qcv_MatrixHarris");
  x = AddLayer(kWindow, {x}, "qcv_BoxFilter");  // not behind that one
  x = AddLayer(3, {x});                         // never behind a window
  x = AddLayer(0, {x});                         // a class that joins nothing
  AddLayer(kElements, {input});                 // reads nothing of the group before
  EXPECT_EQ(Run(), "0 1 2 3 | 4 | 5 | 6 | 7");
}

TEST_F(KipuAutomaticGroupsTest, OnlyOneInputIsCut) {
  const Shape whole = {1, 8, 8, 1}, part = {1, 1, 8, 1};
  qir::Tensor* x = AddLayer(kElements, {input});
  x = AddLayer(kElements, {x, x}, "", {whole, part});
  AddLayer(kElements, {x, x}, "", {part, part});
  EXPECT_EQ(Run(), "0 1 | 2");
}

TEST_F(KipuGroupsTest, ByDefaultEachLayerIsAlone) {
  AddLayer(kElements, {AddLayer(kElements, {input})});
  EXPECT_EQ(Run(), "0 | 1");
}

TEST_F(KipuGroupsTest, AFileCanSayWhichLayersRunTogether) {
  host::SetSystemProperty("debug.quiren.kipu.KIPUNDFByConfig", "1");
  host::SetSystemProperty("debug.quiren.kipu.KIPUOpFusionPath", path);
  const std::string header = "OP fusion index,OP list\n";
  struct Case {
    std::string text;
    const char* groups;
    const char* message;  // of which the log has one
  };
  for (const Case& c : {
           Case{header + "1,2 3\n0,0 1\n", "0 1 | 2 3", ""},
           Case{"note, OP list ,OP fusion index\r\nx, 0  1 2 3,0\r\n", "0 1 2 3", ""},
           Case{header + "1,0 1 2 3\n", " | 0 1 2 3", "Fusion [0] is empty!"},
           Case{header + "1,2 3\n", "no", "Can't find OP(0) in fusion group!"},
           Case{header + "0,1\n1,0 2 3\n", "no", "OP(1) stands before OP(0)"},
           Case{header + "0,1 0 2 3\n", "no", "OP(1) stands before OP(0)"},
           Case{header + "0,0 1\n1,1 2 3\n", "no", "OP(1) is listed more than once!"},
           Case{header + "0,0 1 2 3 4\n", "no", "Unknown OP index(4)"},
           Case{header + "0,0 1 2 -3\n", "no", "Unknown OP index(4294967293)"},
           Case{header + "0,0 1 x\n", "no", "Illegal OP list(0 1 x)!"},
           Case{header + "65536,0 1 2 3\n", "no", "Illegal fusion index(65536)!"},
           Case{header + "4000000000,0 1 2 3\n", "no", "Illegal fusion index(4000000000)!"},
           Case{header + "-1,0 1 2 3\n", "no", "Illegal fusion index(-1)!"},
           Case{header, "no", "Illegal fusion index(-1)!"},
           Case{header + "\n", "no", "CSV file format error!"},
           Case{"OP list\n0 1 2 3\n", "no", "Can't find [OP fusion index] column in "},
           Case{"", "no", "CSV file format error!"},
       }) {
    operations.clear();
    contexts.clear();
    graph.Clear();
    qir::Tensor* x = input;
    for (int i = 0; i < 4; ++i) x = AddLayer(kElements, {x});
    std::ofstream(path) << c.text;
    host::TakeLogRecords();
    EXPECT_EQ(Run(), c.groups) << c.text;
    const std::vector<std::string> log = host::TakeLogTexts();
    if (*c.message) {
      EXPECT_THAT(log, Contains(HasSubstr(c.message)));
    } else {
      EXPECT_THAT(log, testing::IsEmpty());
    }
  }
}

}  // namespace
}  // namespace quiren::kipu
