"""b2.py PORT: Backblaze B2's native API, answered by the simulator in the maker's own package.

Only what lies between HTTP and the simulator is ours, and what the documentation describes and the
simulator lacks: delimiters, keys for several buckets, unverified checksums and the rules for names.
The account begins with the empty buckets "box" and "other". Links lead to the host that was asked.

POST /test/reset              a new account: {keyId, key}
POST /test/key {buckets, prefix}   a key that is limited to these: {keyId, key}
POST /test/put?name=NAME      a new version of a file of "box", by whatever name
POST /test/discard?name=NAME  deletes all versions of that file
POST /test/part_size?bytes=N  what later authorisations recommend
POST /test/expire             ends all tokens
GET  /test/versions           all of "box": [{name, action, content}], the oldest first
"""
import base64
import io
import itertools
import json
import sys
import time
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer
from urllib.parse import parse_qs, unquote, urlsplit

from b2sdk import exception, raw_simulator
from b2sdk.raw_api import ALL_CAPABILITIES, B2RawHTTPApi
from b2sdk.utils import b2_url_decode, hex_sha1_of_bytes

MOST_FILES = 10**8
UNVERIFIED = "do_not_verify"
NO_FILE = {
    "fileId": None,
    "action": "folder",
    "contentLength": 0,
    "contentSha1": None,
    "uploadTimestamp": 0,
}


class Refusal(Exception):
    def __init__(self, status, code):
        self.status, self.code = status, code


class Bucket(raw_simulator.BucketSimulator):
    FIRST_FILE_NUMBER = 10**9 - 1
    FIRST_FILE_ID = str(FIRST_FILE_NUMBER)

    def __init__(self, *args, **kwargs):
        super().__init__(*args, **kwargs)
        self.upload_url_counter = itertools.count()
        self.upload_timestamp_counter = iter(lambda: int(time.time() * 1000), None)


class Simulator(raw_simulator.RawSimulator):
    BUCKET_SIMULATOR_CLASS = Bucket

    def _assert_account_auth(
        self, api_url, account_auth_token, account_id, capability, bucket_id=None, file_name=None
    ):
        key = self.auth_token_to_key.get(account_auth_token)
        if key is None:
            raise Refusal(401, "bad_auth_token")
        buckets = getattr(key, "buckets", None)
        if buckets and (bucket_id or capability in ("listBuckets", "writeBuckets")):
            if bucket_id not in buckets:
                raise Refusal(401, "unauthorized")
        super()._assert_account_auth(
            api_url, account_auth_token, account_id, capability, bucket_id, file_name
        )


class Account:
    def __init__(self):
        self.b2 = Simulator()
        self.part_size = 5_000_000
        self.key_id, self.key = self.b2.create_account()
        token = self.token()
        for name in ("box", "other"):
            self.b2.create_bucket(self.b2.API_URL, token, self.key_id, name, "allPrivate")

    def token(self):
        return self.b2.authorize_account("", self.key_id, self.key)["authorizationToken"]

    def box(self):
        return self.b2.bucket_name_to_bucket["box"]

    def make_key(self, buckets, prefix):
        api, token, rights = self.b2.API_URL, self.token(), ALL_CAPABILITIES
        made = self.b2.create_key(api, token, self.key_id, rights, "limited", None, None, prefix)
        key = self.b2.key_id_to_key[made["applicationKeyId"]]
        key.buckets = [self.b2.bucket_name_to_bucket[name].bucket_id for name in buckets]
        return {"keyId": made["applicationKeyId"], "key": made["applicationKey"]}


def fold(files, prefix, delimiter):
    """One entry for all files of a folder, as the documentation describes a delimiter."""
    folder = None
    for file in files:
        end = file["fileName"].find(delimiter, len(prefix)) if delimiter else -1
        if end < 0:
            yield file
        elif file["fileName"][: end + 1] != folder:
            folder = file["fileName"][: end + 1]
            yield {**NO_FILE, "fileName": folder}


