/*
 * Lets the Studio's pages work with a project's database through SQL: their own queries, the
 * catalogue's lists and migrations. Handlers check the request and pass the SQL to ask, which runs
 * it with the access they name and turns errors into statuses; show then makes the response from
 * what was found. Parsing a text stands apart, as it needs no project and runs nothing.
 */
#include "api/admin/studio.h"
#include "api/studio/catalogue.h"
#include "common/async/signal.h"
#include "common/text.h"
#include "common/utf8.h"

namespace kivo::admin {
namespace {

using http::Request, http::Response;
using studio::Access, studio::Query;

// In bytes: 16 << 20 is 16,777,216 and 1 << 20 is 1,048,576. They bound the whole body, with the
// JSON around the SQL.
constexpr std::size_t largest_request = 16 << 20, largest_migration = 1 << 20, largest_parsed = 1 << 20;

struct Input {
  std::string query;
  std::optional<bool> disable_statement_timeout;  // of no use: the limit holds for everybody
  std::optional<bool> read_only;                  // the pages' own reading, which waits for nobody
  std::optional<studio::TableName> table;         // whose rows it shows or changes, with its owner's rights

  // Keeps the members' names in the JSON as they stand here, such as "read_only".
  static constexpr record::Rules rules = {.names = record::Names::as_written};
};
// Reading from JSON goes by this list, so a new member has to be added here too.
BOOST_DESCRIBE_STRUCT(Input, (), (query, disable_statement_timeout, read_only, table))

struct Migration {
  std::string query;
  std::optional<std::string> name;
};
BOOST_DESCRIBE_STRUCT(Migration, (), (query, name))

template <class T>
Task<T> read_input(std::string body, const char* message) {
  // Broken JSON and JSON of the wrong shape get the same message, so both steps are inside the
  // try.
  try {
    co_return record::from_json<T>(co_await parse_body(std::move(body)));
  } catch (const Error&) {
    throw ApiError(400, message);
  }
}

// Browsers send a request again by themselves that was answered with 408.
int status_of(const Error& error) {
  constexpr std::pair<std::string_view, int> statuses[] = {
      {"busy", 429}, {"not_running", 409}, {"timed_out", 504}, {"closing", 503}};
  for (const auto& [code, status] : statuses)
    if (error.code() == code) return status;
  // Any other code, such as one for a fault in the request, counts as the client's.
  return 400;
}

using Found = clerks::Answer<Query>;

// Waits only until request.gone, so a query isn't awaited for a client that has left. It takes the
// project from the path's {ref}, which the routes of its callers need to have.
Task<Found> ask(App& app, const Request& request, std::string sql, Query question) {
  try {
    co_return co_await until(request.gone,
                             app.queries.run(request.parameter("ref"), std::move(sql), std::move(question)));
  } catch (const Error& error) {
    throw ApiError(status_of(error), error.message());
  }
}

// Answers with the rows, and says in headers what was counted, {"INSERT":2}, and by which names columns are
// hidden, ["id"]. Or it says where the database found a fault.
Response show(Found found) {
  // A refusal by the database isn't an exception: its text is still the body, with 400 and without
  // the two headers.
  Response response = answer_text("", found.record.refused ? 400 : 200);
  response.body = std::move(found.text);
  if (!found.record.refused) {
    response.headers.set("x-kivo-counts", json::to_text(found.record.counts));
    // Columns can have names outside ASCII, which a header can't carry as they are.
    response.headers.set("x-kivo-hidden", percent_encode(json::to_text(found.record.hidden)));
  }
  return response;
}

Task<Response> run_query(App& app, Request& request) {
  // Comes before the body, so a request for the wrong project is refused before up to 16 MiB are
  // read.
  project_of(request);
  std::string body = co_await read_body(request, largest_request, 413, "SQL request exceeds 16 MiB");
  Input input = co_await read_input<Input>(std::move(body), "Expected a SQL query string");
  if (trim(input.query).empty()) throw ApiError(400, "query not found");
  // Only an explicit true gives mere reading; false and a missing member both allow writing.
  const Access access = input.read_only.value_or(false) ? Access::look : Access::write;
  co_return show(co_await ask(app, request, std::move(input.query),
                              {.access = access, .table = std::move(input.table)}));
}

Task<Response> list_catalogue(App& app, std::string name, Request& request) {
  std::string sql = studio::catalogue_sql(name, request.query().value_or(""));
  project_of(request);
  co_return show(co_await ask(app, request, std::move(sql), {.access = Access::look}));
}

Task<Response> list_migrations(App& app, Request& request) {
  project_of(request);
  Found found = co_await ask(app, request, studio::list_migrations_sql,
                             {.access = Access::look, .table = studio::migrations_table});
  // PostgreSQL's codes for a missing table and a missing schema. Other refusals go on to show and
  // become 400.
  if (found.record.refused == "42P01" || found.record.refused == "3F000")
    co_return answer(Json::array());  // there never was one
  co_return show(std::move(found));
}

Task<Response> apply_migration(App& app, Request& request) {
  project_of(request);
  std::string body = co_await read_body(request, largest_request, 413, "SQL request exceeds 16 MiB");
  // A body of 2 MiB gets this message, one of 17 MiB already fails above with the other.
  if (body.size() > largest_migration) throw ApiError(413, "Migration exceeds 1 MiB");
  Migration migration =
      co_await read_input<Migration>(std::move(body), "Expected migration query and optional name");
  // A migration without a name passes an empty one, while run_query doesn't set the member at all.
  co_return show(co_await ask(app, request, std::move(migration.query),
                              {.access = Access::write, .migration = migration.name.value_or("")}));
}

// Says what a text of SQL does, without running it.
Task<Response> parse_query(App& app, Request& request) {
  std::string body = co_await read_body(request, largest_parsed, 413, "SQL parse request exceeds 1 MiB");
  Json input;
  try {
    input = co_await parse_body(std::move(body));
  } catch (const Error&) {
    throw ApiError(400, "Invalid JSON");
  }
  const Json sql = json::member(input, "sql");
  // The type is checked first, as get_ref throws for a value that isn't a string.
  if (!sql.is_string() || trim(sql.get_ref<const std::string&>()).empty())
    throw ApiError(400, "Missing or invalid sql");
  try {
    Response response = answer_text("");
    response.body = co_await app.queries.describe(sql);
    co_return response;
  } catch (const Error& error) {
    throw ApiError(status_of(error), error.message());
  }
}

}  // namespace

void add_query_routes(http::Router& router, App& app) {
  using namespace std::placeholders;
  auto on = [&](const char* method, const std::string& pattern, auto handler) {
    router.on(method, pattern, studio_api(app, std::bind(handler, std::ref(app), _1)));
  };
  const std::string lists = "/api/platform/pg-meta/{ref}/",
                    migrations = "/api/v1/projects/{ref}/database/migrations";
  on("POST", "/api/parse-query", parse_query);
  on("POST", lists + "query", run_query);
  on("GET", migrations, list_migrations);
  on("PUT", migrations, apply_migration);
  on("POST", migrations, apply_migration);
  // Each name gets a route of its own, and std::bind copies the name, since the loop's variable is
  // gone when requests come.
  for (const std::string& name : studio::catalogue_names())
    router.on("GET", lists + name, studio_api(app, std::bind(list_catalogue, std::ref(app), name, _1)));
}

}  // namespace kivo::admin
