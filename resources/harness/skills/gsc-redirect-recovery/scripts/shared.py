"""What the scripts share: requests that end in time, tables, and an end when nobody waits for them any more."""

import csv
import http.client
import os
import ssl
import sys
import threading
import time
import traceback
import urllib.error
import urllib.parse
import urllib.request
import zlib

USER_AGENT = "Mozilla/5.0 (compatible; PlenaraSiteCheck/1.0)"
MAX_BODY_BYTES = 5 * 1024 * 1024
SAFE_IN_ADDRESS = "%/:=&?~#+!$,;'@()*[]"


class Problem(Exception):
    """What the user has to know, in one sentence."""


def run(main):
    """Runs a script to its end. Requests that are still open don't hold it up."""
    _end_with_parent()
    csv.field_size_limit(2**31 - 1)
    code = 0
    try:
        main()
    except Problem as problem:
        print(problem, file=sys.stderr)
        code = 1
    except Exception as error:  # pylint: disable=broad-except
        if os.environ.get("PLENARA_DEBUG"):
            traceback.print_exc()
        print("The script failed: %s" % " ".join(str(error).split()), file=sys.stderr)
        code = 1
    sys.stdout.flush()
    sys.stderr.flush()
    os._exit(code)


def _end_with_parent():
    parent = os.getppid()

    def watch():
        while os.getppid() == parent:
            time.sleep(1)
        os._exit(1)

    threading.Thread(target=watch, daemon=True).start()


class Answer:
    """What an address answered. Status 0 stands for no answer."""

    def __init__(self, status=0, url="", headers=None, body=b"", error=""):
        self.status = status
        self.url = url
        self.headers = headers or {}
        self.body = body
        self.error = error

    def text(self):
        kind = self.headers.get("content-type", "")
        charset = kind.partition("charset=")[2].split(";")[0].strip("\"' ") or "utf-8"
        try:
            return self.body.decode(charset, "replace")
        except LookupError:
            return self.body.decode("utf-8", "replace")


class _Redirects(urllib.request.HTTPRedirectHandler):
    def redirect_request(self, req, fp, code, msg, headers, newurl):
        return super().redirect_request(req, fp, 307 if code == 308 else code, msg, headers, newurl)

    http_error_308 = urllib.request.HTTPRedirectHandler.http_error_302


def _make_opener():
    context = ssl.create_default_context()
    certificates = os.environ.get("PLENARA_CA_FILE")
    if certificates and os.path.exists(certificates):
        context.load_verify_locations(certificates)
    opener = urllib.request.OpenerDirector()
    for handler in (
        urllib.request.ProxyHandler(),
        urllib.request.UnknownHandler(),
        urllib.request.HTTPHandler(),
        urllib.request.HTTPSHandler(context=context),
        urllib.request.HTTPDefaultErrorHandler(),
        urllib.request.HTTPErrorProcessor(),
        _Redirects(),
    ):
        opener.add_handler(handler)
    return opener


_opener = None


def ascii_address(url):
    """As it goes over the line: names and paths can hold any letter."""
    parts = urllib.parse.urlsplit(url)
    host = parts.hostname or ""
    try:
        host = host.encode("ascii").decode()
    except UnicodeEncodeError:
        host = host.encode("idna").decode()
    if ":" in host:
        host = "[%s]" % host
    if parts.port:
        host = "%s:%d" % (host, parts.port)
    path = urllib.parse.quote(parts.path, safe=SAFE_IN_ADDRESS)
    query = urllib.parse.quote(parts.query, safe=SAFE_IN_ADDRESS)
    return urllib.parse.urlunsplit((parts.scheme, host, path or "/", query, ""))


def _ask(url, seconds, most_bytes):
    request = urllib.request.Request(
        ascii_address(url), headers={"User-Agent": USER_AGENT, "Accept": "*/*", "Accept-Encoding": "gzip"}
    )
    try:
        response = _opener.open(request, timeout=seconds)
    except urllib.error.HTTPError as error:
        response = error
    with response:
        headers = {name.lower(): value for name, value in response.headers.items()}
        body = _unpacked(response.read(most_bytes), most_bytes) if most_bytes else b""
        return Answer(response.getcode(), response.geturl(), headers, body)


def _unpacked(body, most_bytes):
    """Sitemaps also lie packed on the server, and then no header says so."""
    if body[:2] != b"\x1f\x8b":
        return body
    try:
        return zlib.decompressobj(31).decompress(body, most_bytes)
    except zlib.error:
        return b""


def fetch(url, seconds, most_bytes=MAX_BODY_BYTES):
    """Asks for an address. It takes no longer than that: the time limit of a socket holds for each read alone."""
    global _opener
    if not url.lower().startswith(("http://", "https://")):
        return Answer(error="not a web address")
    if _opener is None:
        _opener = _make_opener()
    result = []

    def ask():
        try:
            result.append(_ask(url, seconds, most_bytes))
        except (OSError, ValueError, http.client.HTTPException) as error:
            result.append(Answer(error=str(error)))

    thread = threading.Thread(target=ask, daemon=True)
    thread.start()
    thread.join(seconds)
    return result[0] if result else Answer(error="no answer in time")


def read_rows(path):
    with open(path, encoding="utf-8-sig", newline="") as file:
        return list(csv.DictReader(file, restval=""))


def write_rows(path, columns, rows):
    """The file is whole at any moment, since it is also read after the script was stopped."""
    part = path + ".part"
    with open(part, "w", encoding="utf-8", newline="") as file:
        writer = csv.writer(file, lineterminator="\n")
        writer.writerow(columns)
        for row in rows:
            writer.writerow([row.get(column, "") for column in columns])
    os.replace(part, path)


def read_lines(path):
    with open(path, encoding="utf-8") as file:
        return [line.strip() for line in file if line.strip()]


def plural(count, one, many=None):
    return "%s %s" % (format(count, ","), one if count == 1 else many or one + "s")
