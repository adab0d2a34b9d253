-- What is set and allowed beyond single objects, by the statement that does it, with a digest of what it sets. Left out
-- is what each project has from the start, and what postgres gives by default, as that moves along. The application's
-- schemas are `schemas`.
select coalesce(json_agg(json_build_array(label, md5(content)) order by label), '[]')
from (
  select format('ALTER %s SET %s', concat_ws(' IN ', 'ROLE ' || quote_ident(rolname), 'DATABASE ' || quote_ident(datname)),
    split_part(setting, '=', 1)), setting
  from pg_db_role_setting left join pg_roles r on r.oid = setrole left join pg_database d on d.oid = setdatabase,
    unnest(setconfig) setting
  where coalesce(datname, current_database()) = current_database() and coalesce(rolname, '') !~ '^voveraze_'
    and (r.oid is not null or setting not in ('pgrst.db_schemas=public', 'search_path="$user", public, extensions'))

  union all
  select format('ALTER DEFAULT PRIVILEGES FOR ROLE %I%s', pg_get_userbyid(defaclrole), ' IN SCHEMA ' || quote_ident(nspname)),
    defaclobjtype::text || defaclacl::text
  from pg_default_acl left join schemas s on s.oid = defaclnamespace
  where pg_get_userbyid(defaclrole) <> 'postgres' and (defaclnamespace = 0 or s.oid is not null)

  union all
  select 'Rights on ' || pg_describe_object(class, o.oid, part), acl::text
  from (
    select 'pg_class'::regclass, oid, 0, relacl, relnamespace from pg_class
    union all
    select 'pg_class', c.oid, attnum, attacl, relnamespace from pg_attribute join pg_class c on c.oid = attrelid
    union all
    select 'pg_proc', oid, 0, proacl, pronamespace from pg_proc
  ) o(class, oid, part, acl, namespace)
    left join pg_init_privs on (classoid, objoid, objsubid) = (class, o.oid, part)
  where acl is distinct from initprivs and namespace = 'pg_catalog'::regnamespace

  union all
  select format('ALTER SCHEMA public OWNER TO %I', pg_get_userbyid(nspowner)), '' from pg_namespace where nspname = 'public'
) found(label, content)
