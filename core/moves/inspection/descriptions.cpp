#include "core/moves/inspection/descriptions.h"

#include "common/async/blocking.h"
#include "common/error.h"
#include "common/file_metadata.h"
#include "common/sql.h"
#include "core/moves/inspection/names.h"

namespace kivo::moves {
namespace {

// Functions and types that came with an extension go with that.
std::string is_own(const std::string& catalog, const std::string& object,
                   const std::string& belongings = "'e'") {
  return "NOT EXISTS (SELECT 1 FROM pg_depend d WHERE d.classid='" + catalog +
         "'::regclass AND d.objid=" + object + " AND d.deptype IN (" + belongings + "))";
}

Task<std::vector<std::string>> ask_texts(const Reader& reader, std::string select, const char* refusal) {
  const Json answer = co_await reader.ask(std::move(select));
  co_return within(refusal, [&] { return record::from_json<std::vector<std::string>>(answer); });
}

std::string relations_of(const std::string& schema) {
  return "SELECT "
         "coalesce(json_agg(json_build_object('name',c.relname,'kind',c.relkind,'rls',c.relrowsecurity,'"
         "forceRls',c.relforcerowsecurity) ORDER BY c.relname),'[]'::json) FROM pg_class c JOIN pg_namespace "
         "n ON n.oid=c.relnamespace WHERE n.nspname=" +
         schema + " AND c.relkind IN ('r','p','v','m','S') AND " + is_own("pg_class", "c.oid");
}

// A digest of each definition, by a name for people: "constraint public.notes.notes_pkey".
std::string definitions_of(const std::string& schema) {
  const std::string tables = " JOIN pg_namespace n ON n.oid=c.relnamespace ",
                    here = " WHERE n.nspname=" + schema;
  return "SELECT coalesce(json_object_agg(name,md5(definition::text)),'{}'::json) FROM (SELECT "
         "format('column %I.%I.%I',n.nspname,c.relname,a.attname),json_build_array(row_number() OVER "
         "(PARTITION BY c.oid ORDER BY "
         "a.attnum),format_type(a.atttypid,a.atttypmod),a.attnotnull,a.attidentity,a.attgenerated,pg_get_"
         "expr(d.adbin,d.adrelid)) FROM pg_attribute a JOIN pg_class c ON c.oid=a.attrelid" +
         tables + "LEFT JOIN pg_attrdef d ON d.adrelid=c.oid AND d.adnum=a.attnum" + here +
         " AND a.attnum>0 AND NOT a.attisdropped AND c.relkind IN ('r','p','v','m') UNION ALL SELECT "
         "format('constraint "
         "%I.%I.%I',n.nspname,c.relname,k.conname),json_build_array(pg_get_constraintdef(k.oid),k."
         "convalidated) FROM pg_constraint k JOIN pg_class c ON c.oid=k.conrelid" +
         tables + here +
         " UNION ALL SELECT format('policy %I.%I.%I',schemaname,tablename,policyname),row_to_json(p) FROM "
         "pg_policies p WHERE schemaname=" +
         schema +
         " UNION ALL SELECT format('index %I.%I',schemaname,indexname),to_json(indexdef) FROM pg_indexes "
         "WHERE schemaname=" +
         schema +
         " UNION ALL SELECT format('view %I.%I',n.nspname,c.relname),to_json(pg_get_viewdef(c.oid)) FROM "
         "pg_class c" +
         tables + here +
         " AND c.relkind IN ('v','m') UNION ALL SELECT format('function "
         "%I.%I(%s)',n.nspname,p.proname,pg_get_function_identity_arguments(p.oid)),to_json(pg_get_"
         "functiondef(p.oid)) FROM pg_proc p JOIN pg_namespace n ON n.oid=p.pronamespace" +
         here + " AND p.prokind IN ('f','p') AND " + is_own("pg_proc", "p.oid") +
         ") objects(name,definition)";
}

// Who a request may act as. Others have no say in the project's API.
const std::string
    clients = "PUBLIC,anon,authenticated,service_role",
    is_client = "(a.grantee=0 OR pg_get_userbyid(a.grantee) IN ('anon','authenticated','service_role'))",
    grantee =
        "CASE WHEN a.grantee=0 THEN 'PUBLIC' ELSE quote_ident(pg_get_userbyid(a.grantee)) END,CASE WHEN "
        "a.is_grantable THEN ' WITH GRANT OPTION' ELSE '' END",
    // A dump lists them as they were given.
    in_order = "WITH ORDINALITY a(grantor,grantee,privilege_type,is_grantable,place)";

// Taking everything away from a table takes it from its columns, too: their grants come last. The functions
// that make values of a range go with that, and belong to the server's first user.
// `chosen` is a condition on the schema "n".
std::string object_permissions(const std::string& chosen) {
  const std::string relations =
      " FROM pg_class c JOIN pg_namespace n ON n.oid=c.relnamespace WHERE " + chosen;
  return "WITH objects(kind,name,acl) AS (SELECT "
         "'TABLE',format('%I.%I',n.nspname,c.relname),coalesce(c.relacl,acldefault('r',c.relowner))" +
         relations +
         " AND c.relkind IN ('r','p','v','m') UNION ALL SELECT "
         "'SEQUENCE',format('%I.%I',n.nspname,c.relname),coalesce(c.relacl,acldefault('S',c.relowner))" +
         relations +
         " AND c.relkind='S' UNION ALL SELECT CASE p.prokind WHEN 'p' THEN 'PROCEDURE' ELSE 'FUNCTION' "
         "END,format('%I.%I(%s)',n.nspname,p.proname,pg_get_function_identity_arguments(p.oid)),coalesce(p."
         "proacl,acldefault('f',p.proowner)) FROM pg_proc p JOIN pg_namespace n ON n.oid=p.pronamespace "
         "WHERE " +
         chosen + " AND " + is_own("pg_proc", "p.oid", "'e','i'") +
         " UNION ALL SELECT 'SCHEMA',quote_ident(n.nspname),coalesce(n.nspacl,acldefault('n',n.nspowner)) "
         "FROM pg_namespace n WHERE " +
         chosen +
         " UNION ALL SELECT "
         "'TYPE',format('%I.%I',n.nspname,t.typname),coalesce(t.typacl,acldefault('T',t.typowner)) FROM "
         "pg_type t JOIN pg_namespace n ON n.oid=t.typnamespace WHERE " +
         chosen + " AND t.typtype IN ('e','d','r') AND " + is_own("pg_type", "t.oid") +
         "),commands(kind,name,ordering,sql) AS (SELECT kind,name,0::bigint,format('REVOKE ALL ON %s %s "
         "FROM " +
         clients +
         ";',kind,name) FROM objects UNION ALL SELECT kind,name,a.place,format('GRANT %s ON %s %s TO "
         "%s%s;',a.privilege_type,kind,name," +
         grantee + ") FROM objects CROSS JOIN LATERAL aclexplode(acl) " + in_order + " WHERE " + is_client +
         " UNION ALL SELECT 'TABLE',format('%I.%I',n.nspname,c.relname),10000+a.place,format('GRANT %s (%I) "
         "ON TABLE %I.%I TO %s%s;',a.privilege_type,t.attname,n.nspname,c.relname," +
         grantee +
         ") FROM pg_attribute t JOIN pg_class c ON c.oid=t.attrelid JOIN pg_namespace n ON "
         "n.oid=c.relnamespace CROSS JOIN LATERAL aclexplode(t.attacl) " +
         in_order + " WHERE t.attacl IS NOT NULL AND NOT t.attisdropped AND " + chosen + " AND " + is_client +
         ") SELECT coalesce(json_agg(sql ORDER BY kind,name,ordering,sql),'[]'::json) FROM commands";
}

std::string default_permissions() {
  const std::string alter = "ALTER DEFAULT PRIVILEGES FOR ROLE postgres ";
  return "WITH global_acl(kind,code,acl) AS (SELECT kind,code,coalesce((SELECT defaclacl FROM pg_default_acl "
         "WHERE defaclnamespace=0 AND defaclrole='postgres'::regrole AND "
         "defaclobjtype=code::\"char\"),acldefault(code::\"char\",'postgres'::regrole)) FROM (VALUES "
         "('TABLES','r'),('SEQUENCES','S'),('FUNCTIONS','f'),('TYPES','T')) "
         "kinds(kind,code)),commands(nspname,ordering,sql) AS (SELECT ''::text,0::bigint,format('" +
         alter + "REVOKE ALL ON %s FROM " + clients +
         ";',kind) FROM global_acl UNION ALL SELECT '',a.place,format('" + alter +
         "GRANT %s ON %s TO %s%s;',a.privilege_type,kind," + grantee +
         ") FROM global_acl CROSS JOIN LATERAL aclexplode(acl) " + in_order + " WHERE " + is_client +
         " UNION ALL SELECT n.nspname::text,0,format('" + alter + "IN SCHEMA %I REVOKE ALL ON %s FROM " +
         clients +
         ";',n.nspname,kind) FROM pg_namespace n CROSS JOIN "
         "unnest(ARRAY['TABLES','SEQUENCES','FUNCTIONS','TYPES']) kind WHERE " +
         is_application() + " UNION ALL SELECT n.nspname::text,a.place,format('" + alter +
         "IN SCHEMA %I GRANT %s ON %s TO %s%s;',n.nspname,a.privilege_type,CASE d.defaclobjtype WHEN 'r' "
         "THEN 'TABLES' WHEN 'S' THEN 'SEQUENCES' WHEN 'f' THEN 'FUNCTIONS' ELSE 'TYPES' END," +
         grantee +
         ") FROM pg_default_acl d JOIN pg_namespace n ON n.oid=d.defaclnamespace CROSS JOIN LATERAL "
         "aclexplode(d.defaclacl) " +
         in_order + " WHERE pg_get_userbyid(d.defaclrole)='postgres' AND " + is_application() +
         " AND d.defaclobjtype IN ('r','S','f','T') AND " + is_client +
         ") SELECT coalesce(json_agg(sql ORDER BY nspname,ordering,sql),'[]'::json) FROM commands";
}

// The partitions that the platform adds for each day repeat what realtime.messages has; that isn't counted.
std::string managed_digests() {
  const std::string is_managed =
                        "n.nspname IN ('auth','storage','realtime','_realtime','voveraze_functions')",
                    messages = "to_regclass('realtime.messages')",
                    is_part = "c.oid IN (SELECT oid FROM realtime_parts)",
                    relations = " JOIN pg_namespace n ON n.oid=c.relnamespace ";
  return "WITH realtime_parts AS (SELECT c.oid FROM pg_class c JOIN pg_inherits i ON i.inhrelid=c.oid WHERE "
         "i.inhparent=" +
         messages +
         " AND c.relispartition AND c.relnamespace=to_regnamespace('realtime') AND "
         "c.relkind='r'),objects(name,digest) AS ("

         "SELECT format('column "
         "%I.%I.%I',n.nspname,c.relname,a.attname),md5(concat_ws('|',format_type(a.atttypid,a.atttypmod),a."
         "attnotnull,a.attidentity,a.attgenerated,pg_get_expr(d.adbin,d.adrelid))) FROM pg_attribute a JOIN "
         "pg_class c ON c.oid=a.attrelid" +
         relations + "LEFT JOIN pg_attrdef d ON d.adrelid=c.oid AND d.adnum=a.attnum WHERE " + is_managed +
         " AND a.attnum>0 AND NOT a.attisdropped AND c.relkind IN ('r','p','v','m') AND NOT (" + is_part +
         " AND EXISTS (SELECT 1 FROM pg_attribute pa LEFT JOIN pg_attrdef pd ON pd.adrelid=pa.attrelid AND "
         "pd.adnum=pa.attnum WHERE pa.attrelid=" +
         messages +
         " AND pa.attname=a.attname AND pa.attnum>0 AND NOT pa.attisdropped AND "
         "(pa.atttypid,pa.atttypmod,pa.attnotnull,pa.attidentity,pa.attgenerated,pa.attcollation)=(a."
         "atttypid,a.atttypmod,a.attnotnull,a.attidentity,a.attgenerated,a.attcollation) AND "
         "pg_get_expr(pd.adbin,pd.adrelid) IS NOT DISTINCT FROM pg_get_expr(d.adbin,d.adrelid)))"

         " UNION ALL SELECT format('function "
         "%I.%I(%s)',n.nspname,p.proname,pg_get_function_identity_arguments(p.oid)),md5(pg_get_functiondef(p."
         "oid)) FROM pg_proc p JOIN pg_namespace n ON n.oid=p.pronamespace WHERE " +
         is_managed +
         " AND p.prokind IN ('f','p')"

         " UNION ALL SELECT format('constraint "
         "%I.%I.%I',n.nspname,c.relname,k.conname),md5(pg_get_constraintdef(k.oid)) FROM pg_constraint k "
         "JOIN pg_class c ON c.oid=k.conrelid" +
         relations + "WHERE " + is_managed + " AND NOT (" + is_part +
         " AND EXISTS (SELECT 1 FROM pg_constraint parent WHERE parent.conrelid=" + messages +
         " AND parent.contype=k.contype AND (pg_get_constraintdef(parent.oid)=pg_get_constraintdef(k.oid) OR "
         "(parent.contype='c' AND parent.connoinherit=k.connoinherit AND "
         "pg_get_expr(parent.conbin,parent.conrelid)=pg_get_expr(k.conbin,k.conrelid) AND (k.convalidated OR "
         "NOT parent.convalidated)))))"

         " UNION ALL SELECT format('index %I.%I',n.nspname,c.relname),md5(pg_get_indexdef(c.oid)) FROM "
         "pg_index x JOIN pg_class c ON c.oid=x.indexrelid" +
         relations + "WHERE " + is_managed +
         " AND NOT EXISTS (SELECT 1 FROM pg_inherits i JOIN pg_index pi ON pi.indexrelid=i.inhparent WHERE "
         "i.inhrelid=c.oid AND x.indrelid IN (SELECT oid FROM realtime_parts) AND pi.indrelid=" +
         messages +
         ")"

         " UNION ALL SELECT format('trigger "
         "%I.%I.%I',n.nspname,c.relname,t.tgname),md5(pg_get_triggerdef(t.oid)) FROM pg_trigger t JOIN "
         "pg_class c ON c.oid=t.tgrelid" +
         relations +
         "JOIN pg_proc p ON p.oid=t.tgfoid JOIN pg_namespace pn ON pn.oid=p.pronamespace WHERE NOT "
         "t.tgisinternal AND " +
         is_managed + " AND NOT " + is_application("pn.nspname") +

         " UNION ALL SELECT format('policy "
         "%I.%I.%I',schemaname,tablename,policyname),md5(row_to_json(p)::text) FROM pg_policies p WHERE "
         "schemaname IN ('storage','realtime','_realtime','voveraze_functions') AND (schemaname,tablename) "
         "NOT IN (('storage','objects'),('storage','buckets'),('realtime','messages'))) SELECT "
         "coalesce(json_object_agg(name,digest),'{}'::json) FROM objects";
}

}  // namespace

std::string digest_of(const std::string& relation) {
  const auto half = [](const char* start) {
    return "coalesce(sum(('x'||substr(md5," + std::string(start) +
           ",16))::bit(64)::bigint::numeric),0)::text";
  };
  // "t" alone would be a column of that name. The offset keeps md5 from being computed for each half; written
  // as a number, it would keep PostgreSQL from using several processes.
  return "SELECT json_build_object('count',count(*),'digest1'," + half("1") + ",'digest2'," + half("17") +
         ") FROM (SELECT md5(row_to_json(t.*)::text) AS md5 FROM " + relation + " t OFFSET '0') digests";
}

Task<std::vector<std::string>> list_schemas(const Reader& reader) {
  const auto schemas = co_await ask_texts(
      reader,
      "SELECT coalesce(json_agg(nspname ORDER BY nspname),'[]'::json) FROM pg_namespace n WHERE " +
          is_application(),
      "Invalid schema inventory");
  if (schemas.size() > 100) throw Error("Migration supports at most 100 application schemas");
  for (const std::string& schema : schemas) identifier(schema);
  co_return schemas;
}

Task<Json> describe_schemas(const Reader& reader) {
  Json all = Json::array();
  for (const std::string& schema : co_await list_schemas(reader)) {
    const std::string name = sql::literal(schema);
    Json relations = co_await reader.ask(relations_of(name));
    Json definitions = co_await reader.ask(definitions_of(name));
    all.push_back(
        {{"schema", schema}, {"relations", std::move(relations)}, {"definitions", std::move(definitions)}});
  }
  co_return all;
}

Task<Json> digest_contents(const Reader& reader, Selection selection, bool as_moved) {
  const bool without_views =
      as_moved && selection.data_tables;  // they are filled from all rows, or not at all
  const Json relations = co_await reader.ask(
      "SELECT coalesce(json_agg(json_build_array(n.nspname,c.relname,c.relkind,c.relispopulated,(SELECT "
      "string_agg(quote_ident(attname),',' ORDER BY attnum) FROM pg_attribute WHERE attrelid=c.oid AND "
      "attnum>0 AND NOT attisdropped AND attgenerated='')) ORDER BY n.nspname,c.relname),'[]'::json) FROM "
      "pg_class c JOIN pg_namespace n ON n.oid=c.relnamespace WHERE c.relkind IN ('r','m','S') AND " +
      is_application() + " AND " + is_own("pg_class", "c.oid"));
  Json contents = Json::array();
  for (const Json& relation : relations) {
    const Table table = {relation.at(0), relation.at(1)};
    const std::string kind = relation.at(2), name = table.quoted();
    if (kind != "r" && !selection.application_data) continue;
    Json content;
    if (kind == "m") {
      content = relation.at(3) == true && !without_views;
    } else if (kind == "S") {
      content = co_await reader.ask("SELECT json_build_array(last_value,is_called) FROM " + name);
    } else if (as_moved && !selection.includes_table(table)) {
      content = {{"count", 0}, {"digest1", "0"}, {"digest2", "0"}};
    } else {
      const std::string columns = relation.at(4).is_null() ? "" : relation.at(4).get<std::string>() + " ";
      content = co_await reader.ask(digest_of("(SELECT " + columns + "FROM ONLY " + name + ")"),
                                    Reader::for_tables);
    }
    contents.push_back({name, std::move(content)});
  }
  co_return contents;
}

Task<std::vector<std::string>> read_permissions(const Reader& reader) {
  auto statements =
      co_await ask_texts(reader, object_permissions(is_application()), "Invalid privilege manifest");
  for (std::string& statement :
       co_await ask_texts(reader, default_permissions(), "Invalid default privilege manifest"))
    statements.push_back(std::move(statement));
  co_return statements;
}

Task<std::vector<std::string>> read_platform_permissions(const Reader& reader) {
  co_return co_await ask_texts(reader, object_permissions("n.nspname IN ('auth','storage','realtime')"),
                               "Invalid privilege manifest");
}

Task<std::vector<std::string>> read_customizations(const Reader& reader) {
  const std::tuple<std::string, const char*> queries[] = {
      {"SELECT coalesce(json_agg(pg_get_triggerdef(t.oid)||';' ORDER BY "
       "n.nspname,c.relname,t.tgname),'[]'::json) FROM pg_trigger t JOIN pg_class c ON c.oid=t.tgrelid JOIN "
       "pg_namespace n ON n.oid=c.relnamespace JOIN pg_proc p ON p.oid=t.tgfoid JOIN pg_namespace pn ON "
       "pn.oid=p.pronamespace WHERE NOT t.tgisinternal AND n.nspname IN ('auth','storage','realtime') AND " +
           is_application("pn.nspname"),
       "Invalid trigger inventory"},
      {"SELECT coalesce(json_agg(format('CREATE POLICY %I ON %I.%I AS %s FOR %s TO "
       "%s%s%s;',policyname,schemaname,tablename,permissive,cmd,(SELECT string_agg(quote_ident(role),',') "
       "FROM unnest(roles) AS role),CASE WHEN qual IS NULL THEN '' ELSE ' USING ('||qual||')' END,CASE WHEN "
       "with_check IS NULL THEN '' ELSE ' WITH CHECK ('||with_check||')' END) ORDER BY "
       "schemaname,tablename,policyname),'[]'::json) FROM pg_policies WHERE schemaname='auth' OR "
       "(schemaname,tablename) IN (('storage','objects'),('storage','buckets'),('realtime','messages'))",
       "Invalid policy inventory"},
      // As they were added: a partitioned table also stands for partitions to come.
      {"SELECT coalesce(json_agg(format('ALTER PUBLICATION voveraze_realtime ADD %s;',added) ORDER BY added "
       "COLLATE \"C\"),'[]'::json) FROM (SELECT format('TABLE ONLY %I.%I',n.nspname,c.relname) FROM "
       "pg_publication_rel r JOIN pg_publication p ON p.oid=r.prpubid JOIN pg_class c ON c.oid=r.prrelid "
       "JOIN pg_namespace n ON n.oid=c.relnamespace WHERE p.pubname='voveraze_realtime' AND " +
           is_application() +
           " UNION ALL SELECT format('TABLES IN SCHEMA %I',n.nspname) FROM pg_publication_namespace s JOIN "
           "pg_publication p ON p.oid=s.pnpubid JOIN pg_namespace n ON n.oid=s.pnnspid WHERE "
           "p.pubname='voveraze_realtime' AND " +
           is_application() + ") t(added)",
       "Invalid publication inventory"},
  };
  std::vector<std::string> statements;
  for (const auto& [query, refusal] : queries)
    for (std::string& statement : co_await ask_texts(reader, query, refusal))
      statements.push_back(std::move(statement));
  co_return statements;
}

Task<Json> digest_managed_schemas(const Reader& reader) {
  const Json digests = co_await reader.ask(managed_digests());
  if (!digests.is_object()) throw Error("Invalid managed schema inventory");
  co_return digests;
}

// Servers sort texts as their language does. To compare lists, these are sorted by their bytes.
Task<std::vector<Object>> read_objects(const Reader& reader) {
  Json answer = co_await reader.ask(
      "SELECT coalesce(json_agg(json_build_object('bucket',bucket_id,'name',name,'size',coalesce(" +
      std::string(file_size) +
      ",0),'ownerId',coalesce(nullif(owner_id,''),owner::text),'contentType',coalesce(nullif(metadata->>'"
      "mimetype',''),'application/octet-stream'),'cacheControl',regexp_replace(coalesce(nullif(metadata->>'"
      "cacheControl',''),'max-age=3600'),'^([0-9]+)$','max-age=\\1'),'userMetadata',left(coalesce(nullif("
      "user_metadata,'null'::jsonb),'{}'::jsonb)::text," +
      std::to_string(largest_file_metadata + 1) +
      ")) ORDER BY bucket_id COLLATE \"C\",name COLLATE \"C\"),'[]'::json) FROM storage.objects");
  if (answer.size() > 100'000) throw Error("At most 100,000 Storage objects are supported per migration");
  co_return co_await blocking([&] {  // so many take their time
    const Json list = std::move(answer);
    return within("Invalid object inventory", [&] { return record::from_json<std::vector<Object>>(list); });
  });
}

Task<Json> read_buckets(const Reader& reader) {
  const Json buckets = co_await reader.ask(
      "SELECT "
      "coalesce(json_agg(json_build_object('id',id,'name',name,'public',public,'file_size_limit',file_size_"
      "limit,'allowed_mime_types',allowed_mime_types) ORDER BY id COLLATE \"C\"),'[]'::json) FROM "
      "storage.buckets");
  if (!buckets.is_array()) throw Error("Invalid bucket inventory");
  co_return buckets;
}

}  // namespace kivo::moves
