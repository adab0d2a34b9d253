-- What a project's database holds that is risky or slow: a row for each finding, with the lint's name, a sentence,
-- and the names of what was found. `lint_buckets` in advice.cpp has one more.
with
system_schemas(name) as (
  values ('_timescaledb_cache'), ('_timescaledb_catalog'), ('_timescaledb_config'), ('_timescaledb_internal'),
    ('auth'), ('cron'), ('extensions'), ('graphql'), ('graphql_public'), ('information_schema'), ('net'), ('pgmq'),
    ('pgroonga'), ('pgsodium'), ('pgsodium_masks'), ('pgtle'), ('pgbouncer'), ('pg_catalog'), ('realtime'),
    ('repack'), ('storage'), ('voveraze_functions'), ('voveraze_migrations'), ('tiger'), ('topology'), ('vault')
),
-- What the REST service shows: public, unless the database says otherwise.
exposed_schemas(name) as (
  select trim(each) from string_to_table(
    coalesce(nullif(current_setting('pgrst.db_schemas', true), ''), 'public'), ',') each
),
extension_members as materialized (
  select classid, objid from pg_depend where deptype = 'e'
),
relations as materialized (
  select c.oid, n.nspname as schema, c.relname as name, c.relkind as kind, c.relrowsecurity as protected,
    n.nspname in (select name from exposed_schemas) as exposed,
    n.nspname not in (select name from system_schemas)
      and not exists (select from extension_members m where m.classid = 'pg_class'::regclass and m.objid = c.oid) as own,
    exists (select from pg_roles r where r.rolname in ('anon', 'authenticated')
            and has_table_privilege(r.oid, c.oid, 'select')) as readable,
    exists (select from unnest(c.reloptions) o where o ~* '^security_invoker=(true|on|yes|1)$') as by_invoker,
    jsonb_build_object('schema', n.nspname, 'name', c.relname, 'type',
      case c.relkind when 'v' then 'view' when 'm' then 'materialized view' when 'f' then 'foreign table'
        else 'table' end) as metadata
  from pg_class c join pg_namespace n on n.oid = c.relnamespace
  where c.relkind in ('r', 'p', 'v', 'm', 'f')
),
tables as (select * from relations where kind in ('r', 'p')),
policies as materialized (
  select t.*, p.polname as policy, p.polcmd as command, p.polpermissive as permissive, p.polroles as roles,
    pg_get_expr(p.polqual, p.polrelid) as using_text, pg_get_expr(p.polwithcheck, p.polrelid) as check_text,
    t.metadata || jsonb_build_object('policy', p.polname) as policy_metadata
  from pg_policy p join tables t on t.oid = p.polrelid
),
functions as materialized (
  select p.oid, n.nspname as schema, p.proname as name, p.prosecdef as as_owner, p.proconfig as settings,
    n.nspname in (select name from exposed_schemas) as exposed,
    jsonb_build_object('schema', n.nspname, 'name', p.proname, 'type', 'function',
      'arguments', pg_get_function_identity_arguments(p.oid)) as metadata
  from pg_proc p join pg_namespace n on n.oid = p.pronamespace
  where p.prokind <> 'a' and n.nspname not in (select name from system_schemas)
    and not exists (select from extension_members m where m.classid = 'pg_proc'::regclass and m.objid = p.oid)
),
api_roles as (select oid, rolname as name from pg_roles where rolname in ('anon', 'authenticated'))

select 'unindexed_foreign_keys' as name,
  format('Table `%s.%s` has a foreign key `%s` without a covering index. This can lead to suboptimal query performance.',
    t.schema, t.name, k.conname) as detail,
  t.metadata || jsonb_build_object('fkey_name', k.conname, 'fkey_columns', k.conkey) as metadata
