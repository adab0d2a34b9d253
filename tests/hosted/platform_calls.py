"""What the hosted platform answers: the service through which people sign in, and the management API."""
import email, hashlib, json, time, uuid

from accounts_test import secret, service, token

pooler = "near.pooler.hosted.test"


# --------------------------------------------------------------------------------------------- Sign-in

def start_sign_in(client, platform):
    id = str(uuid.uuid4())
    platform.sign_ins[id] = {"challenge": json.loads(client.content)["challenge"], "allowed": False}
    return {"id": id, "authorizationUrl": "https://api.hosted.test/v1/oauth/authorize?flow=" + id}


def allow(client, platform, id):
    """What the user's browser shows. Whoever opens it agrees."""
    platform.sign_ins[id]["allowed"] = True
    client.answer(b"<title>Signed in</title>You can close this page.", headers={"Content-Type": "text/html"})


def make_tokens(platform):
    access, refresh = "access " + uuid.uuid4().hex, "refresh " + uuid.uuid4().hex
    end = int(time.time()) + platform.token_lifetime
    platform.tokens[access] = end
    platform.refresh_tokens.add(refresh)
    return {"accessToken": access, "refreshToken": refresh, "expiresAt": end}


def poll_sign_in(client, platform):
    asked = json.loads(client.content)
    sign_in = platform.sign_ins[asked["id"]]
    if hashlib.sha256(asked["proof"].encode()).hexdigest() != sign_in["challenge"]: return {"status": "denied"}
    return {"status": "ready", "tokens": make_tokens(platform)} if sign_in["allowed"] else {"status": "pending"}


def renew_tokens(client, platform):
    old = json.loads(client.content)["refreshToken"]
    if old not in platform.refresh_tokens: return client.answer({"message": "unknown"}, 400)
    platform.refresh_tokens.remove(old)  # each counts once
    return make_tokens(platform)


# ---------------------------------------------------------------------------------------- Management

def create_project(client, platform):
    asked = json.loads(client.content)
    return platform.create_project(asked["name"], asked["organization_slug"], asked["region_selection"]["code"],
                                   asked["db_pass"]).about


def change(known):
    def answer(client, platform, project):
        asked = json.loads(client.content)
        known(project).update(asked if isinstance(asked, dict) else {one["name"]: one["value"] for one in asked})
        return {}
    return answer


def deploy_function(client, platform, project, slug):
    form = email.message_from_string("Content-Type: " + client.headers["Content-Type"] + "\r\n\r\n" + client.content.decode())
    about, *files = form.get_payload()
    about = json.loads(about.get_payload())
    project.sources[slug] = {file.get_filename(): file.get_payload() for file in files}
    old = project.functions.get(slug, {"id": str(uuid.uuid4()), "version": 0})
    project.functions[slug] = {**about, "slug": slug, "status": "ACTIVE", "id": old["id"], "version": old["version"] + 1}
    return project.functions[slug]


hashed = lambda text: hashlib.sha256(text.encode()).hexdigest()
regions = {"all": {"specific": [{"code": "near", "name": "Near"}, {"code": "far", "name": "Far"},
                                {"code": "full", "name": "Full", "status": "capacity"}]}}
management = "{} api.hosted.test/v1/".format
project_call = lambda method, path: management(method) + r"projects/(\w+)" + path
calls = [
    ("POST sign-in.hosted.test/functions/v1/kivo-desktop-connect/start", start_sign_in),
    ("POST sign-in.hosted.test/functions/v1/kivo-desktop-connect/poll", poll_sign_in),
    ("POST sign-in.hosted.test/functions/v1/kivo-desktop-connect/refresh", renew_tokens),
    (management("GET") + r"oauth/authorize\?flow=(.*)", allow),
    (management("GET") + "organizations", lambda *_: [{"slug": "us", "name": "Us"}, {"slug": "them", "name": "Them"}]),
    (management("GET") + "projects", lambda client, platform: [one.about for one in platform.projects.values()]),
    (management("GET") + r"projects/available-regions\?organization_slug=.*", lambda *_: regions),
    (management("POST") + "projects", create_project),
    (project_call("GET", ""), lambda client, platform, project: project.about),
    (project_call("GET", "/config/database/pooler"), lambda client, platform, project: [
        {"database_type": "PRIMARY", "connection_string": "postgresql://postgres.%s:[YOUR-PASSWORD]@%s:6543/postgres" % (
            project.reference, pooler)}]),
    (project_call("GET", "/config/auth"), lambda client, platform, project: {
        name: hashed(value) if value and name.endswith(("_secret", "_pass")) else value
        for name, value in project.auth.items()}),
    (project_call("PATCH", "/config/auth"), change(lambda project: project.auth)),
    (project_call("GET", "/config/storage"), lambda client, platform, project: {"fileSizeLimit": project.largest_file}),
    (project_call("GET", "/postgrest"), lambda *_: {"jwt_secret": secret}),
    (project_call("GET", "/api-keys"), lambda *_: [{"name": "anon", "api_key": token({"role": "anon"})},
                                                   {"name": "service_role", "api_key": service}]),
    (project_call("GET", "/secrets"), lambda client, platform, project: [
        {"name": name, "value": hashed(value)} for name, value in project.secrets.items()]),
    (project_call("POST", "/secrets"), change(lambda project: project.secrets)),
    (project_call("GET", "/functions"), lambda client, platform, project: list(project.functions.values())),
    (project_call("POST", r"/functions/deploy\?slug=(.*)"), deploy_function),
]
