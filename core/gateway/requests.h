// What the gateway reads from requests, and how it answers by itself.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "common/http/message.h"

namespace kivo::gateway {

// The host name under which a client reached the gateway at `port`, in lower case. None
// when the request names another port, several hosts or something that is no host.
std::optional<std::string> authority(const http::Request& request, std::uint16_t port);

// Whether this is how a sign-in provider answers: with a form that its own page sends, without a key.
bool is_provider_form(std::string_view method, std::string_view path);

// Whether a client asks what resumable uploads can do here, which their service answers.
bool asks_about_uploads(const http::Request& request);

// Whether anyone may ask for this, as a browser does that follows a link.
bool is_public(std::string_view method, std::string_view path);

// {"error":TEXT}
http::Response message(int status, std::string_view text);

// Lets pages of `origin` send the request, and read the response.
void add_cors(http::Headers& response, std::string_view origin, const http::Request& request);
void remove_cors(http::Headers& headers);

}  // namespace kivo::gateway
