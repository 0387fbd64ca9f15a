"""The tests' Apache and OpenSSH, serving one folder, and the delayed links in front of them."""
import socket
import subprocess
import time
from pathlib import Path

CHECKOUT = Path(__file__).resolve().parent.parent
USER, PASSWORD = "peer", "peerpass"


def wait_until(condition, what, seconds=30):
    end = time.monotonic() + seconds
    while not condition():
        if time.monotonic() > end:
            raise TimeoutError(what)
        time.sleep(0.01)


def listens(port):
    with socket.socket() as probe:
        return probe.connect_ex(("127.0.0.1", port)) == 0


class Servers:
    """They end with the sandbox."""

    def __init__(self, folder, scratch):
        self.scratch = scratch
        self.last_port = 28000
        self.ports = {}
        for protocol, server in (("webdav", "apache"), ("sftp", "openssh")):
            state = scratch / server
            state.mkdir()
            script = CHECKOUT / "tests/servers/start" / server
            self.ports[protocol, 0] = self.start(script, folder, state)

    def start(self, program, *arguments):
        """Starts a program whose first argument is its port, and returns that."""
        port = self.last_port = self.last_port + 1
        with open(self.scratch / "servers.log", "a") as log:
            subprocess.Popen(map(str, [program, port, *arguments]), stdout=log, stderr=log)
        wait_until(lambda: listens(port), f"{program} does not listen")
        return port

    def port(self, protocol, delay_ms):
        if (protocol, delay_ms) not in self.ports:
            link = CHECKOUT / "build/tests/delay_link"
            self.ports[protocol, delay_ms] = self.start(link, self.ports[protocol, 0], delay_ms)
        return self.ports[protocol, delay_ms]

    def take_requests(self):
        """The methods of the WebDAV requests since the last call."""
        with open(self.scratch / "apache/access.log", "r+") as log:
            methods = [line.split()[0] for line in log]
            log.truncate(0)
        return methods
