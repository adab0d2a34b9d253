#!/usr/bin/python3 -u
"""Branches a project as an assistant does, and kills the application on the way. The environment names both programs:
KIVO_DESKTOP and KIVO_DESKTOP_RUNTIME."""
import json, os, signal, sqlite3, threading, time, unittest, urllib.request, uuid
from backups_test import Application, password
from ports import free_port

scopes = "database_read database_write branches_read branches_write functions_read functions_write project_read".split()


class Branches(unittest.TestCase):
    def setUp(self):
        self.application = Application()
        self.addCleanup(self.application.folder.cleanup)
        self.addCleanup(lambda: self.application.process.poll() is None and self.application.end())
        self.project = self.application.do("POST", "projects", {"name": "Shop", "databasePassword": password})["id"]
        self.port = free_port()
        self.application.ask("PUT", "mcp", {"enabled": True, "port": self.port})
        self.connect()

    def connect(self):
        grant = {"projects": [], "installation": True, "scopes": scopes}
        answer = self.application.ask("POST", "mcp/credentials", {"label": str(time.time()), "grant": grant,
                                                                  "expiresAt": int(time.time()) + 3600})
        self.token = answer["token"]

    def call(self, tool, **arguments):
        """The result, or the error's text."""
        body = {"jsonrpc": "2.0", "id": 1, "method": "tools/call", "params": {"name": tool, "arguments": arguments}}
        request = urllib.request.Request("http://127.0.0.1:%d/mcp" % self.port, json.dumps(body).encode(), {
            "Authorization": "Bearer " + self.token, "Content-Type": "application/json",
            "Accept": "application/json, text/event-stream", "MCP-Protocol-Version": "2025-11-25"})
        text = urllib.request.urlopen(request, timeout=200).read().decode()
        answer = json.loads(text[text.index("{"):])
        if "error" in answer: return answer["error"]["message"]
        result = answer["result"]
        return result["content"][0]["text"] if result.get("isError") else result["structuredContent"]

    def migrate(self, project, name, query):
        self.assertEqual(self.call("apply_migration", project_id=project, name=name, query=query), {"success": True})

    def sql(self, project, text): return self.application.sql({"id": project}, text)

    def branch(self, **more):
        cost = self.call("get_cost", type="branch", organization_id="1")
        self.assertIsInstance(cost, dict, cost)
        confirmed = self.call("confirm_cost", **cost)["confirmation_id"]
        made = self.call("create_branch", project_id=self.project, confirm_cost_id=confirmed, **more)
        self.assertIsInstance(made, dict, made)
        self.assertGreater(made["created_at"], "2026")
        return made["id"]

    def test_changes_go_from_a_branch_into_its_parent(self):
        self.migrate(self.project, "films", """set search_path = ''; create table public.films (id int primary key, title text);
                     create type public.mood as enum ('good')""")
        told = self.call("execute_sql", project_id=self.project, query="insert into films values (1, 'kept')")
        self.assertIn("Rows of INSERT: 1.", told["result"])
        branch = self.branch()
        self.assertEqual([one["name"] for one in self.call("list_branches", project_id=self.project)["branches"]], ["develop"])
        self.assertEqual(self.sql(branch, "select count(*) from films"), "0")
        self.migrate(branch, "better", "alter type mood add value 'better'")
        self.migrate(branch, "year", """alter table films add year int, add mood mood default 'better';
                     do $guard$ begin perform 'it''s \\'; end $guard$""")
        self.sql(branch, "alter table films add secret int")
        self.migrate(branch, "later", "alter table films add later int")
        self.assertIn("column public.films.secret", self.call("merge_branch", branch_id=branch))
        self.migrate(branch, "told", "alter table films add if not exists secret int")  # where the column stands is no matter
        self.assertEqual(self.call("merge_branch", branch_id=branch), {"success": True})
        self.assertEqual(self.sql(self.project, "select title, year, mood from films"), "kept||better")
        self.assertEqual(self.call("merge_branch", branch_id=branch), {"success": True})  # again changes nothing

        self.migrate(branch, "length", "alter table films add length int")
        self.migrate(self.project, "people", "create table people (id int)")
        self.assertIn("rebase the branch", self.call("merge_branch", branch_id=branch))
        self.assertEqual(self.call("rebase_branch", branch_id=branch), {"success": True})
        self.assertEqual(self.call("merge_branch", branch_id=branch), {"success": True})
        self.assertEqual(self.sql(self.project, "select title, year, length from films"), "kept||")
        # As if a kill had come between a merge and its record
        with sqlite3.connect(self.application.home + "data/administration/mcp-branches.sqlite") as records:
            records.execute("update branches set base = '[]'")
        self.migrate(branch, "late", "create table late ()")
        self.assertEqual(self.call("merge_branch", branch_id=branch), {"success": True})
        self.migrate(branch, "more", "create table more ()")
        self.assertEqual(self.call("reset_branch", branch_id=branch), {"success": True})
        self.assertEqual(self.sql(branch, "select to_regclass('more') is null, to_regclass('people') is null"), "t|f")
        self.assertEqual(self.call("delete_branch", branch_id=branch), {"success": True})
        self.assertEqual(len(self.application.ask("GET", "projects")), 1)
        self.sql(self.project, "create table by_hand ()")
        cost = self.call("confirm_cost", **self.call("get_cost", type="branch", organization_id="1"))["confirmation_id"]
        refused = self.call("create_branch", project_id=self.project, confirm_cost_id=cost)
        for part in "complete migration baseline", "relation public.by_hand": self.assertIn(part, refused)
        self.sql(self.project, "update voveraze_migrations.schema_migrations set statements = '{copy voveraze_migrations.schema_migrations from stdin}'")
        self.assertIn("can't copy data", self.call("create_branch", project_id=self.project))

    def test_functions_go_along(self):
        ask, do = self.application.ask, self.application.do
        self.application.install_functions(self)
        functions = "projects/%s/functions"
        do("PUT", functions % self.project + "/settings", {"enabled": True, "revision": 0})
        do("POST", functions % self.project, {"name": "hello", "entrypoint_path": "index.ts", "files": [
            {"name": "index.ts", "content": "Deno.serve(() => new Response('hi'))"}]})
        told = self.call("deploy_edge_function", project_id=self.project, name="bad", files=[
            {"name": "index.ts", "content": "throw new Error('no key')"}])
        self.assertIn("Error: no key", told)  # what the function printed
        do("PUT", functions % self.project + "/secrets", {"name": "KEY", "value": "x", "expectedRevision": 0})
        do("POST", functions % self.project, {"name": "early", "entrypoint_path": "index.ts", "files": [
            {"name": "index.ts", "content": "if (!Deno.env.get('KEY')) throw new Error('no key'); Deno.serve(() => new Response(''))"}]})
        told = self.call("create_branch", project_id=self.project)  # where there is no such secret
        for part in "early: ", "Error: no key", "create_edge_function_secret": self.assertIn(part, told)
        branch = self.call("list_branches", project_id=self.project)["branches"][0]["id"]
        self.assertEqual(self.application.function({"id": branch}), "hi")
        self.assertEqual(self.call("delete_branch", branch_id=branch), {"success": True})
        do("DELETE", functions % self.project + "/early", {
            "expectedSourceHash": ask("GET", functions % self.project + "/early")["sourceHash"]})
        branch = self.branch()
        self.assertEqual(self.application.function({"id": branch}), "hi")
        do("POST", functions % branch, {"name": "new", "entrypoint_path": "index.ts", "files": [
            {"name": "index.ts", "content": "Deno.serve(() => new Response('new'))"}]})
        do("PUT", functions % self.project + "/settings", {"enabled": False, "revision": 1})
        self.assertIn("enable functions", self.call("merge_branch", branch_id=branch))
        do("PUT", functions % self.project + "/settings", {"enabled": True, "revision": 2})
        self.assertEqual(self.call("merge_branch", branch_id=branch), {"success": True})
        self.assertEqual(len(ask("GET", functions % self.project)["functions"]), 2)
        self.assertEqual(self.call("list_branches", project_id=self.project)["branches"][0]["status"], "FUNCTIONS_DEPLOYED")
        known = {"expectedSourceHash": ask("GET", functions % branch + "/hello")["sourceHash"]}
        do("DELETE", functions % branch + "/hello", known)
        self.assertIn("must be resolved", self.call("merge_branch", branch_id=branch))
        do("DELETE", functions % self.project + "/hello", known)
        self.assertEqual(self.call("merge_branch", branch_id=branch), {"success": True})
        for name in "second", "third":
            do("POST", functions % branch, {"name": name, "entrypoint_path": "index.ts", "files": [
                {"name": "index.ts", "content": "Deno.serve(() => new Response(''))"}]})
        # From here on, more than may run at a time: those of the branch rest.
        for _ in range(2): self.assertEqual(self.call("merge_branch", branch_id=branch), {"success": True})
        self.assertEqual(len(ask("GET", functions % self.project)["functions"]), 3)

    def test_a_branch_whose_functions_did_not_arrive_can_be_merged(self):
        folder, version = self.application.home + "data/projects/%s/studio/functions/" % self.project, str(uuid.uuid4())
        os.makedirs(folder + version, 0o700)
        with open(folder + version + "/source.json", "w") as file: json.dump([{"name": "index.ts", "content": ""}], file)
        with open(folder + "manifest.json", "w") as file: json.dump({"hello": {"slug": "hello", "generation": version}}, file)
        cost = self.call("confirm_cost", **self.call("get_cost", type="branch", organization_id="1"))["confirmation_id"]
        branch = self.call("create_branch", project_id=self.project, confirm_cost_id=cost)
        self.assertEqual(branch["status"], "MIGRATIONS_PASSED")  # the parent's functions are off
        self.assertEqual(branch["created_at"][:2], "20")
        self.migrate(branch["id"], "films", "create table films ()")
        for tool in "rebase_branch", "merge_branch": self.assertEqual(self.call(tool, branch_id=branch["id"]), {"success": True})
        self.assertEqual(self.sql(self.project, "select count(*) from films"), "0")
        self.application.do("DELETE", "projects/" + branch["id"])  # by hand
        self.assertEqual(self.call("delete_branch", branch_id=branch["id"]), {"success": True})

    def test_a_death_at_any_time_leaves_one_of_two_databases(self):
        self.migrate(self.project, "films", "create table films (id int primary key)")
        branch = self.branch()
        gone = self.branch(name="gone")
        self.application.do("DELETE", "projects/" + gone)  # by hand
        self.migrate(branch, "own", "alter table films add own int")
        self.migrate(self.project, "parent", "alter table films add parent int")
        begin = time.monotonic()
        self.assertEqual(self.call("rebase_branch", branch_id=branch), {"success": True})
        length = time.monotonic() - begin
        for step in range(5):
            self.migrate(self.project, "p%d" % step, "create table p%d ()" % step)
            def try_it():
                try: self.call("rebase_branch", branch_id=branch)
                except Exception: pass
            attempt = threading.Thread(target=try_it)
            attempt.start()
            time.sleep(length * (0.35 + 0.15 * step))
            self.application.end(signal.SIGKILL)
            attempt.join()
            self.application.start()
            deadline = time.monotonic() + 120
            while len(left := self.application.ask("GET", "projects")) > 2:  # the temporary one goes
                self.assertLess(time.monotonic(), deadline, left)
                time.sleep(0.1)
            for project in self.project, branch: self.application.do("POST", "projects/%s/start" % project)
            self.connect()
            self.assertEqual(self.sql(branch, "select count(*) from pg_attribute where attrelid = 'films'::regclass and attnum > 0"), "3")
            self.assertEqual(self.call("rebase_branch", branch_id=branch), {"success": True})
            self.assertEqual(self.sql(branch, "select to_regclass('p%d') is null" % step), "f")
        self.assertEqual(self.call("merge_branch", branch_id=branch), {"success": True})
        self.assertEqual([one["name"] for one in self.call("list_branches", project_id=self.project)["branches"]], ["develop"])

    def test_long_answers_cost_the_application_little(self):
        """Clerks finish them, and it only hands them on."""
        self.application.need_functions(self)
        folder, version = self.application.home + "data/projects/%s/studio/functions/" % self.project, str(uuid.uuid4())
        os.makedirs(folder + version, 0o700)
        with open(folder + version + "/source.json", "w") as file: json.dump([{"name": "index.ts", "content": "x" * 7_900_000}], file)
        with open(folder + "manifest.json", "w") as file: json.dump({"long": {"slug": "long", "entrypoint_path": "index.ts", "generation": version}}, file)
        self.sql(self.project, """create schema voveraze_migrations; create table voveraze_migrations.schema_migrations as
            select n::text as version, repeat('long', 20000) as name, array['select 1'] as statements from generate_series(1, 90) n""")
        calls = [("get_edge_function", {"function_slug": "long"}, "files"), ("list_migrations", {}, "migrations")] * 4
        status = "/proc/%d/status" % self.application.process.pid
        def peak():
            with open(status) as lines: return next(int(line.split()[1]) >> 10 for line in lines if line.startswith("VmHWM"))
        before, answers = peak(), [None] * len(calls)
        def ask(number, tool, arguments, member): answers[number] = member in self.call(tool, project_id=self.project, **arguments)
        threads = [threading.Thread(target=ask, args=(number, *call)) for number, call in enumerate(calls)]
        for thread in threads: thread.start()
        for thread in threads: thread.join()
        self.assertEqual(answers, [True] * len(calls))
        self.assertLess(peak() - before, 60)


if __name__ == "__main__": unittest.main(warnings="ignore")
