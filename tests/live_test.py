#!/usr/bin/python3 -u
"""Listens to a project over WebSocket, as people's browsers do. KIVO_WASM names the program."""
import base64, json, os, socket, struct, time, unittest, urllib.request
from concurrent.futures import ThreadPoolExecutor
from accounts_test import Project, service, token

user = lambda number: token({"role": "authenticated", "sub": "00000000-0000-0000-0000-%012d" % number,
                             "exp": int(time.time()) + 600})


class Socket:
    """A WebSocket that speaks in arrays."""

    def __init__(self, port, key, address=""):
        self.socket, self.bytes, self.heard, self.count = socket.create_connection(("127.0.0.1", port), 30), b"", [], 0
        self.socket.sendall(("GET /realtime/v1/websocket?vsn=2.0.0&apikey=%s HTTP/1.1\r\nHost: x\r\nUpgrade: websocket\r\n"
                             "Connection: Upgrade\r\nX-Forwarded-For: %s\r\nSec-WebSocket-Version: 13\r\nSec-WebSocket-Key: %s\r\n\r\n"
                             % (key, address, base64.b64encode(os.urandom(16)).decode())).encode())
        while b"\r\n\r\n" not in self.bytes: self.bytes += self.socket.recv(4096)
        head, self.bytes = self.bytes.split(b"\r\n\r\n", 1)
        self.status = int(head.split()[1])

    def say(self, topic, event, payload):
        self.count += 1
        text = json.dumps(["1", str(self.count), topic, event, payload]).encode()
        size = bytes([0x80 | len(text)]) if len(text) < 126 else b"\xfe" + struct.pack(">H", len(text))
        self.socket.sendall(b"\x81" + size + bytes(4) + text)

    def hear(self, event, limit=30):
        """The payload of the next message of this kind; those before it are kept."""
        end = time.monotonic() + limit
        while True:
            for at, message in enumerate(self.heard):
                if message[3] == event: return self.heard.pop(at)[4]
            self.socket.settimeout(max(end - time.monotonic(), 0.001))
            try: more = self.socket.recv(65536)
            except TimeoutError: return None
            if not more: raise ConnectionError("the service hung up")
            self.bytes += more
            while len(self.bytes) > 1:
                size, start = self.bytes[1] & 127, 2
                if size > 125:
                    start = 4 if size == 126 else 10
                    if len(self.bytes) < start: break
                    size = int.from_bytes(self.bytes[2:start], "big")
                if len(self.bytes) < start + size: break
                if self.bytes[0] == 0x81: self.heard.append(json.loads(self.bytes[start:start + size]))
                self.bytes = self.bytes[start + size:]

    def ask(self, topic, event, payload):
        self.say(topic, event, payload)
        return self.hear("phx_reply")

    def join(self, topic, key=None, **config):
        answer = self.ask("realtime:" + topic, "phx_join", {"config": config, **({"access_token": key} if key else {})})
        assert answer["status"] == "ok", answer
        if "postgres_changes" in config:
            answer["system"] = self.hear("system")
        return answer


