#include "core/hosted/platform.h"

#include "common/error.h"
#include "common/files.h"
#include "common/record.h"
#include "core/records/rules.h"

namespace kivo::hosted {
namespace {

std::string checked_address(std::string_view address) {
  std::string url = records::validate_url(address);
  while (url.ends_with('/')) url.pop_back();
  const std::string origin = url.substr(0, url.find_first_of(":/", url.find("://") + 3));
  if (!url.starts_with("https://") && origin != "http://127.0.0.1" && origin != "http://localhost")
    throw Error("Use HTTPS for " + url);
  return url;
}

}  // namespace

std::filesystem::path folder(Installation& installation) { return installation.administration() / "hosted"; }

std::filesystem::path platform_file(Installation& installation) {
  return folder(installation) / "platform.json";
}

Platform read_platform(Installation& installation) {
  const std::filesystem::path file = platform_file(installation);
  const auto text = files::read_if_present(file, 65'536);
  if (!text) throw Error("The hosted platform's addresses aren't set; write them into " + file.string());
  return within("The hosted platform's addresses in " + file.string() + " can't be used", [&] {
    auto platform = record::from_text<Platform>(*text);
    platform.management_url = checked_address(platform.management_url);
    platform.connect_url = checked_address(platform.connect_url);
    if (platform.project_domain.empty() || platform.domain.empty()) throw Error("A domain is missing");
    return platform;
  });
}

}  // namespace kivo::hosted
