// The database as a process of its own, `kivo-wasm postgres-guest`: what Tier starts.
//
//   0  its settings, then single bytes that ask something of it; the end of the stream stops it
//   3  the socket that clients connect to, listening
//   4  the data directory's lock, held
//   5  a pipe for one line: "ready", or "error" and why
#pragma once

#include <filesystem>
#include <optional>

namespace kivo::postgres {

// Serves the database until it is told to stop, and gives the exit code. Throws Error, which the parent
// has been told then.
int run_postgres_guest(const std::optional<std::filesystem::path>& cache_dir);

}  // namespace kivo::postgres
