/*
 * Resamples a part of a bitmap to a new size in two passes, first across and then down. weigh()
 * works out for each axis which source pixels count for which new one. resize() then goes through
 * the source rows it needs once, narrows each, and adds it to the sums of the new rows that use
 * it. From load() to store() the colours are multiplied by their opacity, and rounding to bytes
 * comes only at the very end.
 */
#include "clerk/images/resize.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace kivo::images {
namespace {

constexpr double lobes = 3;

using Pixel = float __attribute__((ext_vector_type(4)));

double lanczos(double x) {
  // The formula below would divide zero by zero here; 1 is its limit.
  if (x == 0) return 1;
  if (std::abs(x) >= lobes) return 0;
  const double angle = std::numbers::pi * x;
  return lobes * std::sin(angle) * std::sin(angle / lobes) / (angle * angle);
}

// Which source pixels make one new pixel, and how much each counts.
struct Weights {
  int first = 0;
  std::vector<float> values;
};

std::vector<Weights> weigh(double start, double length, int source_size, int new_size) {
  // When an image shrinks, the filter widens with the step so that no source pixel is passed over:
  // from 1000 pixels to 250 the step is 4 and the reach 12, about 24 source pixels for a new one.
  // When it grows, stretch stays 1 and the reach 3.
  const double step = length / new_size, stretch = std::max(step, 1.0), reach = lobes * stretch;
  std::vector<Weights> result(new_size);
  for (int i = 0; i < new_size; ++i) {
    const double center = start + (i + 0.5) * step;
    const int first = std::max(int(std::floor(center - reach)), 0);
    const int last = std::min(int(std::ceil(center + reach)), source_size);
    double sum = 0;
    std::vector<double> weights;
    for (int at = first; at < last; ++at) sum += weights.emplace_back(lanczos((at + 0.5 - center) / stretch));
    result[i].first = first;
    // Divided by their sum, the weights add up to 1 even where the image's edge cuts the filter
    // off. Otherwise the brightness would change there.
    for (double weight : weights) result[i].values.push_back(float(weight / sum));
  }
  return result;
}

// Colours count by their opacity, so that transparent pixels don't shine into others.
Pixel load(const std::uint8_t* from) {
  const float opacity = from[3];
  const float share = opacity / 255;
  return {from[0] * share, from[1] * share, from[2] * share, opacity};
}

void store(Pixel pixel, std::uint8_t* to) {
  const float opacity = std::clamp(pixel[3], 0.0f, 255.0f);
  // Undoes the multiplication in load(). Where nothing is opaque there is no colour to bring back,
  // and the division would be by zero.
  const float share = opacity > 0 ? 255 / opacity : 0;
  for (int c = 0; c < 3; ++c) to[c] = std::uint8_t(std::clamp(pixel[c] * share, 0.0f, 255.0f) + 0.5f);
  to[3] = std::uint8_t(opacity + 0.5f);
}

}  // namespace

Bitmap resize(const Bitmap& image, Area area, int width, int height) {
  const auto columns = weigh(area.left, area.width, image.width, width);
  const auto rows = weigh(area.top, area.height, image.height, height);

  // Each row is narrowed once and added to all new rows that it counts for.
  const int end = rows.back().first + int(rows.back().values.size());
  std::vector<Pixel> sums(size_t(width) * height), line(image.width), narrow(width);
  for (int y = rows.front().first, unfinished = 0; y < end; ++y) {
    const std::uint8_t* from = image.row(y);
    for (int x = 0; x < image.width; ++x) line[x] = load(from + x * 4);
    for (int x = 0; x < width; ++x) {
      const Weights& weights = columns[x];
      Pixel sum = 0;
      for (size_t i = 0; i < weights.values.size(); ++i) sum += line[weights.first + i] * weights.values[i];
      narrow[x] = sum;
    }
    while (rows[unfinished].first + int(rows[unfinished].values.size()) <= y) ++unfinished;
    // Starts and ends never go down from one new row to the next, so the rows that y counts for
    // lie side by side: those before `unfinished` are complete, and the first that starts below y
    // ends the loop.
    for (int row = unfinished; row < height && rows[row].first <= y; ++row) {
      const float weight = rows[row].values[y - rows[row].first];
      Pixel* to = &sums[size_t(row) * width];
      for (int x = 0; x < width; ++x) to[x] += narrow[x] * weight;
    }
  }

  Bitmap resized(width, height);
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) store(sums[size_t(y) * width + x], resized.row(y) + x * 4);
  return resized;
}

}  // namespace kivo::images
