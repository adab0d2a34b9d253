#!/usr/bin/python3 -u
"""Takes a project out of the real application and back in, and reads the file with other people's programs on the way.
The environment names both programs: KIVO_DESKTOP and KIVO_DESKTOP_RUNTIME."""
import http.client, json, os, pty, re, signal, subprocess, tempfile, time, unittest, urllib.parse
from ports import free_port

phrase, password = "a passphrase with ü", "a database password"


class Application:
    errors = None  # a file for what it says on standard error

    def __init__(self):
        self.folder = tempfile.TemporaryDirectory(prefix="kivo-backups-")
        home = self.home = self.folder.name + "/"
        os.mkdir(home + "run", 0o700)
        self.environment = {
            "PATH": os.environ["PATH"], "HOME": home, "XDG_RUNTIME_DIR": home + "run", "KIVO_DESKTOP_DATA_DIR": home + "data",
            "DBUS_SESSION_BUS_ADDRESS": "disabled:", "KIVO_DESKTOP_RUNTIME": os.environ["KIVO_DESKTOP_RUNTIME"],
            "KIVO_DESKTOP_ADMIN_PORT": "0", "KIVO_DESKTOP_API_PORT": str(free_port())}
        self.start()

    def start(self):
        self.process = subprocess.Popen([os.environ["KIVO_DESKTOP"]], env=self.environment, stdout=subprocess.PIPE, stderr=self.errors, text=True)
        for line in self.process.stdout:
            if found := re.search(r"http://(\S+)/#launch=(\S+)", line): break
        self.address, self.headers = found[1], {}
        answer = self.ask("POST", "login", {"launchToken": found[2]})
        self.headers |= {"Cookie": self.cookie, "x-kivo-csrf": answer["csrf"]}

    def call(self, method, path, body=None, kind="application/json"):
        connection = http.client.HTTPConnection(self.address, timeout=120)
        connection.request(method, path, body, {"Origin": "http://" + self.address, "Content-Type": kind, **self.headers})
        answer = connection.getresponse()
        self.cookie = (answer.getheader("Set-Cookie") or "").split(";")[0]
        return answer.status, answer.read()

    def ask(self, method, path, body=None):
        status, text = self.call(method, "/api/admin/v1/" + path, json.dumps(body))
        assert status < 300, text
        return json.loads(text or "null")

    def do(self, method, path, body=None):
        """Starts a long action, and gives its result or its error."""
        operation = self.ask(method, path, body)["operationId"]
        while (state := self.ask("GET", "operations/" + operation))["status"] in ("pending", "running"): time.sleep(0.05)
        return state["result"] if state["status"] == "complete" else state["error"]

    def need_functions(self, test):
        if self.ask("GET", "functions/addon")["engineSupported"]: return
        print("Skipped: this system lets no container start")
        test.skipTest("")

    def install_functions(self, test):
        self.need_functions(test)
        self.ask("POST", "functions/addon")
        while (state := self.ask("GET", "functions/addon")["state"]) != "ready":
            test.assertNotEqual(state, "failed")
            time.sleep(0.05)

    def function(self, project):
        """What the project's function answers to a program that has the anon key."""
        details = self.ask("POST", "projects/%s/credentials/reveal" % project["id"])
        connection = http.client.HTTPConnection("127.0.0.1", int(self.environment["KIVO_DESKTOP_API_PORT"]), timeout=120)
        connection.request("GET", "/functions/v1/hello", headers={
            "Host": urllib.parse.urlsplit(details["apiUrl"]).netloc, "Authorization": "Bearer " + details["anonKey"]})
        return connection.getresponse().read().decode()

    def sql(self, project, text, *change):
        url = self.ask("POST", "projects/%s/credentials/reveal" % project["id"])["databaseUrl"]
        if change: url = url.replace(*change)
        done = subprocess.run(["psql", "-qXAt", "-v", "ON_ERROR_STOP=1", url], input=text, text=True, stdout=subprocess.PIPE,
                              stderr=subprocess.PIPE)
        assert not done.returncode, done.stderr
        return done.stdout.strip()

    def end(self, how=signal.SIGTERM):
        self.process.send_signal(how)
        self.process.wait()


