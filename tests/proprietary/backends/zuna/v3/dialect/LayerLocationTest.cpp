#include <gtest/gtest.h>

#include "proprietary/backends/zuna/v3/dialect/Queries.h"

namespace mlir::zuna::V3_0 {
namespace {

// An operation that was made for a layer has two names as its location: the layer's id and name.
// ParseLayerLocation returns the id and gets the name. For any other location it returns
// std::nullopt, and leaves the name as it is, which is empty here.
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
      // Three names instead of two
      {fuse({getName("12"), getName("conv1"), getName("relu")}), std::nullopt, ""},
      // A place in a file instead of the layer's name
      {fuse({getName("12"), FileLineColLoc::get(&context, "a", /*line=*/1, /*column=*/2)}),
       std::nullopt, ""},
      // A single name that isn't a number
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
