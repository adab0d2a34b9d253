-- Who may do what in `schemas`, as the statements that bring it about, for the roles that requests act as. Others have
-- no say in the project's API.
with objects(kind, name, acl) as (
  select 'TABLE', format('%I.%I', nspname, relname), coalesce(relacl, acldefault('r', relowner))
  from pg_class join schemas n on n.oid = relnamespace where relkind in ('r', 'p', 'v', 'm')

  union all
  select 'SEQUENCE', format('%I.%I', nspname, relname), coalesce(relacl, acldefault('S', relowner))
  from pg_class join schemas n on n.oid = relnamespace where relkind = 'S'

  -- The functions that make values of a range go with that, and belong to the server's first user.
  union all
  select case prokind when 'p' then 'PROCEDURE' else 'FUNCTION' end,
    format('%I.%I(%s)', nspname, proname, pg_get_function_identity_arguments(p.oid)), coalesce(proacl, acldefault('f', proowner))
  from pg_proc p join schemas n on n.oid = pronamespace
  where not exists (select from pg_depend where classid = 'pg_proc'::regclass and objid = p.oid and deptype in ('e', 'i'))

  union all
  select 'SCHEMA', quote_ident(nspname), coalesce(nspacl, acldefault('n', nspowner)) from schemas

  union all
  select 'TYPE', format('%I.%I', nspname, typname), coalesce(typacl, acldefault('T', typowner))
  from pg_type t join schemas n on n.oid = typnamespace
  where typtype in ('e', 'd', 'r')
    and not exists (select from pg_depend where classid = 'pg_type'::regclass and objid = t.oid and deptype = 'e')
),
clients(id, client) as (
  select 0::oid, 'PUBLIC' union all
  select oid, quote_ident(rolname) from pg_roles where rolname in ('anon', 'authenticated', 'service_role')
),
commands(kind, name, place, sql) as (
  select kind, name, 0::bigint, format('REVOKE ALL ON %s %s FROM PUBLIC,anon,authenticated,service_role;', kind, name)
  from objects

  -- A dump lists them as they were given.
  union all
  select kind, name, place, format('GRANT %s ON %s %s TO %s%s;', privilege, kind, name, client,
    case when grantable then ' WITH GRANT OPTION' else '' end)
  from objects, aclexplode(acl) with ordinality a(grantor, grantee, privilege, grantable, place) join clients on id = grantee

  -- Taking everything away from a table takes it from its columns, too: their grants come last.
  union all
  select 'TABLE', format('%I.%I', nspname, relname), 10000 + place, format('GRANT %s (%I) ON TABLE %I.%I TO %s%s;',
    privilege, attname, nspname, relname, client, case when grantable then ' WITH GRANT OPTION' else '' end)
  from pg_attribute join pg_class c on c.oid = attrelid join schemas n on n.oid = relnamespace,
    aclexplode(attacl) with ordinality a(grantor, grantee, privilege, grantable, place) join clients on id = grantee
  where not attisdropped
)
select coalesce(json_agg(sql order by kind, name, place, sql), '[]') from commands
