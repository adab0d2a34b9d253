#!/usr/bin/python3 -u
"""A hosted platform for tests, in a network of its own: its names and ports are fixed, so it can't share the machine's.

    stand_in.py COMMAND...    runs a command in there

The command finds the settings of such a platform in the folder that HOSTED_SETTINGS names: copied to a data directory's
administration/hosted/, they lead the application there. What a test of ours needs, it can do to the platform itself:

    stand_in.enter()                     # begins the program again in such a network, or ends it as skipped
    platform = stand_in.Platform()
    platform.trouble("PATCH .*config/auth", 500, "close")   # how the next two such calls end

The projects are real ones, each a run of the program that KIVO_WASM names."""
import asyncio, hashlib, http.client, http.server, json, os, re, shutil, ssl, struct, subprocess, sys, tempfile, threading
import time, urllib.parse

sys.path.append(os.path.dirname(os.path.dirname(os.path.abspath(__file__))))
from accounts_test import Project, people, secret, service
from own_network import end_inhabitants, enter, inhabitants, is_inside
from platform_calls import calls, pooler

addresses = {"managementUrl": "https://api.hosted.test/v1",
             "connectUrl": "https://sign-in.hosted.test/functions/v1/kivo-desktop-connect",
             "projectDomain": "projects.test", "domain": "hosted.test"}
references = ["hosted%014d" % number for number in range(100)]  # of all projects that there can be
database_address = lambda number: "127.0.1.%d" % (number + 1)
own_token = "a token that somebody has made on the platform's pages"


class HostedProject:
    """Comes up in the background, as the platform's do."""

    def __init__(self, platform, number, name, organization, region, password):
        self.reference, self.password, self.project = references[number], password, None
        self.about = {"id": self.reference, "ref": self.reference, "name": name, "organization_slug": organization,
                      "region": region, "status": "COMING_UP"}
        self.auth = {"site_url": "http://localhost:3000", "uri_allow_list": "", "mailer_autoconfirm": False,
                     "mailer_secure_email_change_enabled": True, "smtp_host": "", "smtp_port": "", "smtp_user": "",
                     "smtp_pass": "", "smtp_admin_email": "", "smtp_sender_name": ""}
        for provider in people:
            self.auth |= {"external_%s_%s" % (provider, part): value for part, value in
                          (("enabled", False), ("client_id", ""), ("secret", ""), ("url", ""))}
        self.secrets, self.functions, self.sources, self.largest_file = {}, {}, {}, 50 << 20
        threading.Thread(target=self.start, daemon=True).start()

    def start(self):
        try:
            self.come_up()
            self.about["status"] = "ACTIVE_HEALTHY"
        except BaseException:
            self.about["status"] = "INIT_FAILED"
            raise

    def come_up(self):
        project = Project(KIVO_DB_PASSWORD=self.password, KIVO_DB_IDLE_STOP="off", KIVO_AUTH_IDLE_STOP="off",
                          KIVO_STORAGE_IDLE_STOP="off")
        for path in "/auth/v1/admin/users", "/storage/v1/bucket":  # which make their tables
            connection = http.client.HTTPConnection("127.0.0.1", project.port, timeout=60)
            connection.request("GET", path, headers={"apikey": service, "Authorization": "Bearer " + service})
            assert connection.getresponse().status == 200, path
        self.project = project
        # Unlike ours, it sorts texts as people do, and its owner is no superuser.
        subprocess.run(["psql", "-qX", self.address(), "-c", "create role platform superuser login password 'platform'",
                        "-c", "update pg_database set datlocprovider = 'i', datlocale = 'en-US', datcollversion = null",
                        "-c", "reindex database postgres"], check=True)
        subprocess.run(["psql", "-qX", "postgresql://platform:platform@127.0.0.1:%d/postgres" % project.database, "-c", """
            alter role postgres rename to former;
            do $$ begin execute format('create role postgres login createdb createrole replication bypassrls password %L',
              (select rolpassword from pg_authid where rolname = 'former')); end $$;
            alter database postgres owner to postgres; alter publication voveraze_realtime owner to postgres;
            grant anon, authenticated, service_role, authenticator, voveraze_auth_admin, voveraze_storage_admin
              to postgres with admin option;
            delete from pg_default_acl where defaclrole = 'former'::regrole;
            alter default privileges for role postgres in schema public grant select, insert, update, delete on tables
              to anon, authenticated, service_role;
            alter default privileges for role postgres in schema public grant usage, select on sequences
              to anon, authenticated, service_role;
            alter default privileges for role postgres in schema public grant execute on functions
              to anon, authenticated, service_role"""], check=True)

    def wait(self):
        while self.about["status"] == "COMING_UP": time.sleep(0.01)
        assert self.about["status"] == "ACTIVE_HEALTHY"

    def address(self):
        """Of its database, from within."""
        return "postgresql://postgres:%s@127.0.0.1:%d/postgres" % (urllib.parse.quote(self.password, ""), self.project.database)


