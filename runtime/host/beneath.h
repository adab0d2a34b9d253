// A guest's paths in a directory of this machine.
//
// Every path is taken relative to the directory `root` and stays beneath it,
// whatever links lie there and whoever moves them meanwhile: one that leads out,
// by "..", by a link or as an absolute path, throws Errno::perm. The machine's own
// refusals are thrown as their Errno too.
#pragma once

#include <fcntl.h>
#include <sys/stat.h>

#include <array>
#include <string>

#include "common/fd.h"

namespace kivo::host::beneath {

// `flags` are those of open(2), O_NOFOLLOW among them for a link as the last component.
Fd open(int root, const std::string& path, int flags);

struct statx status(int root, const std::string& path, bool follow);
void set_times(int root, const std::string& path, bool follow, const std::array<timespec, 2>& times);

void make_directory(int root, const std::string& path);
void remove_directory(int root, const std::string& path);
void remove_file(int root, const std::string& path);
void rename(int root, const std::string& path, int new_root, const std::string& new_path);
void link(int root, const std::string& path, int new_root, const std::string& new_path);

// A link's content is just text, and may not be absolute.
void make_link(const std::string& content, int root, const std::string& path);
std::string read_link(int root, const std::string& path);

}  // namespace kivo::host::beneath
