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

// A layer is ready when the layers that it reads have their place in the new order. Of the ready
// layers, the one that became ready last comes next.
TEST_F(LayerOrderTest, FinishesABranchBeforeTheNextOne) {
  Tensor* a = AddLayer("a", {x, x});
  Tensor* b = AddLayer("b", {x, x});
  EXPECT_TRUE(ReorderLayers(graph));
  EXPECT_EQ(GetOrder(), "ba");

  // Now `b` stands before `a`, so `a` comes first. It makes `c` ready, which then comes before `b`.
  Tensor* c = AddLayer("c", {a, a});
  AddLayer("d", {c, b});
  EXPECT_TRUE(ReorderLayers(graph));
  EXPECT_EQ(GetOrder(), "acbd");
}

TEST_F(LayerOrderTest, PutsALayerBehindThoseThatItReads) {
  Tensor* a = AddLayer("a", {x, x});
  Tensor* b = AddLayer("b", {a, a});
  AddLayer("c", {b, a});
  graph.MoveBefore(graph.begin(), graph, b->GetProducer());  // "bac", although `b` reads `a`
  EXPECT_TRUE(ReorderLayers(graph));
  EXPECT_EQ(GetOrder(), "abc");
}

// A WaitLayer is a barrier. The layers before it are put in order by themselves, and so are those
// behind it.
TEST_F(LayerOrderTest, NothingCrossesABarrier) {
  Tensor* a = AddLayer("a", {x, x});
  AddLayer("b", {x, x});
  builder.Create<WaitLayer>({}, {});
  Tensor* c = AddLayer("c", {a, x});
  AddLayer("d", {x, x});
  EXPECT_TRUE(ReorderLayers(graph));
  EXPECT_EQ(GetOrder(), "ba|dc");

  // Now `a` reads `c`, which stands behind the barrier. So there is no valid order, and the graph
  // stays as it is.
  host::TakeLogRecords();
  a->GetProducer()->SetInput(0, c);
  c->GetProducer()->SetInput(0, x);
  EXPECT_FALSE(ReorderLayers(graph));
  EXPECT_EQ(GetOrder(), "ba|dc");
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("ERROR: The QIR layer order in the graph is not a valid order."));
}

// Here `a` should run after `c`, and `b` may run at any time. The branch numbers of layers compare
// like this, since some layers have none. A layer that becomes ready is compared with the ready
// layers only until it needn't run after one. So `b` can keep `a` from being compared with `c`.
TEST_F(LayerOrderTest, APreferenceMayLeaveSomeLayersUnordered) {
  for (const char* name : {"c", "b", "a"}) AddLayer(name, {x, x});
  const auto runsLater = [](const Layer& first, const Layer& second) {
    return first.origin->name == "a" && second.origin->name == "c";
  };
  EXPECT_TRUE(ReorderLayers(graph, runsLater));
  // `a` became ready last, and needn't run after `b`. So it comes first, even before `c`.
  EXPECT_EQ(GetOrder(), "abc");

  // Move `b` to the end. Now `a` becomes ready first, so it comes last.
  graph.MoveBefore(graph.end(), graph, &*++graph.begin());
  EXPECT_TRUE(ReorderLayers(graph, runsLater));
  EXPECT_EQ(GetOrder(), "bca");

  // Now `a` becomes ready right after `c`, and is compared with it. So it runs after `c`, although
  // it became ready last.
  EXPECT_TRUE(ReorderLayers(graph, runsLater));
  EXPECT_EQ(GetOrder(), "cab");
}

}  // namespace
}  // namespace quiren::qir
