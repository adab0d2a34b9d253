with columns as (
    select c.oid as relation, c.relname as owner, a.attname as name, a.attnum as place,
      a.attnotnull and not a.atthasdef and a.attidentity = '' as required,
      jsonb_strip_nulls(jsonb_build_object(
        'type', case t.typcategory when 'N' then case when t.typname ~ '^int' then 'integer' else 'number' end
          when 'B' then 'boolean' when 'A' then 'array' when 'U' then case when t.typname like 'json%' then null else 'string' end
          else 'string' end,
        'format', format_type(a.atttypid, a.atttypmod),
        'items', case t.typcategory when 'A' then '{}'::jsonb end,
        'enum', (select jsonb_agg(enumlabel order by enumsortorder) from pg_enum where enumtypid = t.oid),
        'default', case when t.typcategory in ('B', 'N') then substring(expression from '^(?:true|false|-?\d+(?:\.\d+)?)$')::jsonb
          when t.typcategory = 'A' or t.typname like 'json%' then null
          when expression ~ '^''.*''::[^'']*$' then to_jsonb(replace(substring(expression from '^''(.*)''::'), '''''', ''''))
          when t.typcategory <> 'E' and t.typname not in ('uuid', 'date') then to_jsonb(expression) end,
        'description', nullif(concat_ws(' ', col_description(c.oid, a.attnum),
          case when a.attnum = any(p.conkey) then 'Primary key.' end,
          (select string_agg('Refers to ' || confrelid::regclass || '.', ' ')
            from pg_constraint where conrelid = c.oid and contype = 'f' and conkey = array[a.attnum])), ''))) as about
    from pg_class c join pg_attribute a on a.attrelid = c.oid join pg_type t on t.oid = a.atttypid
      left join pg_attrdef d on d.adrelid = c.oid and d.adnum = a.attnum and a.attgenerated = ''
      left join pg_constraint p on p.conrelid = c.oid and p.contype = 'p', pg_get_expr(d.adbin, d.adrelid) expression
    where c.relnamespace = (select oid from pg_namespace where nspname = $1) and c.relkind in ('r', 'v', 'm', 'f', 'p')
      and not c.relispartition and a.attnum > 0 and not a.attisdropped
      and has_any_column_privilege(c.oid, 'select, insert, update')),
  tables as (
    select owner as name, relation, obj_description(relation, 'pg_class') as description,
      jsonb_strip_nulls(jsonb_build_object('type', 'object', 'properties', json_object_agg(name, about order by place),
        'required', jsonb_agg(name order by place) filter (where required))) as definition
    from columns group by relation, owner),
  methods as (
    select name, jsonb_object_agg(method, jsonb_strip_nulls(jsonb_build_object('tags', jsonb_build_array(name),
        'summary', description, 'responses', jsonb_build_object(status, jsonb_strip_nulls(jsonb_build_object('description', 'OK',
          'schema', case method when 'get' then jsonb_build_object('type', 'array',
            'items', jsonb_build_object('$ref', '#/definitions/' ||
              replace(replace(replace(replace(name, '~', '~0'), '/', '~1'), '%', '%25'), ' ', '%20'))) end)))))) as path
    from tables, (values ('get', 'select', '200'), ('post', 'insert', '201'), ('patch', 'update', '204'), ('delete', 'delete', '204'))
      _(method, privilege, status)
    where case privilege when 'delete' then has_table_privilege(relation, privilege)
      else has_any_column_privilege(relation, privilege) end
    group by name),
  functions as (
    select p.proname as name, jsonb_build_object('post', jsonb_strip_nulls(jsonb_build_object(
        'tags', jsonb_build_array('rpc/' || p.proname), 'summary', obj_description(p.oid, 'pg_proc'),
        'parameters', jsonb_build_array(jsonb_build_object('name', 'arguments', 'in', 'body', 'schema', jsonb_build_object(
          'type', 'object', 'properties', coalesce((select jsonb_object_agg(name, jsonb_build_object('format', format_type(type, null)))
            from unnest(p.proargnames, coalesce(p.proallargtypes, p.proargtypes::oid[]), p.proargmodes) _(name, type, mode)
            where name <> '' and coalesce(mode, 'i') in ('i', 'b', 'v')), '{}')))),
        'responses', jsonb_build_object('200', jsonb_build_object('description', pg_get_function_result(p.oid)))))) as path
    from pg_proc p
    where p.pronamespace = (select oid from pg_namespace where nspname = $1) and p.prokind = 'f'
      and p.prorettype not in ('trigger'::regtype, 'event_trigger'::regtype) and has_function_privilege(p.oid, 'execute')
      and not exists (select from pg_depend where classid = 'pg_proc'::regclass and objid = p.oid and deptype = 'e')),
  paths as (select '/' || name as name, path from methods union all select '/rpc/' || name, path from functions)
select jsonb_build_object('swagger', '2.0', 'basePath', '/', 'info', jsonb_build_object('title', $1, 'version', '1'),
  'consumes', jsonb_build_array('application/json'), 'produces', jsonb_build_array('application/json'),
  'paths', (select coalesce(jsonb_object_agg(name, path), '{}') from paths),
  'definitions', (select coalesce(jsonb_object_agg(name, definition), '{}') from tables))
