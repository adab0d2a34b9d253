-- What lies directly in the folder $2 of the bucket $1, and has $3 in its name: $4 entries from the $5th on. Folders
-- come first. $6 and $7 are the ends behind any name and behind the folder's; ORDER is replaced.
with recursive
  -- Each is found behind all that lies in the one before.
  folders as (
    select null as name, $2 as place
    union all
    select next.name, $2 || next.name || '/' || $6 from folders, lateral (
      select split_part(substr(name, length($2) + 1), '/', 1) from storage.objects
      where bucket_id = $1 and name collate "C" > place and name collate "C" < $7
        and strpos(substr(name, length($2) + 1), '/') > 0
      order by name collate "C" limit 1) next(name)),

  -- Files lie between them.
  gaps as (
    select place, coalesce(lead($2 || name || '/') over (order by place collate "C"), $7) as next from folders),
  files as (
    select substr(name, length($2) + 1) as name, id, created_at, updated_at, last_accessed_at, metadata
    from gaps, lateral (
      select * from storage.objects
      where bucket_id = $1 and name collate "C" > place and name collate "C" < next
        and strpos(lower(substr(name, length($2) + 1)), lower($3)) > 0
      order by ORDER limit $4::bigint + $5::bigint) first),

  page as (
    select * from (
      select name, null::uuid as id, null::timestamptz as created_at, null::timestamptz as updated_at,
        null::timestamptz as last_accessed_at, null::jsonb as metadata
      from folders where strpos(lower(name), lower($3)) > 0
      union all select * from files) entries
    order by id is not null, ORDER limit $4 offset $5)

select coalesce(json_agg(page.*), '[]'), count(*) from page
