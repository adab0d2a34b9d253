-- What lies directly in the folder $2 of the bucket $1, and has $3 in its name: $4 entries from the $5th on. Folders
-- come first. All in $2 comes before $6; ORDER is replaced. The last column tells whether other folders are needed
-- than folders.sql has noted, which looked for $7.
with
  -- 0 is the sign behind the slash.
  noted as materialized (
    select name, strpos(lower(name), lower($3)) > 0 as fits, $2 || name || '/' as place, $2 || name || '0' as behind
    from json_array_elements_text(current_setting('kivo.folders')::json) name),

  -- Those that the policies show
  folders as materialized (
    select noted.name from noted, lateral (
      select from storage.objects where bucket_id = $1 and name collate "C" >= place and name collate "C" < behind
      order by name collate "C" limit 1) seen where fits),

  -- Files lie between them.
  gaps as materialized (
    select behind as place, coalesce(lead(place) over (order by place collate "C"), $6) as next
    from (select place, behind from noted union all select '', $2) places),
  files as (
    select substr(name, length($2) + 1) as name, id, created_at, updated_at, last_accessed_at, metadata
    from gaps, lateral (
      select * from storage.objects
      where bucket_id = $1 and name collate "C" >= place and name collate "C" < next and name <> $2
        and strpos(substr(name, length($2) + 1), '/') = 0 and strpos(lower(substr(name, length($2) + 1)), lower($3)) > 0
      order by ORDER limit greatest($4::bigint + $5::bigint - (select count(*) from folders), 0)) first),

  page as (
    select * from (
      select name, null::uuid as id, null::timestamptz as created_at, null::timestamptz as updated_at,
        null::timestamptz as last_accessed_at, null::jsonb as metadata from folders
      union all select * from files) entries
    order by id is not null, ORDER limit $4 offset $5)

select coalesce(json_agg(page.*), '[]'), count(*),
  (select count(*) from noted where fits) >= $7::bigint and (select count(*) from folders) < $4::bigint + $5::bigint from page
