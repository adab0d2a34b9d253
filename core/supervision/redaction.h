// Keeps secrets out of what is stored of a runtime's output.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace kivo::supervision {

class Redaction {
 public:
  explicit Redaction(std::vector<std::string> secrets);

  // Whether a line is a piece of a longer one, where a secret may have been parted.
  struct Continued {
    bool from_before = false, behind = false;
  };

  // The line with "[redacted]" in place of each secret from `begin` on, in whatever form programs print it:
  // as it stands, as part of an address, quoted as in JSON or in code, or in base64.
  std::string apply(std::string line, size_t begin, Continued continued) const;

 private:
  std::vector<std::string> secrets_;  // longest first, so that none leaves the rest of another one standing
};

// The line with "[redacted token]" in place of each word that looks like a JSON Web Token.
std::string redact_token(std::string_view line);

}  // namespace kivo::supervision