from pg_constraint k join tables t on t.oid = k.conrelid
where k.contype = 'f'
  and t.schema not in ('pg_catalog', 'information_schema', 'auth', 'storage', 'vault', 'extensions')
  and not exists (select from extension_members m where m.classid = 'pg_class'::regclass and m.objid = t.oid)
  and not exists (
    select from pg_index i
    where i.indrelid = k.conrelid and i.indisvalid
      and (i.indkey::int2[])[0:cardinality(k.conkey) - 1] @> k.conkey
      and (i.indkey::int2[])[0:cardinality(k.conkey) - 1] <@ k.conkey)

union all
select distinct 'auth_users_exposed',
  format('`%s.%s` shows data of auth.users to everybody who may use the API.', r.schema, r.name), r.metadata
from relations r join pg_rewrite w on w.ev_class = r.oid
  join pg_depend d on d.classid = 'pg_rewrite'::regclass and d.objid = w.oid
  join relations users on users.oid = d.refobjid and d.refclassid = 'pg_class'::regclass
where r.kind in ('v', 'm') and r.exposed and r.readable and r.own
  and users.schema = 'auth' and users.name = 'users' and (not r.by_invoker or not users.protected)

union all
select 'auth_rls_initplan',
  format('Policy `%s` of table `%s.%s` asks who the user is again for every row.', policy, schema, name), policy_metadata
from policies
where protected and (own or schema = 'realtime')
  and regexp_replace(concat_ws(' ', using_text, check_text),
        '\mselect\s*\(*\s*(auth\.(uid|jwt|role|email)\(\)|current_setting\()', '', 'gi')
      ~* '(auth\.(uid|jwt|role|email)\(\)|\mcurrent_setting\()'

union all
select 'no_primary_key', format('Table `%s.%s` has no primary key.', schema, name), metadata
from tables t
where own and kind = 'r' and not exists (select from pg_index i where i.indrelid = t.oid and i.indisprimary)

union all
select 'unused_index', format('Index `%s` of table `%s.%s` has never been used.', s.indexrelname, t.schema, t.name),
  t.metadata || jsonb_build_object('index', s.indexrelname)
from pg_stat_all_indexes s join tables t on t.oid = s.relid join pg_index i on i.indexrelid = s.indexrelid
where t.own and s.idx_scan = 0 and not i.indisunique and not i.indisprimary and not i.indisexclusion

union all
select 'multiple_permissive_policies',
  format('Table `%s.%s` has several permissive policies for the role `%s` and %s: %s.', p.schema, p.name, r.rolname,
    action, string_agg(format('`%s`', p.policy), ', ' order by p.policy)),
  p.metadata || jsonb_build_object('role', r.rolname, 'action', action)
from policies p
  join pg_roles r on (r.oid = any (p.roles) or 0 = any (p.roles)) and not r.rolbypassrls
    and r.rolname !~ '^pg_' and r.rolname !~ '^voveraze.*admin$'
  join (values ('r', 'SELECT'), ('a', 'INSERT'), ('w', 'UPDATE'), ('d', 'DELETE')) a(command, action)
    on p.command::text in (a.command, '*')
where p.own and p.permissive
group by p.schema, p.name, p.metadata, r.rolname, action
having count(*) > 1

union all
select 'policy_exists_rls_disabled',
  format('Table `%s.%s` has policies, but row level security is off, so they do nothing.', schema, name), metadata
from tables t where own and not protected and exists (select from pg_policy p where p.polrelid = t.oid)

union all
select 'rls_enabled_no_policy',
  format('Table `%s.%s` has row level security on and no policy, so the API shows nothing of it.', schema, name), metadata
from tables t where own and protected and not exists (select from pg_policy p where p.polrelid = t.oid)

union all
select 'duplicate_index',
  format('`%s.%s` has equal indexes: %s.', r.schema, r.name, string_agg(format('`%s`', x.relname), ', ' order by x.relname)),
  r.metadata || jsonb_build_object('indexes', jsonb_agg(x.relname order by x.relname))