class Live(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.project = Project()
        cls.addClassCleanup(cls.project.end)

    sql = lambda self, text: self.project.sql(text)

    def test_people_hear_each_other(self):
        anyone = token({"role": "anon"})
        self.assertEqual(Socket(self.project.port, "x").status, 403)
        one, two, deaf = (Socket(self.project.port, anyone) for _ in range(3))
        self.assertEqual(one.ask("phoenix", "heartbeat", {})["status"], "ok")
        self.assertEqual(one.ask("realtime:room", "broadcast", {})["status"], "error")  # not there yet
        self.assertIn("Unknown", one.ask("realtime:room", "phx_join", {"config": {"x": 1}})["response"]["reason"])
        for config in {"private": "true"}, {"postgres_changes": {}}, {"postgres_changes": [1]}:
            self.assertEqual(one.ask("realtime:room", "phx_join", {"config": config})["status"], "error")
        one.join("room", broadcast={"self": True, "ack": True}, presence={"key": "ann"})
        two.join("room", presence={"key": "ben"})
        deaf.join("other")
        self.assertEqual(two.hear("presence_state"), {})
        said = {"type": "broadcast", "event": "hello", "payload": {"ü": [1]}}
        self.assertEqual(one.ask("realtime:room", "broadcast", said)["status"], "ok")
        self.assertEqual([client.hear("broadcast") for client in (one, two)], [said, said])

        one.ask("realtime:room", "presence", {"type": "presence", "event": "track", "payload": {"mood": "good"}})
        shown = two.hear("presence_diff")["joins"]["ann"]["metas"][0]
        self.assertEqual(shown["mood"], "good")
        deaf.join("room", presence={"key": "ann"})  # who can take her name, but not her place
        deaf.ask("realtime:room", "presence", {"event": "track", "payload": {"phx_ref": shown["phx_ref"]}})
        self.assertNotEqual(two.hear("presence_diff")["joins"]["ann"]["metas"][0]["phx_ref"], shown["phx_ref"])
        deaf.ask("realtime:room", "phx_leave", {})
        two.hear("presence_diff")
        late = Socket(self.project.port, anyone)
        late.join("room")
        self.assertEqual(list(late.hear("presence_state")), ["ann"])
        one.socket.close()
        self.assertEqual(list(two.hear("presence_diff")["leaves"]), ["ann"])

        body = json.dumps({"messages": [{"topic": "room", "event": "e", "payload": {"x": 1}}]}).encode()
        request = urllib.request.Request("http://127.0.0.1:%d/realtime/v1/api/broadcast" % self.project.port, body,
                                         {"apikey": anyone, "Content-Type": "application/json"})
        self.assertEqual(urllib.request.urlopen(request).status, 202)
        self.assertEqual(two.hear("broadcast")["payload"], {"x": 1})
        self.assertIsNone(deaf.hear("broadcast", 0.2))

    def test_who_writes_very_much_keeps_only_his_own_table_waiting(self):
        self.sql("""create table log (id int primary key); create table latest (id int primary key);
                    alter table log enable row level security; create policy few on log using (id % 1000 = 0);
                    alter publication voveraze_realtime add table log, latest""")
        reader = Socket(self.project.port, token({"role": "anon"}))
        reader.join("r", postgres_changes=[{"event": "*", "schema": "public"}])
        self.sql("insert into log select generate_series(1, 200000)")
        self.sql("insert into latest values (1)")
        heard = []
        while not heard or heard[-1]["table"] != "latest": heard.append(reader.hear("postgres_changes")["data"])
        self.assertLess(len(heard), 200)

    def test_changes_reach_those_who_may_see_them(self):
        self.sql("""create table notes (id int primary key, owner uuid, text text, tags text[], data jsonb, n numeric,
                      hidden text);
                    alter table notes enable row level security;
                    create policy own on notes using (owner = auth.uid());
                    revoke select on notes from authenticated;
                    grant select (id, owner, text, tags, data, n) on notes to authenticated;
                    create table open (id int primary key, year int);
                    alter publication voveraze_realtime add table notes, open""")
        one, two, boss = (Socket(self.project.port, key) for key in (user(1), user(2), service))
        all_notes = [{"event": "*", "schema": "public", "table": "notes"}]
        for client in one, two, boss:
            self.assertEqual(client.join("notes", postgres_changes=all_notes)["system"]["status"], "ok")
        answer = two.join("open", postgres_changes=[{"event": "INSERT", "table": "open", "filter": "year=gt.1930"},
                                                    {"event": "*", "table": "open", "filter": "year=in.(1,2)"}])
        for change, why in (({"table": "none"}, "no table"), ({"schema": "*"}, "no schema"), ({"table": "open", "filter": "year=eq.x"}, "no sense"),
                            ({"table": "open", "filter": "x=eq.1"}, "no column")):
            self.assertIn(why, boss.join(why, postgres_changes=[change])["system"]["message"])
        guess = two.join("guess", postgres_changes=[{"table": "notes", "filter": "hidden=eq.secret"}])
        self.assertIn("may not read", guess["system"]["message"])

        mine = "'00000000-0000-0000-0000-000000000001'"
        self.sql("insert into notes values (1, %s, 'ä', '{a,\"b,c\",NULL}', '{\"x\":[1]}', 1.50, 'secret')" % mine)
        heard = one.hear("postgres_changes")["data"]
        self.assertEqual((heard["type"], heard["record"]),
                         ("INSERT", {"id": 1, "owner": mine.strip("'"), "text": "ä", "tags": ["a", "b,c", None],
                                     "data": {"x": [1]}, "n": 1.5}))
        self.assertEqual(boss.hear("postgres_changes")["data"]["record"]["hidden"], "secret")
        self.sql("update notes set text = 'b'")
        self.assertEqual(one.hear("postgres_changes")["data"]["record"]["text"], "b")
        self.sql("insert into notes values (2); delete from notes")  # one of which nobody but the last may see
        self.assertEqual([boss.hear("postgres_changes")["data"]["type"] for _ in range(4)],
                         ["UPDATE", "INSERT", "DELETE", "DELETE"])
        gone = one.hear("postgres_changes")["data"]
        self.assertEqual((gone["type"], gone["old_record"]), ("DELETE", {"id": 1}))  # of a deleted one, the key
        self.assertIsNone(one.hear("postgres_changes", 0.3))

        self.sql("insert into open values (1, 1900), (2, 1950), (3, 2)")
        ids = [change["id"] for change in answer["response"]["postgres_changes"]]
        self.assertEqual([two.hear("postgres_changes")["ids"] for _ in range(2)], [ids[:1], ids[1:]])

    def test_who_listens_very_much_keeps_nobody_else_waiting(self):
        self.sql("""create table busy (id int primary key); alter table busy enable row level security;
                    create policy slow on busy using (auth.jwt() ->> 'slow' is null or pg_sleep(0.02) is not null);
                    alter publication voveraze_realtime add table busy""")
        one, many = Socket(self.project.port, user(1), "1.1.1.1"), Socket(self.project.port, user(2), "2.2.2.2")
        one.join("busy", postgres_changes=[{"table": "busy"}])
        for number in range(120):
            many.join(str(number), token({"role": "authenticated", "slow": number}), postgres_changes=[{"table": "busy"}])
        begin = time.monotonic()
        for number in range(5): self.sql("insert into busy values (%d)" % number)
        self.assertEqual([one.hear("postgres_changes")["data"]["record"]["id"] for _ in range(5)], list(range(5)))
        self.assertLess(time.monotonic() - begin, 1.5)
        self.assertEqual([many.hear("postgres_changes")["data"]["record"]["id"] for _ in range(600)], [n // 120 for n in range(600)])
        self.assertIsNone(many.hear("postgres_changes", 0.3))

    def test_filters_compare_as_the_database_does(self):
        self.sql("""create table goods (id int primary key, price numeric, cost money, name text, tags text[], made date);
                    alter publication voveraze_realtime add table goods""")
        long = ",".join(map(str, range(10, 9000)))
        fits = {"price=eq.1.50": True, "price=neq.1.5": False, "price=gt.1.49": True, "price=in.(%s,01.500)" % long: True, "price=in.()": False,
                "cost=eq.2": True, "cost=in.(2,3)": True, "name=eq.a,b": True, 'name=in.("a,b",c)': True, "name=in.(a,b)": False,
                "tags=eq.{a}": True, "tags=eq.{b}": False, "made=lte.2020-01-01": True, "made=neq.2020-01-01": False}
        client = Socket(self.project.port, service)
        answer = client.join("goods", postgres_changes=[{"table": "goods", "filter": filter} for filter in fits])
        self.assertEqual(answer["system"]["status"], "ok", answer["system"])
        self.sql("insert into goods values (1, 1.5, 2, 'a,b', '{a}', '2020-01-01')")
        ids, heard = [change["id"] for change in answer["response"]["postgres_changes"]], client.hear("postgres_changes")["ids"]
        self.assertEqual({filter: number in heard for filter, number in zip(fits, ids)}, fits)
        refused = client.join("long", postgres_changes=[{"table": "goods", "filter": "name=gt." + "x" * 101}])
        self.assertIn("at most 100 bytes", refused["system"]["message"])

    def test_filters_tell_nothing_of_hidden_rows(self):
        self.sql("""create type mood as enum ('good', 'bad');
                    create table diary (id int primary key, owner uuid, text text, at timestamptz, moods mood[]);
                    alter table diary replica identity full;
                    alter table diary enable row level security;
                    create policy own on diary using (owner = auth.uid());
                    alter publication voveraze_realtime add table diary""")
        one, two = (Socket(self.project.port, user(number)) for number in (1, 2))
        one.join("mine", postgres_changes=[{"table": "diary", "filter": "text=eq.secret"}])
        two.join("guess", postgres_changes=[{"table": "diary", "filter": "text=eq.secret"},
                                            {"table": "diary", "filter": "id=eq.2"}])
        for number in 1, 2:
            self.sql("insert into diary values (%d, '00000000-0000-0000-0000-000000000001', 'secret', '2020-01-01Z',"
                     " '{good,bad}')" % number)
            record = one.hear("postgres_changes")["data"]["record"]
            self.sql("delete from diary")
        self.assertEqual((record["at"], record["moods"]), ("2020-01-01T00:00:00+00:00", ["good", "bad"]))
        self.assertIsNone(two.hear("postgres_changes", 0.5))  # not even that a row of this key is gone

    def test_deleted_rows_are_judged_as_they_were(self):
        self.sql("""create table rooms (id int primary key, open bool);
                    create table "Said" (id int primary key, gone int, room int references rooms, text text, whole text, by uuid);
                    alter table "Said" drop gone;
                    insert into rooms values (1, true), (2, false);
                    alter table "Said" enable row level security;
                    create function loud("Said") returns bool language sql as 'select upper($1.text) = $1.text';
                    create policy open on "Said" using (exists (select from rooms where rooms.id = "Said".room and open)
                                                        and loud("Said"));
                    create policy own on "Said" using (by = auth.uid());
                    create policy short on "Said" as restrictive using (length(whole) < 100000);
                    alter publication voveraze_realtime add table "Said";
                    insert into "Said" (id, room, text) values (1, 1, 'A",\\()'), (2, 2, 'B'), (3, 1, 'c'), (4, 1, 'D');
                    insert into "Said" values (5, 2, 'e', '', '00000000-0000-0000-0000-000000000001');
                    update "Said" set whole = coalesce(whole, repeat(md5(id::text), case id when 4 then 4000 else 3000 end))""")
        one = Socket(self.project.port, user(1))
        one.join("said", postgres_changes=[{"table": "Said", "event": "DELETE"}])
        self.sql('delete from "Said"')
        self.assertEqual([one.hear("postgres_changes")["data"]["old_record"] for _ in range(2)], [{"id": 1}, {"id": 5}])
        self.assertIsNone(one.hear("postgres_changes", 0.3))

    def test_each_hears_of_the_rows_that_he_may_read(self):
        ann, bob = ("00000000-0000-0000-0000-%012d" % number for number in (1, 2))
        people = {"ann": {"role": "authenticated", "sub": ann, "level": "1", "email": "A@x.test"},
                  "bob": {"role": "authenticated", "sub": bob, "level": "none"}, "guest": {"role": "anon"},
                  "keeper": {"role": "keeper"}}
        seen_by = {"owner = auth.uid()": "ann keeper keeper", "owner = (select auth.uid())": "ann", "open": "ann bob guest",
                   "owner is distinct from (select auth.uid())": "bob guest", "(auth.jwt() ->> 'level')::int > 0": "ann",
                   "current_user = 'anon'": "guest", "mood = 'good' and auth.role() = 'authenticated'": "ann bob",
                   "lower(auth.email()) = lower(mail)": "ann", "owner = cached_user()": "ann",
                   "exists (select from friends where person = auth.uid())": "bob"}
        self.sql("""create schema seen; grant usage on schema seen to anon, authenticated;
                    create role keeper; grant keeper to authenticator; grant all on schema seen to keeper;
                    create type seen.mood as enum ('good', 'bad');
                    create table friends (person uuid); insert into friends values ('%s');
                    create function cached_user() returns uuid language plpgsql as $$ begin
                      if coalesce(current_setting('own.user', true), '') = '' then
                        perform set_config('own.user', coalesce(auth.uid(), gen_random_uuid())::text, false);
                      end if;
                      return current_setting('own.user'); end $$""" % bob)
        tables = ["seen.t%d" % number for number in range(len(seen_by))]
        for table, condition in zip(tables, seen_by):
            self.sql("""create table {0} (id int primary key, owner uuid, mail text, mood seen.mood, open bool);
                        alter table {0} enable row level security; grant select on {0} to anon, authenticated;
                        create policy it on {0} using ({1}); create policy most on {0} as restrictive using (id < 5);
                        alter publication voveraze_realtime add table {0}""".format(table, condition))
        self.sql("alter table seen.t0 owner to keeper")  # for whom its policies don't hold: he hears of both rows
        clients = {name: Socket(self.project.port, token(person)) for name, person in people.items()}
        for client in clients.values(): client.join("seen", postgres_changes=[{"schema": "seen"}])
        for change in "insert into %s values (5, '{0}', 'a@X.test', 'good', true), (1, '{0}', 'a@X.test', 'good', true)".format(ann), "delete from %s":
            for table in tables: self.sql(change % table)
            heard = {condition: [] for condition in seen_by}
            for name, client in clients.items():
                while change := client.hear("postgres_changes", 1):
                    heard[list(seen_by)[int(change["data"]["table"][1:])]].append(name)
            self.assertEqual({condition: " ".join(names) for condition, names in heard.items()}, seen_by)

    def test_rows_that_go_with_what_showed_them(self):
        self.sql("""create table clubs (id int primary key);
                    create table members (club int references clubs on delete cascade, who uuid);
                    create table plans (id int primary key, club int references clubs on delete cascade);
                    alter table plans enable row level security;
                    create policy own on plans using (exists (select from members m where m.club = plans.club and who = auth.uid()));
                    alter publication voveraze_realtime add table plans;
                    insert into clubs values (1), (2);
                    insert into members values (1, '00000000-0000-0000-0000-000000000001'), (2, '00000000-0000-0000-0000-000000000002');
                    insert into plans values (1, 1), (2, 2)""")
        members = [Socket(self.project.port, user(number)) for number in (1, 2)]
        for member in members: member.join("plans", postgres_changes=[{"table": "plans", "event": "DELETE"}])
        self.sql("delete from clubs")
        for number, member in enumerate(members, 1):
            self.assertEqual(member.hear("postgres_changes")["data"]["old_record"], {"id": number})
            self.assertIsNone(member.hear("postgres_changes", 0.3))

    def test_deleted_rows_of_partitions(self):
        self.sql("""create table parted (id int primary key, by uuid) partition by range (id);
                    create table parted_all partition of parted default;
                    alter table parted enable row level security;
                    create policy own on parted using (by = auth.uid() or by is null);
                    alter publication voveraze_realtime add table parted;
                    alter publication voveraze_realtime set (publish_via_partition_root);
                    insert into parted select i, ('00000000-0000-0000-0000-00000000000' || i)::uuid from generate_series(1, 3) i""")
        self.addCleanup(self.sql, "alter publication voveraze_realtime set (publish_via_partition_root = false)")
        two = Socket(self.project.port, user(2))
        two.join("parted", postgres_changes=[{"table": "parted", "event": "DELETE"}])
        self.sql("delete from parted")
        self.assertEqual(two.hear("postgres_changes")["data"]["old_record"], {"id": 2})
        self.assertIsNone(two.hear("postgres_changes", 0.5))

    def test_rights_that_a_role_has_lost_count_no_longer(self):
        self.sql("""create table news (id int primary key); revoke all on news from authenticated;
                    create role readers; grant select on news to readers;
                    grant readers to authenticated with inherit true;
                    alter publication voveraze_realtime add table news""")
        one, boss = Socket(self.project.port, user(1)), Socket(self.project.port, service)
        for client in one, boss: client.join("news", postgres_changes=[{"table": "news"}])
        self.sql("insert into news values (1)")
        for client in one, boss: self.assertEqual(client.hear("postgres_changes")["data"]["record"], {"id": 1})
        self.sql("revoke readers from authenticated")  # which changes nothing about the table
        time.sleep(1)
        self.sql("insert into news values (2)")
        self.assertEqual(boss.hear("postgres_changes")["data"]["record"], {"id": 2})
        self.assertIsNone(one.hear("postgres_changes", 1))

    def test_no_change_is_lost(self):
        self.sql("""create table quick (id int primary key); alter table quick enable row level security;
                    create policy known on quick using (auth.uid() is not null);
                    alter publication voveraze_realtime add table quick""")
        client = Socket(self.project.port, user(1))
        client.join("quick", postgres_changes=[{"table": "quick"}])
        self.sql("do $$ begin for i in 1..500 loop insert into quick values (i); commit; perform pg_sleep(0.003); end loop;"
                 "end $$")
        heard = [client.hear("postgres_changes") for _ in range(500)]
        self.assertEqual([change and change["data"]["record"]["id"] for change in heard], list(range(1, 501)))

    def test_changes_are_told_again_once_that_is_said(self):
        self.sql("create table again (id int); create table other (id int); alter publication voveraze_realtime add table again")
        client = Socket(self.project.port, service)
        client.join("again", postgres_changes=[{"table": "again"}])
        with ThreadPoolExecutor() as pool:  # until a transaction ends, nothing can be followed anew
            pool.submit(self.sql, "begin; insert into other values (1); select pg_sleep(4); commit")
            time.sleep(0.5)
            self.sql("select pg_terminate_backend(pid) from pg_stat_activity where backend_type = 'walsender'")
            self.assertEqual([client.hear("system")["status"] for _ in range(2)], ["error", "ok"])
            self.sql("insert into again values (1)")
            self.assertEqual(client.hear("postgres_changes", 10)["data"]["record"], {"id": 1})

    def test_private_topics_obey_policies(self):
        self.sql("""create policy hear on realtime.messages for select to authenticated
                      using (realtime.topic() = 'club' and extension = 'broadcast');
                    create policy speak on realtime.messages for insert to authenticated
                      with check (realtime.topic() = 'club' and auth.uid()::text like '%1')""")
        one, two, guest = (Socket(self.project.port, key) for key in (user(1), user(2), token({"role": "anon"})))
        one.join("club", private=True)
        two.join("club", private=True)
        for client, topic in (guest, "club"), (one, "elsewhere"):
            self.assertEqual(client.ask("realtime:" + topic, "phx_join", {"config": {"private": True}})["status"], "error")
        guest.join("club")  # another topic of that name, open to all
        one.say("realtime:club", "broadcast", {"type": "broadcast", "event": "e", "payload": {}})
        self.assertEqual(two.hear("broadcast")["event"], "e")
        self.assertEqual(two.ask("realtime:club", "broadcast", {"event": "e"})["status"], "error")
        self.sql("select realtime.send('{\"from\":\"the database\"}', 'news', 'club')")
        self.assertEqual(two.hear("broadcast")["payload"], {"from": "the database"})
        self.assertIsNone(guest.hear("broadcast", 0.3))
        self.assertEqual(self.sql("select count(*) from realtime.messages"), "1")  # trials leave nothing behind

    def test_who_is_put_out_is_out_whatever_strangers_do(self):
        self.sql("""create table guests (person uuid);
                    insert into guests select ('00000000-0000-0000-0000-00000000000' || n)::uuid from generate_series(1, 2) n;
                    create policy guests on realtime.messages
                      using (case realtime.topic() when 'vault' then pg_sleep(0.2) is null
                             else realtime.topic() like 'party%' and exists (select from guests where person = auth.uid()) end)""")
        one, two = (Socket(self.project.port, user(number)) for number in (1, 2))
        for number in range(20): one.join("party %d" % number, private=True)
        two.join("party 0", private=True)
        strangers, over = [Socket(self.project.port, token({"role": "anon"})) for _ in range(40)], False

        def ask(stranger):
            while not over: stranger.ask("realtime:vault", "phx_join", {"config": {"private": True}})

        with ThreadPoolExecutor(40) as pool:
            for stranger in strangers: pool.submit(ask, stranger)
            self.sql("delete from guests where person::text like '%2'")
            out = two.hear("system", 50)
            over = True
        self.assertIn("any more", (out or {"message": "nothing"})["message"])
        one.say("realtime:party 0", "broadcast", {"event": "e"})
        self.assertIsNone(two.hear("broadcast", 0.5))
        self.assertEqual(one.ask("realtime:party 0", "presence", {"event": "track"})["status"], "ok")

    def test_a_token_ends(self):
        client = Socket(self.project.port, token({"role": "anon"}))
        client.join("short", token({"role": "anon", "exp": int(time.time()) - 25}))  # clocks may differ by 30 s
        self.assertIn("ended", client.hear("system")["message"])
        self.assertEqual(client.hear("phx_close"), {})
        self.assertEqual(client.ask("realtime:short", "broadcast", {"event": "e"})["status"], "error")

    def test_one_client_takes_nothing_from_others(self):
        one, two = ("00000000-0000-0000-0000-%012d" % number for number in (1, 2))
        self.sql("""create table own (id int primary key, owner uuid);
                    create policy own on own using (owner = auth.uid() and (auth.jwt() ->> 'level')::int > 0);
                    revoke all on own from anon;
                    create table keyless (owner uuid);
                    create policy own on keyless using (owner = auth.uid());
                    insert into keyless values ('%s');
                    alter table own enable row level security;
                    alter table keyless enable row level security;
                    alter publication voveraze_realtime add table own, keyless""" % two)
        person = lambda level: token({"role": "authenticated", "sub": one, "level": level})
        good, broken, guest, other = (Socket(self.project.port, key)
                                      for key in (person("1"), person("x"), token({"role": "anon"}), user(2)))
        for client in good, broken, guest, other: client.join("all", postgres_changes=[{"schema": "public"}])
        self.sql("insert into keyless values ('%s'); insert into own values (1, '%s')" % (one, one))
        self.assertEqual(good.hear("postgres_changes")["data"]["table"], "own")
        for client in broken, guest, other:  # without a key nobody can tell whose row it is
            self.assertIsNone(client.hear("postgres_changes", 0.2))

        large = {"event": "track", "payload": {"x": "y" * 20000}}
        self.assertEqual(good.ask("realtime:all", "presence", large)["status"], "error")
        replies = [good.ask("realtime:%d" % number, "phx_join", {"config": {}})["status"] for number in range(300)]
        self.assertEqual((replies[0], replies[-1]), ("ok", "error"))

    def test_who_says_and_shows_much_ends_nobodys_connection(self):
        one, two, anyone = Socket(self.project.port, user(1)), Socket(self.project.port, user(2)), token({"role": "anon"})
        one.join("loud")
        show = lambda client, size: client.ask("realtime:loud", "presence", {"event": "track", "payload": {"x": "y" * size}})["status"]
        self.assertEqual(show(one, 10_000), "ok")
        strangers = [Socket(self.project.port, anyone) for _ in range(80)]  # all of them are the same one's
        for stranger in strangers:
            stranger.join("loud")
            self.assertEqual(show(stranger, 15_000), "ok")
        self.assertIn("others need the room", strangers[0].hear("system")["message"])
        two.join("loud")
        people = two.hear("presence_state").values()
        self.assertIn(10_000, [len(person["metas"][0]["x"]) for person in people])
        self.assertLess(len(people), 75)

        crowd = [Socket(self.project.port, anyone) for _ in range(800)]
        for client in crowd: client.join("hall")
        for client in crowd: client.say("realtime:hall", "presence", {"event": "track"})  # of which all the others hear
        begin = time.monotonic()
        self.assertEqual(one.ask("phoenix", "heartbeat", {})["status"], "ok")
        self.assertLess(time.monotonic() - begin, 3)
        for client in crowd: client.socket.close()

        two.join("talk")
        one.join("talk")
        with ThreadPoolExecutor() as pool:
            heard = pool.submit(lambda: [two.hear("broadcast")["event"] for _ in range(300)])
            for number in range(300): one.say("realtime:talk", "broadcast", {"event": str(number), "payload": "x" * 60_000})
            self.assertEqual(heard.result(), [str(number) for number in range(300)])

    def test_the_database_sleeps_when_nobody_listens(self):
        client = Socket(self.project.port, service)
        client.join("x", postgres_changes=[{"schema": "public"}])
        self.assertEqual(self.sql("select count(*) from pg_replication_slots where temporary"), "1")
        client.socket.close()
        end = time.monotonic() + 30
        while self.sql("select count(*) from pg_replication_slots") != "0" and time.monotonic() < end: time.sleep(0.5)
        self.assertEqual(self.sql("select count(*) from pg_replication_slots"), "0")
        # Who wakes it hears all that is written once he has joined, even if it can't be followed before others are done.
        self.sql("create table slow (id int)")
        with ThreadPoolExecutor() as pool:
            pool.submit(self.sql, "begin; insert into slow values (1); select pg_sleep(2); commit")
            time.sleep(0.5)
            client = Socket(self.project.port, service)
            client.join("x")
            self.sql("select realtime.send('{}', 'e', 'x', false)")
            self.assertIsNotNone(client.hear("broadcast", 5))


if __name__ == "__main__": unittest.main(warnings="ignore")
