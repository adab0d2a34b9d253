-- The project's stored `files`, a line for each, which are storage.objects with their `size` and the `longest_metadata`
-- that is of use. Servers sort texts as their language does. To compare lists, these are sorted by their bytes.
select coalesce(string_agg(json_build_object(
  'bucket', bucket_id,
  'name', name,
  'size', coalesce(size, 0),
  'ownerId', coalesce(nullif(owner_id, ''), owner::text),
  'contentType', coalesce(nullif(metadata->>'mimetype', ''), 'application/octet-stream'),
  'cacheControl', regexp_replace(coalesce(nullif(metadata->>'cacheControl', ''), 'max-age=3600'), '^([0-9]+)$', 'max-age=\1'),
  'userMetadata', left(coalesce(nullif(user_metadata, 'null'), '{}')::text, longest_metadata)
)::text, E'\n' order by bucket_id collate "C", name collate "C"), '') || E'\n'
from files
