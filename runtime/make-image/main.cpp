// make-image DIRECTORY FILE: packs a directory as an image, which guests can be given.
#include "common/error.h"
#include "common/files.h"
#include "common/print.h"
#include "runtime/host/image.h"

int main(int count, char** arguments) {
  if (count != 3) {
    kivo::print_line("usage: make-image DIRECTORY FILE");
    return 2;
  }
  try {
    kivo::files::atomic_write(std::filesystem::absolute(arguments[2]),
                              kivo::host::write_image(kivo::host::pack_directory(arguments[1])));
    return 0;
  } catch (const std::exception& error) {
    kivo::print_line(std::string("make-image: ") + error.what());
    return 1;
  }
}
