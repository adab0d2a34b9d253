/*
 * Builds a new project shaped like the destination, runs the import against it and gathers what
 * the database refuses and what arrives with other text. rehearse() drives it: set_stage() makes
 * the project, then the rights are compared, accounts and buckets are brought, and the import is
 * tried. If nothing was refused, permissions and customizations follow. Two ways into the same
 * database run through all of it, `database` as postgres and `above` as a superuser, and what is
 * run through which decides what a refusal means. The project is removed at the end, after its
 * schemas have been read.
 */
#include "core/moves/rehearsal/rehearsal.h"

#include <algorithm>

#include "common/async/blocking.h"
#include "common/async/outcome.h"
#include "common/crypto.h"
#include "common/files.h"
#include "common/sql.h"
#include "core/moves/belongings/storage.h"
#include "core/moves/database/refusals.h"
#include "core/moves/database/tools.h"
#include "core/moves/inspection/descriptions.h"
#include "core/moves/inspection/names.h"
#include "core/moves/inspection/value_set.h"

namespace kivo::moves {
namespace {

// What decides over there whether something can be made, and how it sorts.
struct Surroundings {
  // If true, set_stage() skips demote_owner(), and postgres on the stage keeps the rights it was
  // made with.
  bool is_superuser = false;
  // Holds an empty string for each attribute the role lacks; demote_owner() passes over those.
  std::vector<std::string> attributes;  // of the owner's role
  std::vector<std::string> memberships;
  std::vector<std::string> settings;  // a superuser's, but the owner may change them
  std::optional<std::string> locale;  // by which texts are sorted, where it isn't by their bytes
};
// record::from_json() fills the struct by these names, with "isSuperuser" in the JSON landing in
// is_superuser. A new field has to be added here and to the query in look_around().
BOOST_DESCRIBE_STRUCT(Surroundings, (), (is_superuser, attributes, memberships, settings, locale))

// Sorting by a language of the server's system is done by the same language here.
Task<Surroundings> look_around(const Reader& destination) {
  // Asks about the role it is connected as. The ICU locale is read through to_jsonb(d) because its
  // column was renamed between PostgreSQL versions: a key that isn't there gives null, where a
  // missing column would be an error. For the provider 'c', "en_US.UTF-8" is cut at the dot and
  // becomes "en-US", while "C" and "POSIX" leave the locale null, as they sort by bytes.
  const Json found = co_await destination.ask(
      "SELECT json_build_object('isSuperuser',r.rolsuper,'attributes',json_build_array(CASE WHEN rolcreatedb "
      "THEN 'CREATEDB' ELSE '' END,CASE WHEN rolcreaterole THEN 'CREATEROLE' ELSE '' END,CASE WHEN "
      "rolreplication THEN 'REPLICATION' ELSE '' END,CASE WHEN rolbypassrls THEN 'BYPASSRLS' ELSE '' "
      "END),'memberships',coalesce((SELECT json_agg(g.rolname) FROM pg_auth_members m JOIN pg_roles g ON "
      "g.oid=m.roleid WHERE m.member=r.oid),'[]'::json),'settings',coalesce((SELECT json_agg(parname) FROM "
      "pg_parameter_acl WHERE has_parameter_privilege(parname,'SET')),'[]'::json),'locale',CASE "
      "d.datlocprovider WHEN 'i' THEN coalesce(to_jsonb(d)->>'datlocale',to_jsonb(d)->>'daticulocale') WHEN "
      "'c' THEN (SELECT replace(language,'_','-') FROM split_part(datcollate,'.',1) language WHERE language "
      "NOT IN ('C','POSIX')) END) FROM pg_roles r,pg_database d WHERE r.rolname=current_user AND "
      "d.datname=current_database()");
  co_return record::from_json<Surroundings>(found);
}

// Accounts and files have their tables once their services have run.
Task<> wake_services(records::ConnectionDetails details) {
  // Asks one service after the other, each with a minute to answer. It has to be done before
  // bring_accounts_and_buckets() writes to storage.buckets.
  const Storage services = local_storage(details);
  for (const char* path : {"/auth/v1/admin/users?per_page=1", "/storage/v1/bucket"}) {
    https::Request request = {.url = services.address + path,
                              .limits = {.total_time = std::chrono::minutes(1)}};
    request.headers.set("host", services.host);
    request.headers.set("apikey", services.key);
    request.headers.set("authorization", "Bearer " + services.key);
    // Any other status ends the rehearsal with an error, as the tables can't be counted on then.
    if ((co_await https::send(std::move(request))).status != 200)
      throw Error("The services of the rehearsal don't answer");
  }
}

// set_stage() fills both from the same details and changes nothing but the user in `above`, so the
// two roles must share one password.
struct Stage {
  std::string project;
  Database database, above;  // as its owner reaches it, and as its superuser does
};

// As they are here, where the destination can have them so.
Task<std::string> bring_extensions(const Reader& source, const Reader& stage) {
  // Ordered by oid, so extensions are made in the order in which the source got them, and one that
  // needs another comes after it.
  const std::string list =
      "SELECT coalesce(json_agg(json_build_array(extname,n.nspname) ORDER BY e.oid),'[]'::json) FROM "
      "pg_extension e JOIN pg_namespace n ON n.oid=extnamespace";
  const Json known = co_await stage.ask(list),
             schemas = co_await stage.ask("SELECT json_agg(nspname) FROM pg_namespace");
  // Name and schema are compared as a pair. If the source has pg_trgm in public and the stage has
  // it in extensions, the pair isn't known there, so the extension is dropped and made again in
  // public.
  const ValueSet known_there(known), schemas_there(schemas);
  std::string statements;
  for (const Json& extension : co_await source.ask(list)) {
    // CREATE EXTENSION with SCHEMA needs a schema that exists, so an extension in a schema the
    // stage doesn't have is passed over.
    if (known_there.contains(extension) || !schemas_there.contains(extension.at(1))) continue;
    const std::string name = sql::name(extension.at(0).get<std::string>());
    statements += "DROP EXTENSION IF EXISTS " + name + "; CREATE EXTENSION " + name + " SCHEMA " +
                  sql::name(extension.at(1).get<std::string>()) + " CASCADE;";
  }
  co_return statements;
}

// What no move takes along is there, too. The review names it, and not once more all that relies on it.
Task<std::string> bring_what_stays(const Reader& source) {
  const Json all = co_await source.ask(R"(
      SELECT coalesce(json_agg(statement), '[]')
      FROM (
        SELECT format('CREATE ROLE %I', rolname) FROM pg_roles
        UNION ALL SELECT format('CREATE FOREIGN DATA WRAPPER %I', fdwname) FROM pg_foreign_data_wrapper
        UNION ALL
        SELECT format('CREATE SERVER %I FOREIGN DATA WRAPPER %I; GRANT USAGE ON FOREIGN SERVER %1$I TO public',
          srvname, fdwname)
        FROM pg_foreign_server JOIN pg_foreign_data_wrapper w ON w.oid = srvfdw
      ) found(statement))");
  std::string statements;
  // Each statement gets a DO block of its own, so one that is there already, or a role name
  // PostgreSQL reserves, undoes that block alone and the rest goes on. A server that exists
  // already doesn't get the grant either, as that stands in the same block.
  for (const std::string& statement : record::from_json<std::vector<std::string>>(all))
    statements += "DO " +
                  sql::literal("BEGIN " + statement +
                               "; EXCEPTION WHEN duplicate_object OR reserved_name THEN NULL; END") +
                  ";";
  co_return statements;
}

// Puts an ordinary role in the place of postgres. What the old role owns stays with it under its
// new name, so the new postgres owns just the database and the publication given to it here.
// PostgreSQL doesn't let a session rename its own user, so this has to run as another superuser.
std::string demote_owner(const Surroundings& there, const std::string& password) {
  std::string attributes;
  // The attributes go into the statement unquoted, so they are picked from these four words.
  // {"CREATEDB","","",""} gives "CREATEDB ", and an empty list gives a role without any.
  for (const std::string known : {"CREATEDB", "CREATEROLE", "REPLICATION", "BYPASSRLS"})
    if (std::ranges::count(there.attributes, known)) attributes += known + " ";
  std::string statements =
      "ALTER ROLE postgres RENAME TO kivo_former; CREATE ROLE postgres LOGIN " + attributes + "PASSWORD " +
      sql::literal(password) +
      "; ALTER DATABASE postgres OWNER TO postgres; ALTER PUBLICATION voveraze_realtime OWNER TO postgres;";
  // A role of the destination that the stage doesn't have is skipped. The others need to exist by
  // now, which is why set_stage() puts the text of bring_what_stays() first.
  for (const std::string& role : there.memberships)
    statements +=
        "DO " +
        sql::literal("BEGIN GRANT " + sql::name(role) +
                     " TO postgres WITH ADMIN OPTION; EXCEPTION WHEN undefined_object THEN NULL; END") +
        ";";
  // Without these grants the stage would refuse a setting that the destination lets its owner
  // change.
  for (const std::string& setting : there.settings)
    statements += "GRANT SET ON PARAMETER " + sql::name(setting) + " TO postgres;";
  return statements;
}

Task<Stage> set_stage(projects::Manager& manager, const Import& import, Database destination) {
  Surroundings there;
  {
    const Reader theirs = co_await Reader::open(std::move(destination));
    there = co_await theirs.understood(look_around(theirs));
  }
  // Used three times: for the project's database, for kivo_platform and for the new postgres. That
  // way the connection details stay right after the owner is replaced.
  const std::string password = crypto::to_base64url(crypto::random_bytes(32));
  Stage stage;
  stage.project = (co_await manager.create({.name = "Rehearsal", .database_password = password})).id;
  const records::ConnectionDetails details = co_await manager.internal_connections(stage.project);
  co_await wake_services(details);
  stage.database = stage.above = local_database(*manager.installation(), details);
  stage.above.user = "kivo_platform";
  // Has to come before the demotion, since making a superuser takes one, and postgres may not be
  // one afterwards.
  co_await change(stage.database,
                  "CREATE ROLE kivo_platform SUPERUSER LOGIN PASSWORD " + sql::literal(password) + ";");
  std::string changes;
  {
    // This block only gathers text. Nothing it finds changes the stage until change() runs it all
    // below, as kivo_platform.
    const Reader ours = co_await Reader::open(import.source), theirs = co_await Reader::open(stage.database);
    changes = co_await bring_extensions(ours, theirs) + co_await bring_what_stays(ours);
  }
  if (!there.is_superuser) changes += demote_owner(there, password);
  // ALTER DATABASE can't change the locale provider, so the catalogue is written directly. The
  // collation version is cleared because the one recorded belongs to the former locale.
  if (there.locale)
    changes += "UPDATE pg_database SET datlocprovider='i',datlocale=" + sql::literal(*there.locale) +
               ",datcollversion=NULL WHERE datname='postgres';";
  if (!changes.empty()) co_await change(stage.above, changes);
  // Indexes on text still have the old order, and lookups through them could miss rows. REINDEX
  // DATABASE can't run within a transaction block, and a session opened before the update would go
  // on sorting the old way, so psql does it in a session of its own.
  if (there.locale)  // which now sorts otherwise
    co_await run_tool(import.tools, import.stage, stage.above, "psql", {"-c", "REINDEX DATABASE postgres"});
  co_return stage;
}

// So that rows find what they refer to. The review says elsewhere what can't move of it.
Task<> bring_accounts_and_buckets(const Import& import, const Reader& source, Database stage,
                                  Database above) {
  // outcome() turns a failure into a value, which is dropped here: accounts that can't be copied
  // don't end the rehearsal.
  co_await outcome(import.copy_accounts(stage));
  const std::string buckets = json::to_text(co_await read_buckets(source));
  // Takes just id and name, which is enough for rows to refer to, and ignores the other keys. It
  // runs as the superuser, whatever the owner may do in storage.
  co_await change(above, "INSERT INTO storage.buckets (id,name) SELECT id,name FROM json_to_recordset(" +
                             sql::literal(buckets) + ") AS b(id text,name text);");
}

// Gives the refusals.
Task<std::vector<std::string>> try_import(const Import& import, const Selection& selection, Database stage) {
  // The settings are moved out of the script, but its file is needed again below, to match what
  // the tool said with the statements it came from.
  Import::Script script = co_await import.write_script(selection);
  const std::string said =
      co_await try_scripts(import.tools, import.stage, stage, std::move(script.settings));
  co_return co_await blocking([&] { return explain_refusals(script.file, said); });
}

Task<std::vector<std::string>> try_statements(const Import& import, std::vector<std::string> statements,
                                              Database stage) {
  // The name is fixed, so a second call overwrites the first one's script. The calls have to
  // follow one another, as they do in rehearse().
  const std::filesystem::path script = import.stage / "statements.sql";
  co_await blocking([&] { files::atomic_write(script, write_entries(statements)); });
  const std::string said = co_await try_scripts(import.tools, import.stage, stage, {"--file", script});
  co_return co_await blocking([&] { return explain_refusals(script, said); });
}

// Tables of the platform on which the destination's owner can't make the policies and triggers that the
// project has there. Platforms let their owners do more than roles tell, so it is tried, and taken back at
// once.
Task<std::vector<std::string>> find_closed_tables(const Reader& source, Database destination) {
  // Triggers count if their function lies in one of the application's schemas, which leaves out
  // the platform's own. DISTINCT makes it one trial for each kind and table, however many policies
  // there are.
  const Json used = co_await source.ask(in_schemas(is_application(), R"(
      SELECT coalesce(json_agg(DISTINCT ARRAY[kind, place]), '[]')
      FROM (
        SELECT 'policies', format('%I.%I', schemaname, tablename) FROM pg_policies
        WHERE schemaname = 'auth'
          OR (schemaname, tablename) IN (('storage', 'objects'), ('storage', 'buckets'), ('realtime', 'messages'))
        UNION ALL
        SELECT 'triggers', format('%I.%I', n.nspname, relname)
        FROM pg_trigger JOIN pg_class c ON c.oid = tgrelid JOIN pg_namespace n ON n.oid = relnamespace
          JOIN pg_proc p ON p.oid = tgfoid JOIN schemas ON schemas.oid = pronamespace
        WHERE NOT tgisinternal AND n.nspname IN ('auth', 'storage', 'realtime')
      ) found(kind, place))"));
  std::vector<std::string> closed;
  for (const Json& one : used) {
    const std::string kind = one.at(0), place = one.at(1);
    // `place` has been quoted by format() already. The trigger uses a function built into
    // PostgreSQL, so the trial doesn't depend on functions of the project that haven't arrived.
    const std::string trial = kind == "policies"
                                  ? "CREATE POLICY kivo_trial ON " + place + " USING (false)"
                                  : "CREATE TRIGGER kivo_trial BEFORE UPDATE ON " + place +
                                        " FOR EACH ROW EXECUTE FUNCTION suppress_redundant_updates_trigger()";
    const auto failure = co_await outcome(change(destination, trial + "; ROLLBACK;"));
    // 42501 is PostgreSQL's code for insufficient privilege. Any other failure is passed over, so
    // a table that isn't there doesn't count as closed.
    if (failure && failure->message() == database_error(destination, "42501").message())
      closed.push_back("The project's own " + kind + " on " + place +
                       " can't be made by a hosted project's owner. Drop them here, then the rest can move");
  }
  co_return closed;
}

// Names what differs, or isn't there.
std::vector<std::string> compare_definitions(const Json& ours, const Json& theirs) {
  // Flattens the definitions of all schemas into one object. If two schemas gave the same name,
  // the later one would win.
  Json arrived = Json::object();
  for (const Json& schema : theirs) arrived.update(schema.at("definitions"));
  std::vector<std::string> names;
  for (const Json& schema : ours)
    for (const auto& [name, digest] : schema.at("definitions").items())
      if (arrived.value(name, Json()) != digest) names.push_back(name);
  return names;
}

}  // namespace

Task<Rehearsal> rehearse(std::shared_ptr<projects::Manager> manager, Import import, Selection selection,
                         Database destination) {
  const Reader source = co_await Reader::open(import.source);
  const Stage stage = co_await set_stage(*manager, import, destination);
  Rehearsal result;
  {
    // Has to come before the import: here the stage still stands for a new project, and afterwards
    // the source's rights would be mixed into it.
    const Reader theirs = co_await Reader::open(destination), untouched = co_await Reader::open(stage.above);
    result.rights = co_await find_platform_rights(source, untouched, theirs);
  }
  // Comes before the import, since rows with foreign keys to users or buckets are refused while
  // those are missing.
  if (selection.application_data)
    co_await bring_accounts_and_buckets(import, source, stage.database, stage.above);
  result.refused = co_await try_import(import, selection, stage.database);
  if (result.refused.empty()) {  // else much of this would fail for the same reasons
    // `statements` are run by the owner and `above` by the superuser. The permissions all go to
    // the owner; the loop below sorts the rest by their first word and keeps their order.
    std::vector<std::string> statements = co_await read_permissions(source), above;
    for (const auto& more : {result.rights.statements(), co_await read_customizations(source)})
      for (const std::string& statement : more)
        (statement.starts_with("CREATE ") ? above : statements).push_back(statement);
    // Runs before the owner's statements, so that those find what is created here.
    for (std::string& refusal : co_await try_statements(import, std::move(above), stage.above))
      result.refused.push_back(std::move(refusal));
    for (std::string& refusal : co_await try_statements(import, std::move(statements), stage.database))
      result.refused.push_back(std::move(refusal));
    // The superuser could make these policies and triggers on the stage, which says nothing about
    // the real owner. So this asks the destination itself.
    for (std::string& refusal : co_await find_closed_tables(source, destination))
      result.refused.push_back(std::move(refusal));
  }
  {
    // Done even if something was refused, and then the schemas are incomplete and `reworded` names
    // what is missing as well. list_warnings() therefore uses `reworded` only if nothing was
    // refused.
    const Reader arrived = co_await Reader::open(stage.above);
    result.schemas = co_await describe_schemas(arrived);
    result.reworded = compare_definitions(co_await describe_schemas(source), result.schemas);
    result.customizations = co_await read_customizations(arrived);
  }
  co_await manager->remove(stage.project);
  co_return result;
}

}  // namespace kivo::moves
