/*
 * Answers questions about a project's log. query_logs() passes SQL on to query_log(); the others
 * take entries from visit(), newest first and as JSON texts, until their callback returns false.
 * list_logs() stops by size, function_log() by number but never within a moment, and last_words()
 * after a few lines. Only list_logs() joins lines that belong together, for which it has to turn
 * the entries around and back again.
 */
#include "clerk/logs.h"

#include <algorithm>
#include <map>
#include <vector>

#include "clerk/log_query.h"
#include "common/log_store.h"

namespace kivo::clerk {
namespace {

using namespace nlohmann::literals;

// Newest first, until `take` wants no more.
void visit(const LogWindow& window, const std::optional<std::string>& service,
           const std::function<bool(std::string)>& take) {
  log_store::visit(window.store, window.project, window.from, window.to, service, take);
}

// The line that a function has printed, if it continues the one before it, as those of a stack do. Else
// nothing.
std::string_view continuation(const Json& record) {
  if (!record.value("/metadata/function"_json_pointer, Json()).is_string()) return "";
  // The view that is returned points into the record, so it is good only as long as the record
  // stays unchanged.
  std::string_view line = record.at("event_message").get_ref<const std::string&>();
  // What stands before the printed text ends in "]: ". Of "a]:     at b" four blanks and "at b"
  // are left, and the blank in front marks it as a continuation.
  line.remove_prefix(std::min(line.size(), line.find("]: ") + 3));
  return line.starts_with(' ') ? line : "";
}

// Oldest first, with the lines that belong together joined.
std::vector<Json> join_lines(std::vector<Json> newest_first) {
  constexpr size_t longest_message = 8192;
  std::vector<Json> records;
  std::map<std::string, size_t> last;  // by function
  // The oldest is at the back, so taking from there turns the order around. A record is moved or
  // its line copied before pop_back() destroys it.
  for (; !newest_first.empty(); newest_first.pop_back()) {
    Json& record = newest_first.back();
    const Json function = record.value("/metadata/function"_json_pointer, Json());
    if (function.is_string()) {
      // emplace() changes nothing if the function has an entry already, and `before` then leads to
      // its latest record. Lines of two functions may thus alternate in the log without being
      // mixed.
      const auto [before, is_first] = last.emplace(function, records.size());
      const std::string_view line = continuation(record);
      if (!is_first && !line.empty()) {
        auto& message = records[before->second]["event_message"].get_ref<std::string&>();
        // A line that would make the message too long starts a record of its own, and the lines
        // after it are joined to that one: 8000 bytes and 300 more would pass 8192.
        if (message.size() + line.size() < longest_message) {
          message.append("\n").append(line);
          continue;
        }
      }
      before->second = records.size();
    }
    records.push_back(std::move(record));
  }
  return records;
}

}  // namespace

Reply<LogQuery> query_logs(const LogQuery& question, const std::string& sql) {
  LogRows rows = query_log(sql, question.window, question.most);
  return {{.total = rows.total, .shown = rows.shown}, std::move(rows.list)};
}

Reply<LogList> list_logs(const LogList& question, const std::string&) {
  std::vector<Json> newest;
  size_t size = 0;  // of what can't be joined: once that is too much, nobody needs what is older
  visit(question.window, question.service, [&](const std::string& document) {
    newest.push_back(json::parse(document));
    if (continuation(newest.back()).empty()) size += document.size();
    return size <= question.most && newest.size() < 10'000;
  });
  const std::vector<Json> records = join_lines(std::move(newest));
  Reply<LogList> reply = {.text = "["};
  for (auto record = records.rbegin(); record != records.rend(); ++record) {
    const std::string text = json::to_text(*record);
    if (reply.text.size() + text.size() > question.most) {
      // In reverse order [-1] is the record before this one, the last that had room. If not even
      // the first fits, there is none, and `oldest` isn't set.
      if (reply.record.shown) reply.record.oldest = record[-1].at("timestamp").get<std::uint64_t>();
      break;
    }
    if (reply.record.shown++) reply.text += ',';
    reply.text += text;
  }
  reply.text += ']';
  return reply;
}

Reply<FunctionLog> function_log(const FunctionLog& question, const std::string&) {
  constexpr size_t page = 200;
  Json records = Json::array();
  std::int64_t last = 0;
  const auto add = [&](const std::string& text) {
    Json document = json::parse(text);
    const std::int64_t time = document.at("timestamp");
    // If the 200th and 201st entries have the same time, both are added; the first with another
    // time ends the page. `last - 1` below can therefore skip nothing.
    if (records.size() >= page && time != last) return false;  // those of one moment stay together
    const Json metadata = document.value("metadata", Json::object());
    // Entries of other functions don't count for the page, but the search goes on behind them.
    if (!question.function.empty() && metadata.value("function", Json()) != question.function) return true;
    records.push_back(std::move(document));
    last = time;
    return true;
  };
  visit(question.window, "functions", add);
  // Must be worked out before the next line moves the records away. It is null when nothing was
  // found.
  const Json next = records.empty() ? Json() : Json(last - 1);
  return {{}, json::to_text({{"records", std::move(records)}, {"nextBefore", next}})};
}

Reply<LastWords> last_words(const LastWords& question, const std::string&) {
  constexpr size_t most_lines = 12;
  std::vector<std::string> lines;
  visit(question.window, "functions", [&](const std::string& document) {
    const Json entry = json::parse(document);
    if (entry.value("/metadata/function"_json_pointer, "") == question.function)
      lines.push_back(entry.value("event_message", ""));
    // Only the function's own lines count, so the search passes over others' until it has 12 or
    // the window ends.
    return lines.size() < most_lines;
  });
  std::string text;
  for (auto line = lines.rbegin(); line != lines.rend(); ++line) text += *line + "\n";
  return {{}, std::move(text)};
}

}  // namespace kivo::clerk
