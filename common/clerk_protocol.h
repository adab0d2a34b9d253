// What the application and its clerks say to each other. A clerk is a process that works out what a project
// chose: its logs, its database's answers (clerk/). The application asks (core/clerks/clerks.h).
//
// They have a socket between them that keeps messages whole. Each has a line in front, and behind that a
// text:
//
//   query_logs {"window":{…}}     a question: its name and its record
//   answer {"total":3}            what comes back
//   refusal timed_out             or an error: its code; the text has its messages, with a zero byte between
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "common/fd.h"
#include "common/record.h"

namespace kivo::clerk {

// Both sides of the socket are of one build, and neither outlives the other.
inline constexpr int socket_number = 3;  // the clerk's descriptor

// Of a clerk. The largest pictures have 256 MB by themselves.
inline constexpr std::uint64_t most_memory = 512 << 20, most_memory_for_pictures = 1 << 30;

// ----------------------------------------------------------------------------------------- Questions

// What comes back beside the text, where that says it all.
struct Nothing {};
BOOST_DESCRIBE_STRUCT(Nothing, (), ())

// The entries of a project's log between two times, in microseconds since 1970, both included.
struct LogWindow {
  std::string store = {};  // the file: common/log_store.h
  std::string project = {};
  std::int64_t from = 0, to = 0;
};
BOOST_DESCRIBE_STRUCT(LogWindow, (), (store, project, from, to))

// The rows of one SELECT, which is the text, over the log: a JSON array of the first ones, as many as have
// room in `most` bytes.
struct LogQuery {
  static constexpr const char* name = "query_logs";
  LogWindow window;
  std::uint64_t most = 0;

  struct Answer {
    std::uint64_t total = 0, shown = 0;  // rows
  };
};
BOOST_DESCRIBE_STRUCT(LogQuery, (), (window, most))
BOOST_DESCRIBE_STRUCT(LogQuery::Answer, (), (total, shown))

// A service's entries, newest first: a JSON array of as many as have room. What a function prints is kept
// line by line; here an indented line goes on with the one before it, so that a stack trace is one entry.
struct LogList {
  static constexpr const char* name = "list_logs";
  LogWindow window;
  std::string service;
  std::uint64_t most = 0;

  struct Answer {
    std::uint64_t shown = 0;
    std::optional<std::uint64_t> oldest;  // of those that are shown, its time, where there are older ones
  };
};
BOOST_DESCRIBE_STRUCT(LogList, (), (window, service, most))
BOOST_DESCRIBE_STRUCT(LogList::Answer, (), (shown, oldest))

// What edge functions have printed, a page of the newest lines: {"records":[…],"nextBefore":TIME}, where the
// next page ends then. Without a name, all functions'.
struct FunctionLog {
  static constexpr const char* name = "function_log";
  LogWindow window;
  std::string function;

  using Answer = Nothing;
};
BOOST_DESCRIBE_STRUCT(FunctionLog, (), (window, function))

// The last few lines that an edge function has printed.
struct LastWords {
  static constexpr const char* name = "last_words";
  LogWindow window;
  std::string function;

  using Answer = Nothing;
};
BOOST_DESCRIBE_STRUCT(LastWords, (), (window, function))

// A project's database, which is on this machine, with its owner's password.
struct Database {
  std::uint16_t port = 0;
  std::string password = {};
};
BOOST_DESCRIBE_STRUCT(Database, (), (port, password))

// Signs in, and runs the text there, if there is any.
struct SignIn {
  static constexpr const char* name = "sign_in";
  Database database;

  using Answer = Nothing;
};
BOOST_DESCRIBE_STRUCT(SignIn, (), (database))

enum class Access {
  write,      // as the database's owner; such texts of a project run one after another, if they do write
  read_only,  // a single SELECT, which sees everything and changes nothing
  look,       // a SELECT of our own: as the owner, but without waiting for those who write
};
BOOST_DESCRIBE_ENUM(Access, write, read_only, look)

struct TableName {
  std::string schema, name;
  std::optional<std::string> viewer = std::nullopt;  // a token's claims, for what the API would show
};
BOOST_DESCRIBE_STRUCT(TableName, (), (schema, name, viewer))

enum class Asker { studio, assistant };
BOOST_DESCRIBE_ENUM(Asker, studio, assistant)

// For assistants, who may get long texts of others: what comes back is the result of their call, finished but
// for the braces around it. In the result's value, the answer stands at `place` of the frame:
// "/result/lints".
struct ToolResult {
  std::string place;
  Json frame = Json::object();
};
BOOST_DESCRIBE_STRUCT(ToolResult, (), (place, frame))

// Runs the text, in a session that ends with it: what it left open is undone, what it set is forgotten. It
// has 30 seconds, once it is its turn. The rows of the last statement that had any come back, as a JSON array
// of objects whose members are in the order of the columns; "[]" without rows.
struct Query {
  static constexpr const char* name = "query";
  Access access = Access::look;

