"""The tests' servers, serving one folder, and the links in front of them."""
import socket
import subprocess
import time
from pathlib import Path

CHECKOUT = Path(__file__).resolve().parent.parent
USER, PASSWORD = "peer", "peerpass"
PROGRAMS = {"webdav": "apache", "sftp": "openssh", "ftp": "proftpd"}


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

    def __init__(self, folder, scratch, protocols=("webdav", "sftp")):
        self.folder, self.scratch = folder, scratch
        self.last_port = 28000
        self.ports, self.pids = {}, {}  # The ids by the ports.
        for protocol in protocols:
            self.serve(protocol, PROGRAMS[protocol])

    def serve(self, protocol, server):
        state = self.scratch / server
        state.mkdir()
        script = CHECKOUT / "tests/servers/start" / server
        self.ports[protocol, 0, 0] = self.start(script, self.folder, state)

    def start(self, program, *arguments):
        """Starts a program whose first argument is its port, and returns that."""
        port = self.last_port = self.last_port + 1
        with open(self.scratch / "servers.log", "a") as log:
            command = map(str, [program, port, *arguments])
            self.pids[port] = subprocess.Popen(command, stdout=log, stderr=log).pid
        wait_until(lambda: listens(port), f"{program} does not listen")
        return port

    def port(self, protocol, delay_ms, kb_per_s=0):
        link = protocol, delay_ms, kb_per_s
        if link not in self.ports:
            program = CHECKOUT / "build/tests/delay_link"
            self.ports[link] = self.start(program, self.ports[protocol, 0, 0], delay_ms, kb_per_s)
        return self.ports[link]

    def take_requests(self):
        """The methods of the WebDAV requests since the last call."""
        with open(self.scratch / "apache/access.log", "r+") as log:
            methods = [line.split()[0] for line in log]
            log.truncate(0)
        return methods
