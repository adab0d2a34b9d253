// What the application and its clerks say to each other. A clerk is a process that works out what a project
// chose: its logs, its database's answers (clerk/). The application asks (core/clerks/clerks.h).
//
// They have a socket between them that keeps messages whole. Each has a line in front, and behind that a
// text:
//
//   query_logs {"window":{…}}     a question: its name and its record
//   answer {"total":3}            what comes back
//   refusal timed_out             or an error: its code, with the message as the text
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "common/fd.h"
#include "common/record.h"

namespace kivo::clerk {

// Both sides of the socket are of one build, and neither outlives the other.
inline constexpr int socket_number = 3;  // the clerk's descriptor

inline constexpr std::uint64_t most_memory = 512 << 20;  // of a clerk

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
