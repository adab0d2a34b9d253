#!/usr/bin/python3 -u
"""Uses the application in every way at once, breaks off wherever that is possible, and quits in the middle of it all,
again and again with the same data:

    stress.py SECONDS [SEED]

Any answer is fine, and so is none, but the application may not end by itself, nor keep somebody waiting who asks for little,
and it quits in order. What sanitizers report counts, too. The environment names both programs: KIVO_DESKTOP and
KIVO_DESKTOP_RUNTIME."""
import contextlib, glob, http.client, json, multiprocessing, os, random, signal, socket, struct, subprocess, sys, time
import urllib.parse, zlib
from backups_test import Application, password, phrase
from ports import free_port

longest_quit = 15  # requests that are under way have ten seconds
longest_wait = 30  # for a small question, on a machine that has too much to do

patience = float(os.environ.get("KIVO_PATIENCE", "1"))  # a sanitizer takes its time


# ----------------------------------------------------------------------------------------------- One exchange

def number(value, bits, first=0):
    """As HTTP/2 writes it in its heads."""
    most = (1 << bits) - 1
    if value < most: return bytes([first | value])
    written, value = [first | most], value - most
    while value > 127: written, value = written + [value & 127 | 128], value >> 7
    return bytes(written + [value])


def frame(kind, flags, stream, content=b""):
    return struct.pack(">I", len(content))[1:] + bytes([kind, flags]) + struct.pack(">I", stream) + content


def as_http2(method, path, headers, body):
    """The bytes of a connection with a few equal requests, some of which are taken back."""
    headers = {":method": method, ":scheme": "http", ":path": path, ":authority": headers["Host"], **headers}
    head = b"".join(b"\0" + b"".join(number(len(text), 7) + text for text in (name.lower().encode(), value.encode()))
                    for name, value in headers.items() if name != "Host")
    sent = b"PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n" + frame(4, 0, 0)
    for stream in range(1, 2 * random.randint(1, 20), 2):
        sent += frame(1, 4 if body else 5, stream, head)
        if body: sent += frame(0, 1, stream, body)
        if random.random() < 0.2: sent += frame(3, 0, stream, struct.pack(">I", 8))
    return sent


def exchange(port, method, path, headers, body=b""):
    """Sends a request, perhaps with others behind it or not to its end, and reads as much of the answer as it likes."""
    if random.random() < 0.2: sent = as_http2(method, path, headers, body)
    else:
        lines = ["%s %s HTTP/1.1" % (method, path), *map(": ".join, headers.items()), "Content-Length: %d" % len(body)]
        sent = ("\r\n".join(lines) + "\r\n\r\n").encode() + body
        sent *= random.choice((1, 1, 1, 5))
    with socket.create_connection(("127.0.0.1", port), 10) as connection:
        if random.random() < 0.3: sent = sent[:random.randrange(len(sent))]
        place = random.randrange(len(sent) + 1)
        connection.sendall(sent[:place])
        if random.random() < 0.1: time.sleep(random.random())
        connection.sendall(sent[place:])
        if random.random() < 0.3: connection.shutdown(socket.SHUT_WR)
        connection.settimeout(random.choice((0.001, 0.1, 3)))
        with contextlib.suppress(TimeoutError):
            while random.random() < 0.95 and connection.recv(random.choice((1, 100, 100_000))): pass
        if random.random() < 0.5:  # hangs up at once
            connection.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))


# -------------------------------------------------------------------------------------------------- The doors

class World:
    """What everybody knows of the application that runs now."""

    def __init__(self, application, projects):
        self.application, self.projects = application, projects
        self.idle = []  # projects that never run
        self.admin = int(application.address.split(":")[1])
        self.gateway = int(application.environment["KIVO_DESKTOP_API_PORT"])
        self.assistants, self.metrics = free_port(), free_port()
        self.token = ""

    def ask(self, method, path, body=None):
        """A question to the administration, as a page has it, to its end."""
        return self.application.call(method, path, None if body is None else json.dumps(body))

    def change(self, method, path, body=None): return self.ask(method, "/api/admin/v1/" + path, body)

    def page(self, method, path, body=b""):
        """The same as change() and ask(), but who knows how it ends."""
        exchange(self.admin, method, path, {"Host": self.application.address, "Origin": "http://" + self.application.address,
                                            "Content-Type": "application/json", **self.application.headers}, body)

    def some(self): return random.choice(self.projects)


