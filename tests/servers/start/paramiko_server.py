"""paramiko_server.py PORT FOLDER HOST-KEY USER PASSWORD LISTING: see paramiko."""
import os
import socket
import sys
import threading
import time

import paramiko
from paramiko import SFTPAttributes

PORT, FOLDER, HOST_KEY, USER, PASSWORD, LISTING = sys.argv[1:]


class Entry(SFTPAttributes):
    def asbytes(self):
        if LISTING == "iso":
            date = time.strftime("%Y-%m-%d %H:%M", time.localtime(self.st_mtime))
            text = f"{str(self)[:10]} 1 owner group {self.st_size} {date} {self.filename}"
            return text.encode()
        return self.filename.encode() if LISTING == "names" else super().asbytes()


def answer(call):
    """`call`, with an errno as the SFTP code for it."""

    def answered(*arguments):
        try:
            result = call(*arguments)
        except OSError as error:
            return paramiko.SFTPServer.convert_errno(error.errno)
        return paramiko.SFTP_OK if result is None else result

    return answered


class Handle(paramiko.SFTPHandle):
    def stat(self):
        return SFTPAttributes.from_stat(os.fstat(self.readfile.fileno()))


class Files(paramiko.SFTPServerInterface):
    def place(self, path):
        return FOLDER + self.canonicalize(path)

    @answer
    def list_folder(self, path):
        folder = self.place(path)
        return [Entry.from_stat(os.lstat(f"{folder}/{name}"), name) for name in os.listdir(folder)]

    @answer
    def stat(self, path):
        return SFTPAttributes.from_stat(os.stat(self.place(path)))

    @answer
    def lstat(self, path):
        return SFTPAttributes.from_stat(os.lstat(self.place(path)))

    @answer
    def open(self, path, flags, attr):
        writes = flags & (os.O_WRONLY | os.O_RDWR)
        handle = Handle(flags)
        handle.filename = self.place(path)
        file = os.fdopen(os.open(handle.filename, flags, 0o644), "wb" if writes else "rb")
        handle.readfile = handle.writefile = file
        return handle

    @answer
    def remove(self, path):
        os.remove(self.place(path))

    @answer
    def rename(self, path, target):
        os.rename(self.place(path), self.place(target))

    @answer
    def mkdir(self, path, attr):
        os.mkdir(self.place(path))

    @answer
    def rmdir(self, path):
        os.rmdir(self.place(path))


class Account(paramiko.ServerInterface):
    def check_auth_password(self, user, password):
        known = (user, password) == (USER, PASSWORD)
        return paramiko.AUTH_SUCCESSFUL if known else paramiko.AUTH_FAILED

    def check_channel_request(self, kind, number):
        return paramiko.OPEN_SUCCEEDED


def serve(connection):
    transport = paramiko.Transport(connection)
    transport.add_server_key(paramiko.Ed25519Key(filename=HOST_KEY))
    transport.set_subsystem_handler("sftp", paramiko.SFTPServer, Files)
    try:
        transport.start_server(server=Account())
    except (EOFError, paramiko.SSHException):
        pass  # It only asked whether somebody listens.


listener = socket.create_server(("127.0.0.1", int(PORT)))
while True:
    threading.Thread(target=serve, args=(listener.accept()[0],), daemon=True).start()
