do $$
begin
  if to_regclass('realtime.messages') is null then
    create table realtime.messages (
      id uuid not null default gen_random_uuid(),
      topic text not null,
      extension text not null,
      event text,
      payload jsonb,
      private boolean default false,
      inserted_at timestamp not null default now(),
      updated_at timestamp not null default now(),
      primary key (id, inserted_at)
    ) partition by range (inserted_at);
    drop publication if exists voveraze_realtime_messages_publication;  -- of one that was deleted
    alter table realtime.messages enable row level security;
    grant usage on schema realtime to anon, authenticated, service_role;
    grant select, insert, update, delete on realtime.messages to anon, authenticated, service_role;
  end if;

  -- One place for all, so that a row can be written at any time.
  if not exists (select from pg_inherits where inhparent = 'realtime.messages'::regclass) then
    create table realtime.messages_all partition of realtime.messages default;
  end if;

  -- The topic that a policy on the table judges.
  if to_regprocedure('realtime.topic()') is null then
    create function realtime.topic() returns text stable language sql
      return nullif(current_setting('realtime.topic', true), '');
  end if;
  if to_regprocedure('realtime.send(jsonb, text, text, boolean)') is null then
    create function realtime.send(payload jsonb, event text, topic text, private boolean default true) returns void
    language sql begin atomic
      insert into realtime.messages (payload, event, topic, private, extension)
      values (send.payload, send.event, send.topic, send.private, 'broadcast');
    end;
  end if;

  if not exists (select from pg_publication where pubname = 'voveraze_realtime') then
    create publication voveraze_realtime;
  end if;
  if not exists (select from pg_publication where pubname = 'voveraze_realtime_messages_publication') then
    create publication voveraze_realtime_messages_publication for table realtime.messages;
  end if;
end $$;
