-- What a dump takes contents of in `schemas`: schema, name, kind, whether it's filled, and its columns, but for those
-- that are computed. What came with an extension goes with that.
select coalesce(json_agg(json_build_array(nspname, relname, relkind, relispopulated, (
    select string_agg(quote_ident(attname), ',' order by attnum) from pg_attribute
    where attrelid = c.oid and attnum > 0 and not attisdropped and attgenerated = ''))
  order by nspname, relname), '[]')
from pg_class c join schemas n on n.oid = relnamespace
where relkind in ('r', 'm', 'S')
  and not exists (select from pg_depend where classid = 'pg_class'::regclass and objid = c.oid and deptype = 'e')