from pg_index i join pg_class x on x.oid = i.indexrelid join relations r on r.oid = i.indrelid
where r.own and r.kind in ('r', 'p', 'm')
group by r.schema, r.name, r.metadata,
  replace(pg_get_indexdef(i.indexrelid), format(' INDEX %I ON ', x.relname), ' INDEX ON ')
having count(*) > 1

union all
select 'security_definer_view',
  format('View `%s.%s` shows what its owner may see, not what its reader may.', schema, name), metadata
from relations where kind = 'v' and own and exposed and readable and not by_invoker

union all
select 'function_search_path_mutable',
  format('Function `%s.%s` finds other names depending on who calls it.', schema, name), metadata
from functions where not exists (select from unnest(settings) s where s like 'search\_path=%')

union all
select 'rls_disabled_in_public',
  format('Table `%s.%s` is open to everybody who may use the API: row level security is off.', schema, name), metadata
from tables where own and exposed and readable and not protected

union all
select 'extension_in_public', format('Extension `%s` lies in the schema public.', e.extname),
  jsonb_build_object('name', e.extname, 'type', 'extension')
from pg_extension e join pg_namespace n on n.oid = e.extnamespace
where n.nspname = 'public' and e.extname <> 'plpgsql'

union all
select 'rls_references_user_metadata',
  format('Policy `%s` of table `%s.%s` trusts user_metadata, which users write themselves.', policy, schema, name),
  policy_metadata
from policies
where own and concat_ws(' ', using_text, check_text)
  ~* '(auth\.jwt\(\)|current_setting\(''request\.jwt\.claims'').*user_metadata'

union all
select 'materialized_view_in_api',
  format('Everybody who may use the API reads the materialized view `%s.%s` whole.', schema, name), metadata
from relations where kind = 'm' and own and exposed and readable

union all
select 'foreign_table_in_api',
  format('Everybody who may use the API reads the foreign table `%s.%s` whole.', schema, name), metadata
from relations where kind = 'f' and own and exposed and readable

union all
select 'unsupported_reg_types',
  format('Column `%s` of table `%s.%s` has the type %s, which upgrades of the database can’t take along.', a.attname,
    t.schema, t.name, y.typname),
  t.metadata || jsonb_build_object('column', a.attname)
from pg_attribute a join tables t on t.oid = a.attrelid join pg_type y on y.oid = a.atttypid
where a.attnum > 0 and not a.attisdropped and t.schema not in ('pg_catalog', 'information_schema', 'pgsodium')
  and y.typname in ('regcollation', 'regconfig', 'regdictionary', 'regnamespace', 'regoper', 'regoperator', 'regproc',
    'regprocedure')

union all
select 'insecure_queue_exposed_in_api',
  format('Everybody who may use the API reads the queue `%s.%s`.', schema, name), metadata
from tables
where schema = 'pgmq' and name like 'q\_%' and readable and not protected
  and exists (select from exposed_schemas e where e.name = 'pgmq_public')

union all
select 'table_bloat',
  format('Table `%s.%s` takes about %s times the room that its rows need.', schema, name, ratio),
  metadata || jsonb_build_object('wasted_bytes', wasted)
from (
  select t.schema, t.name, t.metadata, round(c.relpages / needed, 1) as ratio, ((c.relpages - needed) * 8192)::int8 as wasted
  from tables t join pg_class c on c.oid = t.oid
    cross join lateral (
      select greatest(1, ceil(c.reltuples * (28 + coalesce(sum((1 - s.null_frac) * s.avg_width), 0)) / 8168))::numeric as needed
      from pg_stats s where s.schemaname = t.schema and s.tablename = t.name) estimate
  where t.own and t.kind = 'r' and c.reltuples >= 0
) sizes
where ratio > 70 and wasted > 20 * 1024 * 1024

union all
select 'fkey_to_auth_unique',
  format('Foreign key `%s` of table `%s.%s` holds on to a unique constraint of the schema auth, which may change.',
    k.conname, t.schema, t.name),
  t.metadata || jsonb_build_object('fkey_name', k.conname)