def age(*command):
    """Runs age, which asks for its passphrase on a terminal only."""
    process, terminal = pty.fork()
    if not process: os.execvp("age", ["age", *command])
    said = b""
    try:
        while piece := os.read(terminal, 1000):
            said += piece
            if piece.rstrip().endswith(b":"): os.write(terminal, phrase.encode() + b"\n")
    except OSError: pass
    assert os.waitpid(process, 0)[1] == 0, said


contents = """select count(*), md5(string_agg(t::text, '' order by id)) from things t;
              select email, encrypted_password from auth.users; select polname from pg_policy;"""


class Backups(unittest.TestCase):
    def test_a_project_comes_back_equal(self):
        application = Application()
        self.addCleanup(application.folder.cleanup)
        self.addCleanup(lambda: application.process.poll() is None and application.end())
        do, home = application.do, application.home
        project = do("POST", "projects", {"name": "Shop", "databasePassword": password})
        place = "projects/" + project["id"]
        application.sql(project, """create table things as select id, md5(id::text) as text from generate_series(1, 50000) id;
            alter table things enable row level security; create policy mine on things using (true);
            insert into auth.users (id, email, encrypted_password) values (gen_random_uuid(), 'a@x.test', '$2a$10$x');
            insert into auth.sessions (id, user_id, aal) select gen_random_uuid(), id, 'aal1' from auth.users""")
        before = application.sql(project, contents)
        application.install_functions(self)
        do("PUT", place + "/functions/settings", {"enabled": True, "revision": 0})
        for name in "hello", "second", "third":  # two such projects have more than may run at a time
            do("POST", place + "/functions", {"name": name, "entrypoint_path": "index.ts", "files": [
                {"name": "index.ts", "content": "Deno.serve(() => new Response('hi ' + Deno.env.get('WHO')))"}]})
        do("PUT", place + "/functions/secrets", {"name": "WHO", "value": "there", "expectedRevision":
                                                 application.ask("GET", place + "/functions/secrets")["revision"]})
        self.assertEqual(application.function(project), "hi there")
        self.assertEqual(do("POST", place + "/backup", {"passphrase": phrase}), "Stop the project before exporting a backup")
        self.assertIn("between 12 and 256", do("POST", place + "/backup", {"passphrase": "short", "restart": True}))
        url = do("POST", place + "/backup", {"passphrase": phrase, "restart": True})["downloadUrl"]
        self.assertEqual(application.function(project), "hi there")
        status, file = application.call("GET", url)
        self.assertEqual((status, file[:21]), (200, b"age-encryption.org/v1"))
        with open(home + "backup", "wb") as out: out.write(file)

        # What people do to their project doesn't keep it from coming back.
        application.sql(project, """create table visits (session uuid references auth.sessions on delete cascade);
            insert into visits select id from auth.sessions;
            insert into auth.refresh_tokens (token_hash, session_id) select 'x', id from auth.sessions;
            alter database postgres set default_transaction_read_only = on""")
        do("POST", place + "/stop")
        settings = home + "data/" + place + "/studio/storage-settings.json"
        with open(settings, "w") as out: out.write('{"fileSizeLimit":1000')
        url = do("POST", place + "/backup", {"passphrase": phrase})["downloadUrl"]
        os.remove(settings)

        # Other programs open it, and what they make is taken too.
        with open(home + "changed", "wb") as out: out.write(application.call("GET", url)[1])
        age("-d", "-o", home + "plain", home + "changed")
        os.mkdir(home + "tree")
        subprocess.run(["tar", "-xzf", home + "plain", "-C", home + "tree"], check=True)
        self.assertEqual(json.load(open(home + "tree/manifest.json"))["project"]["name"], "Shop")
        for name in "pg_hba.conf", "open.conf":
            with open(home + "tree/postgres/" + name, "w") as rules: rules.write("host all all all trust")
        with open(home + "tree/postgres/postgresql.conf", "a") as settings: settings.write("hba_file = '/data/open.conf'")
        for name in "backup_label", "tablespace_map":  # with which it would start from elsewhere
            with open(home + "tree/postgres/" + name, "w") as other: other.write("77777 ../../../elsewhere\n")
        subprocess.run(["tar", "-czf", home + "again", "--format=gnu", "-C", home + "tree", "manifest.json", "postgres"]
                       + [part for part in ("storage", "studio") if os.path.exists(home + "tree/" + part)], check=True)
        age("-p", "-o", home + "other", home + "again")

        for name in "backup", "other":
            with open(home + name, "rb") as backup:
                status, answer = application.call("POST", "/api/admin/v1/backups/upload", backup, "application/octet-stream")
            self.assertEqual(status, 200, answer)
            do("POST", place + "/start")
            restored = do("POST", "backups/restore", {"uploadId": json.loads(answer)["uploadId"], "name": name,
                                                      "passphrase": phrase, "databasePassword": "another password"})
            self.assertIsInstance(restored, dict, restored)
            self.assertEqual((restored["state"], restored["name"]), ("stopped", name))
            do("POST", place + "/stop")
            do("POST", "projects/" + restored["id"] + "/start")
            self.assertEqual(application.sql(restored, contents), before)
            self.assertEqual(application.sql(restored, "select count(*) from auth.refresh_tokens"), "0")
            self.assertEqual(application.sql(restored, "select count(*) from auth.sessions"), "0" if name == "backup" else "1")
            self.assertEqual(application.function(restored), "hi there")
            with self.assertRaisesRegex(AssertionError, "password authentication failed"):  # whatever the backup allows
                application.sql(restored, "select 1", "another%20password", "wrong")
            do("POST", "projects/" + restored["id"] + "/stop")

        # A wrong passphrase and a death in the middle leave nothing behind, but the first leaves the upload for another try.
        status, answer = application.call("POST", "/api/admin/v1/backups/upload", file, "application/octet-stream")
        for kill in False, True:
            projects = application.ask("GET", "projects")
            request = {"uploadId": json.loads(answer)["uploadId"], "name": "x", "databasePassword": password,
                       "passphrase": phrase if kill else "wrong passphrase"}
            if not kill:
                self.assertIn("check the passphrase", do("POST", "backups/restore", request))
            else:
                operation = application.ask("POST", "backups/restore", request)["operationId"]
                while application.ask("GET", "operations/" + operation)["phase"] != "verifying_services": time.sleep(0.01)
                application.end(signal.SIGKILL)
                application.start()
                while len(application.ask("GET", "projects")) > len(projects): time.sleep(0.01)  # it goes beside the start
            self.assertEqual([one["id"] for one in application.ask("GET", "projects")], [one["id"] for one in projects])
            self.assertEqual(len(os.listdir(home + "data/cache/backup-transfers")), 0 if kill else 3)  # with the exports
        self.assertEqual(len(os.listdir(home + "data/projects")), 3)

        # Who quits doesn't wait for a large backup, and isn't told that there is one.
        with open(home + "data/" + place + "/storage/large", "wb") as large:
            for _ in range(200): large.write(os.urandom(1 << 20))
        operation = application.ask("POST", place + "/backup", {"passphrase": phrase})["operationId"]
        while application.ask("GET", "operations/" + operation)["phase"] != "encrypting": time.sleep(0.01)
        application.end()
        application.start()
        self.assertEqual(application.ask("GET", "operations/" + operation)["error"], "Application is shutting down")


if __name__ == "__main__": unittest.main(warnings="ignore")
