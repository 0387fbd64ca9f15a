"""The work that is timed. A step yields its rows as (title, seconds) and checks what it has done
against the served folder itself."""
import os
import shutil
import subprocess
import time

KIB, MIB = 1 << 10, 1 << 20
STEP_LIMIT_S = 120
POLL_S = 0.001


class WrongResult(Exception):
    pass


def expect(condition, what):
    if not condition:
        raise WrongResult(what)


def fill(folder, contents):
    folder.mkdir(parents=True)
    for number, content in enumerate(contents):
        (folder / f"file-{number}").write_bytes(content)


def lay_out(served):
    """What the steps only read."""
    fill(served / "letters", (os.urandom(20 * KIB) for _ in range(200)))
    two_days_ago = time.time() - 2 * 24 * 3600
    for letter in (served / "letters").iterdir():
        os.utime(letter, (two_days_ago, two_days_ago))
    fill(served / "list", (b"%d\n" % number for number in range(2000)))
    for number in range(200):
        fill(served / f"tree/folder-{number}", (b"x" * size for size in range(1, 21)))
    fill(served / "small", (os.urandom(4 * KIB) for _ in range(500)))
    for name in ("read.bin", "scattered.bin"):
        (served / name).write_bytes(os.urandom(256 * MIB))
    with open(served / "big.bin", "wb") as big:
        big.seek(1020 * MIB)
        big.write(os.urandom(4 * MIB))


def lay_out_many(served):
    for number in range(100):
        fill(served / f"many/folder-{number}", (b"" for _ in range(1000)))


def reset(served):
    """What the steps change."""
    (served / "written.bin").unlink(missing_ok=True)
    for name in ("copied", "renamed", "to-rename", "to-delete"):
        shutil.rmtree(served / name, ignore_errors=True)
    shutil.copytree(served / "small", served / "to-delete")
    fill(served / "to-rename", (os.urandom(4 * KIB) for _ in range(100)))
    os.sync()


class Stopwatch:
    def __init__(self):
        self.began = time.monotonic()

    def seconds(self):
        return time.monotonic() - self.began

    def seconds_until(self, condition):
        """Without the time of the check that succeeds."""
        while (seconds := self.seconds()) < STEP_LIMIT_S:
            if condition():
                return seconds
            time.sleep(POLL_S)
        raise TimeoutError("it did not reach the server")


def run(*command):
    environment = {**os.environ, "LC_ALL": "C"}
    # Python's own time limit polls, which would spoil the figures.
    limited = ["timeout", str(STEP_LIMIT_S), *command]
    done = subprocess.run(limited, capture_output=True, env=environment)
    expect(done.returncode == 0, f"{command[0]} ended with {done.returncode}: {done.stderr[:200]}")
    return done.stdout


def same(one, other):
    compared = subprocess.run(["diff", "-rq", "-x.DAV", one, other], capture_output=True)
    return compared.returncode == 0


def entries(folder):
    return len(os.listdir(folder)) if folder.exists() else 0


def sizes_and_names(listing):
    files = [line.split() for line in listing.splitlines() if line.startswith(b"-")]
    return [(fields[4], fields[-1]) for fields in files]


def listing(title, options, name):
    def step(drive, served):
        watch = Stopwatch()
        shown = run("ls", options, drive / name)
        yield title, watch.seconds()
        expected = run("ls", options, served / name)
        expect(sizes_and_names(shown) == sizes_and_names(expected), "the listing differs")

    return step


def open_small(drive, served):
    def read_all(folder):
        return [(folder / f"letters/file-{number}").read_bytes() for number in range(200)]

    for title, pause in (("open and read 200 files of 20 KiB, cold", 0), ("... 6 s later", 6)):
        time.sleep(pause)
        watch = Stopwatch()
        got = read_all(drive)
        yield title, watch.seconds()
        expect(got == read_all(served), "the bytes differ")


def read(drive, served):
    for title in ("read 256 MiB, cold", "read it again"):
        watch = Stopwatch()
        run("dd", f"if={drive}/read.bin", "of=/dev/null", "bs=1M")
        yield title, watch.seconds()
    run("cmp", drive / "read.bin", served / "read.bin")


def blocks(title, name, offsets):
    def read_from(folder):
        with open(folder / name, "rb", buffering=0) as file:
            return [os.pread(file.fileno(), 4 * KIB, offset) for offset in offsets]

    def step(drive, served):
        watch = Stopwatch()
        got = read_from(drive)
        yield title, watch.seconds()
        expect(got == read_from(served), "the bytes differ")

    return step


def write(drive, served):
    source, target = served / "read.bin", served / "written.bin"
    watch = Stopwatch()
    run("cp", source, drive / target.name)
    yield "write 256 MiB: `cp` returns", watch.seconds()
    yield "... whole on the server", watch.seconds_until(
        lambda: target.exists() and target.stat().st_size == 256 * MIB and same(source, target)
    )


def write_small(drive, served):
    source, target = served / "small", served / "copied"
    watch = Stopwatch()
    run("cp", "-r", source, drive / target.name)
    yield "write 500 files of 4 KiB: `cp` returns", watch.seconds()
    yield "... all on the server", watch.seconds_until(
        lambda: entries(target) >= 500 and same(source, target)
    )


def rename(drive, served):
    watch = Stopwatch()
    run("mv", drive / "to-rename", drive / "renamed")
    yield "rename a folder of 100 files", watch.seconds_until(
        lambda: entries(served / "renamed") == 100 and not (served / "to-rename").exists()
    )


def delete(drive, served):
    watch = Stopwatch()
    run("rm", "-r", drive / "to-delete")
    yield "delete a folder of 500 files", watch.seconds_until(
        lambda: not (served / "to-delete").exists()
    )


SCATTERED = [number * 40503 % 65536 * 4 * KIB for number in range(1, 1001)]
STEPS = {
    "list": listing("`ls -l` of 2,000 files, cold", "-l", "list"),
    "tree": listing("`ls -lR` of 200 folders of 20 files, cold", "-lR", "tree"),
    "open": open_small,
    "read": read,
    "scattered": blocks("1,000 scattered reads of 4 KiB, cold", "scattered.bin", SCATTERED),
    "tail": blocks("first byte at 1,023 MiB of 1 GiB", "big.bin", [1023 * MIB]),
    "write": write,
    "write-small": write_small,
    "rename": rename,
    "delete": delete,
}