def looks_at_pages(world):
    place, project = "/api/admin/v1/", world.some()["id"]
    world.page("GET", random.choice(["/", "/studio/", "/assets/none.js", *(place + name for name in (
        "projects", "operations", "settings", "mcp", "mcp/credentials", "hosted/platform", "functions/addon", "session", "capabilities",
        "projects/" + project, "projects/%s/functions/logs" % project)), *("/api/platform/" + name % project for name in (
            "pg-meta/%s/tables", "pg-meta/%s/policies", "auth/%s/users", "storage/%s/buckets", "projects/%s/content", "projects/%s/api/rest"))]))


def looks_all_day(world):
    """As the tray and open pages do."""
    page = http.client.HTTPConnection("127.0.0.1", world.admin, timeout=30)
    for _ in range(300):
        page.request("GET", "/api/admin/v1/projects", headers={"Host": world.application.address, **world.application.headers})
        page.getresponse().read()


def asks_the_api(world):
    project = world.some()
    path = random.choice(("/rest/v1/notes?select=*", "/auth/v1/settings", "/storage/v1/bucket", "/functions/v1/hello", "/functions/v1/none", "/rest/v1/", "/none"))
    exchange(world.gateway, random.choice(("GET", "GET", "POST", "OPTIONS")), path, {
        "Host": project["host"], "apikey": project["key"], "Content-Type": "application/json"},
        random.choice((b"", b'{"text":"hello"}', b"x" * 100_000)))


def crowds_the_gateway(world):
    """Many connections at a time, of which the oldest have to give way."""
    held, project = [], world.some()
    text = "GET /rest/v1/notes HTTP/1.1\r\nHost: %s\r\napikey: %s\r\n\r\n" % (project["host"], project["key"])
    try:
        for _ in range(400):
            held.append(socket.create_connection(("127.0.0.1", world.gateway), 5))
            held[-1].sendall(text.encode())
        for connection in random.sample(held, 100): connection.sendall(text.encode())
    finally:
        for connection in held: connection.close()


def listens(world):
    project = world.some()
    with socket.create_connection(("127.0.0.1", world.gateway), 5) as connection:
        connection.sendall(("GET /realtime/v1/websocket?vsn=2.0.0&apikey=%s HTTP/1.1\r\nHost: %s\r\nUpgrade: websocket\r\nConnection: "
                            "Upgrade\r\nSec-WebSocket-Version: 13\r\nSec-WebSocket-Key: AAAAAAAAAAAAAAAAAAAAAA==\r\n\r\n"
                            % (project["key"], project["host"])).encode())
        connection.recv(1000)
        for event in "phx_join", "broadcast", "phx_leave", "nonsense":
            text = json.dumps(["1", "1", "realtime:room", event, {"config": {}}]).encode()
            connection.sendall(b"\x81" + bytes([128 | len(text)]) + bytes(4) + text[:random.choice((len(text), 10))])
            connection.settimeout(random.choice((0.01, 1)))
            with contextlib.suppress(TimeoutError): connection.recv(1000)


def makes_and_deletes(world):
    status, text = world.change("POST", "projects", {"name": "short", "databasePassword": password, "start": random.random() < 0.3})
    time.sleep(random.random() * 3)
    for project in json.loads(world.change("GET", "projects")[1]):
        if project["name"] == "short": world.change("DELETE", "projects/" + project["id"])
    time.sleep(1)


def starts_and_stops(world):
    world.change("POST", "projects/%s/%s" % (world.some()["id"], random.choice(("start", "start", "stop"))))
    time.sleep(random.random())


def changes_projects(world):
    world.change("PATCH", "projects/" + world.some()["id"], {"name": "shop %d" % random.randrange(100), "autoStart": random.random() < 0.5})
    if random.random() < 0.1: world.change("PATCH", "projects/" + world.some()["id"], {"databasePassword": password})  # restarts it
    for project in world.idle: world.change("PATCH", "projects/" + project, {"name": "idle %d" % random.randrange(100)})


def name_of(process):
    with open("/proc/%s/comm" % process) as name: return name.read().strip()


