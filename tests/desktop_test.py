#!/usr/bin/python3 -u
"""Uses kivo-desktop as people and desktops do: under a display of its own, with a panel, a key ring
and power management. The environment names the programs: KIVO_DESKTOP and KIVO_DESKTOP_RUNTIME, which
starts in milliseconds."""
import contextlib, glob, http.client, json, os, re, shlex, shutil, signal, subprocess, tempfile
import time, unittest, urllib.parse
import dbus, dbus.mainloop.glib
from dbusmock import DBusTestCase as Bus, MOCK_IFACE
from gi.repository import GLib
from ports import free_port

work = tempfile.TemporaryDirectory(prefix="kivo-desktop-")
tempfile.tempdir = os.environ["TMPDIR"] = work.name
home = work.name + "/100% of $HOME"  # which breaks careless quoting
programs = home + "/programs"
program, log = programs + "/kivo-desktop", open(work.name + "/log", "w+")
no_bus = {"DBUS_SESSION_BUS_ADDRESS": "disabled:", "DBUS_SYSTEM_BUS_ADDRESS": "disabled:"}
ending = contextlib.ExitStack()  # of all that was started


def start(*command, **more):
    process = subprocess.Popen(command, text=True, **{"stdout": log, "stderr": log, **more})
    ending.callback(process.wait)
    ending.callback(process.kill)
    return process


def output(*command, **more):
    return subprocess.run(command, text=True, stdout=subprocess.PIPE, stderr=log, timeout=60, **more).stdout.strip()


def until(condition, what, limit=60):
    end = time.monotonic() + limit
    while not (result := condition()):
        assert time.monotonic() < end, what
        GLib.MainContext.default().iteration(False)
        time.sleep(0.005)
    return result


def serve(*command):
    """Starts a server that tells its address through the descriptor named last: the address, and the server."""
    end, tell = os.pipe()
    server = start(*command[:-1], command[-1] + str(tell), pass_fds=[tell])
    os.close(tell)
    with open(end) as told: return told.readline().strip(), server


def screen():
    number, server = serve("Xvfb", "-noreset", "-screen", "0", "1200x800x24", "-displayfd", "")
    return ":" + number, server


def message_bus():
    return serve("dbus-daemon", "--session", "--nofork", "--address=unix:dir=" + work.name, "--print-address=")[0]


def unlock_keys():
    global keys
    keys = start("gnome-keyring-daemon", "--unlock", "--foreground", "--components=secrets", stdin=subprocess.PIPE)
    keys.stdin.write("password")
    keys.stdin.close()
    until(lambda: bus.name_has_owner("org.freedesktop.secrets"), "no key ring")


def setUpModule():
    global bus, logind, tray
    unittest.addModuleCleanup(ending.close)
    os.makedirs(home + "/bin")
    os.makedirs(programs)
    shutil.copy2(os.environ["KIVO_DESKTOP"], program)
    for clerk in "kivo-clerk", "kivo-painter":
        os.symlink(os.path.dirname(os.environ["KIVO_DESKTOP"]) + "/" + clerk, programs + "/" + clerk)
    shutil.copytree(os.path.dirname(os.environ["KIVO_DESKTOP"]) + "/admin-ui", programs + "/admin-ui")
    with open(programs + "/admin-ui/index.html", "r+") as page:  # and a script that uses the page
        text = page.read().replace("</head>", '<script type="module" src="/probe.js"></script></head>')
        page.seek(0), page.write(text)
    shutil.copy(os.path.dirname(__file__) + "/desktop_probe.js", programs + "/admin-ui/probe.js")

    # There is no browser for the administration; other addresses are noted, if they come in a session of their own.
    with open(home + "/bin/open", "w") as browser:
        browser.write('#!/bin/sh\ncase $1 in *launch=*) exit 3;; esac\n'
                      '[ "$(cut -d" " -f6 /proc/$$/stat)" = $$ ] && echo "$1" >>"$0ed"\n')
    os.chmod(home + "/bin/open", 0o755)

    for name in ("WAYLAND_DISPLAY", "XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_CACHE_HOME"):
        os.environ.pop(name, None)
    os.environ["PGSERVICE"] = "another database"  # as users have it who work with PostgreSQL
    os.environ.update(HOME=home, PATH=f"{home}/bin:{os.environ['PATH']}", NO_AT_BRIDGE="1", DISPLAY=screen()[0],
                      DBUS_SESSION_BUS_ADDRESS=message_bus(), DBUS_SYSTEM_BUS_ADDRESS=message_bus())
    dbus.mainloop.glib.DBusGMainLoop(set_as_default=True)
    bus, panel = Bus.get_dbus(), "org.kde.StatusNotifierWatcher"
    service, logind = Bus.spawn_server_template("logind", {}, log)
    for server in (service, Bus.spawn_server(panel, "/StatusNotifierWatcher", panel, stdout=log)):
        ending.callback(server.wait)
        ending.callback(server.kill)
    tray = dbus.Interface(bus.get_object(panel, "/StatusNotifierWatcher"), MOCK_IFACE)
    tray.AddMethod("", "RegisterStatusNotifierItem", "s", "", "")
    start("openbox")
    unlock_keys()
    until(lambda: output("wmctrl", "-m"), "no desktop")


