-- A bit of everything in a project's database that can move to a hosted one. psql's variables say how much: tables,
-- people.
\set ON_ERROR_STOP on
set client_min_messages = error;

-- Types of one's own, and a row of every type
create type mood as enum ('good', 'it''s \ bad', E'two\nlines');
create type place as (x int, "the y" text);
create domain percent as numeric(5, 2) check (value between 0 and 100);
create type span as range (subtype = float8);
create collation numerical (provider = icu, locale = 'en-u-kn-true', deterministic = false);
create table every_type (
  id bigint generated always as identity (start 5 increment 3) primary key,
  a smallint, b int, c numeric, d real, e float8, f money, g text, h varchar(20), i char(5), j bytea, k timestamp,
  l timestamptz, m date, n time, o timetz, p interval, q boolean, r mood, s point, t line, u lseg, v box, w path,
  x polygon, y circle, z cidr, aa inet, ab macaddr, ac macaddr8, ad bit(3), ae varbit, af tsvector, ag tsquery, ah uuid,
  aj json, ak jsonb, al int[], am text[][], an place, ao percent, ap int4range, aq nummultirange, ar span,
  at pg_lsn, au "char", av name, aw oid, ax regclass, ay jsonpath, az place[], ba xid8,
  length int generated always as (length(g)) stored, "order by" text default E'\\ ''quoted''' collate numerical);
insert into every_type values
  (default, -32768, 2147483647, 'NaN', '-infinity', '-0', '-1.5', E'tab\t line\n back\\slash \\. \u00fc \U0001f600', 'short', 'pad',
   '\x00ff5c', 'infinity', '2024-02-29 12:00:00.123456+05:45', '4713-01-01 BC', '24:00', '12:00+13', '-1 year 3 days 00:00:01',
   true, E'two\nlines', '(1,2)', '{1,2,3}', '[(0,0),(1,1)]', '(2,2),(0,0)', '[(0,0),(1,1)]', '((0,0),(1,1),(1,0))', '<(0,0),1>',
   '10.0.0.0/8', '::1/64', '08:00:2b:01:02:03', '08:00:2b:01:02:03:04:05', b'101', b'10', 'fat:1A & cat:2'::tsvector,
   'fat & !cat', 'a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11', '{"a":  1, "a": 2}', '{"b":[1.0,null,"\"\\"]}',
   '[0:1]={1,null}', '{{"a,b","\"q\""},{"",null}}', '(1,"a ""b"", c")', 99.99, '[1,5)', '{[1,2),(3,)}', 'empty', '16/B374D848',
   '\x7f'::text::"char", 'a name', 4294967295, 'every_type', '$.a[*] ? (@ > 1)', '{"(1,a)","(2,)"}', '18446744073709551615');
insert into every_type (a, b, c, d, e, f, g, h, i, j, k, l, m) values
  (1, 1, 123456789012345678901234567890.123456789, 1e-45, 4.9406564584124654e-324, 0, '', '', '', '', '-infinity', 'epoch',
   'infinity');
insert into every_type (g) values (null), (repeat('long ', 200000));

-- Tables that hang together
create schema "an other";
create table "an other".people (id uuid primary key references auth.users on delete cascade, boss uuid,
  nick text unique nulls not distinct, check (nick <> '') no inherit);
alter table "an other".people add constraint "the boss" foreign key (boss) references "an other".people
  deferrable initially deferred;
create table bookings (room int, during tstzrange, person uuid references "an other".people on delete set null,
  gone int, primary key (room, during), constraint once_each exclude using gist (during with &&) where (room = 1));
alter table bookings drop column gone, alter during set storage external, replica identity full;
create index on bookings (person) include (room) where person is not null;
create index bookings_hash on bookings using hash (room);
create index bookings_expression on bookings using brin (lower(during)) with (pages_per_range = 32);
create statistics linked (ndistinct, dependencies) on room, person from bookings;
create unlogged table cached (key text primary key, value jsonb) with (fillfactor = 70, autovacuum_enabled = false);
create index on cached using gin (value jsonb_path_ops);
create table nothing ();
create sequence tickets as smallint minvalue -5 maxvalue 5 start 3 cycle cache 10 owned by every_type.a;
select nextval('tickets'), setval('every_type_id_seq', 100, false) \g /dev/null
select format('create table wide_%s (id int primary key, %s, note text default %L)', number,
  string_agg(format('%I int', 'column ' || part), ', '), 'table ' || number)
  from generate_series(1, :tables) number, generate_series(1, 10) part group by number \gexec
