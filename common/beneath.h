// Folders that somebody else can change while we look, such as those of guests. What lies there is theirs: a
// link, a name, a size or a kind proves nothing about the next moment. Our own code uses nothing else there.
//
// Each path is taken from a folder on and stays beneath it: one that leads out, by "..", by a link or as an
// absolute path, is refused with EPERM. Everything throws an Error, whose number() tells errno.
#pragma once

#include <fcntl.h>
#include <sys/stat.h>

#include <array>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "common/fd.h"

namespace kivo::beneath {

// -------------------------------------------------------------------------------------- For ourselves
//
// The folder itself has to lie where only we can change it. In it, no link is followed at all.

// The whole file, or nothing where there is none. More than `limit` bytes are an error (file_too_large), and
// so is whatever isn't a file.
std::optional<std::string> read(const std::filesystem::path& folder, const std::string& path, size_t limit);

// A file for reading. Its size is what it says itself, not what was found before.
Fd open_file(const std::filesystem::path& folder, const std::string& path);

bool has_file(const std::filesystem::path& folder, const std::string& path);

// Replaces the file, as files::atomic_write does. It belongs to whom the folder belongs, and whoever could
// read the old one may read the new one.
void replace(const std::filesystem::path& folder, const std::string& name, std::string_view content);

// Shows all that lies in the folder, each folder before what is in it, with its path from there. What goes
// meanwhile is passed over. Folders nested deeper than 100 are an error.
using Look = std::function<void(const std::string& path, const struct stat& about)>;
void walk(const std::filesystem::path& folder, const Look& look);

// Removes what lies at the path, with all that is in it, however deep; nothing where nothing is. Ends with an
// error as soon as `is_wanted` says no.
void remove(const std::filesystem::path& path, const std::function<bool()>& is_wanted = {});

// ----------------------------------------------------------------------------------------- For guests
//
// `root` is an open directory. Links are followed as long as they stay beneath it.

// `flags` are those of open(2), O_NOFOLLOW among them for a link as the last component.
Fd open(int root, const std::string& path, int flags);

struct statx status(int root, const std::string& path, bool follow);
void set_times(int root, const std::string& path, bool follow, const std::array<timespec, 2>& times);

void make_directory(int root, const std::string& path);
void remove_directory(int root, const std::string& path);
void remove_file(int root, const std::string& path);
void rename(int root, const std::string& path, int new_root, const std::string& new_path);
void link(int root, const std::string& path, int new_root, const std::string& new_path);

// A link's content is just text. It only leads down, without "..", so that it can be moved nowhere from where
// it would lead out.
void make_link(const std::string& content, int root, const std::string& path);
std::string read_link(int root, const std::string& path);

}  // namespace kivo::beneath
