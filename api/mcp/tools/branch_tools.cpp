// Copies of a project to try changes on, which then go back into it.
#include <algorithm>
#include <set>

#include "api/mcp/tools/account_tools.h"
#include "api/mcp/tools/branch_projects.h"
#include "api/mcp/tools/debugging_tools.h"
#include "api/mcp/tools/tool.h"
#include "common/async/blocking.h"
#include "common/async/outcome.h"
#include "common/clock.h"
#include "common/error.h"
#include "core/projects/replacement.h"

namespace kivo::mcp {
namespace {

// ------------------------------------------------------------------------------- Beginning and ending

Task<Json> list_branches(Call& call) {
  // Branches whose projects the caller's grant doesn't reach are left out silently. The filter
  // runs inside blocking() together with the reading.
  co_return Json{{"branches", co_await blocking([&] {
                    auto branches = call.services.branches.children(call.project);
                    std::erase_if(branches, [&](const Json& branch) {
                      return !reaches(call.services, call.caller.credential.grant, branch.at("id"));
                    });
                    return branches;
                  })}};
}

// The statuses that the code here sets. functions_off is also read again: compare_functions takes
// it as a sign that the parent's functions never came to the branch.
constexpr const char *functions_off = "MIGRATIONS_PASSED", *functions_arrived = "FUNCTIONS_DEPLOYED",
                     *functions_failed = "FUNCTIONS_FAILED";

// Changes the caller's copy and saves it whole, so a base that was changed in it before is saved
// along with the status.
Task<> set_status(Branches& branches, Branch& branch, const char* status) {
  branch.document["status"] = status;
  co_await blocking([&] { branches.save(branch); });
}

// How a project comes to have migrations for all that is in it; what lacks them follows.
std::string baseline(const std::string& project, const std::string& differences) {
  // Makes advice for error messages and changes nothing. The first argument is the word "parent"
  // or "branch", not an identifier.
  return "give apply_migration, for the " + project +
         ", the SQL for everything that was made otherwise, so that it changes nothing here: create table "
         "if not exists, create or replace function, drop policy if exists before create policy. These "
         "differ: " +
         differences;
}

// Lack of room for running functions is the one failure that callers go on after: migrations don't
// depend on it. No failure gives false.
bool is_full(const std::optional<Error>& failure) {
  return failure && failure->code() == "functions_capacity";
}

// Gives a new branch its parent's functions, and returns why some didn't come; "" if all did.
Task<std::string> copy_all_functions(const Call& call, const BranchProjects& projects, std::string parent,
                                     std::string branch, Json versions) {
  // Copies one function per call, so that one which fails doesn't keep the others back. The time
  // is taken before each, so that last_words looks from that attempt on.
  std::string reasons;
  for (const auto& [name, version] : versions.items()) {
    const auto start = std::int64_t(unix_microseconds());
    const auto failure = co_await outcome(projects.copy_functions({.from = parent,
                                                                   .to = branch,
                                                                   .names = {{name}},
                                                                   .from_versions = versions,
                                                                   .to_versions = Json::object()}));
    // Ends the loop, as the functions behind this one would find no room either. The text names
    // the first that didn't come, after the reasons gathered so far.
    if (is_full(failure))
      co_return reasons + "\nFrom " + name + " on: " + failure->message() +
          ". Migrations can be tried and merged without them.";
    if (!failure) continue;
    reasons += "\n" + name + ": " + failure->message() + "." +
               co_await last_words(call.services, branch, name, start);
  }
  if (!reasons.empty())
    reasons +=
        "\nA branch has none of its parent's secrets: create_edge_function_secret asks for them. Then give "
        "deploy_edge_function, with the branch as project_id, what get_edge_function shows of the parent's.";
  co_return reasons;
}

Task<Json> create_branch(Call& call) {
  // The turn is taken for the parent and held to the end, so that two branches of one parent are
  // made one after the other.
  Branches& branches = call.services.branches;
  const std::string parent = call.project;
  const auto order = co_await branches.turn(parent);
  const BranchProjects projects(call.services);
  // Who has a single project can't ask what a branch costs.
  if (call.arguments.contains("confirm_cost_id")) require_cost_id(call.text("confirm_cost_id"), "branch");

  // What the parent is at this moment. The new database, and the parent itself later on, are
  // compared with these three values, so they have to be read before the project is created.
  const Json functions = co_await projects.functions(parent), history = co_await projects.history(parent);
  const std::string schema = co_await projects.fingerprint(parent);
  const std::string name = call.arguments.value("name", "develop");
  const std::string id = co_await projects.create(parent, name, history);

  // A parent with things that its migrations don't make can't be copied by them.
  const auto same = [](const BranchProjects& projects, std::string id, std::string parent, Json history,
                       std::string schema) -> Task<> {
    // The copy must have the parent's schema, and the parent must be as it was when it was read.
    // The strings and histories come as parameters by value because a lambda's captures live in
    // the lambda and not in the coroutine's frame.
    if (co_await projects.fingerprint(id) != schema || co_await projects.history(parent) != history ||
        co_await projects.fingerprint(parent) != schema) {
      const std::string differences = co_await projects.differences(id, parent);
      throw Error(
          "Parent schema differs from its migrations or changed during branching. Record a complete "
          "migration baseline and retry. For that, " +
          baseline("parent", differences));
    }
  };
  // No record of the branch exists yet, so removing the project undoes everything.
  if (const auto failure = co_await outcome(same(projects, id, parent, history, schema))) {
    co_await projects.remove(id);
    throw *failure;
  }
  const std::string now = time_text(unix_seconds() * 1'000'000);
  // The project's identifier is the branch's as well. The history behind the document is the base:
  // what both sides share, against which load() later finds the branch's own migrations.
  Branch branch{{{"id", id},
                 {"name", name},
                 {"project_ref", id},
                 {"parent_project_ref", parent},
                 {"is_default", false},
                 {"persistent", true},
                 {"status", functions_off},
                 {"created_at", now},
                 {"updated_at", now}},
                history};
  // Saved before the project is made to last. The other way round, an interruption between the two
  // would leave a lasting project that no branch names.
  co_await blocking([&] { branches.save(branch); });
  co_await call.services.manager->keep_temporary(id);
  // True if the parent has functions but they are switched off. The branch then keeps the status
  // functions_off and gets no function base; compare_functions knows this case by the status.
  const bool off = co_await blocking(
      [&] { return !functions.empty() && !call.services.manager->functions(parent).settings().enabled; });
  if (off) co_return branch.document;  // it gets none, as its parent has none that run
  const std::string missing = co_await copy_all_functions(call, projects, parent, id, functions);
  // Read from the branch itself, so the base holds what really arrived. If f came and g didn't, it
  // is f with its hash and g with null; the null lets a later merge tell a function that never
  // came from one that was deleted.
  Json base = co_await projects.functions(id);
  for (const auto& [name, version] : functions.items())
    if (!base.contains(name)) base[name] = nullptr;  // it isn't the branch's to delete
  co_await blocking([&] { branches.save_function_base(id, base); });
  // The branch stays in spite of the error, and the message gives its identifier, so that the
  // caller can add the missing functions and go on.
  if (!missing.empty()) {
    co_await set_status(branches, branch, functions_failed);
    throw Error("The branch was made and has the branch_id " + id + ", but not all functions have arrived." +
                missing);
  }
  if (co_await projects.functions(parent) != functions)
    throw Error("Parent functions changed during branch creation; recreate the branch");
  co_await set_status(branches, branch, functions_arrived);
  co_return branch.document;
}

Task<Json> delete_branch(Call& call) {
  Branches& branches = call.services.branches;
  const std::string id = call.text("branch_id");
  const auto order = co_await branches.turn(id);
  // A person may have deleted its project before, or a child's.
  const auto exists = [&](const std::string& project) {
    return call.services.manager->installation()->registry.has(project);
  };
  // Tidying comes before counting: a child whose project is already gone must not block the
  // deletion of this branch.
  const bool has_children = co_await blocking([&] {
    branches.get(id);
    branches.tidy(exists);
    return !branches.children(id).empty();
  });
  if (has_children) throw Error("Delete this branch's child branches first");
  // The project goes before its record. If removing it fails, the record is still there and the
  // deletion can be repeated; if just the record is left, the repeated call skips this step.
  if (exists(id)) co_await call.services.manager->remove(id);
  co_await blocking([&] { branches.remove(id); });
  co_return success;
}

// ------------------------------------------------------------------------------------------ Between the two

// Both sides of a branch, as they are now.
struct Sides {
  // Filled in two steps: load() sets the histories, the functions' versions and the branch's own
  // migrations, compare_functions() the three lists of names. reset_branch does without the second
  // step.
  std::string branch, parent;
  Branch stored;
  Json branch_history, parent_history, own;  // the last: what the branch has beyond its base
  Json branch_functions, parent_functions;
  std::vector<std::string> from_branch = {}, from_parent = {};  // functions that one has changed
  std::vector<std::string> missing = {};  // functions that the branch should have got when it was made
};

// Reads both sides anew, and brings the recorded base up to what the databases show. The caller
// holds the branch's turn meanwhile.
Task<Sides> load(Call& call, const BranchProjects& projects) {
  Branches& branches = call.services.branches;
  Sides sides{.branch = call.text("branch_id")};
  sides.stored = co_await blocking([&] { return branches.get(sides.branch); });
  if (!sides.stored.document.value("parent_project_ref", Json()).is_string())
    throw Error("Invalid branch ancestry");
  sides.parent = sides.stored.document["parent_project_ref"];
  call.services.manager->get(sides.parent);
  call.services.manager->get(sides.branch);
  sides.branch_history = co_await projects.history(sides.branch);
  sides.parent_history = co_await projects.history(sides.parent);
  // A rebuild may have ended before its result was noted. The history that the branch's database
  // really has decides which of the noted bases holds, so the record is read a second time after
  // that.
  sides.stored = co_await blocking([&] {
    branches.settle(sides.branch, sides.branch_history);
    return branches.get(sides.branch);
  });
  // The branch's own migrations are cut off behind the base by count, which makes sense only if
  // the history begins with the base.
  if (!is_prefix(sides.branch_history, sides.stored.base))
    throw Error("Branch migration history diverged from its recorded ancestry");
  // What the parent has of the branch's own was merged, even if we were killed before that was noted.
  if (Json shared = common_start(sides.branch_history, sides.parent_history);
      is_prefix(shared, sides.stored.base))
    sides.stored.base = std::move(shared);
  // With base [1], branch [1,2,3] and parent [1,2], the base has just become [1,2] and [3] is left
  // here. The base never shrinks in this way: if the parent shares less than the base, it stays as
  // it was.
  sides.own = tail(sides.branch_history, sides.stored.base.size());
  sides.parent_functions = co_await projects.functions(sides.parent);
  sides.branch_functions = co_await projects.functions(sides.branch);
  co_return sides;
}

// Finds which functions go which way, and refuses where that isn't clear.
void compare_functions(Sides& sides, const Json& before) {
  // All names from the three maps, so that a function deleted on one side, or on both, is looked
  // at as well.
  std::set<std::string> names;
  for (const Json* versions :
       std::initializer_list<const Json*>{&before, &sides.parent_functions, &sides.branch_functions})
    for (const auto& [name, version] : versions->items()) names.insert(name);
  for (const std::string& name : names) {
    // Null stands for "not there", whether the name is missing or was saved with null.
    const Json old = before.value(name, Json()), parent = sides.parent_functions.value(name, Json()),
               branch = sides.branch_functions.value(name, Json());
    if (branch == parent) continue;  // whoever has changed it
    // The branch hasn't touched it, so the parent has. With old "a", parent "b" and branch "a",
    // the function goes from the parent to the branch. A deletion is never carried over by itself,
    // in either direction.
    if (branch == old) {
      if (parent.is_null())
        throw Error("Parent function deletion requires explicit resolution: delete " + name +
                    " on the branch, too, by delete_edge_function, or deploy it again on the parent");
      const bool never_came = before.contains(name) || sides.stored.document["status"] == functions_off;
      // Goes into neither list for copying. Its name is kept in missing, so that
      // save_function_base notes it with null again and the next comparison comes to the same
      // result.
      if (old.is_null() && never_came) {  // the migrations go their way without it
        sides.parent_functions.erase(name);
        sides.missing.push_back(name);
      } else {
        sides.from_parent.push_back(name);
      }
    } else if (parent == old) {
      // Here just the branch has changed the function. If neither side equals the old version and
      // they differ from each other, the last case refuses it.
      if (branch.is_null())
        throw Error("Function deletion must be resolved explicitly before merge: delete " + name +
                    " on the parent, too, by delete_edge_function, or deploy it again on the branch");
      sides.from_branch.push_back(name);
    } else {
      throw Error("Function " + name +
                  " changed in both parent and branch; resolve its source before merging or rebasing");
    }
  }
}

// For those who change both.
Task<Sides> load_compared(Call& call, const BranchProjects& projects) {
  // Refuses unclear functions before anything is changed. Whoever calls this relies on the lists
  // being complete and on no name being in two of them.
  Sides sides = co_await load(call, projects);
  compare_functions(sides,
                    co_await blocking([&] { return call.services.branches.function_base(sides.branch); }));
  co_return sides;
}

Task<> save_function_base(Branches& branches, const Sides& sides, Json functions) {
  // Overwrites these names even if the given map has them, so that they go on counting as never
  // arrived.
  for (const std::string& name : sides.missing) functions[name] = nullptr;
  co_await blocking([&] { branches.save_function_base(sides.branch, functions); });
}

// Gives the branch the functions that only its parent has changed.
Task<> take_from_parent(const BranchProjects& projects, const Sides& sides) {
  co_await projects.copy_functions({.from = sides.parent,
                                    .to = sides.branch,
                                    .names = sides.from_parent,
                                    .from_versions = sides.parent_functions,
                                    .to_versions = sides.branch_functions});
}

// Gives the parent the functions that only the branch has changed. Where not all of both can run, those of
// the branch rest from then on. Returns whether they do.
Task<bool> give_to_parent(const BranchProjects& projects, const Sides& sides) {
  // First tries with the branch's functions still running. Only if there is no room for both are
  // those of the branch stopped, and the rest is tried again.
  BranchProjects::Copy copy = {.from = sides.branch,
                               .to = sides.parent,
                               .names = sides.from_branch,
                               .from_versions = sides.branch_functions,
                               .to_versions = sides.parent_functions};
  const auto failure = co_await outcome(projects.copy_functions(copy));
  if (!failure) co_return false;
  if (!is_full(failure)) throw *failure;
  // Some may have been deployed before room ran out. They are taken off the list, because the
  // parent's versions in the copy are those from before and no longer fit them.
  const Json arrived = co_await projects.functions(sides.parent);
  std::erase_if(*copy.names, [&](const std::string& name) {
    return arrived.value(name, Json()) == sides.branch_functions.value(name, Json());
  });
  co_await projects.restart(sides.branch, false);
  // If the second try fails too, the branch's functions are started again. A failure of that
  // restart is dropped, so that the caller gets the error of the copying.
  if (const auto still = co_await outcome(projects.copy_functions(std::move(copy)))) {
    co_await outcome(projects.restart(sides.branch, true));
    throw *still;
  }
  co_return true;
}

// Writes the operation into the parent's log, as its branch is only named in the fields. Called
// last, when all changes are saved.
Json finish(const Call& call, const Sides& sides, const char* operation) {
  call.services.manager->installation()->telemetry->logs().record(
      sides.parent, "branch", "Branch operation completed",
      {{"operation", operation}, {"branch_id", sides.branch}});
  return success;
}

// The fingerprints that the base has, and that it has with the branch's own migrations.
struct Proof {
  std::string before, after;
};
Task<Proof> prove(const BranchProjects& projects, const Sides& sides, bool merged) {
  // Replays the base in a temporary project, as a schema to compare with that neither side can
  // have changed by hand.
  const std::string trial = co_await projects.create(sides.parent, "Merge verification", sides.stored.base);
  Proof proof;
  const auto steps = [merged](const BranchProjects& projects, const Sides& sides, std::string trial,
                              Proof& proof) -> Task<> {
    // Its captures by reference hold because each call is awaited inside steps, whose frame keeps
    // them alive.
    const auto require_parent = [&](std::string expected) -> Task<> {
      if (co_await projects.fingerprint(sides.parent) != expected)
        throw Error("Parent changed or has unrecorded schema changes; operation aborted. Undo them, or " +
                    baseline("parent", co_await projects.differences(trial, sides.parent)) +
                    "\nThen rebase_branch, and merge again.");
    };
    // With base [1] and own [2], before is the schema that 1 makes and after the one that 1 and 2
    // make. A parent that isn't merged yet must equal the first, one that is merged the second,
    // and the branch the second in both cases.
    proof.before = co_await projects.fingerprint(trial);
    if (!merged) co_await require_parent(proof.before);
    co_await projects.apply(trial, sides.own);
    proof.after = co_await projects.fingerprint(trial);
    if (proof.after != co_await projects.fingerprint(sides.branch))
      throw Error("Branch has unrecorded schema changes; create migrations before merging. For that, " +
                  baseline("branch", co_await projects.differences(trial, sides.branch)));
    if (merged) co_await require_parent(proof.after);
  };
  const auto failure = co_await outcome(steps(projects, sides, trial, proof));
  // The trial project is removed whether the proof held or not; the error waits until then.
  co_await projects.remove(trial);
  if (failure) throw *failure;
  co_return proof;
}

Task<Json> merge_branch(Call& call) {
  Branches& branches = call.services.branches;
  const auto order = co_await branches.turn(call.text("branch_id"));
  const BranchProjects projects(call.services);
  Sides sides = co_await load_compared(call, projects);
  // Equal histories mean that the migrations are already in the parent, perhaps from a merge whose
  // functions failed. Then just the functions are left to do. Otherwise the parent must stand
  // exactly at the base; any migration beyond it needs a rebase first.
  const bool merged = sides.parent_history == sides.branch_history;
  if (!merged && sides.parent_history != sides.stored.base)
    throw Error("Parent migrations changed; rebase the branch before merging");

  // Done before the parent is touched, so that a schema change without a migration stops the merge
  // while nothing has happened yet.
  const Proof proof = co_await prove(projects, sides, merged);
  // The parent may change between the proof and this step, so what was proved goes along as the
  // expectation. With equal histories no migration is applied, but the expectation is still given.
  co_await projects.apply(
      sides.parent, merged ? Json::array() : sides.own,
      BranchProjects::Expected{sides.parent_history, merged ? proof.after : proof.before});
  // Set once the parent has the migrations. Whichever way the functions go, it is saved with the
  // status below, and a repeated merge finds the migrations done.
  sides.stored.base = sides.branch_history;
  std::optional<bool> rest;  // the branch's functions
  // store() puts the result into rest while outcome() gives the error, so both are at hand without
  // a catch block. Past this block rest has a value.
  if (const auto failure = co_await outcome(store(give_to_parent(projects, sides), rest))) {
    co_await set_status(branches, sides.stored, functions_failed);
    within("Migrations merged; function propagation failed: " + failure->message(), [&] { throw *failure; });
  }
  // A branch without room for its parent's functions gets them by a later merge.
  if (!*rest)
    if (const auto failure = co_await outcome(take_from_parent(projects, sides)))
      if (!is_full(failure)) throw *failure;
  // Read again, since copying may have brought the branch new versions or only some of them.
  const Json functions = co_await projects.functions(sides.branch);
  if (functions == co_await projects.functions(sides.parent))
    sides.stored.document["status"] = functions_arrived;  // an earlier merge may have failed
  co_await blocking([&] { branches.save(sides.stored); });
  // The branch's present functions become the base. One that found no room there still differs
  // between base and parent, so the next merge offers it to the branch again.
  co_await save_function_base(branches, sides, functions);
  co_return finish(call, sides, "merge_branch");
}

// Gives the branch a database with this history.
Task<> rebuild(Call& call, const BranchProjects& projects, Sides& sides, Json history) {
  Branches& branches = call.services.branches;
  // True for a rebase and for a reset to the parent: the new history begins with all that the
  // parent has, so this is shared. A reset to a version can end before that.
  if (is_prefix(history, sides.parent_history)) {
    sides.stored.base = sides.parent_history;
  } else {
    // Keeps those of the old base that are still in the new history. With base [1,2] and branch
    // [1,2,3], a reset to 1 gives history [1] and base [1], and 2 then counts as the parent's
    // alone.
    Json base = Json::array();
    for (const Json& migration : history)
      if (std::find(sides.stored.base.begin(), sides.stored.base.end(), migration) != sides.stored.base.end())
        base.push_back(migration);
    sides.stored.base = std::move(base);
  }
  // The replacement is made in full beside the branch. A migration that fails in it leaves the
  // branch's database and record untouched.
  std::optional<std::string> made;
  if (const auto failure =
          co_await outcome(store(projects.create(sides.parent, "Branch replacement", history), made)))
    within(
        failure->message() +
            ". The branch is as it was. If one of its own migrations doesn't fit any more, reset_branch with "
            "the migration_version before it; then apply those behind it anew, changed",
        [&] { throw *failure; });
  const std::string next = *made;
  // From here on, whichever database the branch has tells which base holds.
  co_await blocking([&] { branches.expect(sides.branch, history, sides.stored.base); });
  // The helper project is removed in either case, before an error is thrown. If both steps fail,
  // the caller hears of the replacement, which matters more to him than the leftover.
  const auto failure =
      co_await outcome(projects::replace_database(call.services.manager, sides.branch, next));
  const auto trouble = co_await outcome(projects.remove(next));
  if (failure) throw *failure;
  if (trouble) throw *trouble;
  // Drops the doubt that expect() left. If the process ends before this line, load() does the same
  // at the next operation from the history it finds.
  co_await blocking([&] { branches.settle(sides.branch, history); });
}

// The branch can be built on the parent's history only while that still begins with the shared
// base.
void require_ancestry(const Sides& sides) {
  if (!is_prefix(sides.parent_history, sides.stored.base))
    throw Error("Parent history diverged; automatic rebase/reset is unsafe");
}

Task<Json> rebase_branch(Call& call) {
  Branches& branches = call.services.branches;
  const auto order = co_await branches.turn(call.text("branch_id"));
  const BranchProjects projects(call.services);
  Sides sides = co_await load_compared(call, projects);
  require_ancestry(sides);
  // An own migration with a version that the parent also has is refused, not renumbered. Other
  // versions that are too low are raised by appended(): behind the parent's "1" and "3", an own
  // "2" becomes "4".
  for (const Json& own : sides.own)
    for (const Json& other : sides.parent_history)
      if (own.at("version") == other.at("version")) throw Error("Migration version conflict");
  co_await rebuild(call, projects, sides, appended(sides.parent_history, sides.own));
  // Follows the new database, so that a migration which no longer fits stops the rebase before
  // functions are copied.
  co_await take_from_parent(projects, sides);
  // Here the parent's versions become the base, not the branch's as after a merge. A function that
  // the branch alone has changed thus still differs from its base and goes to the parent with the
  // next merge.
  co_await save_function_base(branches, sides, sides.parent_functions);
  co_return finish(call, sides, "rebase_branch");
}

Task<Json> reset_branch(Call& call) {
  const auto order = co_await call.services.branches.turn(call.text("branch_id"));
  const BranchProjects projects(call.services);
  // Functions aren't compared, as a reset leaves them alone; a conflict between them doesn't stand
  // in its way.
  Sides sides = co_await load(call, projects);
  require_ancestry(sides);
  // Without a version the branch gets the parent's present history, including migrations that came
  // after the branch was made, and loses its own.
  Json history = sides.parent_history;
  if (call.arguments.contains("migration_version")) {
    const auto last =
        std::find_if(sides.branch_history.begin(), sides.branch_history.end(), [&](const Json& migration) {
          return migration.at("version") == call.arguments["migration_version"];
        });
    if (last == sides.branch_history.end())
      throw Error("Migration version not found; list_migrations shows those of the branch");
    history = Json::array();
    // Takes the named migration in as the last one: version 2 of [1,2,3] gives [1,2].
    for (auto at = sides.branch_history.begin(); at != last + 1; ++at) history.push_back(*at);
  }
  co_await rebuild(call, projects, sides, std::move(history));
  co_return finish(call, sides, "reset_branch");
}

// A tool that changes the branch which its argument names.
Tool changes(const char* name, const char* title, const char* description, Task<Json> (*run)(Call&)) {
  // These tools leave .project empty and have their handlers read branch_id from the arguments
  // instead.
  return {.name = name,
          .title = title,
          .group = "branching",
          .scope = Scope::branches_write,
          .hints = {.destructive = true},
          .description = description,
          .project = "",
          .input = schema::object({{"branch_id", schema::text()}}),
          .output = success_schema,
          .run = run};
}

}  // namespace

std::vector<Tool> branch_tools() {
  // Has the keys of the document that create_branch saves and list_branches reads back, so a key
  // added there belongs here too. It allows more statuses than the three that the code above sets.
  const Json document = schema::object(
      {{"id", schema::text()},
       {"name", schema::text()},
       {"project_ref", schema::text()},
       {"parent_project_ref", schema::text()},
       {"is_default", schema::boolean()},
       {"persistent", schema::boolean()},
       {"status", schema::choice({"CREATING_PROJECT", "RUNNING_MIGRATIONS", "MIGRATIONS_PASSED",
                                  "MIGRATIONS_FAILED", "FUNCTIONS_DEPLOYED", "FUNCTIONS_FAILED"})},
       {"created_at", schema::text()},
       {"updated_at", schema::text()}});
  // Made like its siblings, then given another input, as it takes a version as well. The question
  // mark makes that optional: reset_branch looks whether the argument is there.
  Tool reset = changes(
      "reset_branch", "Reset branch",
      "Give a branch the database that its parent's migrations make, or that its own make up to a version. "
      "Data and later migrations of the branch are lost.",
      reset_branch);
  reset.input = schema::object({{"branch_id", schema::text()}, {"migration_version?", schema::text()}});
  // create_branch and list_branches work on a parent, which they take from call.project, and so
  // don't go through changes().
  return {
      {.name = "create_branch",
       .title = "Create branch",
       .group = "branching",
       .scope = Scope::branches_write,
       .description = "Create a development copy of a local project from its migrations and edge functions, "
                      "without its data and secrets. Use the returned project_ref to work on it: as "
                      "project_id, or as project_ref in the address of a connection whose tools take none. "
                      "It costs nothing.",
       .input = schema::object(
           {{"name?", schema::text()}, {"confirm_cost_id?", schema::text("What confirm_cost gave.")}}),
       .output = document,
       .run = create_branch},
      {.name = "list_branches",
       .title = "List branches",
       .group = "branching",
       .scope = Scope::branches_read,
       .hints = reads,
       .description = "List the branches of a project.",
       .output = schema::object({{"branches", schema::list(document)}}),
       .run = list_branches},
      changes("delete_branch", "Delete branch",
              "Delete a branch with its database. Whole projects are deleted by the user, on the project's "
              "page under Settings.",
              delete_branch),
      changes("merge_branch", "Merge branch",
              "Apply a branch's new migrations to its parent, and take its changed edge functions over.",
              merge_branch),
      changes("rebase_branch", "Rebase branch",
              "Make a branch anew from its parent's migrations, with its own behind them. Its data is lost.",
              rebase_branch),
      std::move(reset)};
}

}  // namespace kivo::mcp
