// Static files.
#pragma once

#include <filesystem>
#include <string_view>

#include "common/fd.h"
#include "common/http/message.h"

namespace kivo::http {

// Answers GET and HEAD with the file that `path` (undecoded, as in the request) names below `root`: type by
// extension, ETag, 304 when the client has it already. 404 when there is no such regular file, or when the
// path or a link would lead out of `root`.
Task<Response> serve_file(const Request& request, std::filesystem::path root, std::string_view path);

// The whole of an open file, read by pieces while it is sent.
Body file_body(Fd file);

// "text/html; charset=utf-8" for "index.html"; "application/octet-stream" for what is unknown.
std::string_view media_type(std::string_view file_name);

}  // namespace kivo::http
