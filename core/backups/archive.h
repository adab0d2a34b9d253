// A project in one file: its database, files and saved work, with its record and its secrets. Inside, it is a
// tar archive, compressed, and encrypted with a passphrase.
//
// Both functions take their time, in files of any size and with little memory: call them on the blocking
// pool.
#pragma once

#include <filesystem>
#include <string>

#include "common/fd.h"
#include "core/backups/age.h"
#include "core/records/project.h"

namespace kivo::backups {

struct Manifest {
  std::uint32_t format = 1;
  std::string app;
  std::string runtime;
  std::string os = "macos", arch = "aarch64";  // of the database's files, which are the same on every machine
  std::uint64_t created_at = 0;
  records::Project project;
  secrets::Secrets secrets;
};
BOOST_DESCRIBE_STRUCT(Manifest, (), (format, app, runtime, os, arch, created_at, project, secrets))

// Writes the project that lies in the directory, which nobody may use meanwhile, to an empty file.
void encode(const std::filesystem::path& project, const Manifest& manifest, std::string passphrase, Fd output,
            Check check = go_on, const Stretch& stretch = scrypt);

// Checks the file as it reads it, and unpacks it into an empty directory. After a failure, what is there is
// to be removed.
Manifest decode(Fd input, std::string passphrase, const std::filesystem::path& destination,
                Check check = go_on, const Stretch& stretch = scrypt);

}  // namespace kivo::backups
