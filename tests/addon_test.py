#!/usr/bin/python3 -u
"""The runtime of edge functions comes from a server, which doesn't always do as it should.
The environment names both programs: KIVO_DESKTOP and KIVO_DESKTOP_RUNTIME."""
import http.server, json, os, shutil, ssl, subprocess, sys, tempfile, threading, time, unittest
sys.path.append(os.path.dirname(os.path.abspath(__file__)) + "/hosted")
import own_network
from backups_test import Application


class Downloads(http.server.BaseHTTPRequestHandler):
    content, how = b"", None  # whatever `how` does with the handler
    def do_GET(self): Downloads.how(self)
    def log_message(self, *_): pass

    def send(self, content, length=None, status=200):
        self.send_response(status)
        if length: self.send_header("Content-Length", str(length))
        self.end_headers()
        self.wfile.write(content)


class Addon(unittest.TestCase):
    def test_comes_from_a_server(self):
        folder = tempfile.mkdtemp(prefix="kivo-addon-")
        self.addCleanup(shutil.rmtree, folder)
        subprocess.run(["openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1", "-nodes", "-days", "2",
                        "-subj", "/CN=here", "-addext", "subjectAltName=IP:127.0.0.1", "-keyout", folder + "/key", "-out",
                        folder + "/crt"], check=True, stderr=subprocess.DEVNULL)
        subprocess.run(["mount", "--bind", folder + "/crt", "/etc/ssl/certs/ca-certificates.crt"], check=True)
        self.addCleanup(subprocess.run, ["umount", "/etc/ssl/certs/ca-certificates.crt"])
        server = http.server.ThreadingHTTPServer(("127.0.0.1", 0), Downloads)
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        context.load_cert_chain(folder + "/crt", folder + "/key")
        server.socket = context.wrap_socket(server.socket, server_side=True)
        threading.Thread(target=server.serve_forever, daemon=True).start()

        # The application as somebody ships it who keeps the runtime elsewhere
        built, program = os.path.dirname(os.environ["KIVO_DESKTOP"]), folder + "/kivo-desktop"
        shutil.copy2(os.environ["KIVO_DESKTOP"], program)
        for beside in "admin-ui", "admin-runtime": os.symlink(built + "/" + beside, folder + "/" + beside)
        with open(built + "/functions-runtime.json") as about: description = json.load(about)
        with open(built + "/" + description["source"], "rb") as archive: content = archive.read()
        with open(folder + "/functions-runtime.json", "w") as about:
            json.dump({**description, "source": "https://127.0.0.1:%d/runtime.tar" % server.server_port}, about)
        os.environ["KIVO_DESKTOP"] = program
        application = Application()
        self.addCleanup(application.folder.cleanup)
        self.addCleanup(application.end)
        application.need_functions(self)

        def install(how, cancel=False):
            Downloads.how = how
            operation = application.ask("POST", "functions/addon")["operationId"]
            if cancel: application.ask("POST", "functions/addon/cancel", {"operationId": operation})
            while (status := application.ask("GET", "functions/addon"))["state"] in ("downloading", "verifying"): time.sleep(0.02)
            return status["state"], status["operation"]["error"]

        size, silent = len(content), threading.Event()
        self.addCleanup(silent.set)
        for how, error in [
            (lambda client: client.send(b"", status=404), "answers 404"),
            (lambda client: client.send(b"x", size + 1), "Addon download size mismatch"),
            (lambda client: client.send(content[:-1]), "Addon download size mismatch"),
            (lambda client: client.send(content + b"x"), "Addon download exceeds size limit"),
            (lambda client: client.send(content[:-9], size), "broke off"),
            (lambda client: client.send(content[:-1] + b"x", size), "Addon checksum mismatch"),
        ]:
            state, said = install(how)
            self.assertEqual(state, "failed")
            self.assertIn(error, said)
        begun = time.monotonic()
        self.assertEqual(install(lambda _: silent.wait(), cancel=True), ("failed", "operation_cancelled"))
        self.assertLess(time.monotonic() - begun, 20)
        self.assertFalse(os.path.exists(application.home + "data/addons/edge-functions/download.part"))
        self.assertEqual(install(lambda client: client.send(content, size)), ("ready", None))


if __name__ == "__main__":
    own_network.enter()
    unittest.main(warnings="ignore")
