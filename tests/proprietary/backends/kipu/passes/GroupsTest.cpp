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

// Classes of operations (OpInfo::fusionClass): those that work element by element, and those with a
// sliding window.
constexpr uint32_t kElements = 1, kWindow = 2;

// Tests NetworkDeepFusionPass, which groups layers that should run together, tile by tile. The
// class of a layer's operation, which the test chooses, decides which layers it may join.
class KipuGroupsTest : public test::GraphTest {
 protected:
  ~KipuGroupsTest() override {
    host::ResetSystemProperties();
    std::remove(path.c_str());
  }

  // Adds a layer with one or two inputs, and returns its result. `name` is the name of its
  // operation. `tiles` has the smallest tile that the operation accepts of each input.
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

  static constexpr const char* kFailed = "failed";
  // Runs the pass. Returns the groups of layers, such as "0 | 1 2", or kFailed if the pass fails.
  std::string GroupLayers() {
    const auto groups = test::GroupOperations(graph, operations);
    if (!groups) return kFailed;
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

class KipuAutomaticGroupsTest : public KipuGroupsTest {
 protected:
  KipuAutomaticGroupsTest() { host::SetSystemProperty("debug.quiren.kipu.KIPUAutoFusion", "1"); }
};

TEST_F(KipuAutomaticGroupsTest, AResultWithSeveralReadersEndsAGroup) {
  qir::Tensor *a = AddLayer(kWindow, {input}), *b = AddLayer(kWindow, {a}),
              *c = AddLayer(kWindow, {b});
  AddOutput(b);  // an output doesn't count as a reader
  AddOutput(AddLayer(kElements, {a, c}));
  // Layers 1 and 3 read `a`, so the group of layer 0 ends. Layer 3 can't join layer 2:
  // behind a layer of class kWindow, one of class kElements may only have a single input.
  EXPECT_EQ(GroupLayers(), "0 | 1 2 | 3");
}

TEST_F(KipuAutomaticGroupsTest, NeighboursJoinByTheirClasses) {
  qir::Tensor* x = AddLayer(kElements, {input});
  x = AddLayer(kElements, {x, x});
  x = AddLayer(kWindow, {x}, "qcv_MatrixHarris");
  x = AddLayer(kElements, {x}, "qcv_MatrixHarris");
  // Each of the other layers begins a new group, for a reason of its own.
  x = AddLayer(kWindow, {x}, "qcv_BoxFilter");  // never joins a qcv_MatrixHarris of class kElements
  x = AddLayer(/*fusionClass=*/3, {x});         // never joins a layer of class kWindow
  x = AddLayer(/*fusionClass=*/0, {x});         // a class that joins nothing
  AddLayer(kElements, {input});                 // reads nothing of the group before
  EXPECT_EQ(GroupLayers(), "0 1 2 3 | 4 | 5 | 6 | 7");
}

// An input can be cut into tiles if the smallest tile that the operation accepts is only a part of
// it.
TEST_F(KipuAutomaticGroupsTest, ALayerJoinsNoGroupIfTwoOfItsInputsCanBeCut) {
  const Shape whole = {1, 8, 8, 1}, part = {1, 1, 8, 1};
  qir::Tensor* x = AddLayer(kElements, {input});
  x = AddLayer(kElements, {x, x}, "", {whole, part});
  AddLayer(kElements, {x, x}, "", {part, part});
  EXPECT_EQ(GroupLayers(), "0 1 | 2");
}

TEST_F(KipuGroupsTest, ByDefaultEachLayerIsAlone) {
  AddLayer(kElements, {AddLayer(kElements, {input})});
  EXPECT_EQ(GroupLayers(), "0 | 1");
}

// A developer's file can determine the groups: each row has the number of a group, and the indices
// of its layers. The network of this test is a chain of the layers 0 to 3.
TEST_F(KipuGroupsTest, AFileCanSayWhichLayersRunTogether) {
  host::SetSystemProperty("debug.quiren.kipu.KIPUNDFByConfig", "1");
  host::SetSystemProperty("debug.quiren.kipu.KIPUOpFusionPath", path);
  const std::string header = "OP fusion index,OP list\n";
  struct Case {
    std::string text;     // of the file
    const char* groups;   // as GroupLayers() returns them
    const char* message;  // a part of an expected log line; if empty, the log must be empty
  };
  for (const Case& c : {
           // Rows and columns can have any order. An empty group only gives a warning.
           Case{header + "1,2 3\n0,0 1\n", "0 1 | 2 3", ""},
           Case{"note, OP list ,OP fusion index\r\nx, 0  1 2 3,0\r\n", "0 1 2 3", ""},
           Case{header + "1,0 1 2 3\n", " | 0 1 2 3", "Fusion [0] is empty!"},
           // Each layer must be listed once, behind those whose results it reads.
           Case{header + "1,2 3\n", kFailed, "Can't find OP(0) in fusion group!"},
           Case{header + "0,1\n1,0 2 3\n", kFailed, "OP(1) stands before OP(0)"},
           Case{header + "0,1 0 2 3\n", kFailed, "OP(1) stands before OP(0)"},
           Case{header + "0,0 1\n1,1 2 3\n", kFailed, "OP(1) is listed more than once!"},
           // There are no such layers. The log shows -3 as an unsigned number.
           Case{header + "0,0 1 2 3 4\n", kFailed, "Unknown OP index(4)"},
           Case{header + "0,0 1 2 -3\n", kFailed, "Unknown OP index(4294967293)"},
           // Fields must be numbers, and the number of a group lies between 0 and 65535.
           Case{header + "0,0 1 x\n", kFailed, "Illegal OP list(0 1 x)!"},
           Case{header + "65536,0 1 2 3\n", kFailed, "Illegal fusion index(65536)!"},
           Case{header + "4000000000,0 1 2 3\n", kFailed, "Illegal fusion index(4000000000)!"},
           Case{header + "-1,0 1 2 3\n", kFailed, "Illegal fusion index(-1)!"},
           // Rows or columns are missing.
           Case{header, kFailed, "Illegal fusion index(-1)!"},
           Case{header + "\n", kFailed, "CSV file format error!"},
           Case{"OP list\n0 1 2 3\n", kFailed, "Can't find [OP fusion index] column in "},
           Case{"", kFailed, "CSV file format error!"},
       }) {
    // Build the network anew, and write the file.
    operations.clear();
    contexts.clear();
    graph.Clear();
    qir::Tensor* x = input;
    for (int i = 0; i < 4; ++i) x = AddLayer(kElements, {x});
    std::ofstream(path) << c.text;

    host::TakeLogRecords();  // forgets earlier lines
    EXPECT_EQ(GroupLayers(), c.groups) << c.text;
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
