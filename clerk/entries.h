// Files of the project's folder that keep entries by their identifiers. Pages and assistants ask for one
// after the other, so a clerk has the entries and their texts in mind for as long as nobody else changes the
// file.
#pragma once

#include <sys/types.h>

#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <tuple>

#include "common/json.h"

namespace kivo::clerk {

using Mark = std::tuple<dev_t, ino_t, off_t, time_t, long>;  // changes with the file
std::optional<Mark> mark_of(const std::filesystem::path& file);

using Entries = std::map<std::string, Json>;
using Texts = std::map<std::string, std::string>;  // of entries, as they were written last

// Adds all entries to the text, as one object. Makes new texts only of what has changed.
void add_text(std::string& all, const Entries& entries, Texts& texts, const std::string& changed);

// The entry but for its "content", which may be long.
Json summary_of(const Json& entry);

}  // namespace kivo::clerk
