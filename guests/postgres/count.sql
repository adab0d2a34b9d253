-- What the server does beside short queries while `count` counts.
create table numbers as select (random() * 1e9)::int n, md5(i::text) t, i::numeric / 7 d, now() + i * interval '1 s' moment
  from generate_series(1, 200000) i;
select count(*) from (select n from numbers order by n offset 0) sorted;
select count(*) from (select t from numbers order by t offset 0) sorted;
select sum(c) from (select count(*) c from numbers group by n % 1000) counted;
select avg(d), sum(d), max(moment), min(t) from numbers;
create index on numbers (n);
create index on numbers (t);
vacuum analyze numbers;
select count(*) from numbers a join numbers b using (n) where a.t < '5';
select count(*) from numbers where t like '%abc%' or upper(t) = 'A';
select length(jsonb_agg(to_jsonb(s))::text), length(json_agg(s)::text) from (select * from numbers limit 20000) s;
select count(*) from (select jsonb_build_object('a', n, 'b', jsonb_build_array(t, d)) j from numbers limit 50000) s
  where j->>'a' like '1%' and j @> '{"b": []}';
create table orders (id bigint primary key generated always as identity, branch int references pgbench_branches,
  note jsonb, made timestamptz default now());
insert into orders (branch, note) select 1, jsonb_build_object('n', i) from generate_series(1, 20000) i;
update orders set note = note || '{"x": 1}' where id % 3 = 0;
delete from orders where id % 5 = 0;
do $$
declare
  total bigint := 0;
  r record;
begin
  for r in select n, t from numbers limit 50000 loop
    if r.n % 2 = 0 then total := total + r.n; else total := total - length(r.t); end if;
  end loop;
end $$;
copy numbers to '/dev/null';
select count(*) from information_schema.columns;
select count(*) from information_schema.table_constraints;
\d orders
