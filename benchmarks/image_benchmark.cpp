// Resizing a photograph, against ImageMagick. Needs Debian's imagemagick.
//
//   build/image_benchmark
#include <algorithm>
#include <chrono>
#include <functional>
#include <iomanip>
#include <iostream>

#include "clerk/images/render.h"
#include "common/files.h"
#include "common/process.h"
#include "common/temporary.h"

namespace kivo {
namespace {

// Times the same resizing twice, for three widths and two formats: as a run of ImageMagick's
// convert, and as a call of render_image() in this process. Both start from one photograph that
// convert makes first. The best of the runs counts, since disturbances only add time, and a ratio
// below 1 means that render_image() was faster.
double best_of_five(const std::function<void()>& action) {
  double best = 1e9;
  for (int i = 0; i < 5; ++i) {
    const auto began = std::chrono::steady_clock::now();
    action();
    best = std::min(
        best, std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - began).count());
  }
  return best;
}

// Waits for the end, so the file is finished when this returns. A failure throws, lest a run that
// broke off count as a fast one.
void convert(std::vector<std::string> arguments) {
  const ExitStatus status = start({.program = "/usr/bin/convert", .arguments = std::move(arguments)}).wait();
  if (!status.success()) throw Error("convert: " + status.text());
}

}  // namespace
}  // namespace kivo

int main() {
  using namespace kivo;
  const Temporary folder;
  const std::string photograph = folder / "photograph.jpg", small = folder / "small";
  convert({"-size", "4000x3000", "plasma:blue-orange", "-quality", "90", photograph});
  // Read once, outside the measured part: render_image() gets the bytes from memory, while convert
  // opens its file in every run.
  const std::string source = files::read(std::filesystem::path(photograph), 64 << 20);
  std::cout << "a photograph of 12 million pixels, best of five runs\n" << std::fixed << std::setprecision(1);
  for (const char* width : {"200", "1200", "2400"})
    for (const char* format : {"origin", "webp"}) {
      // convert takes the format from the ending. "origin" keeps that of the source, which is
      // JPEG. One side must be a std::string, as == on two char pointers would compare addresses.
      const std::string file = small + (format == std::string("webp") ? ".webp" : ".jpg");
      const double theirs = best_of_five([&] {
        convert({photograph, "-resize", width, "-quality", "80", file});
      });
      const double ours = best_of_five([&] {
        images::render_image(source, {{"width", width}, {"format", format}}, "");
      });
      // Times are shown with one decimal and the ratio with two, so the precision is set back for
      // the next line.
      std::cout << std::setw(5) << width << " wide as " << file.substr(file.rfind('.') + 1) << ": " << ours
                << " ms, "
                << "ImageMagick " << theirs << " ms, ratio " << std::setprecision(2) << ours / theirs
                << std::setprecision(1) << "\n";
    }
}
