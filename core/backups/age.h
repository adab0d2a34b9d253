// Files encrypted with a passphrase, in the published format of age (version 1).
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "common/scrypt.h"
#include "core/backups/streams.h"

namespace kivo::backups {

// Makes a key of a passphrase, as scrypt does.
using Stretch =
    std::function<std::string(const std::string& passphrase, const std::string& salt, int factor)>;

// Encrypts what is written, and passes it on. Making it takes half a second and 128 MB, as each guess of the
// passphrase will; half as much with a work factor of 2^16.
std::unique_ptr<Sink> encrypt(const std::string& passphrase, Sink& next, const Stretch& stretch = scrypt,
                              int work_factor = 17);

// Decrypts a file. Takes no more than 64 KiB for its beginning, and no work factor above 2^18.
std::unique_ptr<Source> decrypt(const std::string& passphrase, Source& file, const Stretch& stretch = scrypt);

}  // namespace kivo::backups
