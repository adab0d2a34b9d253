// Makes one SQL statement of what a request asks for. Names from outside are quoted, and everything else is a
// value that the statement speaks of as $1, $2...
#pragma once

#include <functional>
#include <set>

#include "guests/rest/query.h"
#include "guests/rest/schema.h"

namespace kivo::guests {

// Why there is no statement: the database's schema has no way for it.
struct Missing {
  std::string code, message;
  std::string several = "";  // in place of the message, where there is more than one

  // What there is. Only who may use it learns of it.
  struct Other {
    std::string text, thing;  // a table's name, or a function's number
  };
  std::vector<Other> others = {};
};

class Statement {
 public:
  Statement(const Schema& schema, std::string chosen) : schema_(schema), chosen_(std::move(chosen)) {}

  std::vector<Value> values;
  std::optional<Missing> missing;

  std::string value(Value value);  // "$1"

  // Where rows come from, as it stands behind "from", and whose they are.
  struct Source {
    std::string sql;
    Table table;
    bool is_table() const;  // or a view, and not what a function gives
  };
  Source table(const std::string& name) const;

  // "select ... from ... where ... order by ... limit ...", with the embedded rows as JSON. Of rows that were
  // found already, the filters hold no more: `filtered` is false.
  std::string rows(const Query& query, const Source& source, bool filtered = true);

  std::string count(const Query& query, const Source& source);  // "select count(*) from ..."
  std::string find(const Query& query, const Source& source);   // "select 1 from ..."

  // The number of rows, or null where a plan may guess it: from `least` on, and only where no policy, view or
  // function chooses the rows. A plan knows hidden ones, too.
  std::string estimate(const Query& query, const Source& source, int least);

  // " where ..." or nothing, for an update or delete of the source under this name.
  std::string where(const Query& query, const Source& source, const std::string& alias);

  // The other tables that choose among the rows.
  const std::vector<Table>& joined() const { return joined_; }

  // The columns of a source's rows that rows() speaks of; empty for all.
  const std::set<std::string>& columns() const { return columns_; }

 private:
  using Link = std::function<std::string(const std::string& alias)>;
  struct Relation {
    bool many;
    Source source;
    std::function<std::string(const std::string& parent, const std::string& child)> condition;
    Names columns;  // of the parent
    std::string text;
    std::optional<Table> between = {};
  };

  std::string rows(const Query& query, const Source& source, bool filtered, const Link& link);
  std::string conditions(const Query& query, const Source& source, const std::string& alias,
                         std::string first);
  std::string condition(const Condition& condition, const std::string& alias);
  std::string comparison(const Condition& condition, const std::string& alias);
  std::string field(const Field& field, const std::string& alias);
  std::string embedded(const Embedded& embedded, const Source& parent, const std::string& alias);
  std::optional<Relation> relation(const Embedded& embedded, const Source& parent);
  std::string limit(std::int64_t rows);
  std::string alias() { return "t" + std::to_string(++aliases_); }
  void use(const std::string& alias, const std::string& column);

  const Schema& schema_;
  const std::string chosen_;
  std::vector<Table> joined_;
  std::set<std::string> columns_;
  bool all_columns_ = false;
  std::string outermost_;
  int aliases_ = 0;
};

std::string quoted_names(const Names& names, const std::string& prefix = "");  // "a","b"
std::string type_name(std::string_view type);  // from outside, as SQL takes it

}  // namespace kivo::guests
