#!/usr/bin/python3 -u
"""Signs up, in and out of a project as people's browsers do. Mails and sign-in providers are stand-ins that speak
the same protocols. KIVO_WASM names the program."""
import base64, concurrent.futures, hashlib, hmac, http.client, http.server, json, os, re, signal, socketserver, struct, subprocess
import socket, tempfile, threading, time, unittest, unittest.mock, urllib.parse

secret, site = "s" * 40, "http://app.test:3000"


def token(claims):
    encode = lambda data: base64.urlsafe_b64encode(data).rstrip(b"=").decode()
    text = encode(b'{"alg":"HS256"}') + "." + encode(json.dumps(claims).encode())
    return text + "." + encode(hmac.new(secret.encode(), text.encode(), hashlib.sha256).digest())


def claims(text):
    part = text.split(".")[1]
    return json.loads(base64.urlsafe_b64decode(part + "=" * (-len(part) % 4)))


service = token({"role": "service_role"})


class MailServer(socketserver.ThreadingTCPServer):
    """Keeps what it gets: the link and the code by the address that they went to."""
    daemon_threads = True

    def __init__(self):
        super().__init__(("127.0.0.1", 0), self.Client)
        self.mails = {}

    def next(self, to):
        """The next mail to somebody, also one for which the answer didn't wait."""
        end = time.time() + 10
        while to not in self.mails and time.time() < end: time.sleep(0.01)
        return self.mails.pop(to)

    class Client(socketserver.StreamRequestHandler):
        def handle(self):
            say = lambda line: self.wfile.write(line.encode() + b"\r\n")
            say("220 ready")
            to = None
            while line := self.rfile.readline().decode().strip():
                if line.startswith("RCPT"): to = re.search("<(.*)>", line)[1]
                if line == "DATA":
                    say("354 go on")
                    text = b"".join(iter(self.rfile.readline, b".\r\n")).decode()
                    for part in re.findall(r"base64\r\n\r\n([\w+/=\r\n]+)", text):
                        text += base64.b64decode(part).decode()
                    text = re.sub("=\r\n", "", text).replace("=3D", "=")
                    link = re.search(r"https?://\S+/verify\S+", text)
                    self.server.mails[to] = link and {"link": link[0], "text": text,
                                                      "code": re.search(r"\b\d{6}\b", text.split("code:")[1])[0]}
                say("221 bye" if line == "QUIT" else "550 unknown" if line.startswith("RCPT TO:<nobody") else "250 fine")
                if line == "QUIT": return


# What each provider tells of a person, who it is then, and whether the address is proved.
people = {
    "google": ({"sub": "7", "email": "a@x.test", "email_verified": True, "name": "Ann"}, "7", True),
    "github": ({"id": 7, "login": "ann", "email": "wrong@x.test"}, "7", True),
    "gitlab": ({"id": 7, "email": "a@x.test", "confirmed_at": "2020"}, "7", True),
    "apple": ({"sub": "7", "email": "a@x.test", "email_verified": "true"}, "7", True),
    "azure": ({"sub": "7", "email": "a@x.test"}, "7", True),
    "bitbucket": ({"uuid": "{7}", "display_name": "Ann"}, "{7}", True),
    "discord": ({"id": "7", "email": "a@x.test", "verified": False}, "7", False),
    "facebook": ({"id": "7", "email": "a@x.test"}, "7", True),
    "figma": ({"id": "7", "email": "a@x.test"}, "7", True),
    "fly": ({"user_id": "7", "email": "a@x.test"}, "7", True),
    "kakao": ({"id": 7, "kakao_account": {"email": "a@x.test", "is_email_valid": True, "is_email_verified": True}},
              "7", True),
    "keycloak": ({"sub": "7", "email": "a@x.test", "email_verified": False}, "7", False),
    "linkedin_oidc": ({"sub": "7", "email": "a@x.test", "email_verified": True}, "7", True),
    "notion": ({"bot": {"owner": {"user": {"id": "7", "person": {"email": "a@x.test"}}}}}, "7", True),
    "slack_oidc": ({"sub": "7", "email": "a@x.test", "email_verified": True}, "7", True),
    "spotify": ({"id": "7", "email": "a@x.test"}, "7", False),
    "twitch": ({"data": [{"id": "7", "email": "a@x.test"}]}, "7", True),
    "twitter": ({"id_str": "7", "email": "a@x.test"}, "7", True),
    "workos": ({"profile": {"id": "7", "email": "a@x.test"}, "access_token": "t"}, "7", True),
    "x": ({"data": {"id": "7", "confirmed_email": "a@x.test"}}, "7", True),
    "zoom": ({"id": "7", "email": "a@x.test", "verified": 1}, "7", True),
}


class Providers(http.server.ThreadingHTTPServer):
    """All of them, each below a path of its name."""
    daemon_threads = True
    asked = {}  # by the last who was sent here

    def __init__(self):
        super().__init__(("127.0.0.1", 0), self.Client)
        self.address = "http://127.0.0.1:%d" % self.server_address[1]

    class Client(http.server.BaseHTTPRequestHandler):
        log_message = lambda *_: None

        def answer(self, value, status=200):
            body = (value if isinstance(value, str) else json.dumps(value)).encode()
            self.send_response(status)
            self.send_header("Content-Length", str(len(body)))
            self.end_headers()
            self.wfile.write(body)

        def do_GET(self):
            name, person = self.path.split("/")[1], people[self.path.split("/")[1]][0]
            own = self.server.address + "/" + name
            if "openid-configuration" in self.path:
                return self.answer({"issuer": own, "authorization_endpoint": own + "/authorize",
                                    "token_endpoint": own + "/token", "userinfo_endpoint": own + "/person",
                                    **({"code_challenge_methods_supported": ["plain", "S256"]} if name == "keycloak" else {})})
            if self.headers["Authorization"] != "Bearer t" and name != "twitter": return self.answer("", 401)
            if self.path.endswith("/emails"):
                found = [{"email": "b@x.test", "verified": True, "is_confirmed": True},
                         {"email": "a@x.test", "primary": True, "verified": True, "is_primary": True,
                          "is_confirmed": True}]
                return self.answer(found if name == "github" else {"values": found})
            self.answer(person)

        def do_POST(self):
            name = self.path.split("/")[1]
            body = self.rfile.read(int(self.headers["Content-Length"])).decode()
            if name == "twitter":
                if 'oauth_signature="' not in self.headers["Authorization"]: return self.answer("", 401)
                return self.answer("oauth_token=ot&oauth_token_secret=os&oauth_callback_confirmed=true")
            known = "Basic " + base64.b64encode(b"client:hidden").decode() == self.headers["Authorization"]
            if not (known or "client_secret=hidden" in body) or "good" not in body: return self.answer("", 401)
            proof = re.search("code_verifier=([^&]+)", body)
            proof = proof and base64.urlsafe_b64encode(hashlib.sha256(proof[1].encode()).digest()).decode().strip("=")
            if proof != self.server.asked.get("code_challenge") or (name == "keycloak" and not proof): return self.answer("", 401)
            person = people[name][0]
            self.answer({"access_token": "t", **person, "id_token": "x." + token({
                **person, "iss": self.server.address + "/" + name, "aud": "client", "exp": int(time.time()) + 60,
                "nonce": self.server.asked.get("nonce", "")}).split(".")[1] + ".x"})


class Project:
    """One that asks for proved addresses, or not."""

    def __init__(self, **settings):
        self.folder, self.settings = tempfile.TemporaryDirectory(prefix="kivo-accounts-"), settings
        self.start()

    def start(self):
        folder = self.folder.name
        self.process = subprocess.Popen(
            [os.environ["KIVO_WASM"], "--data-dir", folder + "/db", "--cache-dir",
             os.path.dirname(os.environ["KIVO_WASM"]) + "/test-cache", "--storage-dir", folder + "/files", "--listen",
             "127.0.0.1:0", "--db-listen", "127.0.0.1:0"], stderr=subprocess.PIPE, text=True,
            env={**os.environ, "KIVO_JWT_SECRET": secret, "KIVO_SITE_URL": site, "KIVO_DB_PASSWORD": "secret", **self.settings})
        for line in self.process.stderr:
            if found := re.search(r"postgres listening on 127.0.0.1:(\d+)", line): self.database = int(found[1])
            if found := re.search(r"listening on http://127.0.0.1:(\d+)", line):
                self.port = int(found[1])
                break
        self.lines = []
        threading.Thread(target=lambda: self.lines.extend(self.process.stderr), daemon=True).start()

    def stop(self):
        self.process.send_signal(signal.SIGTERM)
        self.process.wait()

    def end(self):
        self.stop()
        self.folder.cleanup()

    def sql(self, text):
        done = subprocess.run(["psql", "-qXAt", "-v", "ON_ERROR_STOP=1", "postgres://postgres:secret@127.0.0.1:%d/postgres"
                               % self.database, "-c", text], stdout=subprocess.PIPE, stderr=subprocess.PIPE, text=True)
        assert not done.stderr, done.stderr
        return done.stdout.strip()

    def ask(self, method, path, body=None, key=None, headers={}):
        """The status, and the body or where the answer leads."""
        connection = http.client.HTTPConnection("127.0.0.1", self.port, timeout=60)
        headers = {**headers, **({"Authorization": "Bearer " + key} if key else {})}
        data = urllib.parse.urlencode(body) if isinstance(body, list) else body and json.dumps(body)
        connection.request(method, "/auth/v1" + path, data, headers)
        answer = connection.getresponse()
        text = answer.read().decode()
        self.cookie = (answer.getheader("Set-Cookie") or "").split(";")[0]
        connection.close()
        if answer.status == 303: return 303, answer.getheader("Location")
        return answer.status, json.loads(text) if text.startswith(("{", "[")) else text or None

    def error(self, *call, **more):
        status, body = self.ask(*call, **more)
        return status, body["error_code"]


