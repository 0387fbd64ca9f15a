"""fault_proxy.py PORT PEER-PORT FOLDER DELAY-MS: passes a loopback port on, with faults.

FOLDER/faults holds a line that names this version of the script, then one fault a line; each
request takes the next one (../fault_proxy.h lists them). A request is what a client sends after
the server has spoken. The first line of each is added to FOLDER/requests.
"""
import asyncio
import re
import socket
import struct
import sys
from pathlib import Path

PORT, PEER_PORT = int(sys.argv[1]), int(sys.argv[2])
FOLDER, DELAY = Path(sys.argv[3]), float(sys.argv[4]) / 1000
CHUNK = 1 << 18
CHUNKS_UNDER_WAY = 256
PASSIVE_PORT = re.compile(rb"229 .*\|\|\|(\d+)")
LOGIN_PAGE = b"<html><head><title>Welcome</title></head><body>Please log in.</body></html>"


class Script:
    def __init__(self):
        self.version, self.faults = None, []

    def read(self):
        try:
            version, *faults = (FOLDER / "faults").read_text().splitlines()
        except FileNotFoundError:
            return
        if version != self.version:
            self.version, self.faults = version, faults

    def take(self):
        """The fault for a new request, as words."""
        self.read()
        if not self.faults:
            return ["ok"]
        return (self.faults[0][1:] if self.faults[0][0] == "*" else self.faults.pop(0)).split()

    def resets_newcomers(self):
        self.read()
        return self.faults[:1] == ["*away"]

    async def wait_for_next(self, version):
        while (FOLDER / "faults").read_text().split("\n", 1)[0] == version:
            await asyncio.sleep(0.005)


class Reset(Exception):
    pass


async def chunks(reader):
    """Yields what arrives, DELAY late."""
    if not DELAY:
        while data := await reader.read(CHUNK):
            yield data
        return
    held, clock = asyncio.Queue(CHUNKS_UNDER_WAY), asyncio.get_running_loop().time

    async def receive():
        data = True
        while data:
            try:
                data = await reader.read(CHUNK)
            except OSError:
                data = b""
            await held.put((clock() + DELAY, data))

    receiver = asyncio.create_task(receive())
    try:
        while True:
            due, data = await held.get()
            if due > clock():
                await asyncio.sleep(due - clock())
            if not data:
                return
            yield data
    finally:
        receiver.cancel()


class Connection:
    def __init__(self, client, server, has_requests):
        self.client, self.server = client, server
        self.answered = has_requests
        self.kind, self.amount = "ok", 0
        self.version = None  # Of the script that the kind is from. Others may read the next one first.

    async def pass_requests(self, reader):
        async for data in chunks(reader):
            if self.answered:
                self.begin_request(data)
            if self.kind == "status":
                continue  # closing while a body still comes could lose the answer
            if self.kind == "take":
                await asyncio.sleep(len(data) / 1024 / self.amount)
            await self.send(self.server, data, cut=self.kind == "cut-request")
        self.server.close()

    def begin_request(self, data):
        self.answered = False
        # SSH goes on asking while it is answered.
        is_under_way = self.kind in ("cut", "cut-request", "hang")
        if not is_under_way:
            self.kind, *arguments = SCRIPT.take()
            self.version = SCRIPT.version
        # Only now: who sees the request may write the next script.
        REQUESTS.write(data[:2000].split(b"\n")[0].rstrip(b"\r") + b"\n")
        if is_under_way:
            return
        page = b""
        if self.kind == "page":
            self.kind, arguments, page = "status", ["200"], LOGIN_PAGE
        self.amount = float(arguments[0]) if arguments else 0
        if self.kind == "status":
            wait = f"Retry-After: {arguments[1]}\r\n" if len(arguments) > 1 else ""
            head = f"HTTP/1.1 {arguments[0]} Fault\r\n{wait}"
            head += f"Content-Length: {len(page)}\r\nConnection: close\r\n\r\n"
            self.client.write(head.encode() + page)
            self.client.write_eof()

    async def pass_answers(self, reader):
        async for data in chunks(reader):
            if self.kind in ("hang", "status"):
                continue
            if data.startswith(b"HTTP/1.1 100"):
                await self.send(self.client, data, cut=False)
                continue
            if self.kind == "late":
                await asyncio.sleep(self.amount)
                self.kind = "ok"
            elif self.kind == "held":
                await SCRIPT.wait_for_next(self.version)
                self.kind = "ok"
            elif self.kind == "rate":
                await asyncio.sleep(len(data) / 1024 / self.amount)
            self.answered = True
            if port := PASSIVE_PORT.match(data):
                data = data.replace(port[1], await pass_transfer_on(int(port[1])))
            await self.send(self.client, data, cut=self.kind == "cut")
        if self.kind not in ("hang", "status"):
            self.client.close()

    async def send(self, writer, data, cut):
        if cut:
            data, self.amount = data[: int(self.amount)], self.amount - len(data)
        writer.write(data)
        await writer.drain()
        if cut and self.amount <= 0:
            await asyncio.sleep(0.05)  # a reset destroys what the other side has not read yet
            raise Reset


def reset(writer):
    if not writer.is_closing():
        linger = struct.pack("ii", 1, 0)
        writer.get_extra_info("socket").setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, linger)
        writer.transport.abort()


async def pass_transfer_on(port):
    """Gives the port here that leads to the one which an FTP server has opened for one transfer."""

    async def serve_transfer(from_client, client):
        listener.close()
        await serve(from_client, client, port, has_requests=False)

    listener = await asyncio.start_server(serve_transfer, "127.0.0.1", 0, limit=CHUNK)
    return str(listener.sockets[0].getsockname()[1]).encode()


async def serve(from_client, client, port=PEER_PORT, has_requests=True):
    if SCRIPT.resets_newcomers():
        await asyncio.sleep(0.05)  # or the client would take it for refused
        return reset(client)
    try:
        from_server, server = await asyncio.open_connection("127.0.0.1", port, limit=CHUNK)
    except OSError:
        return reset(client)
    connection = Connection(client, server, has_requests)
    try:
        await asyncio.gather(
            connection.pass_requests(from_client), connection.pass_answers(from_server)
        )
        client.close()
    except (Reset, OSError):
        reset(client)
        reset(server)


async def main():
    async with await asyncio.start_server(serve, "127.0.0.1", PORT, limit=CHUNK) as listener:
        await listener.serve_forever()


SCRIPT = Script()
REQUESTS = open(FOLDER / "requests", "ab", buffering=0)
asyncio.run(main())
