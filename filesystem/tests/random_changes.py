"""random_changes.py FILE COPY [SEED [STEPS]]: does the same random things to both and compares."""
import mmap
import os
import random
import sys

LARGEST = 2_500_000
path, copy = sys.argv[1:3]
seed, steps = (list(map(int, sys.argv[3:])) + [1, 400][len(sys.argv) - 3:])
random.seed(seed)
model = bytearray(open(copy, 'rb').read())
fd = os.open(path, os.O_RDWR)


def resize(size):
    del model[size:]
    model.extend(bytes(size - len(model)))


for step in range(steps):
    action = random.choice(['write', 'write', 'read', 'read', 'truncate', 'map', 'reopen', 'drop'])
    offset = random.randrange(LARGEST)
    length = random.choice([1, 100, 4096, 70_000, 300_000])
    if action == 'write':
        data = random.randbytes(length)
        assert os.pwrite(fd, data, offset) == length
        resize(max(len(model), offset))
        model[offset:offset + length] = data
    elif action == 'read':
        assert os.pread(fd, length, offset) == model[offset:offset + length], (step, offset, length)
    elif action == 'truncate':
        os.ftruncate(fd, offset)
        resize(offset)
    elif action == 'map' and offset < len(model):
        data = random.randbytes(min(length, len(model) - offset))
        with mmap.mmap(fd, len(model)) as pages:
            pages[offset:offset + len(data)] = data
        model[offset:offset + len(data)] = data
    elif action == 'reopen':
        os.close(fd)
        fd = os.open(path, os.O_RDWR)
    elif action == 'drop':
        os.posix_fadvise(fd, 0, 0, os.POSIX_FADV_DONTNEED)
    assert os.fstat(fd).st_size == len(model), (step, action)

os.close(fd)
assert open(path, 'rb').read() == model
open(copy, 'wb').write(model)
