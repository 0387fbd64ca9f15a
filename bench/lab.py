"""Runs a shell script beside a freshly mounted drive, on a machine that ends with the script. That
sees nothing of this one's files but the checkout, so SCRIPT must lie there; build/ takes drafts.

SCRIPT finds in its environment: DRIVE, the mounted drive; SERVED, the server's folder, where a
colleague would work, with box and gdrive only by new files; STATE, the server's logs; LOGS, the
drive's; SERVER_PID; and HOST and PORT, at which the drive reaches the server. bench/lab_scripts/
has scripts to run, each with its options, and common.sh, which they share.
"""
import argparse
import json
import os
import subprocess
import sys
import tempfile
from pathlib import Path

from mounts import Tessara
from servers import CHECKOUT, PROGRAMS, Servers

CLOUDS = ("box", "gdrive")  # Their files keep their ids.
CLOUD_OPTIONS = ("show_shared", "use_team_drive")  # Off, the drive shows the user's own files.
SETTINGS = Path.home() / "Library/Application Support/Tessara3"
LOGS = Path.home() / "Library/Logs/Tessara3/ts3log"


def script_path(text):
    path = Path(text).resolve()
    if not path.is_file():
        raise argparse.ArgumentTypeError(f"{text} is no file in {CHECKOUT}")
    return path


def read_options():
    parser = argparse.ArgumentParser(
        prog="bench/lab", description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter
    )
    add = parser.add_argument
    add("--type", choices=[*PROGRAMS, *CLOUDS], default="webdav", help="default: webdav")
    add("--server", metavar="NAME", help="another one of tests/servers/start/, such as nginx")
    add("--set", action="append", default=[], metavar="NAME=VALUE", help="an option of the server")
    add("--rate", type=int, default=0, metavar="KB/S", help="each way, for all connections")
    add("--delay", type=int, default=0, metavar="MS", help="each way")
    add("--as-built", action="store_true", help="build nothing before")
    add("script", type=script_path, metavar="SCRIPT")
    add("arguments", nargs=argparse.REMAINDER, metavar="ARG")
    return parser.parse_args()


class Drive(Tessara):
    sign_in = None  # That of a cloud.

    def record(self):
        record = super().record()
        if self.sign_in:
            record["connect_info"] = self.sign_in
            values = {id: {"id": id, "value": False} for id in CLOUD_OPTIONS}
            record["option_info"]["values"] = values
        return record

    def stop(self):
        """It ends with the machine, without waiting for uploads."""


def serve_cloud(kind, servers, options):
    """Makes it the service that drives find, and the one that renews their sign-ins."""
    program = CHECKOUT / "build/tests/cloud_server"
    process = subprocess.Popen([program, kind, servers.folder], stdout=subprocess.PIPE, text=True)
    told = json.loads(process.stdout.readline())
    servers.ports[kind] = told["port"]
    servers.pids[told["port"]] = process.pid
    host, port = servers.address(kind, options.delay, options.rate)
    endpoints = servers.scratch / "endpoints.ini"
    endpoints.write_text(told["endpoints"].replace(f"127.0.0.1:{port}", f"{host}:{port}"))
    os.environ["TS_ENDPOINTS"] = str(endpoints)
    SETTINGS.mkdir(parents=True)
    (SETTINGS / "ts3svc.ini").write_text(f"[AUTH]\nURL=http://127.0.0.1:{port}\n")
    Drive.sign_in = told["sign_in"]


def run(options, scratch):
    served = scratch / "served"
    served.mkdir()
    os.environ.update(setting.split("=", 1) for setting in options.set)
    servers = Servers(served, scratch, protocols=())
    if options.type in CLOUDS:
        serve_cloud(options.type, servers, options)
    else:
        servers.serve(options.type, options.server or PROGRAMS[options.type])
    address = host, port = servers.address(options.type, options.delay, options.rate)
    with Drive(options.type, address, scratch) as drive:
        places = {"DRIVE": drive.path, "SERVED": served, "STATE": scratch, "LOGS": LOGS}
        server = {"SERVER_PID": servers.pids[port], "HOST": host, "PORT": port}
        environment = {name: str(value) for name, value in (places | server).items()}
        command = ["bash", options.script, *options.arguments]
        return subprocess.run(command, env=os.environ | environment).returncode


def main():
    options = read_options()
    scratch = Path(tempfile.mkdtemp())
    scratch.chmod(0o755)
    try:
        return run(options, scratch)
    except (RuntimeError, OSError) as error:
        logs = [*scratch.glob("*.log"), *LOGS.glob("*")]
        subprocess.run(["tail", "-n", "20", *logs], stdout=sys.stderr)
        return f"bench/lab: {error}"


sys.exit(main())
