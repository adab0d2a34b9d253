"""For tests: ports that stay free until a program is told to take them."""
import contextlib, random, socket


def free_port():
    """One that the system lends to no other program meanwhile."""
    while True:
        with socket.socket() as trial, contextlib.suppress(OSError):
            trial.bind(("127.0.0.1", random.randrange(10000, 32768)))
            return trial.getsockname()[1]
