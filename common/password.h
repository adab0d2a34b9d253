#pragma once

#include <string>

namespace kivo {

// A database password as PostgreSQL keeps it (SASLprep, RFC 4013): "m²" is "m2", and an "é" is the same
// however it was typed. Clients have to send it like this, and not all of them see to that. What has no such
// form stays as it is.
std::string prepared_password(const std::string& password);

}  // namespace kivo
