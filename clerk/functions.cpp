#include "clerk/functions.h"

#include <filesystem>

#include "clerk/finished.h"
#include "common/crypto.h"
#include "common/error.h"
#include "common/files.h"
#include "common/foreign_json.h"

namespace kivo::clerk {
namespace {

// A function has some hundred files at most, and a backup may have brought anything.
Json read_sources(const std::filesystem::path& file) {
  constexpr std::size_t largest = 8 << 20, most_values = 10'000;
  return within("Invalid function source archive", [&] {
    if (!std::filesystem::is_regular_file(std::filesystem::symlink_status(file))) throw Error("It's no file");
    return json::parse(files::read(file, largest), most_values);
  });
}

std::string hash_of(const Json& function) {
  Json hashed;
  for (const char* member : {"entrypoint_path", "files", "import_map_path", "verify_jwt"})
    hashed[member] = json::member(function, member);
  return crypto::to_hex(crypto::sha256(json::to_text(hashed)));
}

}  // namespace

Reply<FunctionSource> read_function(const FunctionSource& question, const std::string& record) {
  Json function = json::parse(record);
  function["files"] = read_sources(question.file);
  const std::string hash = hash_of(function);
  function[question.called] = hash;
  return {{hash},
          question.result ? finished(*question.result, std::move(function)) : json::to_text(function)};
}

}  // namespace kivo::clerk