class Handler(BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"
    wbufsize = -1
    disable_nagle_algorithm = True
    account = Account()

    def log_message(self, *_):
        pass

    def do_GET(self):
        self.handle_request()

    do_POST = do_HEAD = do_GET

    def handle_request(self):
        url = urlsplit(self.path)
        self.body = self.rfile.read(int(self.headers.get("Content-Length") or 0))
        self.query = {name: values[0] for name, values in parse_qs(url.query).items()}
        self.token = self.headers.get("Authorization")
        self.origin = "http://" + self.headers["Host"]
        try:
            status, headers, content = self.answer(url.path.strip("/").split("/"))
        except Refusal as error:
            status, headers, content = self.refuse(error.status, error.code)
        except exception.InvalidAuthToken as error:
            code = "expired_auth_token" if "expired" in error.code else error.code
            status, headers, content = self.refuse(401, code)
        except exception.Unauthorized:
            status, headers, content = self.refuse(401, "unauthorized")
        except exception.NonExistentBucket:
            status, headers, content = self.refuse(400, "bad_bucket_id")
        except exception.DuplicateBucketName:
            status, headers, content = self.refuse(400, "duplicate_bucket_name")
        except (AssertionError, KeyError, TypeError, ValueError, exception.B2Error) as error:
            print(self.path, self.body[:1000], repr(error), file=sys.stderr, flush=True)
            status, headers, content = self.refuse(400, "bad_request")
        self.send_response(status)
        for name, value in headers.items():
            self.send_header(name, str(value))
        self.send_header("Content-Length", str(len(content)))
        self.end_headers()
        if self.command != "HEAD":
            self.wfile.write(content)

    def refuse(self, status, code):
        return self.json({"status": status, "code": code, "message": code}, status)

    def json(self, value, status=200):
        text = json.dumps(value, default=list)  # The simulator has sets.
        return status, {"Content-Type": "application/json"}, text.encode()

    def answer(self, path):
        if path[0] == "test":
            return self.json(getattr(self, "test_" + path[1])())
        if path[0] == "file":
            return self.download_named(path[1], unquote("/".join(path[2:])))
        self.version, call = path[1], path[2]
        if call in ("b2_upload_file", "b2_upload_part"):
            address = "https://upload.example.com/" + "/".join(path[3:])
            return self.json(getattr(self, call)(address))
        result = getattr(self, call)(**self.query, **(json.loads(self.body) if self.body else {}))
        return result if isinstance(result, tuple) else self.json(result)

    def __getattr__(self, name):
        """Any other call takes the simulator's arguments, spelt in the way of the API."""
        if not name.startswith("b2_"):
            raise AttributeError(name)

        def call(**arguments):
            plain = {
                "".join("_" + c.lower() if c.isupper() else c for c in key): value
                for key, value in arguments.items()
            }
            return self.ask(name[3:], **plain)

        return call

    def ask(self, function, *arguments, **named):
        b2 = self.account.b2
        return getattr(b2, function)(b2.API_URL, self.token, *arguments, **named)

    # ---- The API, where it isn't the simulator's own function ----

    def b2_authorize_account(self):
        text = (self.token or "").partition(" ")[2]
        key_id, _, key = base64.b64decode(text).decode().partition(":")
        given = self.account.b2.authorize_account("", key_id, key)
        storage = {
            "apiUrl": self.origin,
            "downloadUrl": self.origin.replace("127.0.0.1", "localhost"),
            "s3ApiUrl": given["s3ApiUrl"],
            "recommendedPartSize": self.account.part_size,
            "absoluteMinimumPartSize": self.account.part_size,
            "minimumPartSize": self.account.part_size,
        }
        allowed, known = given["allowed"], self.account.b2.bucket_id_to_bucket
        buckets = getattr(self.account.b2.key_id_to_key[key_id], "buckets", None)
        if self.version >= "v4":
            del allowed["bucketId"], allowed["bucketName"]
            allowed["buckets"] = buckets and [
                {"id": id, "name": known[id].bucket_name if id in known else None} for id in buckets
            ]
        elif buckets:
            if len(buckets) > 1:
                raise Refusal(401, "unauthorized")
            allowed["bucketId"], allowed["bucketName"] = buckets[0], known[buckets[0]].bucket_name
        answer = {key: given[key] for key in ("accountId", "authorizationToken")}
        if self.version >= "v3":
            return {**answer, "apiInfo": {"storageApi": {**storage, "allowed": allowed}}}
        return {**answer, **storage, "allowed": allowed}

    def b2_list_buckets(self, accountId, bucketTypes=None, bucketId=None, bucketName=None):
        return self.ask("list_buckets", accountId, bucketId, bucketName)

    def b2_delete_bucket(self, accountId, bucketId):
        if self.account.b2._get_bucket_by_id(bucketId).file_id_to_file:
            raise Refusal(400, "cannot_delete_non_empty_bucket")
        return self.ask("delete_bucket", accountId, bucketId)

    def b2_list_file_names(
        self, bucketId, startFileName=None, maxFileCount=100, prefix="", delimiter=None
    ):
        listed = self.ask("list_file_names", bucketId, startFileName or prefix, MOST_FILES, prefix)
        files = list(itertools.islice(fold(listed["files"], prefix, delimiter), maxFileCount + 1))
        more = files[maxFileCount]["fileName"] if len(files) > maxFileCount else None
        shown = [self.describe(file) for file in files[:maxFileCount]]
        return {"files": shown, "nextFileName": more}

    def b2_list_file_versions(
        self,
        bucketId,
        startFileName=None,
        startFileId=None,
        maxFileCount=100,
        prefix="",
        delimiter=None,
    ):
        start = startFileName or prefix
        listed = self.ask("list_file_versions", bucketId, start, startFileId, maxFileCount, prefix)
        files = fold(listed["files"], prefix, delimiter)
        return {**listed, "files": [self.describe(file) for file in files]}

    def b2_get_file_info(self, fileId):
        file = self.find(fileId, Refusal(404, "not_found"))
        return self.describe(file.as_upload_result(self.token))

    def b2_delete_file_version(self, fileId, fileName):
        if self.find(fileId, Refusal(400, "file_not_present")).name != fileName:
            raise Refusal(400, "file_not_present")
        return self.ask("delete_file_version", fileId, fileName)

    def b2_start_large_file(self, bucketId, fileName, contentType, fileInfo=None):
        self.check_name(fileName)
        return self.ask("start_large_file", bucketId, fileName, contentType, fileInfo or {})

    def b2_get_upload_url(self, bucketId):
        return self.upload_address("b2_upload_file", self.ask("get_upload_url", bucketId))

    def b2_get_upload_part_url(self, fileId):
        return self.upload_address("b2_upload_part", self.ask("get_upload_part_url", fileId))

    def upload_address(self, call, address):
        path = urlsplit(address["uploadUrl"]).path
        return {**address, "uploadUrl": f"{self.origin}/b2api/{self.version}/{call}{path}"}

    def b2_upload_file(self, url):
        name = b2_url_decode(self.headers["X-Bz-File-Name"])
        self.check_name(name)
        checksum, is_unverified = self.checksum()
        return self.describe(
            self.store(url, name, self.headers["Content-Type"], checksum), is_unverified
        )

    def b2_upload_part(self, url):
        checksum, is_unverified = self.checksum()
        number, content = int(self.headers["X-Bz-Part-Number"]), io.BytesIO(self.body)
        part = self.account.b2.upload_part(
            url, self.token, number, len(self.body), checksum, content
        )
        return self.describe(part, is_unverified)

    def b2_download_file_by_id(self, fileId):
        return self.download(self.find(fileId, Refusal(404, "not_found")))

    # ---- What these have in common ----

    def find(self, file_id, refusal):
        bucket = self.account.b2.bucket_id_to_bucket.get(
            self.account.b2.file_id_to_bucket_id.get(file_id)
        )
        if bucket is None or file_id not in bucket.file_id_to_file:
            raise refusal
        file = bucket.file_id_to_file[file_id]
        self.ask(
            "_assert_account_auth", bucket.account_id, "readFiles", bucket.bucket_id, file.name
        )
        return file

    def store(self, url, name, kind, checksum):
        content = io.BytesIO(self.body)
        return self.account.b2.upload_file(
            url, self.token, name, len(self.body), kind, checksum, {}, content
        )

    def check_name(self, name):
        try:
            B2RawHTTPApi(None).check_b2_filename(name)
        except exception.UnusableFileName:
            raise Refusal(400, "bad_request")
        # An upload's own token ends in the account's.
        key = self.account.b2.auth_token_to_key[self.token.split("/")[-1]]
        if not name.startswith(key.name_prefix_or_none or ""):
            raise Refusal(401, "unauthorized")

    def checksum(self):
        given = self.headers["X-Bz-Content-Sha1"]
        return (hex_sha1_of_bytes(self.body), True) if given == UNVERIFIED else (given, False)

    def describe(self, file, is_unverified=False):
        if is_unverified:
            file = {**file, "contentSha1": "unverified:" + file["contentSha1"]}
        return {**file, "size": file["contentLength"]} if self.version == "v1" else file

    def download_named(self, bucket_name, name):
        bucket = self.account.b2._get_bucket_by_name(bucket_name)
        listed = bucket.list_file_names(self.token, name, 1, name)["files"]
        if not listed or listed[0]["fileName"] != name:
            raise Refusal(404, "not_found")
        return self.download(self.find(listed[0]["fileId"], Refusal(404, "not_found")))

    def download(self, file):
        headers, content = dict(file.as_download_headers(self.token)), file.data_bytes
        del headers["content-length"]
        asked = self.headers.get("Range")
        if not asked:
            return 200, headers, content
        first, _, last = asked.partition("=")[2].partition("-")
        first, last = int(first), min(int(last or len(content)), len(content) - 1)
        if first > last:
            raise Refusal(416, "range_not_satisfiable")
        headers["Content-Range"] = f"bytes {first}-{last}/{len(content)}"
        return 206, headers, content[first : last + 1]

    # ---- For tests ----

    def test_reset(self):
        Handler.account = Account()
        return {"keyId": self.account.key_id, "key": self.account.key}

    def test_key(self):
        return self.account.make_key(**json.loads(self.body))

    def test_put(self):
        self.token = self.account.token()
        address = self.ask("get_upload_url", self.account.box().bucket_id)
        self.token = address["authorizationToken"]
        checksum = hex_sha1_of_bytes(self.body)
        return self.store(address["uploadUrl"], self.query["name"], "text/plain", checksum)

    def test_discard(self):
        box = self.account.box()
        for file in [one for one in box.file_id_to_file.values() if one.name == self.query["name"]]:
            box.delete_file_version(file.file_id, file.name)

    def test_part_size(self):
        self.account.part_size = int(self.query["bytes"])

    def test_expire(self):
        self.account.b2.expired_auth_tokens.update(self.account.b2.auth_token_to_key)

    def test_versions(self):
        files = self.account.box().file_name_and_id_to_file
        by_age = sorted(files.items(), key=lambda entry: (entry[0][0], -int(entry[0][1])))
        return [
            {
                "name": file.name,
                "action": file.action,
                "content": base64.b64encode(file.data_bytes or b"").decode(),
            }
            for _, file in by_age
        ]


ThreadingHTTPServer(("127.0.0.1", int(sys.argv[1])), Handler).serve_forever()
