"""Looks up the names that numbered pages once had in the Internet Archive."""

import argparse
import json
import os
import re
import time
import urllib.parse

import shared

INDEX = os.environ.get("PLENARA_ARCHIVE_INDEX_URL") or "https://web.archive.org"
LIMIT = 120
PAUSES = (0, 5, 20, 60)
# Who says nothing for minutes is not asked a third time.
MOST_SILENCES = 2
MOST_ADDRESSES = 100000
MOST_BYTES = 32 * 1024 * 1024
NAMED_PAGE = re.compile(r"^/([^/]+)/([^/]+)/(\d{1,7})/?$")


def archived(domain, section):
    query = urllib.parse.urlencode(
        {
            "url": "%s/%s/" % (domain, section),
            "matchType": "prefix",
            "fl": "original",
            "collapse": "urlkey",
            "limit": MOST_ADDRESSES,
        }
    )
    silences = 0
    for pause in PAUSES:
        time.sleep(pause)
        answer = shared.fetch("%s/cdx/search/cdx?%s" % (INDEX.rstrip("/"), query), LIMIT, MOST_BYTES)
        if answer.status == 200:
            return answer.text().splitlines()
        silences += answer.status == 0
        if silences == MOST_SILENCES or (answer.status and answer.status < 500 and answer.status != 429):
            break
    reason = "it answered %d" % answer.status if answer.status else "it did not answer"
    raise shared.Problem("The archive could not be asked: %s" % reason)


def main():
    parser = argparse.ArgumentParser()
    for name in ("--domain", "--sections", "--out"):
        parser.add_argument(name, required=True)
    options = parser.parse_args()
    names = {}
    for section in [part.strip().strip("/") for part in options.sections.split(",")]:
        if not section:
            continue
        addresses = archived(options.domain, section)
        for address in addresses:
            found = NAMED_PAGE.match(urllib.parse.unquote(urllib.parse.urlsplit(address).path))
            if found and not found.group(2).isdigit():
                names.setdefault(found.group(3), {})[found.group(1)] = found.group(2)
        print("/%s/: %s archived" % (section, shared.plural(len(addresses), "address", "addresses")), flush=True)
    # Two sections may number their pages apart, and then nobody knows which page is meant.
    clear = {
        number: next(iter(by_section.items()))
        for number, by_section in names.items()
        if len(set(by_section.values())) == 1
    }
    with open(options.out, "w", encoding="utf-8") as file:
        json.dump(clear, file)
    print("%s recovered" % shared.plural(len(clear), "name"))


shared.run(main)
