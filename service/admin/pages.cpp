/*
 * Answers what no route took. The order of the checks matters: unknown administration endpoints
 * get 404 and some Studio features 501, before the remaining foreign paths get 503. What is left
 * is a page or an asset, served from the assets folder.
 */
#include <algorithm>

#include "common/http/files.h"
#include "service/admin/answers.h"
#include "service/admin/app.h"

namespace kivo::admin {
namespace {

constexpr std::string_view page_paths[] = {"/", "/sign-in", "/projects", "/recovery"};

}  // namespace

http::Handler pages(const App& app) {
  return [root = app.assets](http::Request& request) -> Task<http::Response> {
    const std::string path(request.path());
    if (path.starts_with("/api/admin/")) co_return refuse(404, "Unknown administration endpoint");
    for (std::string_view prefix : {"/api/ai/", "/api/mcp", "/api/edge-functions/"})
      if (path.starts_with(prefix))
        co_return refuse(501, "This Studio feature is not supported by the local runtime");

    // Compares whole paths, so /projects is a page and /projects/1 is not.
    const bool is_page =
        std::find(std::begin(page_paths), std::end(page_paths), path) != std::end(page_paths);
    if (!is_page && path != "/favicon.svg" && !path.starts_with("/manage-assets/"))
      co_return refuse(503, "Studio assets are not installed");
    if (!is_page) {
      http::Response file = co_await http::serve_file(request, root, path);
      if (file.status != 404) co_return file;
    }
    // Pages share this one document, and an asset that isn't found gets it too.
    co_return co_await http::serve_file(request, root, "/index.html");
  };
}

}  // namespace kivo::admin
