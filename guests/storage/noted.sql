-- The folders that folders.sql has noted, as the caller sees them. $7 says that there may be others.
with
  noted as materialized (
    -- 0 is the sign behind the slash.
    select name, strpos(lower(name), lower($3)) > 0 as fits, $2 || name || '/' as place, $2 || name || '0' as behind
    from json_array_elements_text(current_setting('kivo.folders')::json) name),

  folders as materialized (
    select noted.name from noted, lateral (
      select from storage.objects where bucket_id = $1 and name collate "C" >= place and name collate "C" < behind
      order by name collate "C" limit 1) seen where fits),

  -- They only matter where these are all.
  gaps as materialized (
    select behind as place, coalesce(lead(place) over (order by place collate "C"), $6) as next
    from (select place, behind from noted union all select '', $2) places where not $7::bool),

