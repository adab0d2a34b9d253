#include "clerk/sql_parser.h"

#include <pg_query.h>
#include <pg_query/pg_query.pb-c.h>

#include <algorithm>
#include <exception>
#include <functional>
#include <limits>
#include <memory>
#include <optional>
#include <set>

#include "common/error.h"
#include "common/thread.h"
#include "common/utf8.h"

namespace kivo::clerk {
namespace {

struct Statement {
  std::string kind;
  std::size_t start = 0, length = 0;  // length 0: to the end of the text
  std::optional<std::size_t> where;   // the first place that the condition's tree names
};

// The parser's tree, which it writes as JSON, read piece by piece: built up as a whole it would be a hundred
// times as large as the text.
class Tree : public nlohmann::json_sax<Json> {
 public:
  std::vector<Statement> statements;
  std::set<std::string> tables;

  bool start_object(size_t) override {
    ++depth_;
    if (depth_ == statement_depth) statements.emplace_back();
    if (depth_ == kind_depth + 1 && statements.back().kind.empty()) statements.back().kind = key_;
    if (depth_ == kind_depth + 2) in_where_ = key_ == "whereClause";
    if (key_ == "RangeVar" || key_ == "relation") relations_.push_back({depth_, "", ""});
    key_.clear();
    return true;
  }

  bool end_object() override {
    if (!relations_.empty() && relations_.back().depth == depth_) {
      const Relation& relation = relations_.back();
      if (!relation.name.empty())
        tables.insert(relation.schema.empty() ? relation.name : relation.schema + "." + relation.name);
      relations_.pop_back();
    }
    if (depth_ == kind_depth + 2) in_where_ = false;
    --depth_;
    key_.clear();
    return true;
  }

  bool key(std::string& name) override {
    key_.swap(name);
    return true;
  }

  bool string(std::string& value) override {
    if (!relations_.empty() && relations_.back().depth == depth_) {
      if (key_ == "relname") relations_.back().name = value;
      if (key_ == "schemaname") relations_.back().schema = value;
    }
    return true;
  }

  bool number_unsigned(uint64_t value) override {
    if (depth_ == statement_depth && key_ == "stmt_location") statements.back().start = value;
    if (depth_ == statement_depth && key_ == "stmt_len") statements.back().length = value;
    if (in_where_ && key_ == "location") {
      auto& first = statements.back().where;
      first = std::min<std::size_t>(first.value_or(value), value);
    }
    return true;
  }

  bool start_array(size_t) override { return key_.clear(), true; }
  bool end_array() override { return true; }
  bool null() override { return true; }
  bool boolean(bool) override { return true; }
  bool number_integer(int64_t) override { return true; }  // a negative place is none
  bool number_float(double, const std::string&) override { return true; }
  bool binary(Json::binary_t&) override { return true; }
  bool parse_error(size_t position, const std::string&, const nlohmann::detail::exception&) override {
    throw Error("Error decoding result: syntax error at byte " + std::to_string(position));
  }

