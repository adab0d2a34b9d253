#!/usr/bin/python3 -u
"""Breaks moves in every phase and at every call, and tells what became of them. Takes long, so no test runs it.

    trials.py [kill|worker|quit|cut|silent|full|calls|large]...

Whatever happens, the local project stays as it was, and the record says what happened. A move that can go on sends
nothing twice; any other says that it can't, and its destination isn't taken for an empty one."""
import json, os, random, re, shutil, signal, subprocess, sys, tempfile, time

from mover import Mover, difference, dump, fill, programs, sent_twice
from backups_test import password
import stand_in

phases = ["source_revalidation", "destination_revalidation", "capturing", "opening_capture", "inspecting_capture", "exporting",
          "database_import", "buckets", "database_verification", "files", "customizations", "settings", "function_secrets",
          "functions", "publishing_buckets"]


class Trials:
    def __init__(self):
        self.platform = stand_in.Platform()
        self.platform.write_baseline(programs + "/managed-schema", self.platform.create_project("Untouched"))
        self.mover = Mover(self.platform)
        self.project = self.mover.do("POST", "projects", {"name": "Shop", "databasePassword": password})["id"]
        fill(self.mover, self.project)
        self.before = self.mover.dump(self.project)
        self.failures = 0

    def reach(self, run, phase):
        """Waits until the record names the phase, or a later one."""
        file = self.mover.home + "data/administration/migrations/%s/run.json" % run["id"]
        while True:
            state = json.load(open(file))
            ended = state["status"] not in ("prepared", "running")
            passed = state["phase"] in phases and phases.index(state["phase"]) > phases.index(phase) + (
                phase == "destination_revalidation")
            if state["phase"] == phase or ended or passed: return state
            time.sleep(0.001)

    def attempt(self, name, trouble, mend):
        """`trouble` gets the run that has begun; `mend` makes the world whole again."""
        begin, platform, mover, problems = time.time(), self.platform, self.mover, []
        check = lambda fine, text: fine or problems.append(text)
        connection, destination = mover.create_destination()
        run = mover.review(self.project, connection)
        if not isinstance(run, dict) or run["plan"]["blockers"]: raise AssertionError(run)
        platform.done.clear()
        mover.ask("POST", "migrations/%s/execute" % run["id"], {"reviewHash": run["reviewHash"]})
        trouble(run)
        run = mover.wait(run)
        mend()
        said = "%s in %s: %s" % (run["status"], run["phase"], run["error"])
        state = mover.ask("GET", "projects/" + self.project)["state"]
        if state != "running": mover.do("POST", "projects/%s/start" % self.project)
        check(mover.dump(self.project) == self.before, "THE LOCAL PROJECT HAS CHANGED")
        if run["status"] != "complete":
            check(run["error"], "nothing is said")
            if run["canResume"]:
                run = mover.carry_out(run)
                said += "; then %s %s" % (run["status"], run["error"] or "")
                check(run["status"] == "complete", "it didn't go on")
            else:
                status, answer = mover.call("POST", "/api/admin/v1/migrations/%s/execute" % run["id"],
                                            json.dumps({"reviewHash": run["reviewHash"]}))
                check(status >= 400, "it can be begun again")
                again = mover.review(self.project, connection)
                check("target_not_empty" in [one["code"] for one in again["plan"]["blockers"]] or not any(
                    re.match("POST .*/storage/|CONNECT", call) for call, _ in platform.done), "the destination counts as empty")
        if run["status"] == "complete":
            check(difference(self.before, dump(destination.address())) == [], "it differs")
        twice = sent_twice(platform)
        check(not twice, "sent twice: " + ", ".join(twice))
        workers = mover.home + "data/administration/migration-workers"
        left = os.path.exists(workers) and os.listdir(workers)
        check(not left, "a captured project is left")
        stage = mover.home + "data/administration/migrations/%s/stage" % run["id"]
        check(not os.path.exists(stage), "the stage is left")
        self.failures += len(problems)
        print("%-40s %5.1f s  %s (%s)%s" % (name, time.time() - begin, said, state, "".join("\n    !!! " + one for one in problems)))
        mover.ask("DELETE", "migrations/" + run["id"])
        mover.ask("DELETE", "hosted/connections/" + connection["id"])
        destination.project.end()

    def kill(self):
        """The application dies."""
        def die(run, phase):
            self.reach(run, phase)
            time.sleep(random.choice((0, 0.05, 0.3)))
            self.mover.end(signal.SIGKILL)
            self.mover.start()
        for phase in phases: self.attempt("killed while " + phase, lambda run: die(run, phase), lambda: None)

    def worker(self):
        """The captured project dies, which runs beside the others."""
        def end(run, phase):
            self.reach(run, phase)
            for process in stand_in.inhabitants():
                try:
                    with open("/proc/%d/cmdline" % process) as arguments: belongs = "migration-workers" in arguments.read()
                    if belongs: os.kill(process, signal.SIGKILL)
                except OSError: pass  # it ended
        for phase in phases[3:]: self.attempt("worker ended while " + phase, lambda run: end(run, phase), lambda: None)

    def quit(self):
        """People quit the application, and don't wait for ever."""
        def leave(run, phase):
            self.reach(run, phase)
            begin = time.time()
            self.mover.end()
            if time.time() - begin > 10: print("quitting took %.1f s" % (time.time() - begin))
            self.mover.start()
        for phase in phases: self.attempt("quit while " + phase, lambda run: leave(run, phase), lambda: None)

    def silent(self):
        """The platform is there, but says nothing any more."""
        def hush(run, phase):
            self.reach(run, phase)
            self.platform.network = "silent"
        for phase in "capturing", "buckets", "database_verification", "files", "customizations", "settings", "publishing_buckets":
            self.attempt("silent while " + phase, lambda run: hush(run, phase), lambda: setattr(self.platform, "network", "up"))

    def full(self):
        """The destination's disk fills up, and gets room again."""
        disk = self.platform.folder + "/disk"
        os.mkdir(disk)
        subprocess.run(["mount", "-t", "tmpfs", "-o", "size=600m", "none", disk], check=True)

        def fill_disk(run, phase, room):
            tempfile.tempdir = None
            self.reach(run, phase)
            with open(disk + "/filler", "wb") as filler:
                filler.write(bytes(shutil.disk_usage(disk).free - room))
        for phase, room in ("exporting", 1 << 20), ("files", 1 << 20), ("customizations", 0):
            tempfile.tempdir = disk
            self.attempt("full while " + phase, lambda run: fill_disk(run, phase, room), lambda: os.remove(disk + "/filler"))
        subprocess.run(["umount", disk], check=True)

    def cut(self):
        """The network breaks, also under open connections."""
        def cut(run, phase):
            self.reach(run, phase)
            self.platform.cut()
        for phase in phases[1:]:
            self.attempt("cut while " + phase, lambda run: cut(run, phase), lambda: setattr(self.platform, "network", "up"))

    def calls(self):
        """Each call ends in each way."""
        for call in ("GET .*api-keys", "POST .*v1/bucket", "POST .*v1/object/photos/small", "GET .*v1/object/photos/small",
                     "POST .*resumable", "PATCH .*resumable", "GET .*config/auth", "PATCH .*config/auth", "POST .*/secrets", "POST .*deploy",
                     "PUT .*v1/bucket", "CONNECT"):
            for end in (500, 429, "close", "lose"):
                if call == "CONNECT" and end != "close": continue
                self.attempt("%s for %s" % (end, call), lambda run: self.platform.trouble(call, *[end] * 3),
                             self.platform.troubles.clear)

    def large(self):
        """A project of some size, and how long each phase takes."""
        mover, begin = self.mover, time.time()
        project = mover.do("POST", "projects", {"name": "Large", "databasePassword": password})["id"]
        fill(mover, project, 100, 1000, 2000)
        before, (connection, destination) = mover.dump(project), mover.create_destination()
        print("filled in %.0f s: %d lines of dump" % (time.time() - begin, len(before)))
        begin = time.time()
        run = mover.review(project, connection)
        print("reviewed in %.1f s: %s" % (time.time() - begin, json.dumps(run["plan"]["inventory"])))
        print("warnings:", *(one["code"] for one in run["plan"]["warnings"]), "blockers:", run["plan"]["blockers"])
        begin = time.time()
        mover.ask("POST", "migrations/%s/execute" % run["id"], {"reviewHash": run["reviewHash"]})
        last = ""
        while last != "verified":
            state = mover.ask("GET", "migrations/" + run["id"])
            if state["phase"] != last: print("%7.1f s %s" % (time.time() - begin, last := state["phase"]))
            if state["status"] != "running": break
            time.sleep(0.05)
        print(state["status"], state["error"], *difference(before, dump(destination.address())), sep="\n")


if __name__ == "__main__":
    stand_in.enter()
    trials = Trials()
    try:
        for kind in sys.argv[1:] or ("kill", "cut", "calls"): getattr(trials, kind)()
        print("%d problems" % trials.failures)
    finally:
        trials.mover.end()
        trials.platform.end()
        stand_in.end_inhabitants()
