// Makes one SQL statement of what a request asks for. Names from outside are quoted, and everything else is a
// value that the statement speaks of as $1, $2...
#pragma once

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

  // "select ... from ... where ... order by ... limit ...", with the embedded rows as JSON.
  std::string rows(const Query& query, const Source& source);

  // The same of rows that another part of the statement has found: "changed as (... returning COLUMNS)".
  std::string found_rows(const Query& query, const std::string& part, const Table& table);
  std::string columns(const std::string& alias) const;  // that it takes

  std::string count(const Query& query, const Source& source);  // "select count(*) from ..."
  std::string find(const Query& query, const Source& source);   // "select 1 from ..."

  // The number of rows, or null where a plan may guess it: from `least` on, and only where no policy, view or
  // function chooses the rows. A plan knows hidden ones, too.
  std::string estimate(const Query& query, const Source& source, int least);

  // " where ..." or nothing, for an update or delete of the source under this name.
  std::string where(const Query& query, const Source& source, const std::string& alias);

  // Whether the primary key leads to the rows whatever the values are: to one, or to those behind another.
  bool goes_by_key(const Query& query, const Source& source) const;

  // The other tables that choose among the rows.
  const std::vector<Table>& joined() const { return joined_; }

 private:
  // How other rows belong to a parent's: its columns equal theirs, or those of a table between them.
  struct Relation {
    bool many;
    Source source;
    Names columns, others;
    std::string text;
    struct Joining {
      Table table;
      Names columns, others;  // of this table and the source
    };
    std::optional<Joining> between = {};
  };

  std::string rows(const Query& query, const Source& source, bool filtered, const Relation* link,
                   const std::string& parent);
  std::string tried_conditions(const Query& query, const Source& source, const std::string& alias,
                               const std::string& first);
  std::string conditions(const Query& query, const Source& source, const std::string& alias,
                         std::string first);
  std::string condition(const Condition& condition, const Source& source, const std::string& alias);
  std::string comparison(const Condition& condition, const Source& source, const std::string& alias);
  std::string field(const Field& field, const std::string& alias);
  std::string embedded(const Embedded& embedded, const Source& parent, const std::string& alias);
  std::optional<Relation> relation(const Embedded& embedded, const Source& parent);
  std::string page(const Query& query, const std::string& alias);
  std::string limit(std::int64_t rows);
  std::string alias() { return "t" + std::to_string(++aliases_); }
  void use(const std::string& alias, const std::string& column);

  const Schema& schema_;
  const std::string chosen_;
  std::vector<Table> joined_;
  std::string tried_;              // what the conditions name that may make no sense
  std::string found_;              // the name of found rows
  std::set<std::string> columns_;  // of these
  bool all_columns_ = false, whole_rows_ = false;
  int aliases_ = 0;
};

std::string quoted_names(const Names& names, const std::string& prefix = "");  // "a","b"
std::string type_name(std::string_view type);  // from outside, as SQL takes it

}  // namespace kivo::guests
