"""Finds the faults in a redirect map that cost a site its visitors. It asks nobody."""

import argparse

import shared

CATCH_ALLS = {"/", "/equipment", "/shop", "/products", "/home", "/index.php"}
HOME_PAGES = {"/", "/home", "/homepage", "/index", "/index.php", "/index.html", "/main"}
KINDS = ["soft-404", "loop", "chain", "conflicting-source", "duplicate-source", "non-permanent"]


def without_slashes(path):
    return path.rstrip("/") or "/"


def circles_in(groups):
    """Pages that lead to each other, and all pages whose visitors end up among them."""
    ends = {}
    for source, group in groups.items():
        found = {rule["destination"] for rule in group} - {source}
        if len(found) == 1:
            ends[source] = found.pop()
    circles, lost, seen = [], set(), set()
    for start in ends:
        way, at = {}, start
        while at in ends and at not in seen:
            seen.add(at)
            way[at] = len(way)
            at = ends[at]
        if at in way:
            circles.append(list(way)[way[at] :])
        if at in way or at in lost:
            lost.update(way)
    return circles, lost


def audit(rules):
    groups = {}
    for rule in rules:
        groups.setdefault(rule["source"], []).append(rule)
    for source, group in groups.items():
        for rule in group:
            if rule["destination"] and rule["destination"] == source:
                yield "loop", source, "leads to itself"
        ends = list(dict.fromkeys(rule["destination"] for rule in group))
        if len(ends) > 1:
            yield "conflicting-source", source, "%d rules, %d destinations: %s" % (
                len(group),
                len(ends),
                ", ".join(end or "gone" for end in ends[:3]),
            )
        elif len(group) > 1:
            yield "duplicate-source", source, "listed %d times" % len(group)
    circles, lost = circles_in(groups)
    for circle in circles:
        yield "loop", circle[0], "%s and %s lead to each other" % (", ".join(circle[:-1]), circle[-1])
    for rule in rules:
        source, end = rule["source"], rule["destination"]
        # Nobody can be led to the end of a circle.
        if end and end != source and end in groups and source not in lost:
            yield "chain", source, "%s leads on to %s" % (end, groups[end][0]["destination"] or "a page that is gone")
    for rule in rules:
        source, end = rule["source"], rule["destination"]
        if end and without_slashes(end) in CATCH_ALLS and without_slashes(source) not in HOME_PAGES:
            yield "soft-404", source, "%s is a catch-all page" % end
    for rule in rules:
        if rule["type"] in ("302", "307"):
            yield "non-permanent", rule["source"], "a %s tells search engines that the move is temporary" % rule["type"]


def main():
    parser = argparse.ArgumentParser()
    for name in ("--redirects", "--out"):
        parser.add_argument(name, required=True)
    options = parser.parse_args()
    rules = shared.read_rows(options.redirects)
    found = [{"issue": kind, "source": source, "detail": detail} for kind, source, detail in audit(rules)]
    shared.write_rows(options.out, ["issue", "source", "detail"], found)
    print("%s checked." % shared.plural(len(rules), "rule"))
    for kind in KINDS:
        count = sum(1 for finding in found if finding["issue"] == kind)
        if count:
            print("%s: %s" % (kind, format(count, ",")))
    if not found:
        print("Nothing wrong found.")


shared.run(main)
