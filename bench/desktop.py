"""The whole product on a virtual screen: signed in, with a local, a WebDAV and an SFTP drive."""
import os
import re
import statistics
import subprocess
import time
from pathlib import Path

from mounts import HELPERS, Tessara, ask, drive_record, output_of
from servers import CHECKOUT, wait_until

CONTENTS = HELPERS.parent
APPLICATION = CONTENTS / "MacOS/Tessara3"
QUIET = {"stdout": subprocess.DEVNULL, "stderr": subprocess.DEVNULL}
STARTS = 5
SETTLE_S, IDLE_S = 5, 60


def processes():
    """The ids of all that run a program of the bundle."""
    found = []
    for entry in Path("/proc").glob("[0-9]*"):
        try:
            if CONTENTS in (entry / "exe").readlink().parents:
                found.append(int(entry.name))
        except OSError:  # It has ended.
            pass
    return found


def processor_seconds(pid):
    """From the process's own clock: the ticks in /proc are too coarse for an idle program."""
    return time.clock_gettime((~pid << 3) | 2)


def mib(pid, kind):
    text = Path(f"/proc/{pid}/smaps_rollup").read_text()
    return int(re.search(rf"^{kind}:\s*(\d+)", text, re.M)[1]) / 1024


def window_of(pid):
    search = ("search", "--all", "--onlyvisible", "--pid", str(pid), "--name", "Tessara")
    return output_of("xdotool", *search)


class Desktop:
    """It ends with the sandbox."""

    def __init__(self, servers):
        os.environ["DISPLAY"] = ":1"
        subprocess.Popen(["Xvfb", ":1", "-screen", "0", "1600x1000x24", "-noreset"], **QUIET)
        wait_until(lambda: output_of("xprop", "-root"), "the screen does not answer")
        for program in ("openbox", "trayer"):
            subprocess.Popen([program], **QUIET)
        token = output_of(HELPERS / "ts3server", "first-account")
        subprocess.run([CHECKOUT / "tools/session", "start"], check=True, **QUIET)
        Tessara.service = int(output_of("pgrep", "--oldest", "-x", "ts3svc"))
        for protocol in ("webdav", "sftp"):
            record = drive_record(protocol, protocol, servers.address(protocol))
            data = {"local_item": True, "info": record}
            added = ask("--agent", cmd="add_drive", owner=token, data=data)["data"]["data"]["id"]
            drive = {"user": token, "id": added, "type": record["type"]}
            drive["drive"] = f"/Volumes/{protocol}_root"
            ask("--agent", cmd="connect", owner=token, data=drive)
        for name in ("Files", "webdav", "sftp"):
            path = f"/Volumes/{name}_root"
            wait_until(lambda: os.path.ismount(path), f"{path} is not mounted")
            os.listdir(path)
        self.pid = int(output_of("pgrep", "-x", APPLICATION.name))
        self.await_window()

    def await_window(self):
        wait_until(lambda: window_of(self.pid), "no window shows")

    def restart(self):
        """Returns the seconds from the application's start to its window."""
        subprocess.run([APPLICATION, "--quit"], **QUIET)
        wait_until(lambda: self.pid not in processes(), "the application does not end")
        start = time.monotonic()
        self.pid = subprocess.Popen([APPLICATION], **QUIET).pid
        self.await_window()
        seconds = time.monotonic() - start
        time.sleep(1)
        return seconds

    def hide(self):
        subprocess.run(["wmctrl", "-i", "-c", window_of(self.pid)], check=True)
        wait_until(lambda: not window_of(self.pid), "the window does not close")

    def show_again(self):
        """Returns the seconds from a second start to the window of the first."""
        start = time.monotonic()
        subprocess.run([APPLICATION], **QUIET)
        self.await_window()
        return time.monotonic() - start


def idle_percent():
    time.sleep(SETTLE_S)
    before = {pid: processor_seconds(pid) for pid in processes()}
    time.sleep(IDLE_S)
    used = sum(processor_seconds(pid) - before.get(pid, 0) for pid in {*before, *processes()})
    return 100 * used / IDLE_S


def print_table(desktop):
    def row(title, figure):
        print(f"| {title} | {figure} |", flush=True)

    print("\n| signed in, three drives mounted | |\n|---|--:|")
    row("start to window (s)", f"{statistics.median(desktop.restart() for _ in range(STARTS)):.2f}")
    row("all processes idle, window shown (% of one core)", f"{idle_percent():.3f}")
    row("the application, resident (MiB)", f"{mib(desktop.pid, 'Rss'):.0f}")
    shares = [mib(pid, "Pss") for pid in processes()]
    row(f"all {len(shares)} processes, shared pages counted once (MiB)", f"{sum(shares):.0f}")
    desktop.hide()
    row("all processes idle, window hidden (% of one core)", f"{idle_percent():.3f}")
    row("second start to window (s)", f"{desktop.show_again():.2f}")
