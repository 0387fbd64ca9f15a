"""The tests' servers, serving one folder, and the lines that lead to them."""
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


def listens(*address):
    with socket.socket() as probe:
        return probe.connect_ex(address) == 0


class Servers:
    """They end with the sandbox."""

    def __init__(self, folder, scratch, protocols=("webdav", "sftp")):
        self.folder, self.scratch = folder, scratch
        self.last_port = 28000
        self.ports, self.pids = {}, {}  # The ids by the ports.
        self.hosts = {(0, 0): "127.0.0.1"}  # By delay and rate: the same servers, over such a line.
        for protocol in protocols:
            self.serve(protocol, PROGRAMS[protocol])

    def serve(self, protocol, server):
        state = self.scratch / server
        state.mkdir()
        script = CHECKOUT / "tests/servers/start" / server
        self.ports[protocol] = self.start(script, self.folder, state)

    def start(self, program, *arguments):
        """Starts a program whose first argument is its port, and returns that."""
        port = self.last_port = self.last_port + 1
        with open(self.scratch / "servers.log", "a") as log:
            command = map(str, [program, port, *arguments])
            self.pids[port] = subprocess.Popen(command, stdout=log, stderr=log).pid
        wait_until(lambda: listens("127.0.0.1", port), f"{program} does not listen")
        return port

    def address(self, protocol, delay_ms=0, kb_per_s=0):
        """The host and the port at which a server is reached over such a line."""
        line, port = (delay_ms, kb_per_s), self.ports[protocol]
        if line not in self.hosts:
            self.hosts[line] = host = self.start_line(len(self.hosts), delay_ms, kb_per_s)
            wait_until(lambda: listens(host, port), f"no server answers at {host}")
        return self.hosts[line], port

    def start_line(self, number, delay_ms, kb_per_s):
        device, network = f"line{number}", f"10.0.{number}"
        for command in (
            f"tuntap add {device} mode tun",
            f"link set {device} up",
            f"address add {network}.1/32 dev {device}",  # Else some take the machine for offline.
            f"route add {network}.2/31 dev {device} src 127.0.0.2",
        ):
            subprocess.run(["ip", *command.split()], check=True)
        Path(f"/proc/sys/net/ipv4/conf/{device}/route_localnet").write_text("1")
        program = CHECKOUT / "build/tests/delay_link"
        subprocess.Popen([program, device, str(delay_ms), str(kb_per_s)])
        return f"{network}.2"

    def take_requests(self):
        """The methods of the WebDAV requests since the last call."""
        with open(self.scratch / "apache/access.log", "r+") as log:
            methods = [line.split()[0] for line in log]
            log.truncate(0)
        return methods
