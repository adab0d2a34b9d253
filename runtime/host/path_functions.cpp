// What guests do with paths below their open directories: the functions named path_.
#include "runtime/host/arguments.h"
#include "runtime/host/directory.h"
#include "runtime/host/imports.h"

namespace kivo::host {
namespace {

// A descriptor of another kind fails the cast and is answered with badf. The returned pointer
// keeps the tree alive for the whole call, even if the descriptor is closed meanwhile.
std::shared_ptr<Tree> find_tree(Call& call, uint32_t fd) {
  auto tree = std::dynamic_pointer_cast<Tree>(call.guest.descriptors.get(fd));
  if (!tree) throw Errno::badf;
  return tree;
}

// The only flag of a look-up: whether it follows a link as the last component.
bool read_follow(uint32_t flags) {
  if (flags > 1) throw Errno::inval;
  return flags;
}

OpenFlags read_open_flags(uint32_t lookup, uint32_t open, uint64_t rights, uint64_t rights_below,
                          uint32_t flags) {
  // Bits 0 to 29. A higher bit in either set of rights is refused, but `rights_below` is not used
  // beyond this check.
  constexpr uint64_t all_rights = (1 << 30) - 1;
  if (open > 15 || flags > 31 || rights > all_rights || rights_below > all_rights) throw Errno::inval;
  // Each bit of `open` becomes one switch: 9 is 8 + 1, so create and truncate. Of the rights only
  // bits 1 and 6 count, so 66 means read and write. The shifts bind tighter than the `&`.
  return {.follow = read_follow(lookup),
          .create = bool(open & 1),
          .directory = bool(open & 2),
          .exclusive = bool(open & 4),
          .truncate = bool(open & 8),
          .read = bool(rights & 1 << 1),
          .write = bool(rights & 1 << 6),
          .flags = uint16_t(flags)};
}

void path_open(Call& call, uint32_t fd, uint32_t lookup, uint32_t path, uint32_t path_len, uint32_t open,
               uint64_t rights, uint64_t rights_below, uint32_t flags, uint32_t opened) {
  OpenFlags how = read_open_flags(lookup, open, rights, rights_below, flags);
  // Asks for a Directory where the other functions ask for a Tree, and answers notdir instead of
  // badf when it is something else.
  auto directory = std::dynamic_pointer_cast<Directory>(call.guest.descriptors.get(fd));
  if (!directory) throw Errno::notdir;
  std::string name = read_path(call, path, path_len);
  // Checked before opening, which may create or truncate a file and takes up a descriptor.
  // Otherwise a bad address would leave the guest with a descriptor whose number it never learns.
  call.memory.check(opened, 4, 4);
  call.memory.write(opened, call.guest.descriptors.insert(directory->open(name, how)));
}

void path_filestat_get(Call& call, uint32_t fd, uint32_t lookup, uint32_t path, uint32_t path_len,
                       uint32_t address) {
  bool follow = read_follow(lookup);
  auto tree = find_tree(call, fd);
  std::string name = read_path(call, path, path_len);
  // The record has to fit and be aligned to 8 before the tree is asked.
  call.memory.check(address, sizeof(StatusRecord), 8);
  call.memory.write(address, StatusRecord(tree->status_of(name, follow)));
}

void path_filestat_set_times(Call& call, uint32_t fd, uint32_t lookup, uint32_t path, uint32_t path_len,
                             uint64_t accessed, uint64_t modified, uint32_t flags) {
  bool follow = read_follow(lookup);
  Times times = read_times(accessed, modified, flags);
  auto tree = find_tree(call, fd);
  std::string name = read_path(call, path, path_len);
  // Comes after the arguments are read, so a malformed one is reported first even when the tree is
  // read-only.
  tree->require_writable();
  tree->set_times_of(name, follow, times);
}

// For the functions that take one path and change the tree there.
template <void (Tree::*change)(const std::string&)>
void change_path(Call& call, uint32_t fd, uint32_t path, uint32_t path_len) {
  // The method is a template argument, so each one gives a plain function of its own that can
  // stand in the table below.
  auto tree = find_tree(call, fd);
  std::string name = read_path(call, path, path_len);
  tree->require_writable();
  ((*tree).*change)(name);
}

void path_readlink(Call& call, uint32_t fd, uint32_t path, uint32_t path_len, uint32_t buffer, uint32_t size,
                   uint32_t used) {
  auto tree = find_tree(call, fd);
  std::string name = read_path(call, path, path_len);
  // Both places are checked before the link is read, so nothing is written to one if the other is
  // bad.
  call.memory.check(buffer, size);
  call.memory.check(used, 4, 4);
  std::string content = tree->read_link(name);
  // A longer text is cut without an error, and no terminating zero is added. With 10 bytes and a
  // buffer of 4, the guest gets 4 bytes and `used` is 4, so a full buffer may mean that more was
  // there.
  content.resize(std::min<size_t>(content.size(), size));
  call.memory.write_bytes(buffer, content);
  call.memory.write(used, uint32_t(content.size()));
}

void path_symlink(Call& call, uint32_t content, uint32_t content_len, uint32_t fd, uint32_t path,
                  uint32_t path_len) {
  auto tree = find_tree(call, fd);
  // The link's text is read from guest memory like a path but handed on as it is; only `name` says
  // where the link goes.
  std::string text = read_path(call, content, content_len), name = read_path(call, path, path_len);
  tree->require_writable();
  tree->make_link(text, name);
}

void path_link(Call& call, uint32_t fd, uint32_t lookup, uint32_t path, uint32_t path_len, uint32_t new_fd,
               uint32_t new_path, uint32_t new_path_len) {
  bool follow = read_follow(lookup);
  auto from = find_tree(call, fd), to = find_tree(call, new_fd);
  // Following is a valid flag but not supported for links. As this comes after both look-ups, a
  // bad descriptor is reported first.
  if (follow) throw Errno::inval;
  std::string name = read_path(call, path, path_len), new_name = read_path(call, new_path, new_path_len);
  // Both trees must be writable, though the new name appears only in `to`.
  from->require_writable();
  to->require_writable();
  from->link(name, *to, new_name);
}

void path_rename(Call& call, uint32_t fd, uint32_t path, uint32_t path_len, uint32_t new_fd,
                 uint32_t new_path, uint32_t new_path_len) {
  // Both descriptors may be the same, and then `from` and `to` are one tree.
  auto from = find_tree(call, fd), to = find_tree(call, new_fd);
  std::string name = read_path(call, path, path_len), new_name = read_path(call, new_path, new_path_len);
  // A rename takes a name from one tree and puts it into the other, so both are checked before
  // anything moves.
  from->require_writable();
  to->require_writable();
  from->rename(name, *to, new_name);
}

// The functions above return nothing and throw Errno on failure, while guests expect an error
// number from these imports; `answers` stands between the two. Parameters must keep the order and
// width of the WASI signature, such as 64 bits for rights and times.
constexpr Import functions[] = {
    {"wasi_snapshot_preview1", "path_create_directory", answers<change_path<&Tree::make_directory>>},
    {"wasi_snapshot_preview1", "path_filestat_get", answers<path_filestat_get>},
    {"wasi_snapshot_preview1", "path_filestat_set_times", answers<path_filestat_set_times>},
    {"wasi_snapshot_preview1", "path_link", answers<path_link>},
    {"wasi_snapshot_preview1", "path_open", answers<path_open>},
    {"wasi_snapshot_preview1", "path_readlink", answers<path_readlink>},
    {"wasi_snapshot_preview1", "path_remove_directory", answers<change_path<&Tree::remove_directory>>},
    {"wasi_snapshot_preview1", "path_rename", answers<path_rename>},
    {"wasi_snapshot_preview1", "path_symlink", answers<path_symlink>},
    {"wasi_snapshot_preview1", "path_unlink_file", answers<change_path<&Tree::remove_file>>},
};

}  // namespace

// The only name here outside the unnamed namespace, and so the way to reach the table from
// elsewhere.
const Imports path_functions = functions;

}  // namespace kivo::host