  // The text is a single statement of our own that shows or changes the rows of this table, which may be a
  // view. It has the rights of that table's owner: what he has tied to them runs, too. With a viewer, it has
  // his rights and changes nothing.
  std::optional<TableName> table = {};

  // The text is a migration of this name: it's applied and recorded, or neither.
  std::optional<std::string> migration = {};

  std::optional<std::uint64_t> most = {};  // bytes that the rows may have; the first ones come back
  std::optional<std::uint64_t> most_rows = {};
  bool notices = false;                   // whether what the database said meanwhile stands behind them
  std::optional<ToolResult> result = {};  // in place of the rows alone

  Asker asker = Asker::studio;
  Database database = {};

  struct Answer {
    // The database's code, where it refused the text. What comes back says why: the Studio gets its parts and
    // the place in the text, in JSON, and assistants sentences.
    std::optional<std::string> refused;

    std::map<std::string, std::uint64_t> counts;  // of rows that each kind of statement found or changed
    std::set<std::string> hidden;        // names that several columns have, of which the last is there
    std::optional<std::uint64_t> shown;  // rows, where not all came back
  };
};
BOOST_DESCRIBE_STRUCT(Query, (),
                      (access, table, migration, most, most_rows, notices, result, asker, database))
BOOST_DESCRIBE_STRUCT(Query::Answer, (), (refused, counts, hidden, shown))

// The tables that the SQL lists (api/studio/catalogue.h), in the few words that assistants need.
struct Tables {
  static constexpr const char* name = "tables";
  ToolResult result;
  bool verbose = false;  // with columns and keys
  Database database = {};

  using Answer = Nothing;
};
BOOST_DESCRIBE_STRUCT(Tables, (), (result, verbose, database))

// What is risky or slow in a database: a list of groups, each with its findings.
struct Advice {
  static constexpr const char* name = "advice";
  ToolResult result;
  std::string category;       // "security" or "performance"
  std::string documentation;  // the address of a page where people read more, if there is one
  Database database = {};

  using Answer = Nothing;
};
BOOST_DESCRIBE_STRUCT(Advice, (), (result, category, documentation, database))

// The text of a TypeScript module that exports the type of the schema `public`.
struct Types {
  static constexpr const char* name = "types";
  ToolResult result;
  Database database = {};

  using Answer = Nothing;
};
BOOST_DESCRIBE_STRUCT(Types, (), (result, database))

// Reads or changes a project's saved SQL, as the Studio's pages ask for it. The text is the request's body.
struct Content {
  static constexpr const char* name = "content";
  std::string project;  // its folder
  std::uint64_t project_number = 0;
  std::string method;
  std::vector<std::string> path;             // below "content": {"folders", ID}
  std::map<std::string, std::string> query;  // decoded

  struct Answer {
    int status = 200;  // the text is {"error":MESSAGE} unless this is 200 or 201
  };
};
BOOST_DESCRIBE_STRUCT(Content, (), (project, project_number, method, path, query))
BOOST_DESCRIBE_STRUCT(Content::Answer, (), (status))

// All of it, for taking it along: the text is an object, which gets "snippets" and "folders".
struct AllContent {
  static constexpr const char* name = "all_content";
  std::string project;

  using Answer = Nothing;
};
BOOST_DESCRIBE_STRUCT(AllContent, (), (project))

enum class Wish { list, get, create, remove };
BOOST_DESCRIBE_ENUM(Wish, list, get, create, remove)

// The notebooks that assistants keep in a project: all of them without their contents, or one. To create one,
// the text is {"name":…,"description":…,"cells":[…]}.
struct Notebooks {
  static constexpr const char* name = "notebooks";
  std::string project;
  Wish wish = Wish::list;
  std::string id = {};

  using Answer = Nothing;
};
BOOST_DESCRIBE_STRUCT(Notebooks, (), (project, wish, id))

// An edge function with its sources: the text is its record, which gets "files", and under the name
// `called` the hash by which this version is told from others.
struct FunctionSource {
  static constexpr const char* name = "function_source";
  std::string file;  // holds the sources: [{"name":PATH,"content":TEXT}]
  std::string called = "sourceHash";
  std::optional<ToolResult> result = {};