select format('insert into wide_%s (id, "column 1") select id, id %% 7 from generate_series(1, 200) id', number)
  from generate_series(1, :tables) number \gexec

-- Partitions: of partitions, with columns in another order, and one for all else
create table visits (at date not null, country text not null, count int default 1) partition by range (at);
create table visits_2024 partition of visits for values from ('2024-01-01') to ('2025-01-01') partition by list (country);
create table "visits_2024_ü" partition of visits_2024 for values in ('de', 'fr');
create table visits_2024_rest partition of visits_2024 default partition by hash (count);
create table visits_2024_0 partition of visits_2024_rest for values with (modulus 2, remainder 0);
create table visits_2024_1 partition of visits_2024_rest for values with (modulus 2, remainder 1);
create table visits_old (count int, country text not null, at date not null);
alter table visits attach partition visits_old for values from (minvalue) to ('2024-01-01');
create unique index on visits (at, country, count);
insert into visits select '2023-12-01'::date + n, (array['de', 'fr', 'us', 'it'])[n % 4 + 1], n from generate_series(1, 300) n;

-- Functions, views, triggers, rules
create function area(place) returns int immutable strict parallel safe language sql begin atomic select $1.x * 2; end;
create function hostile(a text default '$$ ''x'' \', variadic b int[] default '{}') returns text language plpgsql
  security definer set search_path = '' set work_mem = '8MB' cost 7 as $_$begin return $a$it's \ $$$a$ || a; end$_$;
create function rows_of(out a int, out "b c" text) returns setof record rows 5 language sql as 'select 1, ''x''';
create procedure tidy(inout n int) language plpgsql as 'begin n := n + 1; end';
create aggregate product(float8) (sfunc = float8mul, stype = float8, initcond = '1');
create operator ### (rightarg = place, function = area);
create operator === (leftarg = text, rightarg = text, function = texteq, commutator = ===);
create view open_visits with (security_invoker = true, security_barrier) as
  select country, sum(count) from visits group by country;
create view some_tables as select * from wide_1 where id < 10 with local check option;
create recursive view counting (n) as values (1) union all select n + 1 from counting where n < 3;
create materialized view totals as select country, count(*) as n from visits group by country;
create unique index on totals (country);
create materialized view later as select 1 as one with no data;
create function touch() returns trigger language plpgsql as 'begin new.note := upper(new.note); return new; end';
create trigger "touch it" before update of note on wide_1 for each row when (old.note is distinct from new.note)
  execute function touch();
create trigger never before insert on wide_1 for each row execute function touch('it''s \ x');
alter table wide_1 disable trigger never;
create function change_view() returns trigger language plpgsql as 'begin return null; end';
create trigger instead instead of delete on open_visits for each row execute function change_view();
create constraint trigger checked after insert on bookings deferrable initially deferred for each row
  execute function change_view();
create rule quiet as on delete to cached do instead nothing;
create text search configuration plain (copy = simple);
create text search dictionary stems (template = snowball, language = english);
alter text search configuration plain alter mapping for word with stems, simple;

-- Who may do what
alter table every_type enable row level security;
alter table bookings enable row level security, force row level security;
create policy "own ""rows""" on bookings for select to authenticated, anon using (person = auth.uid());
create policy never on bookings as restrictive for insert to public with check (room <> 13 and 'it''s \' <> '');
revoke all on every_type, wide_1 from anon, authenticated;
grant select, update (g, "order by") on every_type to authenticated;
grant select on wide_1 to anon with grant option;
revoke execute on function hostile from public;
grant usage on schema "an other" to anon, authenticated;
grant usage on sequence tickets to authenticated;
grant usage on type mood to service_role;
alter default privileges in schema "an other" grant select on tables to anon;
alter default privileges revoke execute on functions from public;

-- What is said of it
comment on schema "an other" is E'it''s \\ the\nother';
comment on table every_type is 'every $$ type';
comment on column every_type.g is '\! touch pwned';
comment on function hostile is $$'; drop table x; --$$;
comment on constraint once_each on bookings is 'once';
comment on policy never on bookings is 'never';
comment on trigger never on wide_1 is 'never';
comment on type mood is 'mood';
comment on index bookings_hash is 'hash';
comment on materialized view totals is 'totals';

-- People, with those who vouch for them and with second factors
insert into auth.users (id, aud, role, email, encrypted_password, email_confirmed_at, recovery_token, raw_app_meta_data,
  raw_user_meta_data, phone, banned_until)
  select ('00000000-0000-4000-8000-' || lpad(n::text, 12, '0'))::uuid, 'authenticated', 'authenticated',
    case n % 5 when 0 then format(E'o''hara\\%s"$$\t@x.test', n) else format('person%s@x.test', n) end,
    '$2a$10$' || md5(n::text) || 'abcdefghijklmnopqrstu', now(), case when n % 9 = 0 then 'secret-recovery-' || n else '' end,
    '{"provider": "email"}', jsonb_build_object('name', E'Ann \\. ''x''\n' || n), case when n % 3 = 0 then '+49' || n end,
    case when n % 50 = 0 then 'infinity'::timestamptz end
  from generate_series(1, :people) n;
insert into auth.identities (user_id, provider, provider_id, identity_data)
  select id, provider, id, jsonb_build_object('email', email, 'sub', id)
  from auth.users, unnest(array['email', 'google', 'github']) provider where provider = 'email' or hashtext(id::text) % 2 = 0;
insert into auth.mfa_factors (user_id, friendly_name, factor_type, status, secret)
  select id, E'phone\\''s', 'totp', 'verified', 'ABCDEFGHIJKLMNOPQRSTUVWXYZ234567' from auth.users where hashtext(id::text) % 3 = 0;
insert into auth.sessions (id, user_id, aal) select gen_random_uuid(), id, 'aal1' from auth.users limit 5;
insert into "an other".people select id, null, 'nick ' || email from auth.users;
update "an other".people set boss = '00000000-0000-4000-8000-000000000001';
insert into bookings select 2, tstzrange(now() + n * '1 h'::interval, now() + (n + 1) * '1 h'::interval), null
  from generate_series(1, 20) n;

-- What belongs to the project in the platform's own tables
create policy "my ""files"" \" on storage.objects for all to authenticated using (owner_id = auth.uid()::text)
  with check (bucket_id <> 'it''s \');
create policy "see buckets" on storage.buckets for select using (true);
create function welcome() returns trigger language plpgsql security definer as 'begin return new; end';
create trigger welcome after insert on auth.users for each row execute function welcome();
alter publication voveraze_realtime add table bookings, "an other".people, visits;

-- Names that some program might take for its orders
select format('create schema %I', name), format('create table %I.%I (%I text default %L, %I int)', name, name, name, name, 'b' || name),
  format('insert into %I.%I values (%L, 1), (default, 2)', name, name, name),
  format('create index %I on %I.%I (%I)', 'i' || name, name, name, name),
  format('create function %I.%I(%I text) returns text language sql as %L', name, name, name, 'select ' || quote_literal(name)),
  format('create policy %I on %I.%I using (%I <> %L)', name, name, name, name, name),
  format('create type %I.%I as enum (%L)', name, 'e' || name, name),
  format('comment on table %I.%I is %L', name, name, name),
  format('grant select (%I) on %I.%I to anon', name, name, name)
  from (values (:'trap'), (E'x\\''; \\! touch ' || :'trap'), (E'a\n\\! touch ' || :'trap' || E'\n#'), ('$$; $_$ select 1'), ('"*?%_.'),
    (E'\\.'), ('public '), ('pgapp'), ('select'), ('--'), ('/*'), (repeat('ü', 31))) names(name) \gexec
