with namespaces as (
  select oid, nspname from pg_catalog.pg_namespace where nspname not like 'pg\_%' and nspname not in
    ('information_schema','auth','storage','realtime','_realtime','voveraze_migrations','voveraze_functions','extensions',
     'graphql','graphql_public','vault','net','cron','pgsodium','pgsodium_masks')),
objects as (
  select jsonb_build_array('namespace',nspname) as objects from namespaces
  union all select jsonb_build_array('relation',nspname,relname,relkind,relrowsecurity,relforcerowsecurity,reloptions,relacl)
    from pg_class c join namespaces n on n.oid=relnamespace where relkind in ('r','p','v','m','S')
  union all select jsonb_build_array('column',nspname,relname,attname,format_type(atttypid,atttypmod),attnotnull,
      attidentity,attgenerated,pg_get_expr(adbin,adrelid))
    from pg_attribute a join pg_class c on c.oid=attrelid join namespaces n on n.oid=relnamespace
      left join pg_attrdef d on adrelid=attrelid and adnum=attnum
    where attnum>0 and not attisdropped and relkind in ('r','p','v','m')
  union all select jsonb_build_array('constraint',nspname,relname,conname,pg_get_constraintdef(o.oid))
    from pg_constraint o join pg_class c on c.oid=conrelid join namespaces n on n.oid=relnamespace
  union all select jsonb_build_array('policy',schemaname,tablename,policyname,permissive,roles,cmd,qual,with_check)
    from pg_policies where schemaname in (select nspname from namespaces)
  union all select jsonb_build_array('index',schemaname,tablename,indexname,indexdef)
    from pg_indexes where schemaname in (select nspname from namespaces)
  union all select jsonb_build_array('function',nspname,proname,pg_get_function_identity_arguments(p.oid),
      pg_get_functiondef(p.oid),proacl)
    from pg_proc p join namespaces n on n.oid=pronamespace where prokind in ('f','p')
      and not exists (select from pg_depend where classid='pg_proc'::regclass and objid=p.oid and deptype='e')
  union all select jsonb_build_array('view',nspname,relname,pg_get_viewdef(c.oid,true))
    from pg_class c join namespaces n on n.oid=relnamespace where relkind in ('v','m')
  union all select jsonb_build_array('enum',nspname,typname,enumsortorder,enumlabel)
    from pg_enum e join pg_type t on t.oid=enumtypid join namespaces n on n.oid=typnamespace
  union all select jsonb_build_array('trigger',nspname,relname,tgname,pg_get_triggerdef(t.oid))
    from pg_trigger t join pg_class c on c.oid=tgrelid join pg_namespace n on n.oid=relnamespace where not tgisinternal
      and not exists (select from pg_depend where classid='pg_trigger'::regclass and objid=t.oid and deptype='e')
  union all select jsonb_build_array('sequence',schemaname,sequencename,data_type::text,start_value,min_value,max_value,
      increment_by,cycle,cache_size)
    from pg_sequences where schemaname in (select nspname from namespaces))
