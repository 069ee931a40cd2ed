#include "qir/Annotation.h"

#include <algorithm>

namespace quiren::qir {

const AnnotationValue* AnnotationList::Find(std::string_view name) const {
  for (const Entry& entry : entries_) {
    if (*entry.key == name) return entry.value;
  }
  return nullptr;
}

// Adds an annotation, replaces its value or, if `value` is nullptr, removes it. Returns true if one
// was added.
bool AnnotationList::Set(AnnotationKey key, const AnnotationValue* value) {
  auto* entry = std::find_if(entries_.begin(), entries_.end(),
                             [&](const Entry& candidate) { return candidate.key == key; });
  if (entry == entries_.end()) {
    if (!value) return false;
    entries_.push_back({key, value});
    return true;
  }
  if (value) {
    entry->value = value;
  } else {
    entries_.erase(entry);
  }
  return false;
}

void AnnotationList::Merge(const AnnotationList& source) {
  for (const Entry& entry : source) {
    if (!Find(*entry.key)) entries_.push_back(entry);
  }
}

}  // namespace quiren::qir