class Application:
    """One data directory and the application on it."""

    def __init__(self, name, *arguments, **environment):
        self.folder = f"{home}/{name}"
        os.makedirs(self.folder, 0o700)
        self.data = self.folder + "/data"
        self.environment = {**os.environ, "XDG_RUNTIME_DIR": self.folder, "KIVO_DESKTOP_DATA_DIR": self.data,
                            "KIVO_DESKTOP_ADMIN_PORT": "0", "KIVO_DESKTOP_API_PORT": str(free_port()), **environment}
        self.launch(*arguments)

    def launch(self, *arguments):
        with open(self.folder + "/said", "w") as said:
            self.process = start(program, *arguments, env=self.environment, stdout=said, stderr=said)

    def said(self):
        with open(self.folder + "/said") as said: return said.read()

    def says(self, pattern):
        return until(lambda: re.search(pattern, self.said()), f"'{pattern}' is not said")

    def ask(self):
        """What a further launch prints."""
        return output(program, env=self.environment)

    def ends(self, *statuses):
        assert self.process.wait(60) in (statuses or [0]), f"{self.process.returncode}: {self.said()}"
        assert not self.runtimes(), "left running"

    def runtimes(self):
        """The processes of its projects."""
        def works_here(process):
            with contextlib.suppress(OSError):
                return os.readlink(f"/proc/{process}/cwd").startswith(self.data)
        return [int(name) for name in os.listdir("/proc") if name.isdigit() and works_here(name)]

    def sign_in(self):
        """As a browser does with the address that the application prints."""
        address = urllib.parse.urlsplit(self.says("http:.*#launch=.*")[0])
        self.address = address.netloc
        self.headers = {"origin": f"http://{address.netloc}", "content-type": "application/json"}
        token = urllib.parse.parse_qs(address.fragment)["launch"][0]
        self.headers["x-kivo-csrf"] = self.call("POST", "login", {"launchToken": token})["csrf"]

    def call(self, method, path, body=None):
        with contextlib.closing(http.client.HTTPConnection(self.address)) as client:
            client.request(method, "/api/admin/v1/" + path, body and json.dumps(body), self.headers)
            answer = client.getresponse()
            if cookie := answer.getheader("set-cookie"): self.headers["cookie"] = cookie.split(";")[0]
            return json.loads(answer.read())

    def create(self, name, **more):
        project = {"name": name, "databasePassword": "a long enough password", **more}
        return self.call("POST", "projects", project)["operationId"]

    def operation(self, identifier):
        """Its document once it has ended."""
        ended = lambda document: document["status"] not in ("pending", "running") and document
        return until(lambda: ended(self.call("GET", "operations/" + identifier)), "operation doesn't end")


class InTerminal(Application):
    def launch(self):
        with open(self.folder + "/said", "w") as said:
            self.process = start("script", "-qfec", "exec " + shlex.quote(program), "/dev/null", env=self.environment,
                                 stdin=subprocess.PIPE, stdout=said, stderr=said)

    def type(self, keys): self.process.stdin.write(keys), self.process.stdin.flush()


def find_menu(process):
    """The tray menu, as a panel gets it."""
    names = bus.get_object("org.freedesktop.DBus", "/org/freedesktop/DBus")
    for name in bus.list_names():
        if names.GetConnectionUnixProcessID(name) != process.pid: continue  # others may never answer
        item = bus.get_object(name, "/org/ayatana/NotificationItem/kivo_desktop/Menu", introspect=False)
        found = dbus.Interface(item, "com.canonical.dbusmenu")
        with contextlib.suppress(dbus.DBusException): return found.GetLayout(0, 0, dbus.Array([], "s")) and found