class Platform:
    def __init__(self):
        self.folder = tempfile.mkdtemp(prefix="kivo-hosted-")
        self.settings = self.folder + "/settings"  # for a data directory
        os.mkdir(self.settings)
        self.lock, self.projects, self.sign_ins, self.troubles = threading.Lock(), {}, {}, []
        self.strays = {}
        self.calls, self.done = [], []  # what was asked for, and what has come about, with a digest of what was sent
        self.tokens = {own_token: time.time() + 86400}  # access tokens, and when they end
        self.refresh_tokens, self.token_lifetime = set(), 3600
        self.network = "up"  # or "cut", or "silent": nothing comes through and nobody is told
        self.make_names()
        certificate = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        certificate.load_cert_chain(self.folder + "/root.crt", self.folder + "/key")
        self.certificate = certificate
        self.server = Server(("127.0.0.2", 443), Client)
        self.server.platform = self
        threading.Thread(target=self.server.serve_forever, daemon=True).start()
        self.databases, listening = asyncio.new_event_loop(), threading.Event()
        threading.Thread(target=self.serve_databases, args=(listening,), daemon=True).start()
        assert listening.wait(100)

    def make_names(self):
        assert is_inside()  # these files are everybody's
        names = {"127.0.0.2": ["api.hosted.test", "sign-in.hosted.test", *(
                     reference + part + ".projects.test" for reference in references for part in ("", ".storage"))],
                 "127.0.0.3": [pooler]}
        for number, reference in enumerate(references): names[database_address(number)] = ["db.%s.projects.test" % reference]
        with open(self.folder + "/hosts", "w") as hosts:
            hosts.write("127.0.0.1 localhost\n")
            for address, all in names.items(): hosts.writelines("%s %s\n" % (address, name) for name in all)
        subprocess.run(["openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1", "-nodes",
                        "-days", "2", "-subj", "/CN=hosted.test", "-addext", "subjectAltName=" + ",".join(
                            "DNS:" + name for all in names.values() for name in all),
                        "-keyout", self.folder + "/key", "-out", self.folder + "/root.crt"], check=True, stderr=subprocess.DEVNULL)
        known = "/etc/ssl/certs/ca-certificates.crt"
        for file, place in ("hosts", "/etc/hosts"), ("root.crt", known):
            subprocess.run(["mount", "--bind", self.folder + "/" + file, place], check=True)
        shutil.copy(self.folder + "/root.crt", self.settings)
        with open(self.settings + "/platform.json", "w") as file: json.dump(addresses, file)

    def create_project(self, name="Copy", organization="us", region="near", password="a hosted password"):
        with self.lock:
            project = HostedProject(self, len(self.projects), name, organization, region, password)
            self.projects[project.reference] = project
        return project

    def write_baseline(self, program, project):
        """What an untouched project holds, for reviews to compare with."""
        project.wait()
        with open(self.settings + "/managed-schema.json", "w") as file:
            subprocess.run([program], input=project.address() + "\n", text=True, stdout=file, check=True)

    def end(self):
        self.cut()
        self.server.shutdown()
        for project in self.projects.values():
            if project.project: project.project.end()
        subprocess.run(["umount", "/etc/hosts", "/etc/ssl/certs/ca-certificates.crt"])
        shutil.rmtree(self.folder)

    # ------------------------------------------------------------------------------------------ Trouble

    def trouble(self, call, *ends):
        """How the next calls end that look like this ("PATCH .*config/auth"). A number is a status; "close": without an
        answer, and nothing is done; "hang": likewise, after a long time; "lose": done, but nobody hears of it; "late": done,
        and heard of after a long time; "stray": to a project, closed and done only when the same call comes again, just
        before that. 0 is no trouble."""
        with self.lock: self.troubles.append((re.compile(call), iter(ends)))

    def next_trouble(self, call):
        with self.lock:
            self.calls.append(call)
            for pattern, ends in self.troubles:
                if pattern.search(call) and (end := next(ends, None)): return end

    def cut(self):
        """The network breaks, also for those who are connected to a database. `network = "up"` mends it."""
        self.network = "cut"
        self.databases.call_soon_threadsafe(lambda: [writer.transport.abort() for writer in list(self.writers)])

    # --------------------------------------------------------------------------------------- Databases

    def serve_databases(self, listening):
        self.writers = set()

        async def listen():
            for address in ("127.0.0.3", *map(database_address, range(len(references)))):
                await asyncio.start_server(self.serve_database, address, 5432)
            listening.set()
        self.databases.run_until_complete(listen())
        self.databases.run_forever()

    async def serve_database(self, reader, writer):
        """TLS ends here, and a pooler finds the project by the user's name."""
        self.writers.add(writer)
        try:
            if self.network == "cut" or self.next_trouble("CONNECT " + writer.get_extra_info("sockname")[0]): return
            assert await reader.readexactly(8) == struct.pack(">ii", 8, 80877103)  # asks for TLS
            writer.write(b"S")
            await writer.start_tls(self.certificate)
            size, = struct.unpack(">i", await reader.readexactly(4))
            start = await reader.readexactly(size - 4)
            user = re.search(rb"\0user\0postgres(?:\.(\w+))?\0", b"\0" + start[4:])
            reference = user[1].decode() if user[1] else references[
                int(writer.get_extra_info("sockname")[0].split(".")[3]) - 1]
            start = start.replace(b"postgres." + reference.encode(), b"postgres")
            there, target = await asyncio.open_connection("127.0.0.1", self.projects[reference].project.database)
            self.writers.add(target)
            target.write(struct.pack(">i", len(start) + 4) + start)
            await asyncio.gather(self.pass_on(reader, target), self.pass_on(there, writer))
        except (OSError, EOFError, ssl.SSLError): pass
        finally: writer.close()

    async def pass_on(self, reader, writer):
        try:
            while piece := await reader.read(1 << 16):
                while self.network == "silent": await asyncio.sleep(0.05)
                writer.write(piece)
                await writer.drain()
        finally:
            writer.close()
            self.writers.discard(writer)


