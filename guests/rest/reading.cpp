#include "guests/rest/answers.h"

namespace kivo::guests {

static std::string content_range(std::int64_t first, std::int64_t count, const std::string& total) {
  const std::string rows = count ? std::to_string(first) + '-' + std::to_string(first + count - 1) : "*";
  return rows + '/' + (total.empty() ? "*" : total);
}

// The number of rows that a plan expects.
static std::string planned_rows(const std::string& plan) {
  const auto read = Json::read(plan);
  if (!read) return "";
  const auto rows = (*(*read).begin())["Plan"]["Plan Rows"].number();
  return rows ? std::to_string(*rows) : "";
}

static void refuse_number(Call& call, std::int64_t count) {
  refuse(call.response, 406, "PGRST116", "There are " + std::to_string(count) + " rows, and not one");
}

Task<bool> commit_one(Call& call, Transaction& change, std::int64_t count) {
  if (count == 1) {
    call.failure = co_await change.commit();
    co_return !call.failure.failed();
  }
  refuse_number(call, count);
  co_return false;
}

Task<> answer_rows(Call& call, Batch batch, bool changes) {
  const bool undoable = is_undoable(call);
  Transaction change(call.database, call.caller);
  std::vector<Rows> results;
  if (undoable)
    results.push_back(co_await change.run(std::move(batch)));
  else
    results = co_await call.database.run(std::move(batch));
  Rows& rows = results[0];
  if (rows.failed()) {
    call.failure = std::move(rows);
    co_return;
  }
  const std::int64_t count = whole_number(rows.text(0, 1)).value_or(0), first = call.query.offset.value_or(0);
  std::string total = rows.text(0, 2);
  if (results.size() > 1 && total.empty()) total = planned_rows(results[1].text(0));
  if (undoable && !co_await commit_one(call, change, count)) co_return;
  if (call.wishes.one && count != 1) co_return refuse_number(call, count);
  if (!changes && !count && first && whole_number(total).value_or(INT64_MAX) <= first) {
    call.response.headers.set("Content-Range", "*/" + total);
    co_return refuse(call.response, 416, "PGRST103", "The page begins behind the last row");
  }
  call.response.headers.set("Content-Range", content_range(first, count, total));
  call.response.headers.set("Content-Type", call.wishes.one ? std::string(object_type) + "; charset=utf-8"
                                                            : std::string(json_type));
  if (!changes && whole_number(total).value_or(0) > count) call.response.status = 206;
  call.response.body = rows.take();
}

Batch batch_for(const Call& call, const Statement& statement, const Statement::Source& source) {
  Batch batch(call.caller);
  // The database looks for the best way through many tables until nothing else has a chance.
  constexpr int few = 5;
  if (statement.joined().size() > few) batch.set("join_collapse_limit", "1");
  const bool inserts = call.request.method == "POST" && source.is_table();
  if (!inserts && !statement.values.empty() && !statement.goes_by_key(call.query, source)) batch.plan_anew();
  return batch;
}

// The database makes JSON of a whole array quicker than row by row.
std::string list_of(const Wishes& wishes, const std::string& rows, const std::string& total) {
  return std::string("select ") +
         (wishes.one ? "pg_catalog.json_agg(r.*)->0"
                     : "coalesce(pg_catalog.array_to_json(pg_catalog.array_agg(r.*)), '[]')") +
         ", count(*), (" + total + ") from (" + rows + ") r";
}

Task<> read_rows(Call& call, Statement& statement, Statement::Source source, std::string before) {
  const std::string& count = call.wishes.count;
  if (call.request.method == "POST" && !count.empty()) {  // a function that may write runs only once
    // Of a table's rows others are worked out, so they stay such rows.
    const bool rows = !source.table.name.empty();
    before += (before.empty() ? "" : ", ") +
              ("source as (select " + std::string(rows ? "array[f.*] as whole" : "*") + " from " +
               source.sql + " f)");
    source.sql = rows ? "source s, unnest(s.whole)" : "source";
  }
  const std::string rows = statement.rows(call.query, source);
  std::string total = "null";
  if (count == "exact") total = statement.count(call.query, source);
  if (count == "planned") total = statement.estimate(call.query, source, 0);
  if (count == "estimated") total = statement.estimate(call.query, source, 1001);
  if (statement.missing) co_return co_await refuse(call, *statement.missing);

  Batch batch = batch_for(call, statement, source);
  if (call.request.method != "POST") batch.read_only();
  batch.while_there(call.caller);
  batch.add((before.empty() ? "" : "with " + before + " ") + list_of(call.wishes, rows, total),
            statement.values);
  if (source.is_table() && (count == "planned" || count == "estimated")) {
    Statement plan(*call.schema, call.chosen);
    const std::string planned = plan.find(call.query, source);
    batch.add("explain (format json) " + planned, plan.values);
  }
  co_await answer_rows(call, std::move(batch), false);
}

}  // namespace kivo::guests
