// A request on its way to an answer, and what all answers need.
#pragma once

#include "guests/rest/statement.h"

namespace kivo::guests {

constexpr std::string_view json_type = "application/json; charset=utf-8",
                           object_type = "application/vnd.pgrst.object+json";

// What the headers ask for.
struct Wishes {
  bool one = false;  // an object, not an array
  bool representation = false, defaults = false;
  std::string count, resolution;
};

struct Call {
  Database& database;
  Request& request;
  Response& response;
  std::shared_ptr<const Schema> schema;
  std::string chosen;  // of the schemas
  Caller caller;
  std::vector<Parameter> parameters;
  std::optional<std::string> body;

  Wishes wishes = {};
  Query query = {};
  Rows failure = {};    // of the database, instead of an answer
  bool missed = false;  // the schema lacked something
};

inline bool reads(const Request& request) { return request.method == "GET" || request.method == "HEAD"; }

// What is asked for as one object, and isn't one, changes nothing.
inline bool is_undoable(const Call& call) { return call.wishes.one && !reads(call.request); }

void refuse(Response& response, int status, const Rows& why);
void refuse(Response& response, int status, std::string code, std::string message);
Task<> refuse(Call& call, Missing missing);
void refuse(Call& call, const Unclear& unclear);
void refuse_rows(Response& response, const Rows& rows, const Caller& caller);
Task<> refuse_failure(Call& call);  // without the names of tables that the caller may not use

// Each gives false if it has refused.
bool read_accept(Call& call);
bool read_preferences(Call& call);
bool read_range(Call& call);

// What a request wants to have written, or gives a function.
struct Body {
  std::string text = "{}";  // JSON: an object, or an array of them
  Json value = {};          // the same, as it lies there
  Names names = {};         // of the members that count
  bool even = true;         // each object has them all
};

// False if it has refused.
Task<bool> read_body(Call& call, Body& body);

}  // namespace kivo::guests