def shown(address):
    """What a page finds behind its address."""
    return dict(urllib.parse.parse_qsl(urllib.parse.urlsplit(address).fragment))


def code_of(key, at=None):
    mac = hmac.new(base64.b32decode(key), struct.pack(">Q", int((at or time.time()) / 30)), "sha1").digest()
    return "%06d" % ((struct.unpack(">I", mac[mac[19] & 15:][:4])[0] & 0x7fffffff) % 1000000)


class Accounts(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.mail, cls.providers = MailServer(), Providers()
        for server in cls.mail, cls.providers: threading.Thread(target=server.serve_forever, daemon=True).start()
        settings = {"AUTHD_SMTP_HOST": "127.0.0.1", "AUTHD_SMTP_PORT": str(cls.mail.server_address[1]),
                    "AUTHD_SMTP_ADMIN_EMAIL": "shop@x.test", "AUTHD_URI_ALLOW_LIST": "https://*.x.test/in,my-app://back"}
        for name in people:
            start = "AUTHD_EXTERNAL_" + name.upper() + "_"
            settings |= {start + "ENABLED": "true", start + "CLIENT_ID": "client", start + "SECRET": "hidden",
                         start + "REDIRECT_URI": "http://p.test/auth/v1/callback",
                         start + "URL": cls.providers.address + "/" + name}
        cls.settings = settings
        cls.open, cls.strict = Project(AUTHD_MAILER_AUTOCONFIRM="true"), Project(**settings)
        for project in cls.open, cls.strict: cls.addClassCleanup(project.end)

    def test_people_sign_up_in_and_out(self):
        ask, error = self.open.ask, self.open.error
        status, session = ask("POST", "/signup", {"email": "Ann@X.test", "password": "secret1", "data": {"n": 1}})
        self.assertEqual((status, session["token_type"], session["user"]["email"]), (200, "bearer", "ann@x.test"))
        about = claims(session["access_token"])
        self.assertEqual((about["role"], about["sub"], about["aal"], about["user_metadata"]),
                         ("authenticated", session["user"]["id"], "aal1", {"n": 1}))
        again = {"email": "ann@x.test", "password": "secret1"}
        self.assertEqual(error("POST", "/signup", again), (422, "user_already_exists"))
        other = {"email": "Ä@x.test", "password": "secret1"}
        self.assertEqual([ask("POST", path, other)[0] for path in ("/signup", "/token?grant_type=password")], [200, 200])
        for body, expected in (({"email": "x", "password": "secret1"}, (400, "validation_failed")),
                               ({"email": "b@x.test", "password": "short"}, (422, "weak_password")),
                               ({"email": "b@x.test", "password": "secret1", "x": 1}, (400, "validation_failed")),
                               ({"email": "b@x.test", "password": "secret1", "data": {"x": "y" * 17000}},
                                (400, "validation_failed")),
                               ({"email": "b@x.test", "password": "secret1", "data": {"x": [1e300] * 60}},
                                (400, "validation_failed")),
                               ({"email": "b@x.test", "password": 1234567}, (400, "validation_failed")),
                               ({"email": "b@x.test", "password": "a\0bcdefg"}, (422, "weak_password")),
                               ({"phone": "1", "password": "secret1"}, (422, "phone_provider_disabled")),
                               ({}, (422, "anonymous_provider_disabled"))):
            self.assertEqual(error("POST", "/signup", body), expected, body)

        sign_in = lambda password: ask("POST", "/token?grant_type=password", {"email": "ann@x.test", "password": password})
        self.assertEqual(sign_in("wrong12")[1]["error_code"], "invalid_credentials")
        phone, laptop = (sign_in("secret1")[1] for _ in range(2))
        self.assertEqual(ask("GET", "/user", key=phone["access_token"])[1]["id"], session["user"]["id"])
        self.assertEqual(ask("POST", "/logout?scope=others", key=phone["access_token"]), (204, None))
        self.assertEqual(error("GET", "/user", key=laptop["access_token"]), (403, "session_not_found"))
        changed = ask("PUT", "/user", {"password": "secret2", "data": {"m": 2}}, phone["access_token"])
        self.assertEqual(changed[1]["user_metadata"], {"n": 1, "m": 2})
        # All of it goes along with each request, so it can't grow for ever.
        grow = lambda name: ask("PUT", "/user", {"data": {name: "x" * 10000}}, phone["access_token"])[0]
        self.assertEqual((grow("a"), grow("b")), (200, 400))
        self.assertEqual(sign_in("secret1")[0], 400)
        guesses = [error("PUT", "/user", {"password": "secret2"}, key=phone["access_token"])[1] for _ in range(10)]
        self.assertEqual(guesses, ["same_password"] * 9 + ["over_request_rate_limit"])
        self.assertEqual(ask("POST", "/logout", key=phone["access_token"]), (204, None))
        self.assertEqual(error("GET", "/user", key=phone["access_token"]), (403, "session_not_found"))
        for _ in range(10): tried = sign_in("wrong12")
        self.assertEqual(tried[1]["error_code"], "over_request_rate_limit")

    def test_refresh_tokens_rotate_and_notice_theft(self):
        ask, error = self.open.ask, self.open.error
        first = ask("POST", "/signup", {"email": "r@x.test", "password": "secret1"})[1]
        renew = lambda old: ask("POST", "/token?grant_type=refresh_token", {"refresh_token": old})
        status, second = renew(first["refresh_token"])
        self.assertEqual((status, second["user"]["email"]), (200, "r@x.test"))
        self.assertNotEqual(second["refresh_token"], first["refresh_token"])
        # An answer that was lost comes again, and gives nobody else a token of his own.
        self.assertEqual(renew(first["refresh_token"])[1]["refresh_token"], second["refresh_token"])
        third = renew(second["refresh_token"])[1]["refresh_token"]
        self.assertEqual(renew(first["refresh_token"])[1]["refresh_token"], third)
        time.sleep(11)
        self.assertEqual(renew(first["refresh_token"])[1]["error_code"], "refresh_token_already_used")
        self.assertEqual(renew(third)[1]["error_code"], "refresh_token_not_found")
        # Nor does he stay with a token that he has renewed, once the owner chooses a new password.
        owner = ask("POST", "/token?grant_type=password", {"email": "r@x.test", "password": "secret1"})[1]
        thief = renew(owner["refresh_token"])[1]
        self.assertEqual(ask("PUT", "/user", {"password": "secret2"}, owner["access_token"])[0], 200)
        self.assertEqual(error("GET", "/user", key=thief["access_token"]), (403, "session_not_found"))
        self.assertEqual(renew(thief["refresh_token"])[1]["error_code"], "refresh_token_not_found")

    def test_a_new_password_ends_what_is_under_way(self):
        ask, error = self.open.ask, self.open.error
        person = {"email": "quick@x.test", "password": "secret1"}
        owner = ask("POST", "/signup", person)[1]["access_token"]
        sign_in = lambda place: ask("POST", "/token?grant_type=password", person, headers={"X-Forwarded-For": "192.0.2.%d" % place})
        thief = sign_in(1)[1]["access_token"]
        with concurrent.futures.ThreadPoolExecutor(4) as many:  # with the old password, all the time
            tries = many.map(sign_in, range(24))
            self.assertEqual(ask("PUT", "/user", {"password": "secret2"}, owner)[0], 200)
        keys = [thief] + [session["access_token"] for status, session in tries if status == 200]
        self.assertEqual({error("GET", "/user", key=key) for key in keys}, {(403, "session_not_found")})
        # Whoever is put out while his own new password is hashed doesn't come back with it.
        person["password"] = "secret2"
        thief = sign_in(30)[1]["access_token"]
        with concurrent.futures.ThreadPoolExecutor(1) as beside:
            change = beside.submit(self.open.sql, "begin; select from auth.users where email = 'quick@x.test' for update;"
                                   "delete from auth.sessions where id = '%s'; select pg_advisory_xact_lock(7);"
                                   "do $$ begin for i in 1..400 loop exit when exists(select from pg_locks where not granted);"
                                   " perform pg_sleep(0.05); end loop; end $$; commit" % claims(thief)["session_id"])
            while self.open.sql("select 1 from pg_locks where locktype = 'advisory' and objid = 7") == "": time.sleep(0.05)
            self.assertEqual(error("PUT", "/user", {"password": "attack1"}, key=thief), (403, "session_not_found"))
            change.result()
        self.assertEqual(sign_in(30)[0], 200)

    def test_addresses_are_proved_by_mail(self):
        ask, error, mails = self.strict.ask, self.strict.error, self.mail.mails
        body = {"email": "m@x.test", "password": "secret1"}
        status, user = ask("POST", "/signup?redirect_to=https://evil.test", body)
        self.assertEqual((status, user["email"], "access_token" in user), (200, "m@x.test", False))
        self.assertEqual(error("POST", "/token?grant_type=password", body), (400, "email_not_confirmed"))
        self.assertEqual(error("POST", "/resend", {"type": "signup", "email": "m@x.test"}),
                         (429, "over_email_send_rate_limit"))
        link = mails["m@x.test"]["link"].split("/auth/v1")[1]
        page = ask("GET", link)[1]
        self.assertTrue(page.startswith(site + "#access_token="), page)
        self.assertEqual(ask("GET", "/user", key=shown(page)["access_token"])[1]["email"], "m@x.test")
        self.assertEqual(shown(ask("GET", link)[1])["error_code"], "otp_expired")
        self.assertEqual(ask("POST", "/token?grant_type=password", body)[0], 200)

        # Who asks for an address that somebody has learns nothing, and changes nothing.
        owner = ask("POST", "/admin/users", {"email": "n@x.test", "password": "secret1", "email_confirm": True}, service)[1]
        status, seen = ask("POST", "/signup", {"email": "n@x.test", "password": "secret2"})
        alike = lambda user: sorted((a, b) for a in user for b in user if user[a] == user[b])
        self.assertEqual((status, seen["email"], alike(seen)), (200, "n@x.test", alike(user)), seen)
        self.assertIsNone(mails["n@x.test"])  # it has no link that signs in
        odd = {"password": "secret1", "data": {"a": "\0"}}
        self.assertEqual([error("POST", "/signup", {"email": email, **odd}, headers={"X-Forwarded-For": "192.0.2.9"})
                          for email in ("n@x.test", "nobody@x.test")], [(400, "validation_failed")] * 2)
        tries = [[error("POST", "/token?grant_type=password", {"email": who, "password": password}) for password in ("secret2", "secret3")]
                 for who in ("n@x.test", "nobody2@x.test") if ask("POST", "/signup", {"email": who, "password": "secret2"})]
        self.assertEqual(tries, [[(400, "email_not_confirmed"), (400, "invalid_credentials")]] * 2)
        # Nor later, when the project has given somebody the address, or its owner another password.
        ask("PUT", "/admin/users/" + owner["id"], {"password": "secret4"}, service)
        given = {"email": "nobody2@x.test", "password": "secret4", "email_confirm": True}
        self.assertEqual(ask("POST", "/admin/users", given, service)[0], 200)
        self.assertEqual([error("POST", "/token?grant_type=password", {"email": who, "password": "secret2"})[1]
                          for who in ("n@x.test", "nobody2@x.test")], ["email_not_confirmed"] * 2)

        # Programs that only look at the mail use no link up.
        ask("POST", "/otp?redirect_to=my-app://back", {"email": "o@x.test"})
        link = self.mail.next("o@x.test")["link"].split("/auth/v1")[1]
        self.assertEqual(ask("HEAD", link), (200, None))
        self.assertIn("<form", ask("GET", link, headers={"Accept": "text/html,*/*"})[1])
        page = ask("GET", link + "&opened=true", headers={"Accept": "text/html,*/*"})[1]
        self.assertTrue(page.startswith("my-app://back#access_token="), page)

    def test_guesses_end_no_code(self):
        home, who = "198.51.100.1", "guess@x.test"
        def enter(place, code):
            return self.strict.ask("POST", "/verify", {"type": "email", "email": who, "token": code},
                                   headers={"X-Forwarded-For": place})[0]
        self.strict.ask("POST", "/otp", {"email": who}, headers={"X-Forwarded-For": home})
        code = self.mail.next(who)["code"]
        wrong = "%06d" % ((int(code) + 1) % 1000000)
        with concurrent.futures.ThreadPoolExecutor(9) as people:  # at the same time, too
            tries = list(people.map(lambda _: enter("192.0.2.1", wrong), range(9)))
        self.assertEqual((tries.count(403), tries.count(429)), (5, 4))
        self.assertEqual([enter("192.0.2.%d" % (2 + i // 5), wrong) for i in range(16)], [403] * 15 + [429])
        self.assertEqual([enter(place, code) for place in ("198.51.100.2", home, home)], [429, 200, 403])
        # Nor does the limit tell who has an account, and was sent a code.
        self.strict.ask("POST", "/admin/users", {"email": "has@x.test", "email_confirm": True}, service)
        def seen(who):
            def enter(place):
                return self.strict.error("POST", "/verify", {"type": "email", "email": who, "token": "000000"},
                                         headers={"X-Forwarded-For": place})
            self.strict.ask("POST", "/recover", {"email": who}, headers={"X-Forwarded-For": "192.0.2.50"})
            return [enter("192.0.2.%d" % (60 + i // 5)) for i in range(20)] + [enter("192.0.2.50") for _ in range(2)]
        self.assertEqual(seen("has@x.test"), seen("none@x.test"))
        # Those that were entered while the clock was wrong
        self.strict.sql("update auth.wrong_codes set seen_at = seen_at + interval '1 year'")
        self.strict.ask("POST", "/otp", {"email": who}, headers={"X-Forwarded-For": "192.0.2.1"})
        self.assertEqual(enter("192.0.2.1", self.mail.next(who)["code"]), 200)
        # One place alone doesn't use up what all have for a day.
        def tries_in_an_hour():
            tries = {enter("192.0.2.98", wrong) for _ in range(5)}
            self.strict.sql("update auth.wrong_codes set seen_at = seen_at - interval '1 hour'")
            return tries
        self.assertEqual([tries_in_an_hour() for _ in range(5)], [{403}] * 4 + [{429}])
        # Nor does anybody guess on all day by codes that he has sent for himself.
        self.strict.sql("insert into auth.wrong_codes select '%s', 'elsewhere', now() - interval '2 hours' from generate_series(1, 100)" % who)
        self.strict.ask("POST", "/otp", {"email": who}, headers={"X-Forwarded-For": "192.0.2.99"})
        code = self.mail.next(who)["code"]
        self.assertEqual(enter("192.0.2.99", code), 429)
        self.strict.sql("insert into auth.known_places select id, 'elsewhere' from auth.users where email = '%s'" % who)
        self.assertEqual(enter("192.0.2.99", code), 200)  # those were entered at the owner's

    def test_a_password_set_before_the_address_was_proved_is_gone(self):
        ask = self.strict.ask
        guest = {"email": "v@x.test", "password": "attack1"}
        ask("POST", "/signup", guest)
        made = ask("POST", "/admin/generate_link", {"type": "magiclink", "email": "v@x.test"}, service)[1]
        self.assertEqual(made["verification_type"], "magiclink")
        self.assertEqual(ask("POST", "/verify", {"type": "magiclink", "token_hash": made["hashed_token"]})[0], 200)
        self.assertEqual(ask("POST", "/token?grant_type=password", guest)[1]["error_code"], "invalid_credentials")

    def test_strangers_are_out_when_the_owner_comes(self):
        def at(place): return {"headers": {"X-Forwarded-For": place}}
        home, elsewhere = at("198.51.100.1"), at("192.0.2.1")
        # Both have signed up. She can't tell their mails apart, and nobody asks her.
        ask = self.strict.ask
        def passwords_after(who, opened, place):
            people = [({"email": who, "password": password}, place) for password, place in (("secret1", home), ("attack1", elsewhere))]
            mails = []
            for body, origin in people:
                self.assertEqual(ask("POST", "/signup", body, **origin)[0], 200)
                mails.append(self.mail.next(who)["link"].split("/auth/v1")[1])
            self.assertIn("access_token", ask("GET", mails[opened], **place)[1])
            return [ask("POST", "/token?grant_type=password", body, **origin)[0] for body, origin in people]
        for number, (opened, place, expected) in enumerate(((0, home, [200, 400]), (1, home, [400, 400]), (0, elsewhere, [400, 400]))):
            self.assertEqual(passwords_after("own-%d@x.test" % number, opened, place), expected)

        # Nor where her own sign-up gets no mail, because of others.
        guest, owner = ({"email": "own3@x.test", "password": password} for password in ("attack1", "secret1"))
        for place in 1, 2: ask("POST", "/recover", {"email": "own3@x.test"}, **at("192.0.2.%d" % place))
        while self.strict.sql("select 1 from auth.promised_mails where email = 'own3@x.test' limit 1"): time.sleep(0.05)  # else he gets them, too
        statuses = [ask("POST", "/signup", body, **origin)[0] for body, origin in ((guest, at("192.0.2.3")), (owner, home))]
        self.assertEqual(statuses, [200, 429])
        self.assertIn("access_token", ask("GET", self.mail.next("own3@x.test")["link"].split("/auth/v1")[1], **home)[1])
        self.assertEqual([ask("POST", "/token?grant_type=password", body, **home)[0] for body in (guest, owner)], [400, 400])

        # Where addresses are trusted, a code lets her in and takes nothing from her, also one for a new password.
        ask, person = self.open.ask, {"email": "typed@x.test", "password": "secret1"}
        self.assertEqual(ask("POST", "/signup", person, **home)[0], 200)
        made = ask("POST", "/admin/generate_link", {"type": "recovery", "email": "typed@x.test"}, service)[1]
        code = {"type": "email", "email": "typed@x.test", "token": made["email_otp"]}
        self.assertEqual([ask("POST", path, body, **home)[0] for path, body in (("/verify", code), ("/token?grant_type=password", person))], [200, 200])
        # The stranger has come in already, and she says whether that was her.
        def stays(who, type, said, expected):
            who += "@x.test"
            body = {"email": who, "password": "secret1"}
            key = ask("POST", "/signup", body, **elsewhere)[1]["access_token"]
            ask("POST", "/factors", {"factor_type": "totp"}, key)
            # As if he had just come from a provider, too
            self.open.sql("insert into auth.flow_state (user_id, authentication_method, auth_code_hash, code_challenge) select id, 'oauth',"
                          " encode(sha256('%s'), 'hex'), repeat('k', 43) from auth.users where email = '%s'" % (who, who))
            link = ask("POST", "/admin/generate_link", {"type": type, "email": who}, service)[1]["action_link"].split("/auth/v1")[1]
            self.assertIn("name=own", ask("GET", link, headers={"Accept": "text/html"})[1])
            self.assertIn(expected, ask("GET", link + said, **home)[1])
            factors = self.open.sql("select count(*) from auth.mfa_factors join auth.users u on u.id = user_id where email = '%s'" % who)
            return (factors, ask("GET", "/user", key=key)[0], ask("POST", "/token?grant_type=password", body, **elsewhere)[0],
                    ask("POST", "/token?grant_type=pkce", {"auth_code": who, "code_verifier": "k" * 43}, **elsewhere)[0])
        for number, (type, said, expected, all_stays) in enumerate((
                ("magiclink", "&own=true", "type=magiclink", True), ("magiclink", "&own=false", "type=recovery", False),
                ("recovery", "&own=true", "type=recovery", True), ("recovery", "", "type=recovery", False),
                ("magiclink", "", "reauthentication_needed", True))):  # nobody has asked her
            self.assertEqual(stays("trust%d" % number, type, said, expected), ("1", 200, 200, 200) if all_stays else ("0", 403, 400, 404))

    def test_a_promised_mail_goes_out_after_the_next_start(self):
        with socket.create_server(("127.0.0.1", 0)) as silent:
            project = Project(**{**self.settings, "AUTHD_SMTP_PORT": str(silent.getsockname()[1])})
            self.addCleanup(project.end)
            for who in "late", "soon": project.ask("POST", "/admin/users", {"email": who + "@x.test", "email_confirm": who == "late"}, service)
            self.assertEqual(project.ask("POST", "/recover?redirect_to=my-app://back", {"email": "late@x.test"}), (200, {}))
            silent.accept()
            self.assertEqual(project.ask("POST", "/resend", {"type": "signup", "email": "soon@x.test"}), (200, {}))
            project.sql("alter table auth.one_time_tokens alter column user_id drop not null; with soon as (delete from auth.promised_mails where email = 'soon@x.test' returning *)"
                        " insert into auth.one_time_tokens (token_type, email, token_hash, code_hash, data, expires_at)"
                        " select 'promised', '', id, '', to_jsonb(soon), now() + interval '1 day' from soon")  # as earlier versions wrote it
            project.process.kill()
            project.process.wait()
        os.remove(project.folder.name + "/db/kivo-wasm-migrated")
        project.settings = self.settings
        project.start()
        page = project.ask("GET", self.mail.next("late@x.test")["link"].split("/auth/v1")[1])[1]
        self.assertTrue(page.startswith("my-app://back#access_token="), page)
        self.assertIn("Confirm", self.mail.next("soon@x.test")["text"])

    def test_nobody_learns_who_has_an_account(self):
        project = Project(**self.settings)
        self.addCleanup(project.end)
        project.ask("POST", "/admin/users", {"email": "has@x.test", "email_confirm": True}, service)
        project.sql("create function refuse() returns trigger language plpgsql as $$ begin if new.raw_user_meta_data ->> 'name' is null then"
                    " raise 'Who are you?'; end if; return new; end $$; create trigger refuse before insert on auth.users for each row execute function refuse()")
        calls = ("/otp", {}), ("/magiclink", {}), ("/recover", {}), ("/resend", {"type": "signup"}), ("/signup", {"password": "secret1"})
        for number, (call, more) in enumerate(calls):
            has, none = (project.ask("POST", call, {"email": who + "@x.test", **more}, headers={"X-Forwarded-For": "192.0.2.%d" % number})
                         for who in ("has", "none"))
            self.assertEqual(has, none)
        # Who is refused may try again at once, and with what was wanted he gets his mail.
        self.assertEqual(project.ask("POST", "/signup", {"email": "new@x.test", "password": "secret1"})[0], 400)
        self.assertEqual(project.ask("POST", "/signup", {"email": "new@x.test", "password": "secret1", "data": {"name": "Neo"}})[0], 200)
        project.ask("POST", "/otp", {"email": "late@x.test", "data": {"name": "Leo"}})
        self.assertEqual([who for who in ("has", "new", "late") if self.mail.next(who + "@x.test")], ["has", "new", "late"])
        self.assertNotIn("none@x.test", self.mail.mails)

    def test_what_a_sign_up_brings_goes_with_its_link(self):
        ask, noted = self.strict.ask, {"user_metadata": {"team": "blue"}, "app_metadata": {"plan": "gold"}}
        def sign_up(email, **data):
            return ask("POST", "/signup", {"email": email, "password": "secret1", "data": data})[1]
        def arrive(email):
            page = ask("GET", self.mail.next(email)["link"].split("/auth/v1")[1])[1]
            return ask("GET", "/user", key=shown(page)["access_token"])[1]
        # Whom the project expects, and who is new: a stranger sees the same.
        person = ask("POST", "/admin/users", {"email": "expected@x.test", **noted}, service)[1]
        seen = [sign_up(name + "@x.test", team="red", size=5) for name in ("expected", "unknown")]
        for one in seen: self.assertEqual((one["user_metadata"], "plan" in one["app_metadata"]), ({"team": "red", "size": 5}, False))
        self.assertEqual(ask("GET", "/admin/users/" + person["id"], key=service)[1]["user_metadata"], {"team": "blue"})
        self.assertEqual(arrive("expected@x.test")["user_metadata"], {"team": "blue", "size": 5})
        self.assertEqual(arrive("unknown@x.test")["user_metadata"], {"team": "red", "size": 5})

        ask("POST", "/invite", {"email": "guest@x.test"}, service)
        self.assertIn("You have been invited to " + site, self.mail.next("guest@x.test")["text"])
        self.assertIn("refused: 550 unknown", ask("POST", "/invite", {"email": "nobody@x.test"}, service)[1]["msg"])

        # Nor does anything stay of a stranger who came first.
        sign_up("late@x.test", team="red", size=5)
        self.mail.next("late@x.test")
        link = ask("POST", "/admin/generate_link", {"type": "invite", "email": "late@x.test", "data": {"team": "blue"}}, service)[1]
        self.assertEqual(link["user_metadata"], {"team": "blue"})
        sign_up("early@x.test", team="red")
        self.assertEqual(ask("POST", "/admin/users", {"email": "early@x.test", **noted}, service)[1]["user_metadata"], {"team": "blue"})
        for place, team in ((1, "red"), (2, "blue")):
            ask("POST", "/otp", {"email": "both@x.test", "data": {"team": team}}, headers={"X-Forwarded-For": "192.0.2.%d" % place})
            link = self.mail.next("both@x.test")["link"].split("/auth/v1")[1]
            if place == 1: first = link
        page = ask("GET", first, headers={"X-Forwarded-For": "192.0.2.2"})[1]
        self.assertEqual(ask("GET", "/user", key=shown(page)["access_token"])[1]["user_metadata"], {})

    def test_who_is_deleted_meanwhile_is_new(self):
        ask = self.strict.ask
        for call, key in (("/otp", None), ("/invite", service), ("/signup", None)):
            who = {"email": "gone-%s@x.test" % call[1:]}
            ask("POST", "/admin/users", who, service)
            with concurrent.futures.ThreadPoolExecutor(1) as beside:
                deletion = beside.submit(self.strict.sql, "begin; delete from auth.users where email = '%s'; select pg_advisory_xact_lock(8);"
                                         "do $$ begin for i in 1..400 loop exit when exists(select from pg_locks where not granted);"
                                         " perform pg_sleep(0.05); end loop; end $$; commit" % who["email"])
                while self.strict.sql("select 1 from pg_locks where locktype = 'advisory' and objid = 8") == "": time.sleep(0.05)
                self.assertEqual(ask("POST", call, who if call != "/signup" else {**who, "password": "secret1"}, key)[0], 200)
                deletion.result()

    def test_addresses_that_look_alike_are_different(self):
        ask, error = self.strict.ask, self.strict.error
        ask("POST", "/admin/users", {"email": "mia@kitchen.test", "password": "secret1", "email_confirm": True}, service)
        whose = lambda page: ask("GET", "/user", key=shown(page)["access_token"])[1]["email"]
        for typed, owner in (("MIA@Kitchen.test", "mia@kitchen.test"), ("mia@k\u0130tchen.test", "mia@k\u0130tchen.test")):
            self.assertEqual(ask("POST", "/otp", {"email": typed}), (200, {}))
            self.assertEqual(whose(ask("GET", self.mail.next(owner)["link"].split("/auth/v1")[1])[1]), owner)
        self.assertEqual(ask("POST", "/token?grant_type=password", {"email": "mia@\u212aitchen.test", "password": "secret1"})[0], 400)
        self.assertEqual(error("POST", "/otp", {"email": "mia@kitchen.test\u200b"}), (400, "validation_failed"))

    def test_lost_tables_come_back(self):
        """Whatever else uses them, and whatever the user has refused for himself."""
        project = Project(AUTHD_MAILER_AUTOCONFIRM="true")
        self.addCleanup(project.end)
        for number, trouble in enumerate((
                "create view mine as select * from auth.refresh_tokens; create view too as select * from auth.mfa_challenges",
                "create function no() returns event_trigger language plpgsql as $$ begin raise 'no new tables'; end $$;"
                "create event trigger no on ddl_command_start execute function no();"
                "alter database postgres set default_transaction_read_only = on")):
            project.sql("set client_min_messages = error; drop table auth.sessions, auth.mfa_factors, auth.identities cascade; " + trouble)
            project.stop()
            project.start()
            person = {"email": "%d@x.test" % number, "password": "secret1"}
            self.assertEqual([project.ask("POST", path, person)[0] for path in ("/signup", "/token?grant_type=password")], [200, 200])

    def test_what_fails_can_be_tried_again(self):
        ask, sql = self.strict.ask, self.strict.sql
        sql("create function public.refuse() returns trigger language plpgsql as"
            " $$ begin raise exception 'not now' using errcode = '55P03'; end $$")
        def twice(table, go):
            """Once while the database refuses, and then again."""
            sql("create trigger refuse before insert or update on auth.%s execute function public.refuse()" % table)
            first = go()
            sql("drop trigger refuse on auth." + table)
            return first, go()
        def link(email, **more):
            ask("POST", "/admin/users", {"email": email, "email_confirm": True}, service)
            return ask("POST", "/admin/generate_link", {"type": "magiclink", "email": email, **more}, service)[1]
        path = link("l@x.test")["action_link"].split("/auth/v1")[1]
        refused, led = twice("sessions", lambda: ask("GET", path)[1])
        self.assertIn("error_code=unexpected_failure", refused)
        self.assertIn("access_token", shown(led))
        body = {"type": "email", "email": "c@x.test", "token": link("c@x.test")["email_otp"]}
        self.assertEqual([status for status, _ in twice("refresh_tokens", lambda: ask("POST", "/verify", body))], [503, 200])

        kept = "k" * 43
        def begin(): return ask("GET", "/authorize?provider=github&code_challenge=" + kept)[1], self.strict.cookie
        there, cookie = begin()
        state = dict(urllib.parse.parse_qsl(urllib.parse.urlsplit(there).query))["state"]
        back = lambda: ask("GET", "/callback?code=good&state=" + state, headers={"Cookie": cookie})[1]
        refused, led = twice("flow_state", back)
        self.assertNotIn("code=&", refused + "&")
        self.assertIn("bad_oauth_state", back())
        exchange = {"auth_code": led.split("code=")[1], "code_verifier": kept}
        done = twice("sessions", lambda: ask("POST", "/token?grant_type=pkce", exchange))
        self.assertEqual([status for status, _ in done], [503, 200])

    def test_nobody_locks_others_out(self):
        ask, person = self.open.ask, {"email": "home@x.test", "password": "secret1"}
        ask("POST", "/signup", person, headers={"X-Forwarded-For": "203.0.113.9, 198.51.100.1"})
        def sign_in(place, password="wrong12"):
            return ask("POST", "/token?grant_type=password", {**person, "password": password}, headers={"X-Forwarded-For": place})[0]
        self.assertEqual([sign_in("198.51.100.2") for _ in range(11)], [400] * 10 + [429])
        self.assertEqual(sign_in("198.51.100.2", "secret1"), 429)
        self.assertEqual(sign_in("198.51.100.3", "secret1"), 200)
        with concurrent.futures.ThreadPoolExecutor(9) as people:  # within a minute, on a slow machine too
            tries = list(people.map(lambda i: sign_in("192.0.2.%d" % (i // 9)), range(99)))
        self.assertEqual((tries.count(400), tries.count(429)), (90, 9))
        self.assertEqual([sign_in("198.51.100.%d" % place, "secret1") for place in (1, 3, 4)], [200, 200, 429])
        for _ in range(10):  # nor by an address that is made up like what is counted
            ask("POST", "/token?grant_type=password", {"email": "from 198.51.100.1\nhome@x.test", "password": "wrong12"})
        self.assertEqual(sign_in("198.51.100.1", "secret1"), 200)

        # Nor does one person make any number of accounts. Others, and a server here that names nobody, go on.
        def sign_up(name, place):
            return ask("POST", "/signup", {**person, "email": name + "@x.test"}, headers={"X-Forwarded-For": place} if place else {})[0]
        with concurrent.futures.ThreadPoolExecutor(9) as people:
            tries = list(people.map(lambda i: sign_up("home" if i % 10 == 5 else "many%d" % i, "192.0.2.50"), range(130)))
        self.assertEqual((tries.count(200), tries[-1]), (100, 429))
        self.assertEqual([sign_up("other%d" % i, place) for i, place in enumerate(("192.0.2.51", "127.0.0.1", None))], [200] * 3)

        # Nor does he try passwords of any number of people.
        with concurrent.futures.ThreadPoolExecutor(9) as people:
            tries = list(people.map(lambda i: ask("POST", "/token?grant_type=password", {"email": "any%d@x.test" % i, "password": "wrong12"},
                                                  headers={"X-Forwarded-For": "192.0.2.60"})[0], range(120)))
        self.assertEqual((tries.count(400) < 110, tries[-1]), (True, 429))

        # Nor by requests that have to wait for each other in the database.
        tokens = ask("POST", "/token?grant_type=password", person, headers={"X-Forwarded-For": "198.51.100.1"})[1]
        with concurrent.futures.ThreadPoolExecutor(21) as people:
            held = people.submit(self.open.sql, "begin; select 1 from auth.sessions for update; do $$ begin for i in 1..1000 loop"
                                 " exit when exists(select from pg_class where relname = 'seen'); perform pg_sleep(0.05); end loop; end $$; commit")
            while self.open.sql("select 1 from pg_stat_activity where wait_event = 'PgSleep'") == "": time.sleep(0.05)
            for _ in range(20):
                people.submit(ask, "POST", "/token?grant_type=refresh_token", {"refresh_token": tokens["refresh_token"]}, headers={"X-Forwarded-For": "192.0.2.70"})
            while int(self.open.sql("select count(*) from pg_locks where not granted")) < 6: time.sleep(0.05)
            self.assertEqual((ask("GET", "/user", key=tokens["access_token"])[0], held.done()), (200, False))
            self.open.sql("create table seen ()")

        # Nor from his mails.
        ask = self.strict.ask
        ask("POST", "/admin/users", {**person, "email_confirm": True}, service)
        home, recover = {"headers": {"X-Forwarded-For": "198.51.100.1"}}, ("POST", "/recover", {"email": person["email"]})
        self.assertEqual(ask("POST", "/token?grant_type=password", person, **home)[0], 200)
        tries = [ask(*recover, headers={"X-Forwarded-For": "192.0.2.%d" % place})[0] for place in range(4)]
        self.assertEqual(tries + [ask(*recover, **home)[0] for _ in range(2)], [200] * 3 + [429, 200, 429])

    def test_an_address_changes_when_both_agree(self):
        ask, mails = self.strict.ask, self.mail.mails
        def arrive(email):
            body = {"email": email, "password": "secret1"}
            self.assertEqual(ask("POST", "/admin/users", {**body, "email_confirm": True}, service)[0], 200)
            return ask("POST", "/token?grant_type=password", body)[1]["access_token"]
        key = arrive("old@x.test")
        stranger = {"headers": {"X-Forwarded-For": "192.0.2.1"}}
        self.assertEqual(ask("POST", "/signup", {"email": "new@x.test", "password": "attack1"}, **stranger)[0], 200)
        user = ask("PUT", "/user", {"email": "new@x.test"}, key)[1]
        self.assertEqual((user["email"], user["new_email"]), ("old@x.test", "new@x.test"))
        links = [mails[to]["link"].split("/auth/v1")[1] for to in ("new@x.test", "old@x.test")]
        self.assertIn("#message=", ask("GET", links[0])[1])
        self.assertEqual(ask("GET", "/user", key=key)[1]["email"], "old@x.test")
        self.assertIn("#access_token=", ask("GET", links[1])[1])
        self.assertEqual(ask("GET", "/user", key=key)[1]["email"], "new@x.test")

        # The old address gets one mail a minute, too. What is refused for that changes no password either.
        self.assertEqual(ask("PUT", "/user", {"email": "more@x.test", "password": "secret2"}, key)[0], 429)
        self.assertEqual(ask("POST", "/token?grant_type=password", {"email": "new@x.test", "password": "secret1"})[0], 200)

        # Whoever has got into an account is out with a new password, and what he has begun with him.
        key = arrive("mine@x.test")
        self.assertIn("new_email", ask("PUT", "/user", {"email": "his@x.test"}, key)[1])
        self.assertNotIn("new_email", ask("PUT", "/user", {"password": "secret2"}, key)[1])
        self.assertIn("otp_expired", ask("GET", mails["his@x.test"]["link"].split("/auth/v1")[1])[1])

        # Nobody gets an account by waiting until the link to its old address has ended.
        key = arrive("own@x.test")
        ask("PUT", "/user", {"email": "evil@x.test"}, key)
        self.strict.sql("delete from auth.one_time_tokens where email = 'own@x.test'")
        self.assertIn("#message=", ask("GET", mails["evil@x.test"]["link"].split("/auth/v1")[1])[1])
        self.assertEqual(ask("GET", "/user", key=key)[1]["email"], "own@x.test")

    def test_a_new_address_leads_nobody_into_another_account(self):
        ask, at = self.strict.ask, lambda place: {"headers": {"X-Forwarded-For": "198.51.100.%d" % place}}
        link = lambda to: self.mail.next(to)["link"].split("/auth/v1")[1]
        eve, zoe, phone = 1, 2, 3
        for number, (signs_up, opens, visits) in enumerate(((True, zoe, eve), (True, zoe, zoe), (True, phone, eve), (False, phone, eve))):
            old, new = "eve%d@x.test" % number, "zoe%d@x.test" % number
            person = {"email": old, "password": "secret1"}
            ask("POST", "/admin/users", {**person, "email_confirm": True}, service)
            key = ask("POST", "/token?grant_type=password", person, **at(visits))[1]["access_token"]
            if signs_up: ask("POST", "/signup", {"email": new, "password": "secret2"}, **at(zoe))
            own = signs_up and link(new)
            ask("PUT", "/user", {"email": new}, key, **at(eve))
            self.assertIn("#message=", ask("GET", link(old), **at(eve))[1])
            theirs = link(new)
            found = shown(ask("GET", theirs, **at(opens))[1])
            if opens == phone:
                self.assertEqual(found["error_code"], "reauthentication_needed")
                if own: found = shown(ask("GET", own, **at(opens))[1])
                else:  # Eve herself, who signs in there
                    ask("POST", "/token?grant_type=password", person, **at(phone))
                    found = shown(ask("GET", theirs, **at(phone))[1])
            user = ask("GET", "/user", key=found["access_token"])[1]
            self.assertEqual((user["email"], user["id"] == claims(key)["sub"]), (new, not signs_up))
        # Where Zoe was lured into signing in to Eve's account, she is asked.
        person = {"email": "trap@x.test", "password": "secret1"}
        ask("POST", "/admin/users", {**person, "email_confirm": True}, service)
        key = ask("POST", "/token?grant_type=password", person, **at(eve))[1]["access_token"]
        lure = ask("POST", "/admin/generate_link", {"type": "magiclink", "email": "trap@x.test"}, service)[1]["action_link"]
        ask("GET", lure.split("/auth/v1")[1], **at(zoe))
        ask("PUT", "/user", {"email": "lured@x.test"}, key, **at(eve))
        theirs, page = link("lured@x.test"), {"headers": {"Accept": "text/html", **at(zoe)["headers"]}}
        self.assertRegex(ask("GET", theirs, **page)[1], "The account of trap@x.test shall .*name=own")
        self.assertEqual(shown(ask("GET", theirs + "&opened=true&own=false", **page)[1])["error_code"], "reauthentication_needed")
        self.assertIn("#message=", ask("GET", theirs + "&opened=true&own=true", **page)[1])

    def test_a_password_counts_if_its_owner_says_so(self):
        project = Project(**self.settings, AUTHD_SMTP_MAX_FREQUENCY="0")
        self.addCleanup(project.end)
        ask, at = project.ask, lambda place, **more: {"headers": {"X-Forwarded-For": "198.51.100.%d" % place, **more}}
        # Where others have signed up, whose mail of all is opened and where, what its page offers, and what is said there
        cases = (((), 0, 1, "true false", "&own=true", [200]), ((), 0, 2, "true false", "&own=true", [200]),
                 ((), 0, 1, "true false", "&own=false", [400]), ((), 0, 1, "true false", "", [200]), ((), 0, 2, "true false", "", [400]),
                 ((3,), 0, 1, "true false", "&own=true", [200, 400]), ((3,), 1, 1, "false", "&own=false", [400, 400]),
                 ((2,), 0, 2, "false", "&own=false", [400, 400]),
                 ((1,), 0, 1, "false", "&own=false", [400, 400]), ((1,), 0, 1, "false", "", [200, 400]),
                 ((3,), 0, 2, "false", "&own=false", [400, 400]), ((3,), 0, 2, "false", "&own=true", [400, 400]))
        for number, (others, opened, place, offered, said, expected) in enumerate(cases):
            with self.subTest(number):
                people = [({"email": "chose%d@x.test" % number, "password": "secret%d" % n}, at(where)) for n, where in enumerate((1, *others))]
                links = []
                for person, origin in people:
                    self.assertEqual(ask("POST", "/signup", person, **origin)[0], 200)
                    links.append(self.mail.next(person["email"])["link"].split("/auth/v1")[1])
                page = ask("GET", links[opened], **at(place, Accept="text/html"))[1]
                self.assertEqual(re.findall("name=own value=(\\w+)", page), offered.split())
                self.assertIn("#access_token=", ask("GET", links[opened] + "&opened=true" + said, **at(place))[1])
                self.assertEqual([ask("POST", "/token?grant_type=password", person, **at(9))[0] for person, _ in people], expected)
        # She has signed up through the project's own server or at home, and is now where a stranger has signed up.
        people = [{"email": "server@x.test", "password": password} for password in ("secret1", "attack1")]
        for person, origin in zip(people, ({}, at(2))): self.assertEqual(ask("POST", "/signup", person, **origin)[0], 200)
        page = ask("GET", self.mail.next("server@x.test")["link"].split("/auth/v1")[1], **at(2, Accept="text/html"))[1]
        self.assertEqual(re.findall("name=own value=(\\w+)", page), ["false"])
        for typed in 0, 1:
            people = [{"email": "typed%d@x.test" % typed, "password": password} for password in ("secret1", "attack1")]
            codes = []
            for person, place in zip(people, (1, 2)):
                self.assertEqual(ask("POST", "/signup", person, **at(place))[0], 200)
                codes.append(self.mail.next(person["email"])["code"])
            code = {"type": "signup", "email": person["email"], "token": codes[typed]}
            self.assertEqual(ask("POST", "/verify", code, **at(2))[0], 200)
            self.assertEqual([ask("POST", "/token?grant_type=password", person, **at(9))[0] for person in people], [400, 400])
        # A yes is about whom the page has asked: a stranger signs up while she reads it.
        person, stranger = ({"email": "reads@x.test", "password": password} for password in ("secret1", "attack1"))
        ask("POST", "/signup", person, **at(1))
        link = self.mail.next("reads@x.test")["link"].split("/auth/v1")[1]
        opened = re.search("name=opened value=(\\w+)", ask("GET", link, **at(2, Accept="text/html"))[1])[1]
        ask("POST", "/signup", stranger, **at(2))
        self.assertIn("#access_token=", ask("GET", link + "&own=true&opened=" + opened, **at(2))[1])
        self.assertEqual(ask("POST", "/token?grant_type=password", stranger, **at(9))[0], 400)
        # A link that was sent again is nobody's own.
        for given, expected in (("secret1", "secret1"), [200, 200]), (("secret1", "attack1", "attack1"), [400, 400, 400]):
            people = [{"email": "again%d@x.test" % len(given), "password": password} for password in given]
            for person in people: self.assertEqual(ask("POST", "/signup", person)[0], 200)
            self.mail.next(person["email"])
            self.assertEqual(ask("POST", "/resend", {"type": "signup", "email": person["email"]})[0], 200)
            ask("GET", self.mail.next(person["email"])["link"].split("/auth/v1")[1])
            self.assertEqual([ask("POST", "/token?grant_type=password", person)[0] for person in people], expected)
        # Who was deleted signs up anew, with another one.
        project.sql("delete from auth.users where email = 'again2@x.test'")
        person = {"email": "again2@x.test", "password": "secret2"}
        ask("POST", "/signup", person)
        ask("GET", self.mail.next(person["email"])["link"].split("/auth/v1")[1] + "&opened=true&own=true")
        self.assertEqual(ask("POST", "/token?grant_type=password", person)[0], 200)
        # The project confirms the address of somebody who has only asked for a link, and a stranger has signed up.
        stranger = {"email": "beside@x.test", "password": "attack1"}
        for call, body in ("/otp", {"email": "beside@x.test"}), ("/signup", stranger):
            ask("POST", call, body)
            self.mail.next("beside@x.test")
        account = project.sql("select id from auth.users where email = 'beside@x.test'")
        self.assertEqual(ask("PUT", "/admin/users/" + account, {"email_confirm": True}, service)[0], 200)
        self.assertEqual(ask("POST", "/token?grant_type=password", stranger)[0], 400)

    def test_links_to_an_old_address_are_over(self):
        ask = self.open.ask
        key = ask("POST", "/signup", {"email": "sold@x.test", "password": "secret1"})[1]["access_token"]
        made = ask("POST", "/admin/generate_link", {"type": "recovery", "email": "sold@x.test"}, service)[1]
        self.assertEqual(ask("PUT", "/user", {"email": "kept@x.test"}, key)[1]["email"], "kept@x.test")
        self.assertEqual(ask("POST", "/verify", {"type": "recovery", "token_hash": made["hashed_token"]})[0], 403)
        # Also those that were made for it when it had changed already
        made = ask("POST", "/admin/generate_link", {"type": "recovery", "email": "kept@x.test"}, service)[1]
        self.open.sql("update auth.users set email = 'next@x.test' where email = 'kept@x.test'")
        for proof in {"token_hash": made["hashed_token"]}, {"email": "kept@x.test", "token": made["email_otp"]}:
            self.assertEqual(ask("POST", "/verify", {"type": "recovery", **proof})[0], 403)

    def test_an_address_that_nobody_has_proved_is_free(self):
        project = Project(**self.settings, AUTHD_MAILER_AUTOCONFIRM="true")
        self.addCleanup(project.end)
        ask, at = project.ask, lambda place: {"headers": {"X-Forwarded-For": "198.51.100.%d" % place}}
        eve, zoe = {"email": "eve@x.test", "password": "attack1"}, {"email": "zoe@x.test", "password": "attack1"}
        ask("POST", "/otp", {"email": "zoe@x.test"}, **at(1))
        self.mail.next("zoe@x.test")
        key = ask("POST", "/signup", eve, **at(1))[1]["access_token"]
        ask("POST", "/token?grant_type=password", eve, **at(2))  # a trap, at Zoe's
        self.assertEqual(ask("PUT", "/user", {"email": "zoe@x.test"}, key, **at(1))[1]["email"], "zoe@x.test")
        # Its owner is alone there, also where the account was used as another's.
        self.assertEqual(ask("POST", "/recover", {"email": "zoe@x.test"}, **at(2))[0], 200)
        page = ask("GET", self.mail.next("zoe@x.test")["link"].split("/auth/v1")[1], **at(2))[1]
        self.assertIn("access_token", shown(page))
        self.assertEqual([ask("GET", "/user", key=key)[0], ask("POST", "/token?grant_type=password", zoe, **at(1))[0]], [403, 400])
        # Nor does a stranger keep what a provider lets him in by at that very moment.
        def come(more=""):
            state = dict(urllib.parse.parse_qsl(urllib.parse.urlsplit(ask("GET", "/authorize?provider=discord" + more)[1]).query))["state"]
            return ask("GET", "/callback?code=good&state=" + state, headers={"Cookie": project.cookie})[1]
        self.assertIn("access_token", shown(come()))
        made = ask("POST", "/admin/generate_link", {"type": "recovery", "email": "a@x.test"}, service)[1]
        project.sql("create function wait() returns trigger language plpgsql as $$ begin perform pg_sleep(1); return new; end $$;"
                    "create trigger wait before insert on auth.flow_state for each row when (new.auth_code_hash is not null) execute function wait()")
        with concurrent.futures.ThreadPoolExecutor(1) as beside:
            late = beside.submit(come, "&code_challenge=" + "k" * 43)
            while project.sql("select 1 from pg_stat_activity where wait_event = 'PgSleep'") == "": time.sleep(0.02)
            key = ask("POST", "/verify", {"type": "recovery", "token_hash": made["hashed_token"]}, **at(9))[1]["access_token"]
            exchange = {"auth_code": late.result().split("code=")[1], "code_verifier": "k" * 43}
        self.assertEqual(project.error("POST", "/token?grant_type=pkce", exchange)[1], "flow_state_not_found")
        # That account has no provider any more. Its next address is as little proved.
        for change in {"password": "attack1"}, {"email": "amy@x.test"}: self.assertEqual(ask("PUT", "/user", change, key, **at(9))[0], 200)
        link = ask("POST", "/admin/generate_link", {"type": "recovery", "email": "amy@x.test"}, service)[1]["action_link"].split("/auth/v1")[1]
        self.assertIn("access_token", shown(ask("GET", link, **at(8))[1]))
        self.assertEqual(ask("POST", "/token?grant_type=password", {"email": "amy@x.test", "password": "attack1"}, **at(9))[0], 400)
        # Where the project's own tables keep somebody, nobody learns how they are called. What they refuse isn't an address.
        project.sql("create table profiles (id uuid references auth.users, name text unique); create function note() returns trigger language plpgsql"
                    " security definer set search_path = public as $$ begin insert into profiles values (new.id, new.raw_user_meta_data ->> 'name');"
                    " return new; end $$; create trigger note after insert on auth.users for each row execute function note()")
        ask("POST", "/otp", {"email": "tim@x.test", "data": {"name": "tim"}}, **at(3))
        self.mail.next("tim@x.test")
        tries = [ask("POST", "/signup", {"email": name, "password": "secret1", "data": {"name": "tim"}})[1] for name in ("tim@x.test", "tom@x.test")]
        self.assertEqual([found["error_code"] for found in tries], ["user_already_exists", "validation_failed"], tries)

    def test_a_code_goes_to_the_page_that_began(self):
        ask, error = self.strict.ask, self.strict.error
        kept = "k" * 43
        challenge = base64.urlsafe_b64encode(hashlib.sha256(kept.encode()).digest()).rstrip(b"=").decode()
        for verifier, expected in (("x" * 43, 400), (kept, 200)):
            to = str(expected) + "@x.test"
            ask("POST", "/otp", {"email": to, "code_challenge": challenge, "code_challenge_method": "s256"})
            page = ask("GET", self.mail.next(to)["link"].split("/auth/v1")[1])[1]
            code = dict(urllib.parse.parse_qsl(urllib.parse.urlsplit(page).query))["code"]
            exchange = {"auth_code": code, "code_verifier": verifier}
            self.assertEqual(ask("POST", "/token?grant_type=pkce", exchange)[0], expected)
            self.assertEqual(error("POST", "/token?grant_type=pkce", exchange), (404, "flow_state_not_found"))

    def test_a_second_factor(self):
        ask, error = self.open.ask, self.open.error
        person = {"email": "f@x.test", "password": "secret1"}
        first = ask("POST", "/signup", person)[1]
        key = first["access_token"]
        factor = ask("POST", "/factors", {"factor_type": "totp", "friendly_name": "phone"}, key)[1]
        path, hidden = "/factors/" + factor["id"], factor["totp"]["secret"]
        self.assertRegex(hidden, "^[A-Z2-7]{32}$")
        challenge = lambda key: {"challenge_id": ask("POST", path + "/challenge", key=key)[1]["id"]}
        verify = lambda key, code: ask("POST", path + "/verify", {**challenge(key), "code": code}, key)
        self.assertEqual(verify(key, "000000")[1]["error_code"], "mfa_verification_failed")
        stolen = ask("POST", "/token?grant_type=refresh_token", {"refresh_token": first["refresh_token"]})[1]
        now = time.time()
        status, raised = verify(key, code_of(hidden, now))
        self.assertEqual((status, claims(raised["access_token"])["aal"]), (200, "aal2"))
        # Whoever has an older token of the session hasn't shown the factor.
        renew = lambda session: ask("POST", "/token?grant_type=refresh_token", {"refresh_token": session["refresh_token"]})
        self.assertEqual(renew(stolen)[1]["error_code"], "refresh_token_not_found")
        self.assertEqual(error("DELETE", path, key=stolen["access_token"]), (403, "insufficient_aal"))
        status, raised = renew(raised)
        self.assertEqual((status, claims(raised["access_token"])["aal"]), (200, "aal2"))
        self.assertEqual([way["method"] for way in claims(raised["access_token"])["amr"]], ["totp", "password"])
        self.assertEqual(verify(key, code_of(hidden, now))[1]["error_code"], "mfa_verification_failed")  # again

        # What others guess elsewhere keeps nobody waiting.
        self.open.sql("insert into auth.wrong_codes select 'somebody', 'elsewhere' from generate_series(1, 1000)")
        late = ask("POST", "/token?grant_type=password", person)[1]["access_token"]
        body = {**challenge(late), "code": "000000"}
        self.assertEqual(ask("POST", path + "/verify", body, late, headers={"X-Forwarded-For": "192.0.2.7"})[0], 422)
        self.open.sql("delete from auth.wrong_codes where owner = 'somebody'")

        other = ask("POST", "/token?grant_type=password", person)[1]["access_token"]
        for call in (("DELETE", path), ("POST", "/factors", {"factor_type": "totp"}),
                     ("PUT", "/user", {"password": "secret2"})):
            self.assertEqual(error(*call, key=other), (403, "insufficient_aal"))
        # One that was begun meanwhile can't let itself in.
        self.open.sql("insert into auth.mfa_factors (user_id, factor_type, status, secret) select user_id, 'totp',"
                      " 'unverified', secret from auth.mfa_factors where id = '%s'" % factor["id"])
        late = "/factors/" + self.open.sql("select id from auth.mfa_factors where status = 'unverified'")
        body = {"challenge_id": ask("POST", late + "/challenge", key=other)[1]["id"], "code": code_of(hidden)}
        self.assertEqual(error("POST", late + "/verify", body, key=other), (422, "mfa_challenge_expired"))
        # Nor does it end a session that has shown the factor.
        self.assertEqual([ask("POST", "/logout?scope=others", key=other)[0], ask("GET", "/user", key=raised["access_token"])[0]], [204, 200])
        # However somebody writes its ID, it's the same factor.
        guess = lambda id: error("POST", "/factors/%s/verify" % id, {**challenge(other), "code": "000000"}, key=other)[0]
        self.assertEqual([guess(id) for id in (factor["id"], factor["id"].upper()) * 3], [422] * 3 + [429] * 3)
        # Who has a lost phone can't stay behind the factors that come after it.
        thief = ask("POST", "/token?grant_type=password", person)[1]["access_token"]
        self.open.sql("update auth.sessions set aal = 'aal2' where id = '%s'" % claims(thief)["session_id"])
        self.assertEqual(ask("DELETE", path, key=raised["access_token"]), (200, {"id": factor["id"]}))
        self.assertEqual(self.open.sql("select aal from auth.sessions where id = '%s'" % claims(thief)["session_id"]), "aal1")
        self.assertEqual([ask("POST", "/logout", key=other)[0], error("GET", "/user", key=thief)], [204, (403, "session_not_found")])

    def test_all_providers(self):
        with open(os.path.dirname(__file__) + "/../common/sign_in_providers.h") as known:
            self.assertEqual(set(re.findall(r'\{\.name = "(\w+)"', known.read())), set(people))
        ask = self.strict.ask
        ask("POST", "/admin/users", {"email": "a@x.test", "email_confirm": True}, service)
        owner = ask("GET", "/admin/users?per_page=1000", key=service)[1]["users"]
        owner = [user["id"] for user in owner if user.get("email") == "a@x.test"]
        def come_from(name, **place):
            there = ask("GET", "/authorize?provider=" + name + "&redirect_to=https://w.x.test/in")[1]
            cookie, asked = self.strict.cookie, dict(urllib.parse.parse_qsl(urllib.parse.urlsplit(there).query))
            self.assertTrue(there.startswith(self.providers.address + "/" + name), there)
            self.providers.asked = asked
            back = [("state", asked["state"]), ("code", "good")] if "state" in asked else \
                [("oauth_token", "ot"), ("oauth_verifier", "good")]
            if name == "apple": page = ask("POST", "/callback", back)[1]
            else: page = ask("GET", "/callback?" + urllib.parse.urlencode(back), headers={"Cookie": cookie, **place})[1]
            self.assertTrue(page.startswith("https://w.x.test/in#"), page)
            return page
        for name, (_, identity, proved) in people.items():
            with self.subTest(name):
                page = come_from(name)
                if not proved:  # it joins no account that is there
                    self.assertEqual(shown(page).get("error_code"), "provider_email_needs_verification", page)
                    # Who never used that account learns nothing of it.
                    page = come_from(name, **{"X-Forwarded-For": "192.0.2.1"})
                    self.assertNotIn("email", ask("GET", "/user", key=shown(page)["access_token"])[1])
                    continue
                self.assertIn("access_token", shown(page), page)
                user = ask("GET", "/user", key=shown(page)["access_token"])[1]
                self.assertEqual([user["id"]], owner)
                self.assertIn((name, identity), [(one["provider"], one["id"]) for one in user["identities"]])
        # Access tokens have the name, and can't have any length.
        long = {"sub": "8", "email": "long@x.test", "email_verified": True, "name": "\u00e4" * 20000}
        with unittest.mock.patch.dict(people, google=(long, "8", True)): self.assertIn("access_token", shown(come_from("google")))
        # The sign-in of another browser, an old one, and a code that the provider doesn't know
        there = ask("GET", "/authorize?provider=github")[1]
        state = dict(urllib.parse.parse_qsl(urllib.parse.urlsplit(there).query))["state"]
        for _ in range(2):
            self.assertEqual(shown(ask("GET", "/callback?code=good&state=" + state)[1])["error_code"], "bad_oauth_state")
        there = ask("GET", "/authorize?provider=github")[1]
        state = dict(urllib.parse.parse_qsl(urllib.parse.urlsplit(there).query))["state"]
        page = ask("GET", "/callback?code=bad&state=" + state, headers={"Cookie": self.strict.cookie})[1]
        self.assertEqual(shown(page)["error_code"], "bad_oauth_callback")

    def test_administration(self):
        ask, error = self.open.ask, self.open.error
        self.assertEqual(error("GET", "/admin/users"), (401, "no_authorization"))
        self.assertEqual(error("GET", "/admin/users", key=token({"role": "anon"})), (403, "not_admin"))
        make = {"email": "z@x.test", "password": "secret1", "email_confirm": True, "app_metadata": {"plan": "pro"}}
        status, user = ask("POST", "/admin/users", make, service)
        self.assertEqual((status, user["app_metadata"]["plan"]), (200, "pro"))
        self.assertEqual(error("POST", "/admin/users", make, key=service), (422, "email_exists"))
        place = "/admin/users/" + user["id"]
        # The largest account's token still gets through, and nobody grows beyond that.
        grow = lambda name, size: ask("PUT", place, {name: {"%d" % size: "x" * size}}, service)[0]
        self.assertEqual([grow("user_metadata", 16000), grow("app_metadata", 16000), grow("app_metadata", 15999)],
                         [200, 200, 400])
        key = ask("POST", "/token?grant_type=password", {"email": "z@x.test", "password": "secret1"})[1]["access_token"]
        self.assertEqual(ask("GET", "/user", key=key)[0], 200)
        self.assertIn("banned_until", ask("PUT", place, {"ban_duration": "1h30m"}, service)[1])
        sign_in = "POST", "/token?grant_type=password", {"email": "z@x.test", "password": "secret1"}
        self.assertEqual(error(*sign_in), (403, "user_banned"))
        self.assertNotIn("banned_until", ask("PUT", place, {"ban_duration": "none"}, service)[1])
        status, session = ask(*sign_in)
        self.assertEqual(status, 200)
        ask("PUT", place, {"password": "secret2"}, service)  # which ends what the old one began
        self.assertEqual(error("GET", "/user", key=session["access_token"]), (403, "session_not_found"))
        self.assertEqual(error("PUT", place, {"ban_duration": "soon"}, key=service), (400, "validation_failed"))
        self.assertEqual(ask("DELETE", place, key=service), (200, {}))
        self.assertEqual(error("GET", place, key=service), (404, "user_not_found"))


if __name__ == "__main__": unittest.main()
