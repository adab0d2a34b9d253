"""An application that moves projects to the hosted platform, and what tells whether they arrived. The environment names
both programs: KIVO_DESKTOP and KIVO_DESKTOP_RUNTIME."""
import base64, collections, difflib, hashlib, http.client, json, os, re, shutil, subprocess, time, urllib.parse
import urllib.request, uuid

os.environ["KIVO_WASM"] = os.environ["KIVO_DESKTOP_RUNTIME"]
import stand_in  # by which the other tests are found
from backups_test import Application

programs = os.path.dirname(os.environ["KIVO_DESKTOP"])
everything = {"applicationData": True, "users": True, "buckets": True, "files": True, "authSettings": True, "smtp": True,
              "oauthProviders": ["google"], "functions": ["hello"], "functionSecrets": ["KEY"]}
local_secrets = {"smtp_pass": "7 green pines", "external_google_secret": "8 green pines", "KEY": "9 green pines"}


class Mover(Application):
    """An application that is signed in to the platform."""

    def __init__(self, platform):
        super().__init__()
        self.platform = platform
        shutil.copytree(platform.settings, self.home + "data/administration/hosted", dirs_exist_ok=True)
        started = self.ask("POST", "hosted/oauth/start")
        assert self.ask("POST", "hosted/accounts/%s/poll" % started["id"]) == {"status": "pending"}
        urllib.request.urlopen(started["authorizationUrl"]).read()
        assert self.ask("POST", "hosted/accounts/%s/poll" % started["id"])["status"] == "connected"
        self.account = {"oauthAccountId": started["id"]}

    def create_destination(self, name="Copy"):
        """A new project over there, and how we reach it."""
        wanted = {"organizationSlug": "us", "name": name, "region": "near", "databasePassword": "hosted: \\ password",
                  "acknowledgeBilling": True}
        created = self.do("POST", "hosted/projects", {**self.account, "project": wanted})
        assert isinstance(created, dict), created
        self.platform.projects[created["projectRef"]].wait()
        known = {project["projectRef"]: project["status"] for project in self.ask("POST", "hosted/discover", self.account)["projects"]}
        assert known[created["projectRef"]] == "ACTIVE_HEALTHY", known
        connection = self.ask("POST", "hosted/connect-created", {
            **self.account, "projectRef": created["projectRef"], "databasePassword": wanted["databasePassword"]})
        return connection, self.platform.projects[created["projectRef"]]

    def review(self, project, connection, **changes):
        selection = {**everything, **changes}
        review = {"siteUrl": "", "redirectUrls": [], "copyEmailPolicy": selection["authSettings"],
                  "copySmtp": selection["smtp"], "providers": selection["oauthProviders"]}
        return self.do("POST", "projects/%s/migrations/plan" % project, {
            "connectionId": connection["id"], "selection": selection, "authReview": review})

    def carry_out(self, run):
        """Gives its record as soon as it has ended."""
        self.ask("POST", "migrations/%s/execute" % run["id"], {"reviewHash": run["reviewHash"]})
        return self.wait(run)

    def wait(self, run, phase=None):
        """For its end, or for a phase."""
        while True:
            state = self.ask("GET", "migrations/" + run["id"])
            if state["status"] not in ("prepared", "running") or phase == state["phase"]: return state
            time.sleep(0.02)

    def service(self, project, method, path, body=None, headers={}):
        """Asks a local project's services with its service key."""
        details = self.ask("POST", "projects/%s/credentials/reveal" % project)
        connection = http.client.HTTPConnection("127.0.0.1", int(self.environment["KIVO_DESKTOP_API_PORT"]), timeout=120)
        connection.request(method, path, body, {
            "Host": urllib.parse.urlsplit(details["apiUrl"]).netloc, "apikey": details["serviceRoleKey"],
            "Authorization": "Bearer " + details["serviceRoleKey"], "Content-Type": "application/json", **headers})
        answer = connection.getresponse()
        text = answer.read()
        assert answer.status < 300, text
        return text

    def dump(self, project):
        """All of a local project's database that is its own, as PostgreSQL writes it."""
        return dump(self.ask("POST", "projects/%s/credentials/reveal" % project)["databaseUrl"])


def revision(mover, project): return mover.ask("GET", "projects/" + project)["configurationRevision"]


