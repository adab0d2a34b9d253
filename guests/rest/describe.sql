-- $1: the schema, $2: the address under which it is served
with namespace as (select oid from pg_namespace where nspname = $1 and has_schema_privilege(oid, 'usage')),
  types as not materialized (  -- each is looked up where it's needed
    select oid, typcategory, typname, case typcategory when 'N' then case when typname ~ '^int' then 'integer' else 'number' end
        when 'B' then 'boolean' when 'A' then 'array' when 'U' then case when typname like 'json%' then null else 'string' end
        else 'string' end as type,
      case typcategory when 'A' then '{}'::json end as items,
      case typtype when 'e' then
        (select json_agg(enumlabel order by enumsortorder) from pg_enum where enumtypid = pg_type.oid) end as enum
    from pg_type),
  columns as (
    select c.oid as relation, c.relname as owner, a.attname as name, a.attnum as place,
      a.attnotnull and not a.atthasdef and a.attidentity = '' as required,
      json_build_object('type', t.type, 'items', t.items, 'enum', t.enum,
        'format', format_type(a.atttypid, a.atttypmod), 'x-nullable', case when not a.attnotnull then true end,
        'default', case when t.typcategory in ('B', 'N') then substring(expression from '^(?:true|false|-?\d+(?:\.\d+)?)$')::jsonb
          when t.typcategory = 'A' or t.typname like 'json%' then null
          when expression ~ '^''.*''::[^'']*$' then to_jsonb(replace(substring(expression from '^''(.*)''::'), '''''', '''')) end,
        'description', nullif(concat_ws(' ', col_description(c.oid, a.attnum),
          case when a.attnum = any(p.conkey) then 'Primary key.' end,
          (select string_agg('Refers to ' || confrelid::regclass || '.', ' ') from pg_constraint
            where conrelid = c.oid and contype = 'f' and conkey = array[a.attnum]
              and has_any_column_privilege(confrelid, 'select, insert, update'))), '')) as about
    from pg_class c join pg_attribute a on a.attrelid = c.oid join types t on t.oid = a.atttypid
      left join pg_attrdef d on d.adrelid = c.oid and d.adnum = a.attnum and a.attgenerated = ''
      left join pg_constraint p on p.conrelid = c.oid and p.contype = 'p', pg_get_expr(d.adbin, d.adrelid) expression
    where c.relnamespace = (select oid from namespace) and c.relkind in ('r', 'v', 'm', 'f', 'p')
      and not c.relispartition and a.attnum > 0 and not a.attisdropped
      and has_column_privilege(c.oid, a.attnum, 'select, insert, update')),
  tables as (
    select owner as name, relation, obj_description(relation, 'pg_class') as description,
      json_build_object('$ref', '#/definitions/' ||
        replace(replace(replace(replace(owner, '~', '~0'), '/', '~1'), '%', '%25'), ' ', '%20')) as reference,
      json_object_agg(name, about order by place) as properties,
      json_agg(name order by place) filter (where required) as required,
      -- A name with signs that mean something in a filter stands in quotes, and so does one that would be another parameter.
      array_agg(json_build_object('in', 'query', 'type', 'string', 'name',
        case when name ~ '[",():!.\\]|->|^(select|order|limit|offset|or|and|columns|on_conflict)$'
          then '"' || regexp_replace(name, '(["\\])', '\\\1', 'g') || '"' else name end) order by place) as filters
    from columns group by relation, owner),
  methods as materialized (
    select method, privilege, status, filtered,
      array(select json_build_object('$ref', '#/parameters/' || one) from unnest(taken) one) as taken
    from (values ('get', 'select', '200', true, '{select,order,limit,offset,or,and,Prefer}'::text[]),
        ('post', 'insert', '201', false, '{select,columns,on_conflict,Prefer}'),
        ('patch', 'update', '204', true, '{select,columns,or,and,Prefer}'),
        ('delete', 'delete', '204', true, '{select,or,and,Prefer}')) _(method, privilege, status, filtered, taken)),
  calls as (
    select name, json_object_agg(method, json_build_object('tags', json_build_array(name),
        'summary', description,
        'parameters', to_json(taken || case when filtered then filters end || case method
          when 'post' then array[json_build_object('in', 'body', 'name', 'row', 'required', true,
            'description', 'Or an array of them', 'schema', reference)]
          when 'patch' then array[json_build_object('in', 'body', 'name', 'changes', 'required', true,
            'schema', json_build_object('type', 'object', 'properties', properties))] end),
        'responses', json_build_object(status, json_build_object('description', 'OK',
          'schema', case method when 'get' then json_build_object('type', 'array', 'items', reference) end)))) as path
    from tables, methods
    where case privilege when 'delete' then has_table_privilege(relation, privilege)
      else has_any_column_privilege(relation, privilege) end
    group by name),
  functions as (  -- with the arguments of all that have this name
    select p.proname as name, json_build_object('post', json_build_object(
        'tags', json_build_array('rpc/' || p.proname), 'summary', string_agg(distinct obj_description(p.oid, 'pg_proc'), ' '),
        'parameters', json_build_array(json_build_object('name', 'arguments', 'in', 'body', 'schema', json_build_object(
          'type', 'object', 'properties', coalesce(jsonb_object_agg(argument, about) filter (where argument <> ''), '{}')))),
        'responses', json_build_object('200', json_build_object(
          'description', string_agg(distinct pg_get_function_result(p.oid), ' or '))))) as path
    from pg_proc p left join lateral (
        select name as argument,
          json_build_object('type', t.type, 'items', items, 'enum', enum, 'format', format_type(t.oid, null)) as about
        from unnest(p.proargnames, coalesce(p.proallargtypes, p.proargtypes::oid[]), p.proargmodes) _(name, type, mode)
          join types t on t.oid = _.type
        where coalesce(mode, 'i') in ('i', 'b', 'v')) arguments on true
    where p.pronamespace = (select oid from namespace) and p.prokind = 'f'
      and p.prorettype not in ('trigger'::regtype, 'event_trigger'::regtype) and has_function_privilege(p.oid, 'execute')
      and not exists (select from pg_depend where classid = 'pg_proc'::regclass and objid = p.oid and deptype = 'e')
    group by p.proname),
  paths as (select place || replace(replace(replace(replace(name, '%', '%25'), '/', '%2F'), '?', '%3F'), '#', '%23') as name, path
    from (select '/' as place, * from calls union all select '/rpc/', * from functions) _)
select json_strip_nulls(json_build_object('swagger', '2.0', 'basePath', $2::text, 'info', json_build_object('title', $1, 'version', '1',
    'description', 'Where a column is a parameter, it is a filter, such as eq.5 or not.in.(1,2).'),
  'consumes', json_build_array('application/json'), 'produces', json_build_array('application/json'),
  'parameters', (select json_object_agg(name, json_build_object('name', name, 'in', place, 'type', type, 'description', description))
    from (values ('select', 'query', 'string', 'Columns, and rows of other tables: id,title,people(name)'),
        ('order', 'query', 'string', 'year.desc,title'), ('limit', 'query', 'integer', 'At most so many rows'),
        ('offset', 'query', 'integer', 'Behind so many'), ('or', 'query', 'string', 'One of these has to hold: (id.eq.1,year.gt.1930)'),
        ('and', 'query', 'string', 'All of these'), ('columns', 'query', 'string', 'Only these members of the body count: id,title'),
        ('on_conflict', 'query', 'string', 'The unique columns of an upsert'),
        ('Prefer', 'header', 'string', 'return=representation, count=exact, resolution=merge-duplicates, missing=default'))
      _(name, place, type, description)),
  'paths', (select coalesce(json_object_agg(name, path order by name), '{}') from paths),
  'definitions', (select coalesce(json_object_agg(name,
    json_build_object('type', 'object', 'properties', properties, 'required', required) order by name), '{}') from tables)))
