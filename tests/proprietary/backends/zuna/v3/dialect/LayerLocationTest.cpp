#include <gtest/gtest.h>

#include "proprietary/backends/zuna/v3/dialect/Queries.h"

namespace mlir::zuna::V3_0 {
namespace {

// An operation that was made for a layer has two names as its location: the layer's id and name.
TEST(LayerLocation, TellsIdAndNameOfTheLayer) {
  MLIRContext context;
  LoadZunaDialects(context);
  const auto getName = [&](const char* name) -> Location {
    return NameLoc::get(StringAttr::get(&context, name));
  };
  const auto fuse = [&](ArrayRef<Location> locations) {
    return FusedLoc::get(locations, Attribute(), &context);
  };
  const struct {
    Location location;
    std::optional<uint32_t> id;
    const char* name;
  } cases[] = {
      {fuse({getName("12"), getName("conv1")}), 12, "conv1"},
      {fuse({getName("12"), getName("12")}), 12, "12"},  // MLIR makes a single name of equal ones
      {fuse({getName("12"), getName("conv1"), getName("relu")}), std::nullopt, ""},
      {fuse({getName("12"), FileLineColLoc::get(&context, "a", 1, 2)}), std::nullopt, ""},
      {getName("conv1"), std::nullopt, ""},
      {UnknownLoc::get(&context), std::nullopt, ""},
  };
  for (const auto& c : cases) {
    OwningOpRef<SbldCfgOp> op = OpBuilder(&context).create<SbldCfgOp>(c.location);
    std::string name;
    EXPECT_EQ(ParseLayerLocation(*op, &name), c.id);
    EXPECT_EQ(name, c.name);
  }
}

}  // namespace
}  // namespace mlir::zuna::V3_0
