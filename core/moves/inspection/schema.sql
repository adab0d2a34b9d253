-- What is defined in the one schema of `schemas`: its relations, and a digest of each definition, by a name for people
-- ("constraint public.notes.notes_pkey"). What came with an extension goes with that.
with relations as (
  select c.* from pg_class c join schemas n on n.oid = relnamespace
),
definitions(name, definition) as (
  select format('column %I.%I.%I', nspname, relname, attname), json_build_array(
    row_number() over (partition by c.oid order by attnum), format_type(atttypid, atttypmod), attnotnull, attidentity,
    attgenerated, pg_get_expr(adbin, adrelid))
  from schemas, pg_attribute join relations c on c.oid = attrelid
    left join pg_attrdef on adrelid = attrelid and adnum = attnum
  where attnum > 0 and not attisdropped and relkind in ('r', 'p', 'v', 'm')

  union all
  select format('constraint %I.%I.%I', nspname, relname, conname), json_build_array(pg_get_constraintdef(k.oid), convalidated)
  from schemas, pg_constraint k join relations c on c.oid = conrelid

  union all
  select format('policy %I.%I.%I', schemaname, tablename, policyname), row_to_json(p)
  from pg_policies p join schemas on schemaname = nspname

  union all
  select format('index %I.%I', schemaname, indexname), to_json(indexdef)
  from pg_indexes join schemas on schemaname = nspname

  union all
  select format('view %I.%I', nspname, relname), to_json(pg_get_viewdef(c.oid))
  from schemas, relations c where relkind in ('v', 'm')

  union all
  select format('function %I.%I(%s)', nspname, proname, pg_get_function_identity_arguments(p.oid)), to_json(pg_get_functiondef(p.oid))
  from pg_proc p join schemas n on n.oid = pronamespace
  where prokind in ('f', 'p')
    and not exists (select from pg_depend where classid = 'pg_proc'::regclass and objid = p.oid and deptype = 'e')
)
select json_build_object(
  'schema', (select nspname from schemas),
  'relations', (
    select coalesce(json_agg(json_build_object(
      'name', relname, 'kind', relkind, 'rls', relrowsecurity, 'forceRls', relforcerowsecurity) order by relname), '[]')
    from relations c where relkind in ('r', 'p', 'v', 'm', 'S')
      and not exists (select from pg_depend where classid = 'pg_class'::regclass and objid = c.oid and deptype = 'e')),
  'definitions', (select coalesce(json_object_agg(name, md5(definition::text)), '{}') from definitions))
