// What a database has refused of a script that pg_restore wrote, in words for people.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace kivo::moves {

// `said` is what try_scripts() gives. Names each object once, with the reason and what to do. What failed
// only because of another one isn't listed.
std::vector<std::string> explain_refusals(const std::filesystem::path& script, const std::string& said);

// Makes such a script of statements that no dump has.
std::string write_entries(const std::vector<std::string>& statements);

}  // namespace kivo::moves
