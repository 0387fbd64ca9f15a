"""The programs that are compared. Another one joins with a class here and an entry in MOUNTS.

All sign in with the same password. Tessara runs with its default settings. The others get the
settings that serve them best, and upload soon in place of after their default of 5 or 10 s.
"""
import json
import os
import re
import shutil
import signal
import subprocess
from pathlib import Path

from servers import CHECKOUT, PASSWORD, USER, wait_until

HELPERS = CHECKOUT / "build/Tessara3.app/Contents/Helpers"


def output_of(*command):
    return subprocess.run(command, capture_output=True, text=True).stdout.strip()


def children_of(pid):
    return [int(child) for child in output_of("pgrep", "-P", str(pid)).split()]


def url_of(protocol, address):
    host, port = address
    return f"{'http' if protocol == 'webdav' else protocol}://{host}:{port}/"


def ask(*options, **request):
    """The answer of Tessara's service, or with "--agent" of its agent; None when it failed."""
    command = [HELPERS / "ts3request", *options]
    done = subprocess.run(command, input=json.dumps(request), capture_output=True, text=True)
    return json.loads(done.stdout) if done.returncode == 0 else None


def drive_record(name, protocol, address):
    sign_in = {"url": url_of(protocol, address), "user": USER, "password": PASSWORD}
    mount_info = {"name": name, "mount_type": "network drive", "remote_root": "/"}
    return {
        "type": "dav" if protocol == "webdav" else protocol,
        "mount_info": mount_info | {"no_delayed_listing": True},  # As the window adds it.
        "connect_info": {"values": {id: {"id": id, "value": sign_in[id]} for id in sign_in}},
        "option_info": {"values": {}},
        "protocol_info": {},
    }


class Mount:
    """One mount with an empty cache, for the length of a `with`."""

    program = None  # What must be installed.
    is_ours = False

    def __init__(self, protocol, address, scratch):
        self.protocol, self.address, self.scratch = protocol, address, scratch
        self.path, self.cache = Path("/Volumes/Bench"), scratch / "cache"
        self.url = url_of(protocol, address)
        self.pid = None

    def start(self):
        """Begins to mount, and returns the id of the process that serves the mount."""
        raise NotImplementedError

    def stop(self):
        for pid in self.processes():
            os.kill(pid, signal.SIGKILL)
        subprocess.run(["umount", "--lazy", "--no-canonicalize", "--internal-only", self.path])

    def __enter__(self):
        self.cache.mkdir()
        self.path.mkdir(exist_ok=True)
        self.pid = self.start()
        mounts = Path("/proc/mounts")
        wait_until(lambda: f" {self.path} " in mounts.read_text(), f"{self.program} does not mount")
        self.path.stat()  # sshfs signs in only after it has mounted.
        return self

    def __exit__(self, *error):
        self.stop()
        shutil.rmtree(self.cache, ignore_errors=True)

    def spawn(self, *command, text=""):
        with open(self.scratch / "mounts.log", "a") as log:
            process = subprocess.Popen(command, stdin=subprocess.PIPE, stdout=log, stderr=log)
        with process.stdin:
            process.stdin.write(text.encode())
        return process

    def processes(self):
        return [self.pid, *children_of(self.pid)]

    def peak_mib(self):
        status = "".join(Path(f"/proc/{pid}/status").read_text() for pid in self.processes())
        return sum(map(int, re.findall(r"VmHWM:\s*(\d+)", status))) / 1024


class Tessara(Mount):
    """Its memory is that of the drive's process, without the service that all drives share."""

    program = HELPERS / "ts3svc"
    is_ours = True
    service = None  # Its process id.

    def start(self):
        if not Tessara.service:
            Tessara.service = self.spawn(self.program).pid
            wait_until(lambda: ask(cmd="numbers_of_drive"), "the service does not answer")
        others = children_of(Tessara.service)
        if not ask(cmd="connect", **self.record()):
            raise RuntimeError(f"the service does not mount {self.url}")
        return next(pid for pid in children_of(Tessara.service) if pid not in others)

    def record(self):
        record = drive_record("Bench", self.protocol, self.address)
        record["mount_info"]["osx_mount_path"] = str(self.path)
        record["protocol_info"] = {"pid": "bench", "drive_id": "bench"}
        return record

    def stop(self):
        ask(cmd="disconnect", force=True, data={"unmount_path": str(self.path)})
        ended = lambda: self.pid not in children_of(Tessara.service)
        wait_until(ended, "the drive does not end", 330)


class Davfs2(Mount):
    program = "mount.davfs"

    def start(self):
        # With its default buf_size it lists nothing on Linux 6.16 and later. With delay_upload 0 it
        # loses what is appended within a second of the upload before.
        settings = self.scratch / "davfs2.conf"
        settings.write_text(
            f"cache_dir {self.cache}\ncache_size 4096\ndelay_upload 1\nbuf_size 256\n"
        )
        shutil.chown(self.cache, group="davfs2")
        self.cache.chmod(0o775)
        shutil.rmtree("/run/mount.davfs", ignore_errors=True)  # A killed one leaves its pid file.
        options = f"conf={settings},username={USER}"
        self.spawn(self.program, self.url, self.path, "-o", options, text=PASSWORD + "\n").wait()
        return int(output_of("pgrep", "--newest", self.program))


class Sshfs(Mount):
    program = "sshfs"

    def start(self):
        host, port = self.address
        options = (
            f"port={port},password_stdin,StrictHostKeyChecking=no,"
            "UserKnownHostsFile=/dev/null,Ciphers=aes128-gcm@openssh.com"
        )
        source = f"{USER}@{host}:/"
        return self.spawn("sshfs", "-f", "-o", options, source, self.path, text=PASSWORD + "\n").pid


class Rclone(Mount):
    program = "rclone"

    def start(self):
        if self.protocol == "webdav":
            server = [f"--webdav-url={self.url}", "--webdav-vendor=other"]
        else:
            host, port = self.address
            server = [f"--sftp-host={host}", f"--sftp-port={port}", "--sftp-shell-type=none"]
        return self.spawn(
            *("rclone", "mount", f":{self.protocol}:", self.path, "--config=", *server),
            f"--{self.protocol}-user={USER}",
            f"--{self.protocol}-pass={output_of('rclone', 'obscure', PASSWORD)}",
            *(f"--cache-dir={self.cache}", "--vfs-cache-mode=full", "--vfs-write-back=100ms"),
        ).pid


MOUNTS = {
    "tessara-webdav": (Tessara, "webdav"),
    "davfs2": (Davfs2, "webdav"),
    "rclone-webdav": (Rclone, "webdav"),
    "tessara-sftp": (Tessara, "sftp"),
    "sshfs": (Sshfs, "sftp"),
    "rclone-sftp": (Rclone, "sftp"),
}
