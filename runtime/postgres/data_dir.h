// The directory where a database lives.
#pragma once

#include <filesystem>
#include <string>

#include "common/fd.h"

namespace kivo::postgres {

struct DataDir {
  std::filesystem::path path;  // absolute, without symbolic links
  Fd lock;                     // nobody else uses the directory until this and all its copies are closed
};

// Takes the directory's lock, and makes a new database if there is none yet. Throws Error.
DataDir prepare_data_dir(const std::filesystem::path& path);

// Why the disk takes nothing new now, or nothing where it does. Without some room, no database starts again
// after a crash.
std::string disk_trouble(const std::filesystem::path& data_dir);

// The password for those who name none of their own: a random one, made on first use and kept beside the
// data directory in a file that only its owner may read. Throws Error.
std::string kept_password(const std::filesystem::path& data_dir);

// Throws Error unless the text can be a password.
void check_password_text(const std::string& password);

}  // namespace kivo::postgres
