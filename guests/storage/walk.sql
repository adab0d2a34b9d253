-- The same where policies or the search leave out most folders: this goes through all that the caller sees, 100 entries
-- at a time, and then on behind the folder of the last one. It begins at $7, and $8 and $9 stand behind folders and
-- files for what comes next. BEYOND and DIRECTION are replaced.
with recursive
  steps as (
    select null::text[] as folders, 0 as found, $7 as place, null::text collate "C" as first, null::text collate "C" as last
    union all
    select next.folders, found + coalesce(cardinality(next.folders), 0),
      $2 || split_part(next.place, '/', 1) || case when strpos(next.place, '/') > 0 then $8 else $9 end,
      $2 || next.first, $2 || next.last || e'\x01'
    from steps, lateral (
      select (array_agg(place))[count(*)] as place, array_agg(distinct entry) filter (where fits and place <> entry) as folders,
        min(entry collate "C") filter (where fits and place = entry) as first,
        max(entry collate "C") filter (where fits and place = entry) as last
      from (
        select place, entry, strpos(lower(entry), lower($3)) > 0 as fits from (
          select place, split_part(place, '/', 1) as entry from (
            select substr(name, length($2) + 1) as place from storage.objects
            where bucket_id = $1 and name collate "C" > $2 and name collate "C" < $6 and name collate "C" BEYOND steps.place
            order by name collate "C" DIRECTION limit 100) names) entries) fitting
      having count(*) > 0) next
    where found < $4::bigint + $5::bigint),
  folders as materialized (select unnest(folders) as name from steps),
  gaps as materialized (select first as place, last as next from steps where first is not null),