def kills(world):
    """A project's runtime ends, or stands still for a while."""
    time.sleep(1 + 4 * random.random())
    children = []  # of each of its threads; a sanitizer has some of its own
    for thread in glob.glob("/proc/%d/task/*/children" % world.application.process.pid):
        with open(thread) as started: children += started.read().split()
    found = [child for child in children if name_of(child) in ("kivo-wasm", "kivo-clerk", "kivo-painter")]
    if not found: return
    victim = int(random.choice(found))
    if random.random() < 0.5: return os.kill(victim, signal.SIGKILL)
    os.kill(victim, signal.SIGSTOP)
    time.sleep(random.random() * 3)
    os.kill(victim, signal.SIGCONT)


def backs_up(world):
    world.change("POST", "projects/%s/backup" % world.some()["id"], {"passphrase": phrase, "restart": True})
    time.sleep(3 * random.random())
    for operation in json.loads(world.change("GET", "operations")[1]):
        if url := (operation.get("result") or {}).get("downloadUrl"): world.page("GET", url)


def restores(world):
    """A backup becomes a project, which makes_and_deletes() finds some day."""
    with open(world.application.home + "backup", "rb") as file: content = file.read()
    if random.random() < 0.5: return world.page("POST", "/api/admin/v1/backups/upload", content)
    upload = json.loads(world.application.call("POST", "/api/admin/v1/backups/upload", content, "application/octet-stream")[1])["uploadId"]
    world.change("POST", "backups/restore", {"uploadId": upload, "name": "short", "passphrase": phrase, "databasePassword": password})
    time.sleep(10 * random.random())


def keeps_files(world):
    """Large ones come and go, and pictures are made smaller."""
    project, name = world.some(), "object/files/%d" % random.randrange(5)
    method, path, body = random.choice((
        ("POST", name, os.urandom(random.choice((10, 3_000_000)))), ("GET", name, b""), ("DELETE", name, b""), ("GET", "object/files/picture", b""),
        ("GET", "render/image/authenticated/files/%s?width=%d" % (random.choice(("picture", "picture", "huge")), random.randrange(1, 900)), b"")))
    exchange(world.gateway, method, "/storage/v1/" + path, {
        "Host": project["host"], "apikey": project["service"], "Authorization": "Bearer " + project["service"], "Content-Type": "image/png",
        "x-upsert": "true"}, body)


def organizes(world):
    """Organizations come and go, and projects move between them."""
    place = "/api/platform/organizations"
    world.ask("POST", place, {"name": "stress"})
    for organization in json.loads(world.ask("GET", place)[1]):
        project = random.choice(world.idle + [world.some()["id"]])
        world.ask("POST", "/api/platform/projects/%s/transfer" % project, {"target_organization_slug": organization["slug"]})
        if organization["name"] == "stress": world.ask("DELETE", place + "/" + organization["slug"], {})


def switches(world):
    """Assistants and metrics, on and off and to other ports."""
    port = world.assistants if random.random() < 0.8 else free_port()
    world.change("PUT", "mcp", {"enabled": random.random() < 0.8, "port": port, "onlineDocs": False, "publicOrigin": None})
    world.change("PATCH", "settings", {"metrics": {"enabled": random.random() < 0.8, "port": world.metrics}})
    time.sleep(random.random() / 2)


def assists(world):
    tool, arguments = random.choice((
        ("execute_sql", {"query": "select pg_sleep(random()), * from notes"}), ("list_tables", {}), ("get_logs", {"service": "api"}),
        ("query_logs", {"sql": "select count(*) from edge_logs"}), ("get_advisors", {"type": "security"}), ("list_projects", {}),
        ("generate_typescript_types", {}), ("create_branch", {"name": "short"}), ("list_branches", {}), ("get_storage_config", {}),
        ("apply_migration", {"name": "more", "query": "create table if not exists more (id int); select pg_sleep(random())"}),
        ("deploy_edge_function", {"name": "other", "entrypoint_path": "index.ts", "verify_jwt": False, "files": [
            {"name": "index.ts", "content": random.choice(("Deno.serve(() => new Response('hi'))", "await new Promise(() => {})"))}]})))
    if tool != "list_projects": arguments["project_id"] = world.some()["id"]
    call = {"jsonrpc": "2.0", "id": 1, "method": random.choice(("tools/call", "tools/call", "tools/list")),
            "params": {"name": tool, "arguments": arguments}}
    exchange(world.assistants, "POST", "/mcp", {
        "Host": "127.0.0.1:%d" % world.assistants, "Authorization": "Bearer " + world.token, "Content-Type": "application/json",
        "Accept": "application/json, text/event-stream"}, json.dumps(call).encode())