def fill(mover, project, tables=3, people=20, files=10):
    """A bit of everything, with hostile names. None of them may run what they say."""
    trap = mover.home + "trap"
    script = ["psql", "-qX", "-v", "tables=%d" % tables, "-v", "people=%d" % people, "-v", "trap=" + trap,
              "-f", os.path.dirname(os.path.abspath(__file__)) + "/movable.sql"]
    details = mover.ask("POST", "projects/%s/credentials/reveal" % project)
    done = subprocess.run([*script, details["databaseUrl"]], stdout=subprocess.PIPE, stderr=subprocess.STDOUT, text=True)
    assert not done.returncode, done.stdout
    for bucket in ({"id": "photos", "public": True, "allowed_mime_types": ["image/*", "text/plain"]},
                   {"id": "it's $(mine) & yours", "file_size_limit": 30 << 20}, {"id": "empty"}):
        mover.service(project, "POST", "/storage/v1/bucket", json.dumps({"name": bucket["id"], **bucket}))
    mover.do("PUT", "projects/%s/functions/secrets" % project, {
        "name": "KEY", "value": local_secrets["KEY"], "expectedRevision": revision(mover, project)})
    mover.do("PATCH", "projects/" + project, {"expectedRevision": revision(mover, project), "auth": {
        "smtp": {"enabled": True, "host": "mail.x.test", "username": "shop", "senderEmail": "shop@x.test", "senderName": "Shop",
                 "password": local_secrets["smtp_pass"]},
        "providers": {"google": {"enabled": True, "clientId": "client", "secret": local_secrets["external_google_secret"]}}}})
    functions = mover.home + "data/projects/%s/studio/functions/" % project  # as a deployment leaves them
    version = str(uuid.uuid4())
    os.makedirs(functions + version, 0o700)
    with open(functions + version + "/source.json", "w") as file: json.dump([{"name": "it's ü.ts", "content": "Deno.serve()"}], file)
    with open(functions + "manifest.json", "w") as file:
        json.dump({"hello": {"slug": "hello", "name": "hello", "verify_jwt": True, "entrypoint_path": "it's ü.ts",
                             "generation": version}}, file)
    mover.service(project, "POST", "/realtime/v1/api/broadcast", '{"messages": [{"topic": "a", "event": "b", "payload": {}}]}')
    names = ["small", "it's \"$(touch %s)\" `x`" % trap, "a/b\\c/%2F?#&+", "ünï/\U0001f600", "..a/-rf", "x" * 900,
             "a b/; touch " + trap.replace("/", "|")]
    for number in range(files):
        name = names[number] if number < len(names) else "many/%d/%d" % (number % 7, number)
        size = 7 << 20 if number % 1000 == 7 else 45 << 20 if number == 1000 else (number * 7919) % 30000
        content = hashlib.sha256(name.encode()).digest() * (size // 32 + 1)
        mover.service(project, "POST", "/storage/v1/object/photos/" + urllib.parse.quote(name), content[:size], {
            "Content-Type": "text/plain", "Cache-Control": "max-age=%d" % number,
            "x-metadata": base64.b64encode(json.dumps({"it's": name[:100]}).encode()).decode()})
    mover.sql({"id": project}, "update storage.objects set owner_id = '00000000-0000-4000-8000-000000000001' where name ~ '3'")


def dump(address):
    """The platform's own schemas are its business, and so is who owns the publication."""
    own = subprocess.run([programs + "/migration-tools/bin/pg_dump", "--restrict-key=x", "--no-publications", "--dbname", address, *(
        "--exclude-schema=" + schema for schema in ("auth", "storage", "realtime", "_realtime", "extensions"))],
        stdout=subprocess.PIPE, check=True)
    others = subprocess.run(["psql", "-qXAt", address, *(part for query in (
        "select prrelid::regclass as name from pg_publication_rel",
        """select to_jsonb(u) - array['recovery_token', 'confirmation_token'] from auth.users u""",
        "select to_jsonb(i) from auth.identities i", "select to_jsonb(f) from auth.mfa_factors f",
        "select to_jsonb(b) - array['created_at', 'updated_at'] from storage.buckets b",
        """select jsonb_build_array(bucket_id, name, owner_id, user_metadata, metadata->'size', metadata->'mimetype',
             metadata->'cacheControl') from storage.objects""") for part in ("-c", query))], stdout=subprocess.PIPE, check=True)
    return own.stdout.decode().splitlines() + sorted(others.stdout.decode().splitlines())


def difference(before, after):
    return [line for line in difflib.unified_diff(before, after, lineterm="", n=0)
            if line[0] in "+-" and line[:3] not in ("+++", "---")]


def sent_twice(platform):
    """What changes the destination may come once only. Uploads that are begun again hold nothing yet."""
    changes = [(re.sub("resumable/.*", "resumable/", call), content) for call, content in platform.done
               if re.match("(POST|PATCH) (?!.*sign-in)", call) and not call.endswith("resumable")]
    return [call for (call, _), count in collections.Counter(changes).items() if count > 1]
