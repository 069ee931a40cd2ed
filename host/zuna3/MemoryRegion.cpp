#include "host/zuna3/MemoryRegion.h"

#include <cmath>
#include <functional>

namespace quiren::host::zuna3 {

MemoryRegion::MemoryRegion(const zuna::Address& address, const zuna::TensorMemory& layout,
                           int64_t elementSize) {
  const Extents& extents = layout.extents;
  if (extents.CountPixels() == 0 || extents.channels == 0) address.Refuse("its tensor is empty");
  axes_ = {{{extents.batches, layout.batchPitch * elementSize},
            {extents.rows, layout.rowPitch * elementSize},
            {extents.columns, layout.columnPitch * elementSize}}};

  int64_t offset = layout.offset * elementSize;  // from the address to the first byte
  for (Axis& axis : axes_) {
    constexpr double kMemorySize = 0x1p32;
    if (std::abs(double{1} * axis.count * axis.pitch) > 2 * kMemorySize) {
      address.Refuse("the memory isn't so large");
    }
    // With a negative pitch, the last element has the lowest address.
    if (axis.pitch < 0) {
      offset += (axis.count - 1) * axis.pitch;
      axis.pitch = -axis.pitch;
    }
    const bool hasOneElement = axis.count == 1 || axis.pitch == 0;
    if (hasOneElement) axis = {};
  }
  std::ranges::sort(axes_, std::greater(), &Axis::pitch);

  spans_[kAxes] = extents.channels * elementSize;
  for (size_t i = kAxes; i-- > 0;) {
    spans_[i] = spans_[i + 1] + (axes_[i].count - 1) * axes_[i].pitch;
  }
  begin_ = reinterpret_cast<intptr_t>(address.GetBytes(offset, spans_[0]));
}

MemoryRegion::MemoryRegion(const zuna::Address& address, uint64_t size)
    : begin_(reinterpret_cast<intptr_t>(address.GetBytes(/*offset=*/0, size))) {
  spans_.fill(static_cast<int64_t>(size));
}

// The runs of a region that have the same place on its first axes. For instance, those of one
// image, or of one row.
class MemoryRegion::Part {
 public:
  Part(const MemoryRegion& region, int64_t begin, size_t axis = 0)
      : region_(&region), begin_(begin), axis_(axis) {}

  int64_t GetBegin() const { return begin_; }
  int64_t GetEnd() const { return begin_ + region_->spans_[axis_]; }
  // Returns the axis by which the part can be divided further. Its pitch is 0 if there is none.
  const Axis& GetAxis() const { return region_->axes_[axis_]; }

  // Returns element `i` of this axis. `i` can also be a place before the first element or behind
  // the last one, where the axis would go on.
  Part GetElement(int64_t i) const {
    return Part(*region_, begin_ + i * GetAxis().pitch, axis_ + 1);
  }
  // Return the numbers of the first and the last element that reach into the span of `other`, if
  // the axis went on without end in both directions.
  int64_t GetFirstWithin(const Part& other) const {
    return DivideDown(other.GetBegin() - GetElement(0).GetEnd()) + 1;
  }
  int64_t GetLastWithin(const Part& other) const { return DivideDown(other.GetEnd() - 1 - begin_); }

 private:
  // Returns how often the axis' pitch fits into a distance, rounded down.
  int64_t DivideDown(int64_t distance) const {
    const int64_t pitch = GetAxis().pitch;
    return distance / pitch - (distance % pitch < 0);
  }

  const MemoryRegion* region_;
  int64_t begin_;
  size_t axis_;
};

bool MemoryRegion::Overlaps(const MemoryRegion& other) const {
  int steps = 0;
  return Overlap(Part(*this, begin_), Part(other, other.begin_), steps);
}

// Returns whether two parts have a byte in common. `steps` counts the calls. If there are very
// many, returns false: only faulty commands have such regions.
bool MemoryRegion::Overlap(Part a, Part b, int& steps) {
  constexpr int kMaxSteps = 100'000;
  if (a.GetEnd() <= b.GetBegin() || b.GetEnd() <= a.GetBegin()) return false;
  if (++steps > kMaxSteps) return false;

  if (a.GetAxis().pitch < b.GetAxis().pitch) std::swap(a, b);
  const Axis &axis = a.GetAxis(), &otherAxis = b.GetAxis();
  const bool areRuns = axis.pitch == 0;
  if (areRuns) return true;

  if (axis.pitch == otherAxis.pitch) {
    // The distance between element i of `a` and element j of `b` only depends on i - j. So instead
    // of all pairs, compare each element of `a` with the first one of `b`, as if the axis of `a`
    // began before its first element.
    const Part firstOfB = b.GetElement(0);
    const int64_t first = std::max(a.GetFirstWithin(firstOfB), 1 - otherAxis.count);
    const int64_t last = std::min(a.GetLastWithin(firstOfB), axis.count - 1);
    for (int64_t i = first; i <= last; ++i) {
      if (Overlap(a.GetElement(i), firstOfB, steps)) return true;
    }
    return false;
  }

  // Compare `b` with each element of `a` that reaches into its span.
  const int64_t first = std::max<int64_t>(a.GetFirstWithin(b), 0);
  const int64_t last = std::min(a.GetLastWithin(b), axis.count - 1);
  for (int64_t i = first; i <= last; ++i) {
    if (Overlap(a.GetElement(i), b, steps)) return true;
  }
  return false;
}

}  // namespace quiren::host::zuna3