def measures(world): exchange(world.metrics, "GET", "/metrics", {"Host": "127.0.0.1:%d" % world.metrics})


def runs_sql(world):
    text = random.choice(("select 1", "select pg_sleep(1)", "insert into notes (text) values ('x')", "select nonsense",
                          "select repeat('x', 1000) from generate_series(1, 10000)", "select repeat('x', 60000000)",
                          "do $$ begin for i in 1..500 loop raise notice '%', repeat('x', 100000); end loop; end $$"))
    world.page("POST", "/api/platform/pg-meta/%s/query" % world.some()["id"], json.dumps({"query": text}).encode())


def changes_functions(world):
    place = "projects/%s/functions" % world.some()["id"]
    world.change("PUT", place + "/settings", {"enabled": random.random() < 0.7, "revision": random.randrange(3)})
    world.change("POST", place, {"name": "hello", "entrypoint_path": "index.ts", "files": [
        {"name": "index.ts", "content": "Deno.serve(() => new Response('hi'))"}]})
    time.sleep(3 * random.random())


def signs_in(world):
    """Somebody starts the application again, which brings up the one that runs, and somebody tries a wrong address."""
    world.change("POST", "login", {"launchToken": "x" * 43})
    with contextlib.suppress(subprocess.TimeoutExpired):
        subprocess.run([os.environ["KIVO_DESKTOP"]], env=world.application.environment, stdout=subprocess.DEVNULL,
                       stderr=subprocess.DEVNULL, timeout=20 * patience)
    time.sleep(random.random())


kinds = [looks_at_pages, looks_at_pages, looks_all_day, looks_all_day, asks_the_api, asks_the_api, crowds_the_gateway, listens, makes_and_deletes, starts_and_stops,
         changes_projects, kills, backs_up, restores, keeps_files, organizes, switches, assists, assists, measures, runs_sql, changes_functions, signs_in]


def go_on(kind, world, seed):
    os.setsid()  # whatever it starts ends with it
    random.seed(seed)
    while True:
        try: kind(world)
        except (OSError, EOFError, http.client.HTTPException, ValueError, KeyError, TypeError):  # it may be quitting, or say no
            time.sleep(0.05)


# --------------------------------------------------------------------------------------------------- All at once

def make_picture(side):
    """A square PNG."""
    part = lambda kind, content: struct.pack(">I", len(content)) + kind + content + struct.pack(">I", zlib.crc32(kind + content))
    return (b"\x89PNG\r\n\x1a\n" + part(b"IHDR", struct.pack(">IIBBBBB", side, side, 8, 0, 0, 0, 0)) +
            part(b"IDAT", zlib.compress(bytes(side + 1) * side)) + part(b"IEND", b""))


def prepare(application):
    """Projects that stay: a few with something in them, and many that nobody uses."""
    for _ in range(30): application.do("POST", "projects", {"name": "idle", "databasePassword": password, "start": False})
    for name in "one", "two", "three":
        project = application.do("POST", "projects", {"name": name, "databasePassword": password, "autoStart": True, "start": False})
        os.makedirs(project["dataDirectory"] + "/studio", 0o700)
        with open(project["dataDirectory"] + "/studio/storage-settings.json", "w") as file: file.write(
            '{"fileSizeLimit":50000000,"features":{"imageTransformation":{"enabled":true},"s3Protocol":{"enabled":false}}}')
        application.do("POST", "projects/%s/start" % project["id"])
        application.sql(project, "create table notes (id serial primary key, text text); insert into notes (text) values ('a')")
        details = application.ask("POST", "projects/%s/credentials/reveal" % project["id"])
        for path, kind, content in ("bucket", "application/json", b'{"name":"files"}'), (
                "object/files/picture", "image/png", make_picture(500)), ("object/files/huge", "image/png", make_picture(8000)):
            connection = http.client.HTTPConnection("127.0.0.1", int(application.environment["KIVO_DESKTOP_API_PORT"]), timeout=120)
            connection.request("POST", "/storage/v1/" + path, content, {
                "Host": urllib.parse.urlsplit(details["apiUrl"]).netloc, "apikey": details["serviceRoleKey"],
                "Authorization": "Bearer " + details["serviceRoleKey"], "Content-Type": kind})
            answer = connection.getresponse()
            assert answer.status == 200, answer.read()
    backup = application.do("POST", "projects/%s/backup" % project["id"], {"passphrase": phrase, "restart": True})
    with open(application.home + "backup", "wb") as file: file.write(application.call("GET", backup["downloadUrl"])[1])
    application.ask("POST", "functions/addon")


