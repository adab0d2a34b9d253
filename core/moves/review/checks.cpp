#include "core/moves/review/checks.h"

#include <algorithm>

#include "common/error.h"
#include "common/sql.h"
#include "core/hosted/management.h"
#include "core/moves/inspection/names.h"

namespace kivo::moves {
namespace {

// Each query lists texts, which stand in the middle of a sentence.
struct Question {
  const char* before;
  std::string select;
  const char* after;
};

const std::string relations = " FROM pg_class c JOIN pg_namespace n ON n.oid=c.relnamespace WHERE ";

// What no dump of the application's schemas has, or no hosted project takes.
std::string list_left_out() {
  const std::pair<std::string, const char*> kinds[] = {
      {"format('Foreign server %I',srvname) FROM pg_foreign_server",
       "is out of reach for a hosted project. Drop it here and make it there by hand"},
      {"format('Foreign-data wrapper %I',fdwname) FROM pg_foreign_data_wrapper w WHERE NOT EXISTS(SELECT 1 "
       "FROM pg_depend d WHERE d.classid='pg_foreign_data_wrapper'::regclass AND d.objid=w.oid AND "
       "d.deptype='e')",
       "takes a superuser, which hosted projects don't have. Drop it"},
      {"format('Event trigger %I',evtname) FROM pg_event_trigger WHERE pg_get_userbyid(evtowner)='postgres'",
       "takes a superuser, which hosted projects don't have. Drop it"},
      {"format('Large object %s',oid) FROM pg_largeobject_metadata",
       "doesn't move. Keep its content in a column of type bytea or in a file, and remove it with lo_unlink"},
      {"format('%I.%I',n.nspname,c.relname)" + relations +
           "n.nspname IN ('auth','storage','realtime') AND pg_get_userbyid(c.relowner)='postgres'",
       "lies in a schema of the platform's. Move it into one of your own"},
      {"format('Trigger %I on %s',t.tgname,t.tgrelid::regclass) FROM pg_trigger t JOIN pg_class c ON "
       "c.oid=t.tgrelid JOIN pg_namespace n ON n.oid=c.relnamespace WHERE t.tgenabled<>'O' AND NOT "
       "t.tgisinternal AND n.nspname IN ('auth','storage','realtime')",
       "would arrive switched on as usual. Drop it, or use ALTER TABLE ... ENABLE TRIGGER"},
      {"format('Publication %I of %s',p.pubname,r.prrelid::regclass) FROM pg_publication_rel r JOIN "
       "pg_publication p ON p.oid=r.prpubid WHERE (prqual IS NOT NULL OR prattrs IS NOT NULL) AND "
       "p.pubname='voveraze_realtime'",
       "chooses rows or columns, which doesn't move. Publish the whole table"},
      {"format('Publication %I',pubname) FROM pg_publication WHERE puballtables AND "
       "pubname='voveraze_realtime'",
       "has all tables, which doesn't move. Name the tables"},
      {"format('Cast from %s to %s',format_type(castsource,NULL),format_type(casttarget,NULL)) FROM pg_cast "
       "c WHERE oid>=16384 AND NOT EXISTS(SELECT 1 FROM pg_depend d WHERE d.classid='pg_cast'::regclass AND "
       "d.objid=c.oid AND d.deptype IN ('e','i'))",
       "lies in no schema and doesn't move. Drop it here and make it there by hand"},
      {"format('Transform for %s in language %I',format_type(trftype,NULL),lanname) FROM pg_transform t JOIN "
       "pg_language l ON l.oid=trflang WHERE t.oid>=16384 AND NOT EXISTS(SELECT 1 FROM pg_depend d WHERE "
       "d.classid='pg_transform'::regclass AND d.objid=t.oid AND d.deptype='e')",
       "lies in no schema and doesn't move. Drop it here and make it there by hand"},
      {"format('Access method %I',amname) FROM pg_am a WHERE oid>=16384 AND NOT EXISTS(SELECT 1 FROM "
       "pg_depend d WHERE d.classid='pg_am'::regclass AND d.objid=a.oid AND d.deptype='e')",
       "takes a superuser, which hosted projects don't have. Drop it"},
      {"format('Subscription %I',subname) FROM pg_subscription",
       "doesn't move. Drop it here and make it there by hand"},
      {"'The record of migrations (schema voveraze_migrations)' WHERE EXISTS(SELECT 1" + relations +
           "n.nspname='voveraze_migrations')",
       "doesn't move. Your tables don't need it: remove it with DROP SCHEMA voveraze_migrations CASCADE. "
       "From then on this project can have no branches, and those that it has can't be merged"},
      {"format('Table %I.%I, which inherits from %s,',n.nspname,c.relname,i.inhparent::regclass) FROM "
       "pg_inherits i JOIN pg_class c ON c.oid=i.inhrelid JOIN pg_namespace n ON n.oid=c.relnamespace WHERE "
       "NOT c.relispartition AND c.relkind='r' AND " +
           is_application(),
       "can't be moved as such. Cut it off with ALTER TABLE ... NO INHERIT, or make partitions"},
  };
  std::string all;
  for (const auto& [objects, reason] : kinds) {
    const std::size_t end = objects.find(objects.starts_with('\'') ? " WHERE " : " FROM ");
    all += (all.empty() ? "" : " UNION ALL ") + ("SELECT " + objects.substr(0, end)) + "||' '||" +
           sql::literal(reason) + objects.substr(end);
  }
  return "SELECT coalesce(json_agg(object),'[]'::json) FROM (" + all + ") t(object)";
}

std::vector<Question> questions() {
  const std::string application = is_application();
  return {
      {"",
       "SELECT coalesce(json_agg(object),'[]'::json) FROM (SELECT format('%I.%I (owner "
       "%I)',n.nspname,c.relname,pg_get_userbyid(c.relowner)) AS object" +
           relations + application +
           " AND pg_get_userbyid(c.relowner) NOT IN ('postgres','pg_database_owner') UNION ALL SELECT "
           "format('%I.%I (function owner %I)',n.nspname,p.proname,pg_get_userbyid(p.proowner)) FROM pg_proc "
           "p JOIN pg_namespace n ON n.oid=p.pronamespace WHERE " +
           application +
           " AND pg_get_userbyid(p.proowner)<>'postgres' AND NOT EXISTS(SELECT 1 FROM pg_depend d WHERE "
           "d.classid='pg_proc'::regclass AND d.objid=p.oid AND d.deptype='e')) t",
       " doesn't move, as postgres has to own it. Give it to postgres with ALTER ... OWNER TO"},
      {"", list_left_out(), ""},
      // The hosted project has this schema in any case.
      {"",
       "SELECT CASE WHEN to_regnamespace('public') IS NULL THEN '[\"Schema public\"]'::json ELSE '[]'::json "
       "END",
       " is missing. Hosted projects always have it: create it, with CREATE SCHEMA public."},
      {"Database role ",
       // Our own role for readers is left out as long as it is what we made it.
       "SELECT coalesce(json_agg(rolname ORDER BY rolname),'[]'::json) FROM pg_roles r WHERE rolname NOT IN "
       "('postgres','anon','authenticated','service_role','authenticator','dashboard_user','voveraze_admin','"
       "voveraze_auth_admin','voveraze_storage_admin','voveraze_realtime_admin','voveraze_replication_admin',"
       "'voveraze_read_only_user','pgbouncer') AND rolname !~ '^pg_' AND NOT (rolname='kivo_mcp_reader' AND "
       "rolcanlogin AND NOT rolsuper AND NOT rolcreatedb AND NOT rolcreaterole AND NOT rolreplication AND "
       "rolinherit AND rolbypassrls AND EXISTS (SELECT 1 FROM pg_auth_members m WHERE m.member=r.oid AND "
       "m.roleid='pg_read_all_data'::regrole AND NOT m.admin_option AND m.inherit_option AND NOT "
       "m.set_option) AND NOT EXISTS (SELECT 1 FROM pg_auth_members m WHERE (m.member=r.oid AND "
       "m.roleid<>'pg_read_all_data'::regrole) OR m.roleid=r.oid) AND NOT EXISTS (SELECT 1 FROM pg_shdepend "
       "d WHERE d.refclassid='pg_authid'::regclass AND d.refobjid=r.oid AND d.deptype IN ('o','a','i','r')))",
       " doesn't move. Drop it here and make it there by hand"},
      {"Publication ",
       "SELECT coalesce(json_agg(pubname ORDER BY pubname),'[]'::json) FROM pg_publication p WHERE "
       "pubname<>'voveraze_realtime' AND NOT (pubname='voveraze_realtime_messages_publication' AND NOT "
       "puballtables AND pubinsert AND pubupdate AND pubdelete AND pubtruncate AND NOT pubviaroot AND "
       "pg_get_userbyid(pubowner) IN ('voveraze_realtime_admin','voveraze_admin') AND EXISTS (SELECT 1 FROM "
       "pg_publication_rel r WHERE r.prpubid=p.oid AND r.prrelid=to_regclass('realtime.messages')) AND NOT "
       "EXISTS (SELECT 1 FROM pg_publication_rel r WHERE r.prpubid=p.oid AND "
       "(r.prrelid<>to_regclass('realtime.messages') OR r.prattrs IS NOT NULL OR (r.prqual IS NOT NULL AND "
       "pg_get_expr(r.prqual,r.prrelid)<>'(NOT skip_broadcast)'))) AND NOT EXISTS (SELECT 1 FROM "
       "pg_publication_namespace n WHERE n.pnpubid=p.oid))",
       " doesn't move. Drop it here and make it there by hand"},
  };
}

}  // namespace

Task<> check_managed_schemas(const Reader& source, const Json& baseline, Inventory& inventory) {
  const Json digests = co_await digest_managed_schemas(source);
  if (digests == baseline) co_return;
  inventory.unsupported.push_back(
      "The platform's own schemas aren't as managed-schema.json has them. If you've changed nothing there "
      "yourself, the services are newer than that file: write it anew with build/managed-schema");
  for (const auto& [name, digest] : digests.items())
    if (baseline.value(name, Json()) != digest)
      inventory.unsupported.push_back("Unqualified managed-schema customization: " + name);
  for (const auto& [name, digest] : baseline.items())
    if (!digests.contains(name))
      inventory.unsupported.push_back("Missing managed-schema baseline object: " + name);
}

Task<> check_features(const Reader& source, Inventory& inventory) {
  for (const Question& question : questions()) {
    const Json found = co_await source.ask(question.select);
    for (const std::string& name : record::from_json<std::vector<std::string>>(found))
      inventory.unsupported.push_back(question.before + name + question.after);
  }
}

Task<> check_files(const Reader& source, const Selection& selection, Inventory& inventory) {
  // Whether a query lists a bucket that is taken along.
  const auto concerned = [&](const Json& buckets) {
    return std::ranges::any_of(buckets, [&](const Json& id) {
      return id.is_string() && selection.includes_bucket(id.get<std::string>());
    });
  };
  if (selection.buckets) {
    const Json special = co_await source.ask(
        "SELECT coalesce(json_agg(id ORDER BY id),'[]'::json) FROM storage.buckets b WHERE "
        "coalesce(nullif(owner_id,''),owner::text) IS NOT NULL OR "
        "coalesce(to_jsonb(b)->>'type','STANDARD')<>'STANDARD' OR "
        "coalesce(to_jsonb(b)->>'avif_autodetection','false')<>'false' OR "
        "(to_jsonb(b)->'lifecycle_configuration') NOT IN ('null'::jsonb,'{}'::jsonb) OR "
        "lower(coalesce(to_jsonb(b)->>'versioning_status','disabled'))<>'disabled'");
    for (const std::string& id : record::from_json<std::vector<std::string>>(special))
      if (selection.includes_bucket(id))
        inventory.unsupported.push_back(
            "Bucket " + id + " has ownership or advanced settings that require a dedicated adapter");
  }
  if (!selection.files) co_return;
  const Json orphaned = co_await source.ask(
      "SELECT coalesce(json_agg(DISTINCT bucket_id),'[]'::json) FROM storage.objects o WHERE "
      "coalesce(nullif(o.owner_id,''),o.owner::text) IS NOT NULL AND NOT EXISTS(SELECT 1 FROM auth.users u "
      "WHERE u.id::text=coalesce(nullif(o.owner_id,''),o.owner::text))");
  if (concerned(orphaned))
    inventory.unsupported.push_back(
        "Some selected files belong to users missing from local Auth. Restore those users before copying the "
        "files.");
  const Json empty = co_await source.ask(
      "SELECT coalesce(json_agg(json_build_array(bucket_id,name)),'[]'::json) FROM storage.objects WHERE " +
      std::string(file_size) + " IS NULL");
  for (const Json& object : empty) {
    const std::string bucket = object.at(0), name = object.at(1);
    if (selection.includes_bucket(bucket))
      inventory.unsupported.push_back("Storage object " + bucket + "/" + name +
                                      " cannot be copied: it has a row, but no file");
  }
}

}  // namespace kivo::moves
