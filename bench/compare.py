"""Mounts one served folder with each program in turn, times the same work on it, and prints the
medians as a Markdown table. Behind Tessara's figures stand their ratios to the best other program
with the same protocol, and to the best of all; 1.0 or less is a win. It ends with 1 when Tessara
gave a wrong result or none. With all programs a round takes about 2 minutes, and 8 with --delay 10.
"""
import argparse
import collections
import os
import shutil
import statistics
import sys
import tempfile
import time
from pathlib import Path

import desktop
import work
from mounts import MOUNTS
from servers import Servers

MEMORY = "memory, peak (MiB)"
LISTED_MEMORY = "memory after `ls -lR` of 100,000 files, peak (MiB)"
MANY = "many"  # The step of that row, which has a mount to itself.
PAUSE_BETWEEN_STEPS_S = 0.2


def read_options():
    installed = [name for name, (kind, _) in MOUNTS.items() if shutil.which(kind.program)]
    parser = argparse.ArgumentParser(prog="bench/run", description=__doc__)
    steps = [*work.STEPS, MANY]
    add = parser.add_argument
    add("--delay", type=int, nargs="+", default=[0], metavar="MS", help="each way, a table each")
    add("--rounds", type=int, default=3)
    add("--mounts", nargs="+", choices=installed, default=installed)
    add("--steps", nargs="+", choices=steps, default=steps)
    add("--window", action="store_true", help="with the application's window open")
    add("--idle", action="store_true", help="instead: what Tessara costs while it waits")
    return parser.parse_args()


def tell(text):
    print(text, file=sys.stderr, flush=True)


def is_ours(name):
    return MOUNTS[name][0].is_ours


class Table:
    def __init__(self, names):
        self.names = names
        self.figures = collections.defaultdict(lambda: collections.defaultdict(list))
        self.failures = []

    def median(self, title, name):
        figures = self.figures[title][name]
        return statistics.median(figures) if figures else None

    def cell(self, title, name):
        figure = self.median(title, name)
        if figure is None:
            return "failed"
        if title in (MEMORY, LISTED_MEMORY):
            return f"{figure:.0f}"
        if not is_ours(name):
            return f"{figure:.3f}"
        peers = [peer for peer in self.names if not is_ours(peer) and self.median(title, peer)]
        alike = [peer for peer in peers if MOUNTS[peer][1] == MOUNTS[name][1]]
        ratios = [
            f"{figure / min(self.median(title, peer) for peer in group):.2f}" if group else "-"
            for group in (alike, peers)
        ]
        return f"**{figure:.3f}** ({' / '.join(ratios)})"

    def print(self, heading):
        print(f"\n| {heading} | {' | '.join(self.names)} |\n|---|{'--:|' * len(self.names)}")
        for title in sorted(self.figures, key=lambda title: title in (MEMORY, LISTED_MEMORY)):
            print(f"| {title} | {' | '.join(self.cell(title, name) for name in self.names)} |")
        for name, text in self.failures:
            print(f"\n{name} failed in {text}")
        sys.stdout.flush()


def measure(name, mount, steps, served, servers, table):
    for step in steps:
        time.sleep(PAUSE_BETWEEN_STEPS_S)
        servers.take_requests()
        try:
            rows = list(work.STEPS[step](mount.path, served))
        except (work.WrongResult, OSError) as error:
            table.failures.append((name, f"{step}: {error}"))
            continue
        for title, seconds in rows:
            table.figures[title][name].append(seconds)
        requests = collections.Counter(servers.take_requests())
        told = [f"{seconds:.3f} s" for _, seconds in rows]
        told += [f"{count} {method}" for method, count in requests.items()]
        tell(f"{name} {step}: {', '.join(told)}")
    table.figures[MEMORY][name].append(mount.peak_mib())


def measure_many(name, mount, table):
    try:
        files = len(work.sizes_and_names(work.run("ls", "-lR", mount.path / "many")))
        work.expect(files == 100_000, f"the listing has {files} files")
    except work.WrongResult as error:
        table.failures.append((name, f"{MANY}: {error}"))
        return
    table.figures[LISTED_MEMORY][name].append(mount.peak_mib())


def main():
    options = read_options()
    scratch = Path(tempfile.mkdtemp())
    scratch.chmod(0o755)
    served = scratch / "served"
    work.lay_out(served)
    timed = [step for step in options.steps if step != MANY]
    if MANY in options.steps and not options.idle:
        work.lay_out_many(served)
    servers = Servers(served, scratch)
    if options.idle:
        desktop.print_table(desktop.Desktop(servers))
        return 0
    if options.window:
        desktop.Desktop(servers)
    sound = True
    for delay in options.delay:
        table, loads = Table(options.mounts), []
        for done in range(options.rounds):
            for name in options.mounts:
                kind, protocol = MOUNTS[name]
                work.reset(served)
                address = servers.address(protocol, delay)
                if timed:
                    with kind(protocol, address, scratch) as mount:
                        measure(name, mount, timed, served, servers, table)
                if MANY in options.steps and done == 0:  # It hardly varies.
                    with kind(protocol, address, scratch) as mount:
                        measure_many(name, mount, table)
                loads.append(os.getloadavg()[0])
        table.print(f"seconds; {delay} ms each way; load {min(loads):.1f} to {max(loads):.1f}")
        sound = sound and not any(is_ours(name) for name, _ in table.failures)
    return 0 if sound else 1


sys.exit(main())