 private:
  // {"stmts":[{"stmt":{KIND:{"whereClause":{...
  static constexpr size_t statement_depth = 2, kind_depth = 3;
  struct Relation {
    size_t depth;
    std::string schema, name;
  };
  size_t depth_ = 0;
  std::string key_;                  // of the value that comes next, if it has one
  std::vector<Relation> relations_;  // those that have not ended
  bool in_where_ = false;
};

// The parser calls itself for each level of what it has read, and would take the whole application with it
// where its thread's stack ends.
void on_deep_stack(size_t text_size, const std::function<void()>& work) {
  constexpr size_t least = 16 << 20, for_each_byte = 128;
  std::exception_ptr error;
  Thread(
      "sql parser",
      [&] {
        try {
          work();
        } catch (...) {
          error = std::current_exception();
        }
      },
      least + for_each_byte * text_size)
      .join();
  if (error) std::rethrow_exception(error);
}

// The parser reads the rest of a row of operators anew for each comment and each sign in it: "/*/*/*" can
// take hours, in which nothing ends it.
bool has_endless_row(std::string_view sql) {
  constexpr std::string_view operators = "~!@#^&|`?+-*/%<>=";
  constexpr size_t most_read = 100'000'000;
  size_t read = 0;
  for (size_t end = 0, start; (start = sql.find_first_of(operators, end)) != sql.npos;) {
    end = std::min(sql.find_first_not_of(operators, start), sql.size());
    for (size_t i = start; i < end && read <= most_read; i++)
      if (sql[i] == '+' || sql.substr(i, 2) == "/*") read += end - i;
  }
  return read > most_read;
}

void check(const std::string& sql) {
  if (sql.size() > largest_parsed) throw Error("SQL that has to be understood first must be at most 1 MiB");
  if (const size_t zero = sql.find('\0'); zero != sql.npos)
    throw Error("Invalid statement format: nul byte found in provided data at position: " +
                std::to_string(zero));
  if (has_endless_row(sql)) throw Error("Invalid statement: too many operators or comments without a space");
}

Tree parse(const std::string& sql) {
  check(sql);
  Tree tree;
  on_deep_stack(sql.size(), [&] {
    const std::unique_ptr<PgQueryParseResult, void (*)(PgQueryParseResult*)> result(
        new PgQueryParseResult(pg_query_parse(sql.c_str())), [](PgQueryParseResult* result) {
          pg_query_free_parse_result(*result);
          delete result;
        });
    if (const auto* error = result->error) throw SyntaxError(error->message, std::size_t(error->cursorpos));
    Json::sax_parse(result->parse_tree, &tree);
  });
  return tree;
}

struct Token {
  size_t start, end;
};

std::vector<Token> scan(const std::string& sql) {
  std::vector<Token> tokens;
  on_deep_stack(sql.size(), [&] {
    const PgQueryScanResult result = pg_query_scan(sql.c_str());
    const std::shared_ptr<void> release(nullptr, [&](void*) { pg_query_free_scan_result(result); });
    if (result.error) throw Error(std::string("Error scanning: ") + result.error->message);
    auto* found = pg_query__scan_result__unpack(nullptr, result.pbuf.len,
                                                reinterpret_cast<const uint8_t*>(result.pbuf.data));
    if (!found) throw Error("Error decoding result: the tokens make no sense");
    for (size_t i = 0; i < found->n_tokens; i++)
      tokens.push_back({size_t(found->tokens[i]->start), size_t(found->tokens[i]->end)});
    pg_query__scan_result__free_unpacked(found, nullptr);
  });
  return tokens;
}

std::string upper_case(std::string text) {
  for (char& c : text)
    if (c >= 'a' && c <= 'z') c -= 'a' - 'A';
  return text;
}

// The condition as it was written: from behind the last WHERE before the place that its tree names to the
// word that begins the next clause.
std::optional<std::string> where_text(const std::string& sql, const Statement& statement) {
  static const std::set<std::string> ends = {";",      "FOR",    "GROUP",     "ORDER",
                                             "LIMIT",  "UNION",  "HAVING",    "WINDOW",
                                             "OFFSET", "EXCEPT", "RETURNING", "INTERSECT"};
  if (!statement.where) return std::nullopt;
  const size_t statement_end = statement.length ? statement.start + statement.length : sql.size();
  const std::vector<Token> tokens = scan(sql);
  auto text = [&](const Token& token) {
    return upper_case(sql.substr(std::min(token.start, sql.size()), token.end - token.start));
  };
  const auto before = std::find_if(tokens.rbegin(), tokens.rend(), [&](const Token& token) {
    return token.start >= statement.start && token.start <= *statement.where &&
           token.end - token.start == 5 && text(token) == "WHERE";
  });
  if (before == tokens.rend()) return std::nullopt;

  size_t end = statement_end;
  int depth = 0;
  for (auto token = before.base(); token != tokens.end() && token->start < statement_end; ++token) {
    const bool is_short = token->end - token->start <= 9;  // others are no words that end it
    const std::string word = is_short ? text(*token) : "";
    if (depth == 0 && (ends.contains(word) || word == ")")) {
      end = token->start;
      break;
    }
    depth += (word == "(") - (word == ")");
  }
  if (end < before->end) return std::nullopt;
  return std::string(trim(std::string_view(sql).substr(before->end, end - before->end)));
}

}  // namespace

std::vector<std::string> statement_kinds(const std::string& sql) {
  std::vector<std::string> kinds;
  for (const Statement& statement : parse(sql).statements) kinds.push_back(statement.kind);
  return kinds;
}

Json describe_sql(const std::string& sql) {
  const Tree tree = parse(sql);
  Json description = {{"operation", nullptr},
                      {"statementCount", tree.statements.size()},
                      {"tables", tree.tables},
                      {"whereClause", nullptr}};
  if (tree.statements.empty()) return description;
  const Statement& first = tree.statements.front();
  for (const char* operation : {"Select", "Insert", "Update", "Delete"})
    if (first.kind == std::string(operation) + "Stmt") description["operation"] = upper_case(operation);
  if (const auto where = where_text(sql, first)) description["whereClause"] = *where;
  return description;
}

}  // namespace kivo::clerk