from pg_constraint k join tables t on t.oid = k.conrelid join tables target on target.oid = k.confrelid
  join pg_index i on i.indexrelid = k.conindid
where k.contype = 'f' and target.schema = 'auth' and t.schema <> 'auth' and i.indisunique and not i.indisprimary

union all
select 'extension_versions_outdated',
  format('Extension `%s` has the version %s; there is %s.', e.extname, e.extversion, a.default_version),
  jsonb_build_object('name', e.extname, 'type', 'extension', 'installed_version', e.extversion,
    'default_version', a.default_version)
from pg_extension e join pg_available_extensions() a on a.name = e.extname
where a.default_version <> e.extversion

union all
select 'sensitive_columns_exposed',
  format('Everybody who may use the API reads these columns of table `%s.%s`: %s.', t.schema, t.name,
    string_agg(format('`%s`', a.attname), ', ' order by a.attnum)),
  t.metadata || jsonb_build_object('columns', jsonb_agg(a.attname order by a.attnum))
from tables t join pg_attribute a on a.attrelid = t.oid and a.attnum > 0 and not a.attisdropped
where t.own and t.exposed and t.readable and not t.protected
  and replace(lower(a.attname), '-', '_') in (
    'password', 'passwd', 'pwd', 'passphrase', 'password_hash', 'hashed_password', 'pin', 'pin_code', 'otp', 'otp_secret',
    'totp_secret', 'mfa_secret', 'recovery_code', 'recovery_codes', 'security_answer', 'secret', 'secret_key',
    'client_secret', 'token', 'access_token', 'refresh_token', 'id_token', 'auth_token', 'session_token', 'reset_token',
    'api_key', 'apikey', 'api_secret', 'private_key', 'encryption_key', 'signing_key', 'ssh_key', 'certificate',
    'ssn', 'social_security_number', 'national_id', 'tax_id', 'passport', 'passport_number', 'drivers_license',
    'driver_license', 'license_number', 'identity_number', 'date_of_birth', 'dob', 'birth_date',
    'credit_card', 'credit_card_number', 'card_number', 'cvv', 'cvc', 'iban', 'bank_account', 'account_number',
    'routing_number', 'salary', 'diagnosis', 'medical_record', 'medical_history', 'health_record', 'blood_type',
    'insurance_number', 'device_id', 'imei', 'mac_address', 'fingerprint', 'ip_address')
group by t.schema, t.name, t.metadata

union all
select 'rls_policy_always_true',
  format('Policy `%s` of table `%s.%s` lets everybody change every row.', policy, schema, name), policy_metadata
from policies p cross join lateral (
  select regexp_replace(lower(using_text), '[\s()]', '', 'g') in ('true', '1=1') as using_all,
    regexp_replace(lower(check_text), '[\s()]', '', 'g') in ('true', '1=1') as check_all) says
where own and protected and permissive
  and (0 = any (roles) or exists (select from api_roles r where r.oid = any (p.roles)))
  and ((command in ('w', 'd', '*') and coalesce(using_all, true)) or (command in ('a', 'w', '*') and check_all)
       or (command = 'a' and check_text is null))

union all
select format('pg_graphql_%s_table_exposed', g.name),
  format('The GraphQL schema names `%s.%s` for the role `%s`.', r.schema, r.name, g.name), r.metadata
from relations r join api_roles g on has_any_column_privilege(g.oid, r.oid, 'select')
where r.own and r.exposed and exists (select from pg_extension e where e.extname = 'pg_graphql')

union all
select format('%s_security_definer_function_executable', r.name),
  format('The role `%s` may run `%s.%s`, which acts with its owner’s rights.', r.name, f.schema, f.name), f.metadata
from functions f join api_roles r on has_function_privilege(r.oid, f.oid, 'execute')
where f.as_owner and f.exposed
