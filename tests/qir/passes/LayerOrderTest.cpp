#include "host/platform/LogRecords.h"
#include "qir/passes/LayerOrder.h"
#include "tests/support/GraphTest.h"

namespace quiren::qir {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class LayerOrderTest : public test::GraphTest {
 protected:
  Tensor* AddLayer(const char* name, llvm::ArrayRef<Tensor*> inputs) {
    builder.origin = context.CreateOrigin(0, name);
    return Add<ElementWiseAddLayer>(inputs);
  }
  // Returns the names of the layers in their order, with "|" for a barrier.
  std::string GetOrder() const {
    std::string order;
    for (const Layer& layer : graph) order += layer.Is<WaitLayer>() ? "|" : layer.origin->name;
    return order;
  }

  Tensor* x = AddInput({4});
};

// Of the layers that could run next, the one that became ready last runs first.
TEST_F(LayerOrderTest, FinishesABranchBeforeTheNextOne) {
  Tensor* a = AddLayer("a", {x, x});
  Tensor* b = AddLayer("b", {x, x});
  EXPECT_TRUE(ReorderLayers(graph));
  EXPECT_EQ(GetOrder(), "ba");
  Tensor* c = AddLayer("c", {a, a});
  AddLayer("d", {c, b});
  EXPECT_TRUE(ReorderLayers(graph));
  EXPECT_EQ(GetOrder(), "acbd");
}

TEST_F(LayerOrderTest, PutsALayerBehindThoseThatItReads) {
  Tensor* a = AddLayer("a", {x, x});
  Tensor* b = AddLayer("b", {a, a});
  AddLayer("c", {b, a});
  graph.MoveBefore(graph.begin(), graph, b->GetProducer());
  EXPECT_TRUE(ReorderLayers(graph));
  EXPECT_EQ(GetOrder(), "abc");
}

TEST_F(LayerOrderTest, NothingCrossesABarrier) {
  Tensor* a = AddLayer("a", {x, x});
  AddLayer("b", {x, x});
  builder.Create<WaitLayer>({}, {});
  Tensor* c = AddLayer("c", {a, x});
  AddLayer("d", {x, x});
  EXPECT_TRUE(ReorderLayers(graph));
  EXPECT_EQ(GetOrder(), "ba|dc");

  // Now `a` reads `c`, which stands on the other side of the barrier.
  host::TakeLogRecords();
  a->GetProducer()->SetInput(0, c);
  c->GetProducer()->SetInput(0, x);
  EXPECT_FALSE(ReorderLayers(graph));
  EXPECT_EQ(GetOrder(), "ba|dc");
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("ERROR: The QIR layer order in the graph is not a valid order."));
}

// Here `a` has to run after `c`, and `b` may run at any time. The branch numbers of layers compare
// like this, since some layers have none.
TEST_F(LayerOrderTest, APreferenceMayLeaveSomeLayersUnordered) {
  for (const char* name : {"c", "b", "a"}) AddLayer(name, {x, x});
  const auto runsLater = [](const Layer& first, const Layer& second) {
    return first.origin->name == "a" && second.origin->name == "c";
  };
  EXPECT_TRUE(ReorderLayers(graph, runsLater));
  EXPECT_EQ(GetOrder(), "abc");  // the last ready layer goes first
  graph.MoveBefore(graph.end(), graph, &*++graph.begin());
  EXPECT_TRUE(ReorderLayers(graph, runsLater));
  EXPECT_EQ(GetOrder(), "bca");
}

}  // namespace
}  // namespace quiren::qir
