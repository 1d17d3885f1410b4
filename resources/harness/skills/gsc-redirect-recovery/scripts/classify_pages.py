"""Tells pages that need new text from pages that only need indexing."""

import argparse
import collections
import html.parser
import re
import threading

import shared

PAGE_LIMIT = 10
MOST_BYTES = 2 * 1024 * 1024
COLUMNS = ["url", "track", "reason", "desc_words", "voice", "boiler", "meta_bug", "title"]
SKIPPED = {"script", "style", "noscript", "template", "svg", "nav", "header", "footer", "aside"}
# Some shops have the whole page in one form.
SKIPPED |= {"label", "legend", "button", "textarea", "select", "datalist"}
VOID = {"area", "base", "br", "col", "embed", "hr", "img", "input", "link", "meta", "source", "track", "wbr"}
DESCRIPTION = re.compile(r"description|tab-desc", re.I)
# Guides and lists show products too, so only what the page says of itself counts.
PRODUCT_BODY = re.compile(r"(?<!archive-)\bproduct\b", re.I)
PRODUCT_TYPE = re.compile(r"(?:og:)?product(?:\.item)?$", re.I)
READER = re.compile(r"\b(?:you|your|yours)\b", re.I)
LEAST_WORDS = {"product": 80, "page": 200}
MOST_BOILER = 0.5
MOST_TITLE = 70


class Page(html.parser.HTMLParser):
    """The texts of a page that say something about it."""

    def __init__(self):
        super().__init__(convert_charrefs=True)
        self.open = []
        self.texts = collections.defaultdict(list)
        self.meta = {}
        self.is_product = False

    def handle_starttag(self, tag, attrs):
        values = {name: value or "" for name, value in attrs}
        marks = "%s %s %s" % (values.get("class", ""), values.get("id", ""), values.get("itemtype", ""))
        if tag == "meta":
            name = (values.get("name") or values.get("property") or "").lower()
            self.meta.setdefault(name, values.get("content", ""))
            if name == "og:type" and PRODUCT_TYPE.match(values.get("content", "").strip()):
                self.is_product = True
            return
        if tag == "body" and PRODUCT_BODY.search(marks):
            self.is_product = True
        if tag not in VOID:
            self.open.append((tag, "description" if DESCRIPTION.search(marks) else tag))

    def handle_endtag(self, tag):
        for index in range(len(self.open) - 1, max(-1, len(self.open) - 50), -1):
            if self.open[index][0] == tag:
                del self.open[index:]
                return

    def handle_data(self, data):
        text = " ".join(data.split())
        kinds = {kind for _, kind in self.open[-50:]}
        if not text:
            return
        if "title" in kinds:
            self.texts["title"].append(text)
        elif "h1" in kinds:
            self.texts["h1"].append(text)
        elif not kinds & SKIPPED:
            if "description" in kinds:
                self.texts["description"].append(text)
            if kinds & {"main", "article"}:
                self.texts["main"].append(text)
            self.texts["body"].append(text)

    def text(self, kind):
        return " ".join(self.texts[kind])


def read(url):
    """Reading counts for the time limit too: a page can keep a parser busy for minutes."""
    result = []

    def work():
        answer = shared.fetch(url, PAGE_LIMIT, MOST_BYTES)
        page = Page()
        if answer.status == 200:
            page.feed(answer.text())
        result.append((answer, page))

    thread = threading.Thread(target=work, daemon=True)
    thread.start()
    thread.join(PAGE_LIMIT)
    return result[0] if result else (shared.Answer(error="no answer in time"), Page())


def sentences(text):
    return [part.strip().lower() for part in re.split(r"[.!?]\s", text) if len(part.split()) > 4]


def judge(url, answer, page, repeated):
    row = {"url": url, "title": page.text("title")}
    if answer.status != 200:
        reason = "answered %d" % answer.status if answer.status else answer.error or "no answer"
        return dict(row, track="ERR", reason=reason, desc_words="0")
    kind = "product" if page.is_product else "page"
    text = (page.is_product and page.text("description")) or page.text("main") or page.text("body")
    words = len(text.split())
    own = sentences(text)
    boiler = sum(1 for sentence in own if repeated[sentence] > 1) / len(own) if own else 0
    row.update(desc_words=str(words), boiler="%d%%" % round(boiler * 100), voice="yes" if READER.search(text) else "no")
    row["meta_bug"] = meta_bug(page)
    name, title = page.text("h1"), page.text("title")
    faults = []
    if words == 0:
        faults.append("no description found")
    elif words < LEAST_WORDS[kind]:
        faults.append("only %d words" % words)
    if boiler > MOST_BOILER:
        faults.append("most of the text stands on other pages too")
    if page.is_product and name and not names(title, name):
        faults.append("the title does not name the product")
    if faults:
        return dict(row, track="A", reason="; ".join(faults))
    return dict(row, track="B", reason="the content holds up, it only needs indexing")


def names(title, name):
    wanted = set(re.findall(r"\w+", name.lower()))
    return len(wanted & set(re.findall(r"\w+", title.lower()))) * 2 >= len(wanted)


def meta_bug(page):
    title = page.text("title")
    if "noindex" in page.meta.get("robots", "").lower():
        return "noindex"
    if not title:
        return "no title"
    if len(title) > MOST_TITLE:
        return "title too long"
    return "" if page.meta.get("description", "").strip() else "no meta description"


def main():
    parser = argparse.ArgumentParser()
    for name in ("--urls", "--out"):
        parser.add_argument(name, required=True)
    options = parser.parse_args()
    urls = shared.read_lines(options.urls)
    pages = []
    for number, url in enumerate(urls, 1):
        pages.append((url,) + read(url))
        print("%d of %d: %s" % (number, len(urls), url), flush=True)
    repeated = collections.Counter()
    for _, _, page in pages:
        repeated.update(set(sentences(page.text("description") + ". " + (page.text("main") or page.text("body")))))
    rows = [judge(url, answer, page, repeated) for url, answer, page in pages]
    shared.write_rows(options.out, COLUMNS, rows)
    tracks = collections.Counter(row["track"] for row in rows)
    if tracks["ERR"] == len(rows):
        raise shared.Problem("Not one page could be read. Check this computer's connection, and the addresses.")
    print("\n%s read: %d need new text, %d only need indexing." % (shared.plural(len(rows) - tracks["ERR"], "page"), tracks["A"], tracks["B"]))


shared.run(main)