class Server(http.server.ThreadingHTTPServer):
    daemon_threads = True
    request_queue_size = 100

    def get_request(self):
        """Shakes hands in the client's own thread."""
        connection, address = super().get_request()
        return self.platform.certificate.wrap_socket(connection, server_side=True, do_handshake_on_connect=False), address

    def handle_error(self, *_):
        if not isinstance(sys.exc_info()[1], OSError): super().handle_error(*_)


class Client(http.server.BaseHTTPRequestHandler):
    protocol_version, disable_nagle_algorithm = "HTTP/1.1", True
    log_message = lambda *_: None

    def serve(self):
        platform = self.server.platform
        self.content = self.rfile.read(int(self.headers["Content-Length"] or 0))
        self.call = "%s https://%s%s" % (self.command, self.headers["Host"], self.path)
        end = platform.next_trouble(self.call)
        if stray := platform.strays.pop(self.call, None): stray.ask_project()
        if end == "stray": platform.strays[self.call], end = self, "close"
        while platform.network == "silent" or end == "hang" and platform.network == "up": time.sleep(0.05)
        self.end = end
        if platform.network == "cut" or end in ("close", "hang"): self.close_connection = True
        elif isinstance(end, int): self.answer({"message": "trouble"}, end)
        else: self.find_answer(platform)

    do_GET = do_HEAD = do_POST = do_PUT = do_PATCH = do_DELETE = do_OPTIONS = serve

    def answer(self, value=None, status=200, headers={}):
        if status < 300:
            sent = self.content + (self.headers["Upload-Metadata"] or "").encode()
            self.server.platform.done.append((self.call, hashlib.sha256(sent).hexdigest()))
        while self.end == "late" and self.server.platform.network == "up": time.sleep(0.05)
        if self.end in ("lose", "late"):
            self.close_connection = True
            return
        content = value if isinstance(value, bytes) else json.dumps(value).encode()
        self.send_response(status)
        for name, text in {"Content-Type": "application/json", "Content-Length": str(len(content)), **headers}.items():
            self.send_header(name, text)
        self.end_headers()
        if self.command != "HEAD": self.wfile.write(content)

    def find_answer(self, platform):
        host = self.headers["Host"].split(":")[0]
        if host.endswith(".projects.test"): return self.pass_on()
        for pattern, answer in calls:
            if found := re.fullmatch(pattern, self.command + " " + host + self.path): break
        else: return self.answer({"message": "unknown"}, 404)
        open_to_all = host.startswith("sign-in") or "/oauth/" in self.path
        known = platform.tokens.get(self.headers.get("Authorization", "")[7:], 0) > time.time()
        if not open_to_all and not known: return self.answer({"message": "who are you?"}, 401)
        about = [urllib.parse.unquote(part) for part in found.groups()]
        if "/projects/" in pattern and about:
            if about[0] not in platform.projects: return self.answer({"message": "no such project"}, 404)
            about[0] = platform.projects[about[0]]
        result = answer(self, platform, *about)
        if result is not None: self.answer(result)

    def ask_project(self):
        """Which the call is for. Nothing where there is none."""
        project = self.server.platform.projects.get(self.headers["Host"].split(".")[0])
        if not project or not project.project: return None, b""
        connection = http.client.HTTPConnection("127.0.0.1", project.project.port, timeout=600)
        connection.request(self.command, self.path, self.content, dict(self.headers.items()))
        answer = connection.getresponse()
        content = answer.read()
        connection.close()
        return answer, content

    def pass_on(self):
        answer, content = self.ask_project()
        if not answer: return self.answer({"message": "no such project"}, 404)
        kept = {name: text for name, text in answer.getheaders() if name.lower() not in ("transfer-encoding", "connection")}
        if "Location" in kept: kept["Location"] = "https://%s:443%s" % (self.headers["Host"], kept["Location"])  # as some write it
        self.answer(content, answer.status, {"Content-Length": str(len(content)), **kept})


if __name__ == "__main__":
    enter()
    platform = Platform()
    platform.write_baseline(os.path.dirname(os.environ["KIVO_WASM"]) + "/managed-schema", platform.create_project("Empty"))
    result = subprocess.run(sys.argv[1:], env={**os.environ, "HOSTED_SETTINGS": platform.settings,
                                               "NODE_EXTRA_CA_CERTS": platform.folder + "/root.crt"}).returncode
    platform.end()
    end_inhabitants()
    sys.exit(result)
