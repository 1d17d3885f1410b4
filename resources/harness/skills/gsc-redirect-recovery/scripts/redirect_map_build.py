"""Finds a destination for dead addresses among the pages that the site has now."""

import argparse
import collections
import re
import urllib.parse

import shared

COLUMNS = ["id", "source", "matching", "destination", "type", "category", "status", "ignore"]
SITEMAP_LIMIT = 30
MOST_SITEMAPS = 500
MOST_PAGES = 200000
LOCATION = re.compile(r"<loc>\s*(?:<!\[CDATA\[)?\s*([^<\]\s]+)", re.I)
IGNORED = {"p", "c", "product", "products", "category", "shop", "learn", "the", "a", "an", "and", "for", "of", "html", "php"}
# Names that say nothing of the page: each product has its reviews, each company its contact.
SHARED_NAMES = set(
    "about archive comments company contact default description detail details faq feed gallery help home images index "
    "info information main more news our overview page photos print questions review reviews search specification "
    "specifications specs summary support us view".split()
)
ENDING = re.compile(r"\.(?:html?|php\d?|aspx?|jsp|cfm)$")
# Under so many folders a name is no page's own.
FOLDERS_OF_A_SHARED_NAME = 3
LIKELY = 0.34
# A word that stands in more pages tells too little to look them all through.
MOST_PAGES_OF_A_WORD = 2000


def path_of(address):
    parts = urllib.parse.urlsplit(address.strip())
    return urllib.parse.unquote(parts.path).rstrip("/") or "/"


def with_query(address):
    """A rule for "/?p=12" says nothing of "/?p=13"."""
    query = urllib.parse.urlsplit(address.strip()).query
    return path_of(address) + ("?" + urllib.parse.unquote(query) if query else "")


def words_of(path):
    found = re.findall(r"[^\W_]+", path.lower())
    return {word for word in found if word not in IGNORED and not word.isdigit()}


def own_name(path):
    """The folder of a page, the words of its own name, and the numbers that they end with."""
    segments = [ENDING.sub("", segment) for segment in path.lower().split("/") if segment]
    if segments and segments[-1] == "index":
        segments.pop()
    numbers = set()
    while segments and segments[-1].isdigit():
        numbers.add(segments.pop())
    if not segments:
        return "", frozenset(), numbers
    words = re.findall(r"[^\W_]+", segments.pop())
    while words and words[-1].isdigit():
        numbers.add(words.pop())
    own = frozenset(words)
    return "/".join(segments), frozenset() if own <= SHARED_NAMES else own, numbers


def live_pages(site):
    robots = shared.fetch(urllib.parse.urljoin(site, "/robots.txt"), SITEMAP_LIMIT)
    named = re.findall(r"^\s*sitemap:\s*(\S+)", robots.text(), re.I | re.M) if robots.status == 200 else []
    waiting = collections.deque(
        [urllib.parse.urljoin(site, name) for name in named]
        or [urllib.parse.urljoin(site, name) for name in ("/sitemap_index.xml", "/sitemap.xml")]
    )
    seen = set(waiting)
    pages = {}
    read = 0
    while waiting and read < MOST_SITEMAPS and len(pages) < MOST_PAGES:
        answer = shared.fetch(waiting.popleft(), SITEMAP_LIMIT, 50 * 1024 * 1024)
        if answer.status != 200:
            continue
        read += 1
        text = answer.text()
        places = [place.replace("&amp;", "&") for place in LOCATION.findall(text)]
        if re.search(r"<(?:\w+:)?sitemapindex", text[:2000], re.I):
            waiting.extend(place for place in places if place not in seen)
            seen.update(places)
        else:
            pages.update((path_of(place), place) for place in places)
    if not pages:
        raise shared.Problem("No sitemap was found on %s, so there are no pages to match." % site)
    return pages


class Matcher:
    def __init__(self, pages, dead):
        self.pages = pages
        self.words = {path: words_of(path) for path in pages}
        self.by_word = collections.defaultdict(list)
        self.by_name = collections.defaultdict(list)
        for path, words in self.words.items():
            for word in words:
                self.by_word[word].append(path)
            _, name, numbers = own_name(path)
            self.by_name[name].append((path, numbers))
        self.folders = collections.defaultdict(set)
        for address in dead:
            folder, name, _ = own_name(path_of(address))
            self.folders[name].add(folder)

    def find(self, dead):
        """A page, how it was found, and whether nobody has to look."""
        path = path_of(dead)
        if path == "/" and with_query(dead) != path:
            return "", "nothing but a number to go by", False
        if path in self.pages:
            return path, "is in the sitemap, so it may be live again", False
        _, name, numbers = own_name(path)
        if name and len(self.folders[name]) < FOLDERS_OF_A_SHARED_NAME:
            same = [page for page, needed in self.by_name.get(name, []) if needed <= numbers]
            if len(same) == 1:
                return same[0], "same name", True
            if same:
                return same[0], "several pages have this name", False
        return self.closest(words_of(path))

    def closest(self, words):
        if not words:
            return "", "nothing but a number to go by", False
        known = [word for word in words if 0 < len(self.by_word.get(word, ())) <= MOST_PAGES_OF_A_WORD]
        shared_words = collections.Counter(page for word in known for page in self.by_word[word])
        scores = sorted(
            ((2 * count / (len(words) + len(self.words[page])), page) for page, count in shared_words.items()),
            key=lambda found: (-found[0], found[1]),
        )[:2]
        if not scores or scores[0][0] < LIKELY:
            return "", "no page has a similar name", False
        best, page = scores[0]
        if len(scores) > 1 and scores[1][0] == best:
            return page, "several pages are as similar", False
        return page, "not quite the same name", False


def main():
    parser = argparse.ArgumentParser()
    for name in ("--dead", "--redirects", "--site", "--out"):
        parser.add_argument(name, required=True)
    options = parser.parse_args()
    covered = {with_query(rule["source"]) for rule in shared.read_rows(options.redirects)}
    dead = [url for url in shared.read_lines(options.dead) if not covered & {path_of(url), with_query(url)}]
    pages = live_pages(options.site)
    print("%s in the sitemap" % shared.plural(len(pages), "page"), flush=True)
    matcher = Matcher(pages, dead)
    ready, review = [], []
    for url in dead:
        page, reason, is_certain = matcher.find(url)
        destination = pages.get(page, "")
        if is_certain:
            ready.append(
                {
                    "source": url,
                    "matching": "exact",
                    "destination": destination,
                    "type": "301",
                    "category": reason,
                    "status": "active",
                }
            )
        else:
            review.append({"source": url, "candidate_destination": destination, "reason": reason})
    shared.write_rows(options.out + "-IMPORT.csv", COLUMNS, ready)
    shared.write_rows(options.out + "-REVIEW.csv", ["source", "candidate_destination", "reason"], review)
    print("%d matched, %d for review" % (len(ready), len(review)))


shared.run(main)
