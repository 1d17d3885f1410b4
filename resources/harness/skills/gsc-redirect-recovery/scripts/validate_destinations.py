"""Opens each destination of a redirect map once, and lists those that are dead."""

import argparse
import json
import os
import queue
import threading
import time
import urllib.parse

import shared

FIRST_LIMIT = 15
RETRY_LIMITS = (20, 30)
RETRY_PAUSE = 2
MOST_RETRY_AFTER = 30
KEPT_SECONDS = 24 * 60 * 60
WRITE_EVERY = 1
TELL_EVERY = 50
SHOWN_SOURCES = 3
BUSY = (429, 503)


def read_resumed(path):
    """What an earlier run has found out, unless it is so old that the site may have been repaired."""
    known = {}
    if os.path.exists(path):
        with open(path, encoding="utf-8", errors="replace") as file:
            for line in file:
                try:
                    entry = json.loads(line)
                    if time.time() - entry["t"] < KEPT_SECONDS:
                        known[entry["u"]] = entry["s"]
                except (ValueError, KeyError, TypeError):
                    continue
    return known


class Check:
    def __init__(self, options):
        self.out = options.out
        self.resume = options.resume
        self.workers = max(1, options.workers)
        self.sources = {}
        for rule in shared.read_rows(options.redirects):
            destination = rule["destination"].strip()
            if destination:
                url = urllib.parse.urljoin(options.site, destination) if options.site else destination
                self.sources.setdefault(url, []).append(rule["source"])
        self.statuses = {url: status for url, status in read_resumed(self.resume).items() if url in self.sources}
        self.lock = threading.Lock()
        self.has_news = False

    def note(self, url, status):
        with self.lock:
            self.statuses[url] = status
            with open(self.resume, "a", encoding="utf-8") as file:
                file.write(json.dumps({"u": url, "s": status, "t": int(time.time())}) + "\n")
            self.has_news = True

    def keep_writing(self):
        """The file is read even when this script was stopped in the middle."""
        while True:
            time.sleep(WRITE_EVERY)
            with self.lock:
                if self.has_news:
                    self.write()

    def broken(self):
        found = [url for url, status in self.statuses.items() if not 200 <= status < 300]
        return sorted(found, key=lambda url: (-len(self.sources[url]), url))

    def write(self, left_out=()):
        rows = [
            {
                "status": self.statuses[url] or "no answer",
                "broken_destination": url,
                "num_sources": len(self.sources[url]),
                "example_sources": ", ".join(self.sources[url][:SHOWN_SOURCES]),
            }
            for url in self.broken()
            if url not in left_out
        ]
        shared.write_rows(self.out, ["status", "broken_destination", "num_sources", "example_sources"], rows)
        self.has_news = False
        return len(rows)

    def first_pass(self):
        """Gives those that have to be asked again, and why."""
        waiting = queue.Queue()
        urls = [url for url in self.sources if url not in self.statuses]
        for url in urls:
            waiting.put(url)
        silent = {}
        done = [0]

        def work():
            while True:
                try:
                    url = waiting.get_nowait()
                except queue.Empty:
                    return
                answer = shared.fetch(url, FIRST_LIMIT, 0)
                if answer.status == 0 or answer.status in BUSY:
                    with self.lock:
                        silent[url] = answer
                else:
                    self.note(url, answer.status)
                with self.lock:
                    done[0] += 1
                    if done[0] % TELL_EVERY == 0:
                        print("%d of %d checked" % (done[0], len(urls)), flush=True)

        threads = [threading.Thread(target=work, daemon=True) for _ in range(self.workers)]
        for thread in threads:
            thread.start()
        for thread in threads:
            thread.join()
        if urls and not self.statuses and all(answer.status == 0 for answer in silent.values()):
            raise shared.Problem(
                "Not one page answered. Check this computer's connection to the internet, and the site URL."
            )
        live = len(self.statuses) - len(self.broken())
        print("first pass: %d ok, %d status-0" % (live, len(silent)), flush=True)
        return silent

    def second_pass(self, silent):
        for url, answer in silent.items():
            status = answer.status
            for seconds in RETRY_LIMITS:
                time.sleep(min(MOST_RETRY_AFTER, _seconds(answer.headers.get("retry-after"), RETRY_PAUSE)))
                answer = shared.fetch(url, seconds, 0)
                status = answer.status
                if status and status not in BUSY:
                    break
            self.note(url, status)

    def shut_out(self):
        """Hosts that refuse any script, so that what they answer says nothing about their pages."""
        refused = {}
        for url, status in self.statuses.items():
            if status in (401, 403):
                refused.setdefault("%s://%s/" % urllib.parse.urlsplit(url)[:2], []).append(url)
        return {
            home: urls for home, urls in refused.items() if shared.fetch(home, FIRST_LIMIT, 0).status in (401, 403)
        }


def _seconds(text, default):
    return int(text) if text and text.isdigit() else default


def main():
    parser = argparse.ArgumentParser()
    for name in ("--redirects", "--out", "--resume"):
        parser.add_argument(name, required=True)
    parser.add_argument("--workers", type=int, default=6)
    parser.add_argument("--site", default="")
    check = Check(parser.parse_args())
    if not check.sources:
        raise shared.Problem("This map has no destination to check.")
    if check.statuses:
        print("%s known from the last run" % shared.plural(len(check.statuses), "destination"), flush=True)
    check.write()
    threading.Thread(target=check.keep_writing, daemon=True).start()
    check.second_pass(check.first_pass())

    shut_out = check.shut_out()
    left_out = {url for urls in shut_out.values() for url in urls}
    if len(left_out) == len(check.sources):
        host = urllib.parse.urlsplit(next(iter(shut_out))).netloc
        raise shared.Problem("%s refuses automatic requests, even for its home page. Nothing could be checked." % host)
    with check.lock:
        broken = check.write(left_out)
    if os.path.exists(check.resume):
        os.remove(check.resume)
    checked = shared.plural(len(check.sources) - len(left_out), "destination")
    print("\n%s checked, %d not answering 200." % (checked, broken))
    for home, urls in shut_out.items():
        host = urllib.parse.urlsplit(home).netloc
        print("%s could not be checked: %s refuses automatic requests." % (shared.plural(len(urls), "page"), host))


shared.run(main)
