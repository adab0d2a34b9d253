-- Buckets and objects can move to other projects with their rows, so they keep these columns. The last two
-- tables hold what is under way.
do $$
begin
  if to_regclass('storage.buckets') is null then
    create table storage.buckets (
      id text primary key,
      name text not null unique,
      owner uuid,
      owner_id text,
      public boolean not null default false,
      avif_autodetection boolean default false,
      file_size_limit bigint,
      allowed_mime_types text[],
      created_at timestamptz default now(),
      updated_at timestamptz default now()
    );
    alter table storage.buckets enable row level security;
    grant usage on schema storage to anon, authenticated, service_role;
    grant select, insert, update, delete on storage.buckets to anon, authenticated, service_role;
  end if;

  if to_regclass('storage.objects') is null then
    create table storage.objects (
      id uuid primary key default gen_random_uuid(),
      bucket_id text,
      name text,
      owner uuid,
      owner_id text,
      version text,
      metadata jsonb,
      user_metadata jsonb,
      path_tokens text[] generated always as (string_to_array(name, '/')) stored,
      created_at timestamptz default now(),
      updated_at timestamptz default now(),
      last_accessed_at timestamptz default now()
    );
    create unique index on storage.objects (bucket_id, name collate "C");
    alter table storage.objects enable row level security;
    grant select, insert, update, delete on storage.objects to anon, authenticated, service_role;
  end if;
  -- By the folders that files lie in, and by the files themselves. Nothing but speed depends on them, so moves to other
  -- projects leave them out.
  begin
    create index if not exists objects_by_folder on storage.objects
      (bucket_id, (left(name, length(name) - length(split_part(name, '/', -1)))) collate "C");
    create index if not exists objects_by_version on storage.objects (version);
  exception when insufficient_privilege then null;
  end;

  -- The parts of a file's path: 'a/b/c.txt' gives {a,b}, 'c.txt' and 'txt'. Meant for policies.
  if to_regprocedure('storage.foldername(text)') is null then
    create function storage.foldername(name text) returns text[] immutable language sql
      return trim_array(string_to_array(name, '/'), 1);
  end if;
  if to_regprocedure('storage.filename(text)') is null then
    create function storage.filename(name text) returns text immutable language sql
      return split_part(name, '/', -1);
  end if;
  if to_regprocedure('storage.extension(text)') is null then
    create function storage.extension(name text) returns text immutable language sql
      return substring(name from '[.]([^./]*)$');
  end if;
end $$;

create table if not exists storage.uploads (
  id text primary key,
  resumable boolean not null,
  bucket_id text not null,
  name text not null,
  size bigint,
  mimetype text,
  cache_control text,
  user_metadata jsonb,
  replaces boolean not null default false,
  role text not null,
  owner_id text,
  created_at timestamptz not null default now()
);

create table if not exists storage.upload_parts (
  upload_id text not null references storage.uploads on delete cascade,
  number int not null,
  version text not null,
  size bigint not null,
  etag text not null,
  created_at timestamptz not null default now(),
  primary key (upload_id, number)
);

-- Buckets that somebody has deleted with their table come back as private ones: their files are still there.
do $$
declare
  made record;
begin
  for made in select * from (values ('storage.objects', ''), ('storage.uploads', 'on delete cascade')) _(name, rule) loop
    continue when exists (select from pg_constraint where conrelid = made.name::regclass and confrelid = 'storage.buckets'::regclass);
    execute format('insert into storage.buckets (id, name) select distinct bucket_id, bucket_id from %s'
      ' where bucket_id is not null on conflict do nothing', made.name);
    execute format('alter table %s add foreign key (bucket_id) references storage.buckets %s', made.name, made.rule);
  end loop;
end $$;

-- Parts of uploads that somebody has deleted with their table go, too.
do $$
begin
  if exists (select from pg_constraint where conrelid = 'storage.upload_parts'::regclass and contype = 'f') then return; end if;
  delete from storage.upload_parts where upload_id not in (select id from storage.uploads);
  alter table storage.upload_parts add foreign key (upload_id) references storage.uploads on delete cascade;
end $$;
