/*
 * Turns a packed Erlang or Elixir release into everything needed to launch it as a guest. It first
 * reads the release's versions and name from the image, then writes two configuration files into
 * the scratch directory, and last puts together arguments, environment and mounts. These must
 * agree on paths: the image appears as /app and the scratch directory as /tmp, so the arguments
 * name the written files by their /tmp paths.
 */
#include "runtime/host/release.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <sstream>

#include "common/files.h"
#include "runtime/host/dns.h"
#include "runtime/host/image.h"
#include "runtime/host/quoted.h"

namespace kivo::host {
namespace {

// What the image says about itself.
struct About {
  std::string emulator, version, name;  // "14.2", "1.0.0", "demo"
  bool elixir;
};

std::vector<std::string_view> list(const Image& image, const std::string& directory) {
  // Looked up first, so that a directory that is missing, or is really a file, gives a message
  // that names it.
  auto found = image.find(directory);
  if (!found || image.entry(*found).is_file) throw Error("the release has no " + directory);
  return image.list(directory);
}

About read_about(const Image& image) {
  auto found = image.find("releases/start_erl.data");
  if (!found || !image.entry(*found).is_file) throw Error("the release has no releases/start_erl.data");
  const std::string text(image.contents(*found));
  std::istringstream words(text);
  About about;
  std::string more;
  // Exactly two words: "14.2 1.0.0" passes, while one word fails the first half and a third makes
  // the second half true.
  if (!(words >> about.emulator >> about.version) || words >> more)
    throw Error("releases/start_erl.data is not `<erts> <vsn>`: " + in_quotes(text));

  const std::string directory = "releases/" + about.version;
  for (std::string_view name : list(image, directory)) {
    if (!name.ends_with(".rel")) continue;
    // An empty name means that none was found yet, so a second .rel file is refused here and a
    // missing one after the loop.
    if (!about.name.empty()) throw Error(directory + " must hold exactly one .rel file");
    about.name = name.substr(0, name.size() - 4);
  }
  if (about.name.empty()) throw Error(directory + " must hold exactly one .rel file");
  const auto libraries = list(image, "lib");
  about.elixir =
      std::any_of(libraries.begin(), libraries.end(), [](auto name) { return name.starts_with("elixir-"); });
  return about;
}

void write_scratch_file(const std::filesystem::path& directory, const char* name, std::string_view text) {
  const std::filesystem::path path = directory / name;
  // An earlier run may have left the file, and on a first run there is none to remove. With O_EXCL
  // the open succeeds only if it makes a new file, so nothing is written through a link left under
  // that name.
  if (unlink(path.c_str()) < 0 && errno != ENOENT) throw Error::system("cannot replace " + path.string());
  Fd file(open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
  if (!file) throw Error::system("cannot make " + path.string());
  files::write(file, text);
}

void write_configuration(const std::filesystem::path& scratch_dir) {
  // Erlang's resolver then looks in the hosts file first, and after that asks the name server on
  // this machine at the host's own port.
  write_scratch_file(scratch_dir, "inetrc",
                     "{lookup, [file, dns]}.\n"
                     "{resolv_conf, \"\"}.\n"
                     "{domain, \"\"}.\n"
                     "{search, []}.\n"
                     "{nameserver, {127,0,0,1}, " +
                         std::to_string(dns_port()) + "}.\n");
  write_scratch_file(scratch_dir, "overlay.config",
                     "[{os_mon, [{start_disksup, false}, {start_memsup, false}, {start_cpu_sup, false}, "
                     "{start_os_sup, false}]}].\n");
}

// One scheduler of each kind, and memory that goes back to the machine at once.
std::vector<std::string> emulator_flags() {
  std::vector<std::string> flags = {"-S", "1:1", "-SDcpu", "1:1", "-SDio", "1"};
  // Ten allocators with two settings each, every one a flag and its value: "-MBmmmbc", "0",
  // "-MBmmsbc", "0" and so on, 40 strings in all.
  for (char allocator : std::string_view("BDEFHILRST"))
    for (const char* setting : {"mmmbc", "mmsbc"})
      flags.insert(flags.end(), {std::string("-M") + allocator + setting, "0"});
  return flags;
}

std::vector<std::string> arguments(const Release& release, const About& about) {
  const std::string directory = "/app/releases/" + about.version;
  // An Elixir expression needs Elixir whatever the image holds. For a start it depends on the
  // libraries found, and an Erlang expression does without.
  const bool elixir =
      release.run == ReleaseRun::eval_elixir || (release.run == ReleaseRun::start_release && about.elixir);
  std::vector<std::string> all = {"beam"};
  auto add = [&](std::vector<std::string> more) { all.insert(all.end(), more.begin(), more.end()); };
  add(emulator_flags());
  add({"--", "-root", "/app", "-bindir", "/app/erts-" + about.emulator + "/bin", "-progname", "erl"});
  add({"--", "-home", "/tmp", "--", "-noshell"});
  if (elixir) add({"-s", "elixir", "start_cli"});
  // The inner quotes belong to the value, which Erlang reads as a term and which must be a string.
  // The overlay comes after the release's own sys so that its settings win. Both are named without
  // the .config that Erlang adds.
  add({"-kernel", "inetrc", "\"/tmp/inetrc\"", "-config", directory + "/sys", "-config", "/tmp/overlay"});
  // An expression runs on the clean boot script, without starting the release's own applications.
  add({"-boot", directory + (release.run == ReleaseRun::start_release ? "/start" : "/start_clean")});
  add({"-boot_var", "RELEASE_LIB", "/app/lib", "-args_file", directory + "/vm.args"});
  switch (release.run) {
    case ReleaseRun::eval_erlang:
      // Evaluated in this order, so the system stops once the expression is done.
      add({"-eval", release.expression, "-s", "init", "stop"});
      break;
    case ReleaseRun::eval_elixir:
      // Erlang leaves whatever follows -extra alone, and Elixir's start_cli reads it.
      add({"-extra", "--eval", release.expression, "--"});
      break;
    case ReleaseRun::start_release:
      add({"-mode", "embedded"});
      // Elixir would otherwise halt after working through its command line.
      if (about.elixir) add({"-extra", "--no-halt"});
      break;
  }
  return all;
}

Guest::Variables environment(Guest::Variables given, const About& about) {
  const std::string directory = "/app/releases/" + about.version;
  const Guest::Variables own = {
      {"ROOTDIR", "/app"},
      {"BINDIR", "/app/erts-" + about.emulator + "/bin"},
      {"EMU", "beam"},
      {"PROGNAME", "erl"},
      {"HOME", "/tmp"},
      {"RELEASE_ROOT", "/app"},
      {"RELEASE_NAME", about.name},
      {"RELEASE_VSN", about.version},
      {"RELEASE_SYS_CONFIG", directory + "/sys"},
      {"RELEASE_TMP", "/tmp"},
      {"ERL_CRASH_DUMP", "/tmp/erl_crash.dump"},
      {"ERL_CRASH_DUMP_SECONDS", "10"},
  };
  // Drops given variables that are set here, so that each of these names appears once: a given
  // HOME=/root makes way for HOME=/tmp. The others keep their order.
  std::erase_if(given, [&](const auto& pair) {
    return std::any_of(own.begin(), own.end(), [&](const auto& other) { return other.first == pair.first; });
  });
  given.insert(given.end(), own.begin(), own.end());
  return given;
}

}  // namespace

Launch release_launch(Release release) {
  const About about = read_about(*release.image);
  write_configuration(release.scratch_dir);
  // The fields are filled in the order written: `arguments` reads the release before the moves
  // below take parts of it, and each move takes a different member.
  return {
      .name = "beam",
      .arguments = arguments(release, about),
      .environment = environment(std::move(release.environment), about),
      .writable_dirs = {{release.scratch_dir, "/tmp"}},
      .image_dirs = {{release.image, "/app"}, {hosts_directory(), "/etc"}},
      .file_mappings = {{"/dev/null", "/dev/null"}},
      .ports = std::move(release.ports),
      .program = std::move(release.program),
      .threaded = true,
  };
}

std::shared_ptr<const Image> hosts_directory() {
  const std::string hosts = "127.0.0.1 localhost\n::1 localhost ip6-localhost ip6-loopback\n";
  ImageBuild build;
  // The first entry is the directory itself, with one descendant. Mounted at /etc, the second
  // becomes /etc/hosts. Its size must match the data that follows.
  build.entries = {{.path = "", .descendants = 1}, {.path = "hosts", .size = hosts.size(), .is_file = true}};
  build.data = hosts;
  return Image::open(write_image(std::move(build)));
}

}  // namespace kivo::host
