/*
 * Sorts its own copy of the samples and returns the one at index size / 2, so four samples give
 * the third smallest; there must be at least one.
 */
#pragma once

#include <algorithm>
#include <vector>

namespace kivo {

inline double median(std::vector<double> values) {
  std::sort(values.begin(), values.end());
  return values[values.size() / 2];
}

}  // namespace kivo
