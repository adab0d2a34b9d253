// Runs a part of an Erlang release as a guest. Elsewhere shell scripts start these; here the emulator's
// command line is made from what the release says about itself.
//
//   Launch launch = release_launch({
//       .program = emulator,
//       .image = release,
//       .scratch_dir = "/tmp/kivo-realtime-x",
//       .run = ReleaseRun::eval_elixir,
//       .expression = "Demo.start()",
//   });
#pragma once

#include "runtime/host/launch.h"

namespace kivo::host {

enum class ReleaseRun {
  eval_erlang,    // an expression, then the end
  eval_elixir,    // an expression, after which the node stays up
  start_release,  // the applications that the release names
};

struct Release {
  engine::Module program;  // the emulator
  std::shared_ptr<const Image> image;
  std::filesystem::path scratch_dir;  // for the guest's own files
  Guest::Variables environment = {};
  std::vector<std::pair<uint16_t, Fd>> ports = {};
  ReleaseRun run = ReleaseRun::start_release;
  std::string expression = {};
};

// Writes two small files into the scratch directory. Throws an Error for an image that holds no release.
Launch release_launch(Release release);

// A directory with the names that every machine knows: what guests see as /etc.
std::shared_ptr<const Image> hosts_directory();

}  // namespace kivo::host