def entries(menu, number=0):
    """The titles and numbers in the tray menu, or in one of its submenus."""
    layout = menu.GetLayout(number, 1, dbus.Array([], "s"))[1]
    return {str(item[1].get("label", "")).replace("__", "_"): item[0] for item in layout[2]}  # as panels do


def choose(menu, *titles):
    number = 0
    for title in titles: number = entries(menu, number)[title]
    menu.Event(number, "clicked", dbus.Int32(0, variant_level=1), dbus.UInt32(0))


def windows(): return output("wmctrl", "-l")
def focused(): return output("xdotool", "getactivewindow", "getwindowname") == "Kivo Desktop"


class Desktop(unittest.TestCase):
    maxDiff = None

    def test_window_and_tray(self):
        """The page in the window and the tray menu do what people ask for."""
        app = Application("window")
        until(focused, "no window, though there is no browser")

        def reported():
            """What the script in the page reports next, as an address that it opens."""
            def next_one():
                with contextlib.suppress(FileNotFoundError), open(home + "/bin/opened") as opened:
                    return opened.read().splitlines()[len(seen):]
            seen.append(until(next_one, "the page is silent")[0])
            return json.loads(urllib.parse.unquote(seen[-1].split("?")[1]))
        seen = []
        self.assertEqual(reported(), {
            "projects": [], "state": "running", "connections": "a long enough password", "stop": "stopped",
            "start": "running", "update": "R&D_1", "delete": None, "login": [None, True],
            "unknown": "Command format_disk not found",
            "incomplete": [
                "Command start_project got no valid id: invalid type: null, expected a string",
                "Command set_launch_at_login got no valid enabled: invalid type: string, expected a boolean"],
            "missing": "Project not found", "foreignScript": "refused"})

        output("wmctrl", "-c", "Kivo Desktop")
        until(lambda: "Kivo Desktop" not in windows(), "closing doesn't hide the window")
        output("gio", "launch", home + "/.config/autostart/kivo-desktop.desktop", env=app.environment)
        until(focused, "a second launch, as at login, doesn't show the window")
        self.assertEqual(app.ask(), "Kivo Desktop is already running. Opening its administration.")
        others = {**app.environment, "KIVO_DESKTOP_DATA_DIR": home + "/others"}
        asked = subprocess.run([program], env=others, capture_output=True, text=True)
        self.assertEqual((asked.returncode, "Quit it before you start it with" in asked.stdout), (1, True), asked)

        until(lambda: tray.GetMethodCalls("RegisterStatusNotifierItem"), "the panel isn't told of the icon")
        menu = until(lambda: find_menu(app.process), "no menu")
        until(lambda: "●  R&D_1" in entries(menu) and "○  Old" not in entries(menu), "the menu doesn't show the project")
        self.assertEqual(list(entries(menu)), ["Open administration…", "New project…", "", "●  R&D_1",
                                               "About Kivo Desktop…", "Quit and stop all projects"])
        state, *actions = entries(menu, entries(menu)["●  R&D_1"])
        self.assertRegex(state, r"^Running · http://\S+\.localhost:\d+$")
        self.assertEqual(actions, ["Connection details…", "Stop project", "Project settings…",
                                   "Delete project…"])
        choose(menu, "●  R&D_1", "Stop project")
        until(lambda: "○  R&D_1" in entries(menu), "the menu doesn't stop the project")
        trouble = glob.glob(app.data + "/projects/*")[0] + "/misbehave"
        with open(trouble, "w") as how: how.write("refuse")
        choose(menu, "○  R&D_1", "Start project")
        self.assertIn("Runtime exited before it was ready", reported())
        os.remove(trouble)
        until(lambda: "○  R&D_1" in entries(menu), "the menu doesn't show the project any more")
        choose(menu, "○  R&D_1", "Start project")
        until(lambda: "●  R&D_1" in entries(menu), "the menu doesn't start the project")
        choose(menu, "●  R&D_1", "Connection details…")
        self.assertRegex(reported(), "^view:[0-9a-f]{32}$")
        output("xdotool", "key", "ctrl+n")
        self.assertEqual(reported(), "new")
        for _ in range(2): choose(menu, "About Kivo Desktop…")
        until(lambda: "About" in windows(), "no About")
        self.assertEqual(windows().count("About"), 1)
        choose(menu, "●  R&D_1", "Delete project…")  # at which the script quits
        app.ends()

        app.launch("--background")
        menu = until(lambda: find_menu(app.process), "no menu")
        until(lambda: "○  R&D_1" in entries(menu), "the menu doesn't show the project")
        self.assertNotIn("Kivo Desktop", windows())
        choose(menu, "Quit and stop all projects")
        app.ends()

    def test_display_that_goes(self):
        """Where there is no tray, a window comes; and the application ends with its display."""
        display, server = screen()
        app = Application("poor", "--background", DISPLAY=display, **no_bus)
        output("xdotool", "search", "--sync", "--onlyvisible", "--name", "Kivo Desktop", env=app.environment)
        until(lambda: glob.glob(app.data + "/projects/*"), "the page in it does nothing")
        server.terminate()
        app.ends()

    def test_sleep(self):
        """A project whose runtime dies in sleep runs again after it. The key ring keeps its secrets."""
        app = Application("sleep", DISPLAY="")
        app.sign_in()
        project = self.finished(app, app.create("Sleeper"))["result"]["id"]
        self.assertFalse(os.path.exists(app.data + "/administration/vault.key"))

        def delays(): return len(logind.ListInhibitors(dbus_interface="org.freedesktop.login1.Manager"))
        def sleep(begins): logind.EmitSignal("", "PrepareForSleep", "b", [begins], dbus_interface=MOCK_IFACE)
        until(lambda: delays() == 1, "sleep won't wait")
        sleep(True)
        until(lambda: delays() == 0, "sleep is still delayed")
        os.kill(app.runtimes()[0], signal.SIGKILL)
        until(lambda: app.call("GET", "projects/" + project)["state"] == "error", "its death isn't noticed")
        sleep(False)
        app.says(r"healthy: 0, restarted: 1, failed: 0, skipped: 0 }")
        self.assertEqual(app.call("GET", "projects/" + project)["state"], "running")
        sleep(True), sleep(False)
        app.says(r"healthy: 1, restarted: 0, failed: 0, skipped: 0 }")
        app.process.terminate()
        app.ends()
        app.launch()
        app.sign_in()
        self.finished(app, app.call("POST", f"projects/{project}/start")["operationId"])

        self.finished(app, app.call("POST", f"projects/{project}/stop")["operationId"])
        keys.kill(), keys.wait()
        until(lambda: not bus.name_has_owner("org.freedesktop.secrets"), "the key ring isn't gone")
        unlock_keys()
        self.finished(app, app.call("POST", f"projects/{project}/start")["operationId"])

    def test_scopes(self):
        """Each runtime gets one of systemd's, also where a process has ended that was to go there."""
        name, manager = "org.freedesktop.systemd1", "org.freedesktop.systemd1.Manager"
        server = Bus.spawn_server(name, "/org/freedesktop/systemd1", manager, stdout=log)
        self.addCleanup(server.wait), self.addCleanup(server.kill)
        systemd = dbus.Interface(bus.get_object(name, "/org/freedesktop/systemd1"), MOCK_IFACE)
        systemd.AddMethod("", "StartTransientUnit", "ssa(sv)a(sa(sv))", "o", "ret = '/job'\nif not hasattr(self, 'gone'):\n"
                          "  self.gone = True; raise dbus.exceptions.DBusException(name='org.freedesktop.DBus.Error.UnixProcessIdUnknown')")
        app = Application("scopes", DISPLAY="")
        app.sign_in()
        self.finished(app, app.create("Shop"))
        asked = until(lambda: (calls := systemd.GetMethodCalls("StartTransientUnit")) and len(calls) == 2 and calls[1][1], "not asked")
        self.assertEqual([int(process) for process in dict(asked[2])["PIDs"]], app.runtimes())
        app.process.terminate()
        app.ends()

    def test_without_a_desktop(self):
        """Secrets lie in the vault, and a kill leaves an honest record of what was under way."""
        app = Application("bare", DISPLAY="", **no_bus)
        app.says(r"#launch=[\w-]{43}\n")
        self.assertNotIn("Could not", app.said())
        app.sign_in()
        project = self.finished(app, app.create("Shop", autoStart=True))["result"]["id"]
        self.assertTrue(os.path.exists(app.data + "/administration/vault.key"))
        self.finished(app, app.call("POST", f"projects/{project}/stop")["operationId"])
        with open(app.call("GET", "projects/" + project)["dataDirectory"] + "/misbehave", "w") as how:
            how.write("never ready")
        operation = app.call("POST", f"projects/{project}/start")["operationId"]
        until(app.runtimes, "it isn't started")
        app.process.kill(), app.process.wait()
        os.remove(how.name)
        app.launch()
        app.sign_in()
        self.assertEqual(app.operation(operation)["status"], "interrupted")
        until(lambda: app.call("GET", "projects/" + project)["state"] == "running", "no automatic start")
        self.assertNotEqual(app.ask(), app.ask())  # a fresh address each time
        elsewhere = Application("elsewhere", DISPLAY="", **no_bus, KIVO_DESKTOP_DATA_DIR=app.data)
        elsewhere.ends()
        self.assertRegex(elsewhere.said(), r"^http://\S+/#launch=[\w-]{43}\n$")  # though in another session
        app.process.terminate()
        app.ends()

    def test_terminal(self):
        """Enter prints a new address, below which stands nothing."""
        app = InTerminal("terminal", DISPLAY="", **no_bus)
        addresses = set()
        for _ in range(3):
            until(lambda: set(re.findall("http:.*", app.said())) > addresses, "no new address")
            time.sleep(0.1)  # for whatever else might come
            self.assertRegex(app.said(), r"#launch=[\w-]{43}\n$")
            addresses.update(re.findall("http:.*", app.said()))
            app.type("\n")
        app.type("\x03")  # Ctrl+C
        app.ends()
        app.process.stdin.close()

    def test_quitting(self):
        """At any moment of the start there is one orderly end."""
        app = Application("quit", DISPLAY="", **no_bus)
        app.sign_in()
        for name in "abc": self.finished(app, app.create(name, autoStart=True))
        operations = [app.create("d"), app.create("e")]
        app.process.terminate()
        app.ends()
        for number in range(20):
            app.launch()
            time.sleep(number / 100)
            app.process.terminate()
            app.ends(0, -signal.SIGTERM)  # the latter at the very first
        app.launch()
        app.sign_in()
        for operation in operations:
            self.assertIn(app.operation(operation)["status"], ("complete", "failed"))

    def test_silent_key_ring(self):
        """Quitting doesn't wait for a key ring that waits for its user."""
        keys.send_signal(signal.SIGSTOP)
        try:
            app = Application("silent", DISPLAY="")
            until(lambda: os.path.exists(app.folder + "/kivo-desktop"), "it doesn't start")
            time.sleep(0.5)  # by then it asks whether the key ring is there
            self.assertEqual(app.said(), "")
            app.process.terminate()
            began = time.monotonic()
            app.ends()
            self.assertLess(time.monotonic() - began, 10)
        finally:
            keys.send_signal(signal.SIGCONT)

    def test_no_key_ring(self):
        """Nobody has to choose a password for a new key ring: without one, the application keeps its secrets."""
        own = tempfile.mkdtemp()
        address = serve("env", "HOME=" + own, "XDG_RUNTIME_DIR=" + own, "dbus-daemon", "--session", "--nofork",
                        "--address=unix:dir=" + own, "--print-address=")[0]
        app = Application("unasked", DISPLAY="", DBUS_SESSION_BUS_ADDRESS=address)
        app.says("launch=")
        self.assertTrue(os.path.exists(app.data + "/administration/vault.key"))

    def test_failed_start(self):
        """Without a display it ends, with the reason, and nothing more than what helps."""
        first = Application("first", DISPLAY="", **no_bus)
        taken = first.says(r"127.0.0.1:(\d+)/#launch=")[1]
        for setting, value, reason in (
            ("API_PORT", "0", "KIVO_DESKTOP_API_PORT must be a number from 1 to 65535"),
            ("ADMIN_PORT", taken, f"Administration could not start: Cannot bind administration port: "
             f"Cannot listen on 127.0.0.1:{taken}: Address already in use\n"
             "KIVO_DESKTOP_API_PORT and KIVO_DESKTOP_ADMIN_PORT choose other ports, see --help")):
            second = Application(setting, DISPLAY="", **no_bus, **{"KIVO_DESKTOP_" + setting: value})
            second.ends(1)
            self.assertEqual(second.said(), reason + "\n")

    def finished(self, app, operation):
        document = app.operation(operation)
        self.assertEqual(document["status"], "complete", document)
        return document


if __name__ == "__main__":
    unittest.main(verbosity=2)
