"""A network of the test's own, with nothing in it but what the test starts."""
import fcntl, os, signal, socket, struct, subprocess, sys, time

skipped = 77  # what a program ends with where that can't be had

network = lambda process="self": os.readlink("/proc/%s/ns/net" % process)


def is_inside():
    """Whether this network is neither the one that we came from nor the machine's, where others live."""
    try:
        if network(1) == network(): return False
    except PermissionError: pass  # then we could do no harm there
    return os.environ.get("KIVO_OUTER_NETWORK", network()) != network()


def enter():
    """Where the machine allows no such network, the program says so and ends."""
    if not is_inside():
        ways = [["unshare", *user, "--net", "--mount"] for user in ([], ["--user", "--map-root-user"])]
        for way in ways:
            if not subprocess.run([*way, "mount", "--bind", "/etc/hosts", "/etc/hosts"], stderr=subprocess.DEVNULL).returncode:
                os.execvpe(way[0], [*way, sys.executable, "-u", *sys.argv], {**os.environ, "KIVO_OUTER_NETWORK": network()})
        print("Skipped: this machine lets nobody have a network of his own")
        sys.exit(skipped)
    with socket.socket() as any_socket:  # the loopback interface comes up
        fcntl.ioctl(any_socket, 0x8914, struct.pack("16sH22x", b"lo", 1))


def inhabitants():
    """All other programs in this network."""
    assert is_inside()
    own = network()
    for process in os.listdir("/proc"):
        if not process.isdigit() or int(process) == os.getpid(): continue
        try:
            if network(process) == own: yield int(process)
        except OSError: pass  # it ended


def end_inhabitants():
    """Nobody stays: whatever runs here was started for the test."""
    while running := list(inhabitants()):
        for process in running:
            try: os.kill(process, signal.SIGKILL)
            except ProcessLookupError: pass
        time.sleep(0.01)
        try: os.waitpid(-1, os.WNOHANG)
        except ChildProcessError: pass
