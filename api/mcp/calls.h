// Calls of tools: how many run at a time, what is recorded of them, and what becomes of them when the
// assistant hangs up.
#pragma once

#include <memory>
#include <string>

#include "api/mcp/toolbox.h"
#include "api/operations/runner.h"
#include "common/async/permits.h"

namespace kivo::mcp {

// The protocol's own refusal of a request.
class Refusal : public std::exception {
 public:
  static constexpr int invalid_params = -32602, internal_error = -32603;

  Refusal(int code, std::string message) : code(code), message(std::move(message)) {}
  const char* what() const noexcept override { return message.c_str(); }

  int code;
  std::string message;
};

class Calls {
 public:
  // All of it must outlast the calls, which go on when their requests have ended: stop `runner` first.
  Calls(const Services& services, const Toolbox& toolbox, operations::Runner& runner,
        operations::Operations& journal)
      : services_(services), toolbox_(toolbox), runner_(runner), journal_(journal) {}

  // The protocol's result: what the tool found, or what went wrong with it.
  struct Result {
    Json members;
    std::optional<http::Body> more = {};  // further ones, as a clerk has written them
  };

  // `more` is what the request held besides the tool's name and arguments. When `gone` is raised, a tool that
  // only reads is stopped; others finish what they have begun.
  Task<Result> call(Connection connection, std::string name, Json arguments, Json more, Signal gone);

 private:
  struct Running;
  Task<Json> perform(std::shared_ptr<Running> running) const;
  Task<Json> authorize_and_run(Running& running) const;
  Task<Result> ask(Running& running) const;
  Task<Result> repeat(const std::string& id) const;

  const Services& services_;
  const Toolbox& toolbox_;
  operations::Runner& runner_;
  operations::Operations& journal_;
  Permits places_{16, 16, 2};  // by project, which may have stopped answering
};

}  // namespace kivo::mcp