  struct Answer {
    std::string hash;
  };
};
BOOST_DESCRIBE_STRUCT(FunctionSource, (), (file, called, result))
BOOST_DESCRIBE_STRUCT(FunctionSource::Answer, (), (hash))

// Makes a key of 32 bytes out of a passphrase, which is the text: scrypt.
struct Scrypt {
  static constexpr const char* name = "scrypt";
  std::string salt;  // in Base64
  int factor = 0;

  using Answer = Nothing;
};
BOOST_DESCRIBE_STRUCT(Scrypt, (), (salt, factor))

// Gives a picture, which is the text, in the size and form that are asked for. Only a painter knows how
// (clerk/images/).
struct Render {
  static constexpr const char* name = "render";
  std::map<std::string, std::string> wishes;  // "width" and the like
  std::string accept;                         // the types that the client takes

  struct Answer {
    std::string media_type;
  };
};
BOOST_DESCRIBE_STRUCT(Render, (), (wishes, accept))
BOOST_DESCRIBE_STRUCT(Render::Answer, (), (media_type))

// What a clerk may leave behind in a database. It tells so beforehand, in a message of its own. If it comes
// to no answer, another one is asked to see to it.
struct Leavings {
  static constexpr const char* name = "leavings";
  Database database;
  int process = 0;     // of the server, which works on though nobody waits for it
  std::string deputy;  // a role

  using Answer = Nothing;
};
BOOST_DESCRIBE_STRUCT(Leavings, (), (database, process, deputy))

// Says what the SQL does, without running it.
struct Describe {
  static constexpr const char* name = "describe";

  using Answer = Nothing;
};
BOOST_DESCRIBE_STRUCT(Describe, (), ())

// The migrations that a database has on record, oldest first: [{"version":…,"name":…,"statements":[…]}].
struct History {
  static constexpr const char* name = "history";
  Database database;

  using Answer = Nothing;
};
BOOST_DESCRIBE_STRUCT(History, (), (database))

// Repeats migrations and records them, all or none: the text is {"migrations":HISTORY}, perhaps with an
// "expected":HISTORY. Then it refuses a database that has another one, or another fingerprint.
struct Replay {
  static constexpr const char* name = "replay";
  Database database;
  std::string fingerprint = {};

  using Answer = Nothing;
};
BOOST_DESCRIBE_STRUCT(Replay, (), (database, fingerprint))

// A digest of all that the schemas of a database hold, but for the system's.
struct Fingerprint {
  static constexpr const char* name = "fingerprint";
  Database database;

  using Answer = Nothing;
};
BOOST_DESCRIBE_STRUCT(Fingerprint, (), (database))

// What only one of the two has, or has otherwise, for people: "relation public.films, …".
struct Differences {
  static constexpr const char* name = "differences";
  Database one, other;

  using Answer = Nothing;
};
BOOST_DESCRIBE_STRUCT(Differences, (), (one, other))

// One of the two databases of a move.
struct MovedDatabase {
  std::string user, password;
  std::uint16_t port = 0;

  // Where it isn't on this machine: it's asked over TLS, and proves who it is to whoever has this file.
  std::string host, root_certificate;
};
BOOST_DESCRIBE_STRUCT(MovedDatabase, (), (user, password, port, host, root_certificate))

// What a SELECT gives that has one JSON value. All answers of a clerk fit together, as they belong to one
// moment, until one is a refusal. An empty text only begins that moment.
struct Look {
  static constexpr const char* name = "look";
  MovedDatabase database;
  std::uint64_t seconds = 0;  // until it's given up

  using Answer = Nothing;
};
BOOST_DESCRIBE_STRUCT(Look, (), (database, seconds))

// Runs the text as one transaction.
struct Change {
  static constexpr const char* name = "change";
  MovedDatabase database;
  std::uint64_t seconds = 0;

  using Answer = Nothing;
};
BOOST_DESCRIBE_STRUCT(Change, (), (database, seconds))

// ------------------------------------------------------------------------------------------ Messages

struct Message {
  std::string name, record;
  std::string text;
  Fd file;  // holds the text, if it is long
};

// Throws where the record is longer than 16 KB. A long text is copied: that takes its time.
inline constexpr std::size_t long_text = 48 << 10;
void send(const Fd& socket, std::string_view name, std::string_view record, std::string_view text);

// Waits for the next message, or without waiting gives nothing where none is there. Throws an Error with the
// code "closed" once the other side has gone.
std::optional<Message> receive(const Fd& socket, bool waits);

}  // namespace kivo::clerk
