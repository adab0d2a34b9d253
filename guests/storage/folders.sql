-- Notes for folder.sql the folders that lie directly in the folder $2 of the bucket $1, in their order, until $4 of
-- them have $3 in their names, and 500 at most. This runs with the service's rights: policies would keep it from using
-- the index. They are looked for from the place $5 on, and each next one behind all that lies in the last, which $7
-- behind its name stands for. What lies in $2 comes before $6. BEYOND and DIRECTION are replaced. Tells whether there
-- may be others.
with recursive folders as (
  select null as name, $5 as place, 0 as found, 0 as number
  union all
  select next.name, $2 || next.name || $7, found + (strpos(lower(next.name), lower($3)) > 0)::int, number + 1
  from folders, lateral (
    select split_part(substr(folder, length($2) + 1), '/', 1)
    from (select bucket_id, left(name, length(name) - length(split_part(name, '/', -1))) as folder from storage.objects) files
    where bucket_id = $1 and folder collate "C" > $2 and folder collate "C" < $6 and folder collate "C" BEYOND place
    order by folder collate "C" DIRECTION limit 1) next(name)
  where found < $4::bigint and number < 500)
select max(found) >= $4::bigint or max(number) = 500,
  set_config('kivo.folders', coalesce(json_agg(name) filter (where name is not null), '[]')::text, true) from folders
