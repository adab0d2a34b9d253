-- What a project may hold that is easily lost or changed on a move. The words in capitals stand for a user and for
-- the name of a schema that tries to break out.
insert into auth.users (id, email, encrypted_password, recovery_token)
values ('OWNER', 'a@example.com', E'\\.\thash', 'hidden');
create schema HOSTILE;
create table HOSTILE."a""b" (c text default '\\');
insert into HOSTILE."a""b" values (E'\\! touch pwned\n$$');
create schema "public places";
create type "public places".span as range (subtype = numeric);
create table "public places".t (t "public places".span);
insert into "public places".t values ('[1,2)');

create table notes (
  id serial primary key, author uuid references auth.users, tags text[], body jsonb, at timestamptz default now());
insert into notes (author, tags, body) select 'OWNER', array['a', 'b'], '{"x":1}' from generate_series(1, 1000);
alter table notes enable row level security;
create policy own on notes using (author = auth.uid());
grant update (body) on notes to anon;
create table parts (id int) partition by range (id);
create table part_1 partition of parts for values from (0) to (10);
insert into parts values (1);
create materialized view counted as select count(*) from notes;
delete from notes where id = 1;

-- What looks otherwise after a dump, and what needs the search path or is computed anew
create table states (state varchar check (state in ('on', 'off')));
create view off as select * from states where state not in ('on', '');
insert into states values ('on');
create function sum_of(text) returns text language plpgsql immutable as $$ begin return digest($1, 'md5'); end $$;
create table sums (name text, sum text generated always as (sum_of(name)) stored);
insert into sums values ('a');
create or replace function sum_of(text) returns text language sql immutable as 'select $1';

-- What requests may do with the platform's own tables
grant select (id, email) on auth.users to anon;
revoke all on storage.buckets from anon;
create function noted() returns trigger language plpgsql as 'begin return new; end';
create trigger noted after insert on auth.users for each row execute function noted();
create policy "it's \\ mine" on storage.objects for select using (name <> '\\');
alter publication voveraze_realtime add table notes;
