-- What lies directly in the folder $2 of the bucket $1, and has $3 in its name: $4 entries from the $5th on. Folders
-- come first, as their files are sorted. All in $2 comes before $6; ORDER and DIRECTION are replaced. Before this go the
-- folders, and the gaps in which files lie: noted.sql or walk.sql. The last column tells whether there was room for more
-- folders.
  -- Where all files lie in one gap, those before the page are left out there.
  skipped as materialized (
    select case when count(*) = 1 then greatest($5::bigint - (select count(*) from folders), 0) else 0 end as files from gaps),

  files as (
    select substr(name, length($2) + 1) as name, id, created_at, updated_at, last_accessed_at, metadata
    from gaps, lateral (
      select * from storage.objects
      where bucket_id = $1 and name collate "C" >= place and name collate "C" < next and name <> $2
        and strpos(substr(name, length($2) + 1), '/') = 0
        and ($3 = '' or strpos(lower(substr(name, length($2) + 1)), lower($3)) > 0)
      order by ORDER offset (select files from skipped)
      limit greatest($4::bigint + $5::bigint - (select count(*) from folders) - (select files from skipped), 0)) first),

  page as (
    select * from (
      select name, null::uuid as id, null::timestamptz as created_at, null::timestamptz as updated_at,
        null::timestamptz as last_accessed_at, null::jsonb as metadata from folders
      union all select * from files) entries
    order by id is not null, case when id is null then name || '/' end collate "C" DIRECTION, ORDER
    limit $4 offset $5::bigint - (select files from skipped))

select coalesce(json_agg(page.*), '[]'), count(*), (select count(*) from folders) < $4::bigint + $5::bigint from page
