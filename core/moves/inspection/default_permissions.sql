-- Who may use what `postgres` will create, everywhere and in `schemas`, as the statements that bring it about, for the
-- roles that requests act as.
with kinds(kind, code) as (
  values ('TABLES', 'r'::"char"), ('SEQUENCES', 'S'), ('FUNCTIONS', 'f'), ('TYPES', 'T')
),
everywhere(kind, acl) as (
  select kind, coalesce((
    select defaclacl from pg_default_acl
    where defaclnamespace = 0 and defaclrole = 'postgres'::regrole and defaclobjtype = code), acldefault(code, 'postgres'::regrole))
  from kinds
),
clients(id, client) as (
  select 0::oid, 'PUBLIC' union all
  select oid, quote_ident(rolname) from pg_roles where rolname in ('anon', 'authenticated', 'service_role')
),
commands(schema, place, sql) as (
  select '', 0::bigint, format('REVOKE ALL ON %s FROM PUBLIC,anon,authenticated,service_role;', kind) from everywhere

  union all
  select '', place, format('GRANT %s ON %s TO %s%s;', privilege, kind, client,
    case when grantable then ' WITH GRANT OPTION' else '' end)
  from everywhere, aclexplode(acl) with ordinality a(grantor, grantee, privilege, grantable, place) join clients on id = grantee

  union all
  select nspname, 0, format('IN SCHEMA %I REVOKE ALL ON %s FROM PUBLIC,anon,authenticated,service_role;', nspname, kind)
  from schemas, kinds

  union all
  select nspname, place, format('IN SCHEMA %I GRANT %s ON %s TO %s%s;', nspname, privilege, kind, client,
    case when grantable then ' WITH GRANT OPTION' else '' end)
  from pg_default_acl join schemas n on n.oid = defaclnamespace join kinds on code = defaclobjtype,
    aclexplode(defaclacl) with ordinality a(grantor, grantee, privilege, grantable, place) join clients on id = grantee
  where defaclrole = 'postgres'::regrole
)
select coalesce(json_agg('ALTER DEFAULT PRIVILEGES FOR ROLE postgres ' || sql order by schema, place, sql), '[]') from commands