def meet(application):
    world = World(application, [])
    for project in application.ask("GET", "projects"):
        if project["name"] == "short": continue
        if project["name"].startswith("idle"):
            world.idle.append(project["id"])
            continue
        details = application.ask("POST", "projects/%s/credentials/reveal" % project["id"])
        world.projects.append({"id": project["id"], "key": details["anonKey"], "service": details["serviceRoleKey"],
                               "host": urllib.parse.urlsplit(details["apiUrl"]).netloc})
    grant = {"projects": [each["id"] for each in world.projects], "installation": False, "organizations": [],
             "scopes": ["database_read", "database_write", "logs_read", "branches_read", "branches_write", "functions_read", "functions_write",
                        "storage_read"]}
    world.token = application.ask("POST", "mcp/credentials", {"label": "stress", "expiresAt": int(time.time()) + 3600, "grant": grant})["token"]
    return world


def live_through(application, until, seed):
    """One life of the application: everybody comes, and in the middle of it all it quits."""
    world = meet(application)
    clients = [multiprocessing.Process(target=go_on, args=(kind, world, seed + str(at)), daemon=True) for at, kind in enumerate(kinds)]
    for client in clients: client.start()
    try:
        end = min(until, time.monotonic() + random.choice((0.1, 1, 3, 10)) * patience)
        while time.monotonic() < end:
            begun = time.monotonic()
            try: application.ask("GET", "session")
            except OSError: pass
            status, waited = application.process.poll(), time.monotonic() - begun
            assert status is None, "The application ended by itself, with %d" % status
            assert waited < longest_wait * patience, "A small question took %.1f s" % waited
            time.sleep(0.1)
        begun = time.monotonic()
        application.process.send_signal(random.choice((signal.SIGTERM, signal.SIGINT)))
        status = application.process.wait(longest_quit * patience)
        assert status == 0, "It quit with %d" % status
        application.errors.seek(0)
        assert "without waiting" not in application.errors.read(), "It quit, but not in order"
        return time.monotonic() - begun
    finally:
        for client in clients:
            with contextlib.suppress(ProcessLookupError): os.killpg(client.pid, signal.SIGKILL)
            client.join()


def main():
    until = time.monotonic() + float(sys.argv[1])
    seed = sys.argv[2] if len(sys.argv) > 2 else str(random.randrange(10 ** 6))
    random.seed(seed)
    print("The seed is", seed)
    signal.signal(signal.SIGINT, signal.default_int_handler)  # which a shell ignores for programs in the background
    application = Application()
    application.end()
    application.errors = open(application.home + "errors", "a+")
    for name in "ASAN_OPTIONS", "TSAN_OPTIONS", "UBSAN_OPTIONS":
        application.environment[name] = os.environ.get(name, "") + ":log_path=%sfound" % application.home
    application.start()
    quits, trouble = [], ""
    try:
        prepare(application)
        while time.monotonic() < until and not trouble:
            if quits: application.start()
            quits.append(live_through(application, until, "%s.%d" % (seed, len(quits))))
    except (AssertionError, subprocess.TimeoutExpired) as error: trouble = str(error) or repr(error)
    finally:
        if application.process.poll() is None:
            with contextlib.suppress(subprocess.TimeoutExpired): application.process.wait(1)
            application.process.kill()
    found = [open(name).read() for name in glob.glob(application.home + "found.*")]
    if trouble or found:
        application.errors.seek(0)
        sys.exit("\n".join([*found, *application.errors.read().splitlines()[-20:], trouble]))
    print("%d times it quit in order, after %.1f s at most" % (len(quits), max(quits)))
    application.folder.cleanup()


if __name__ == "__main__": main()
