#!/usr/bin/python3 -u
"""Moves a project to the hosted platform, as people do in the administration. The environment names both programs:
KIVO_DESKTOP and KIVO_DESKTOP_RUNTIME."""
import json, os, re, signal, threading, time, unittest, urllib.parse, urllib.request

from mover import Mover, difference, dump, fill, local_secrets, programs, sent_twice
from backups_test import password
import stand_in


class Spy(threading.Thread):
    """Another user of the machine, who looks at what programs show of themselves, and finds a disk of ours later."""

    def __init__(self, mover, secrets):
        super().__init__(daemon=True)
        self.mover, self.found, self.ended = mover, set(), False
        self.secrets = re.compile("|".join([*map(re.escape, secrets), "(?:access|refresh) [0-9a-f]{32}"]).encode())
        self.start()

    def run(self):
        while not self.ended:
            for process in stand_in.inhabitants():
                try:
                    if not self.is_ours(process): continue
                    for part in "cmdline", "environ": self.look("/proc/%d/%s" % (process, part))
                except OSError: pass  # it ended

    def is_ours(self, process):
        while process not in (1, os.getpid(), self.mover.process.pid):
            with open("/proc/%d/stat" % process) as state: process = int(state.read().rsplit(")", 1)[1].split()[1])
        return process == self.mover.process.pid

    def look(self, file):
        with open(file, "rb") as bytes: content = bytes.read()
        self.found |= {(file, secret) for secret in self.secrets.findall(content)}

    def end(self):
        self.ended = True
        self.join()
        for folder, _, files in os.walk(self.mover.home):
            for file in files:
                if os.path.isfile(folder + "/" + file): self.look(folder + "/" + file)
        return self.found


class Moves(unittest.TestCase):
    maxDiff = None

    @classmethod
    def setUpClass(cls):
        cls.platform = stand_in.Platform()
        cls.addClassCleanup(stand_in.end_inhabitants)
        cls.addClassCleanup(cls.platform.end)
        cls.platform.write_baseline(programs + "/managed-schema", cls.platform.create_project("Untouched"))
        cls.platform.token_lifetime = 80  # so each is renewed before it's used
        cls.mover = Mover(cls.platform)
        cls.addClassCleanup(cls.mover.folder.cleanup)
        cls.addClassCleanup(cls.mover.end)

    def test_a_project_arrives_equal(self):
        """Even if the application dies while it waits to hear that a large file has arrived."""
        mover, platform = self.mover, self.platform
        project = mover.do("POST", "projects", {"name": "Shop", "databasePassword": password})["id"]
        fill(mover, project)
        somebody = json.dumps({"email": "ann@x.test", "password": "an own password"})
        mover.service(project, "POST", "/auth/v1/signup", somebody)
        connection, destination = mover.create_destination()
        before = mover.dump(project)
        run = mover.review(project, connection)
        self.assertEqual(run["plan"]["blockers"], [])
        platform.trouble("GET .*config/auth", "hang")
        asked = len(platform.calls)
        mover.ask("POST", "migrations/%s/execute" % run["id"], {"reviewHash": run["reviewHash"]})
        while not any("config/auth" in call for call in platform.calls[asked:]): time.sleep(0.01)
        began = time.monotonic()
        mover.ask("POST", "migrations/%s/cancel" % run["id"])
        cancelled = mover.wait(run)
        self.assertLess(time.monotonic() - began, 40)  # and not as long as we wait for an answer
        self.assertEqual((cancelled["status"], cancelled["canResume"]), ("cancelled", True))
        spy = Spy(mover, [destination.password, urllib.parse.quote(destination.password, ""), stand_in.service, stand_in.secret,
                          *local_secrets.values()])
        for call, end in (("POST .*v1/bucket", 500), ("POST .*/secrets", 500), ("POST .*deploy", "lose")): platform.trouble(call, end)
        platform.trouble("POST .*v1/object/photos/", "stray", "stray")
        platform.trouble("PATCH .*/resumable/", 0, "late")
        mover.ask("POST", "migrations/%s/execute" % run["id"], {"reviewHash": run["reviewHash"]})
        impatient = True
        while sum("PATCH" in call for call, _ in platform.done) < 2:
            state = mover.ask("GET", "migrations/" + run["id"])
            self.assertEqual(state["status"], "running", state["error"])
            if impatient and state["phase"] == "capturing":  # while the project is stopped
                mover.ask("POST", "projects/%s/start" % project)
                impatient = False
        mover.end(signal.SIGKILL)
        mover.start()
        self.assertFalse(os.path.exists(mover.home + "data/administration/migrations/%s/stage" % run["id"]))
        self.assertEqual(mover.wait(run)["status"], "interrupted")
        run = mover.carry_out(run)
        self.assertEqual(run["status"], "complete", (run["phase"], run["error"], *destination.project.lines[-9:]))
        self.assertEqual(sent_twice(platform), [])
        self.assertEqual(difference(before, dump(destination.address())), [])
        there = "https://%s.projects.test/" % destination.reference
        with urllib.request.urlopen(there + "storage/v1/object/public/photos/small") as file: self.assertEqual(file.read(), b"")
        sign_in = urllib.request.Request(there + "auth/v1/token?grant_type=password", somebody.encode(), {
            "apikey": stand_in.service, "Content-Type": "application/json"})
        with urllib.request.urlopen(sign_in) as answer: self.assertIn("access_token", json.load(answer))
        self.assertEqual(local_secrets, {name: {**destination.auth, **destination.secrets}[name] for name in local_secrets})
        self.assertEqual(destination.sources, {"hello": {"it's ü.ts": "Deno.serve()"}})
        self.assertEqual(spy.end(), set())
        self.assertFalse(os.path.exists(mover.home + "trap"))


if __name__ == "__main__":
    stand_in.enter()
    unittest.main(warnings="ignore")
