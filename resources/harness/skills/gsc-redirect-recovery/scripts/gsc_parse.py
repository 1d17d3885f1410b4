"""Sums up a Performance export of Search Console. Its sheets are known by what they hold: their names are translated."""

import argparse
import csv
import datetime
import re
import zipfile
from xml.etree import ElementTree

import shared

MOST_BYTES = 200 * 1024 * 1024
SPACE = "{http://schemas.openxmlformats.org/spreadsheetml/2006/main}"
FIRST_DAY = datetime.date(1899, 12, 30)
LATEST_SERIAL = 80000
SHOWN_FALLS = 3
# Search Console gives no more of a table.
MOST_ROWS = 1000


def column_of(reference):
    number = 0
    for letter in re.match(r"[A-Z]*", reference).group():
        number = number * 26 + ord(letter) - 64
    return number - 1


def read_sheets(path):
    try:
        with zipfile.ZipFile(path) as file:
            if sum(entry.file_size for entry in file.infolist()) > MOST_BYTES:
                raise shared.Problem("That spreadsheet is too large.")
            names = [name for name in file.namelist() if re.match(r"xl/worksheets/sheet\d+\.xml$", name)]
            names.sort(key=lambda name: int(re.findall(r"\d+", name)[-1]))
            texts = []
            if "xl/sharedStrings.xml" in file.namelist():
                for item in ElementTree.fromstring(file.read("xl/sharedStrings.xml")):
                    texts.append("".join(part.text or "" for part in item.iter(SPACE + "t")))
            return [read_rows(ElementTree.fromstring(file.read(name)), texts) for name in names]
    except (zipfile.BadZipFile, ElementTree.ParseError, KeyError, IndexError) as error:
        raise shared.Problem("That file is no .xlsx export.") from error


def read_rows(sheet, texts):
    rows = []
    for row in sheet.iter(SPACE + "row"):
        cells = {}
        for index, cell in enumerate(row.iter(SPACE + "c")):
            place = column_of(cell.get("r", "")) if cell.get("r") else index
            value = cell.findtext(SPACE + "v") or ""
            if cell.get("t") == "s" and value:
                value = texts[int(value)]
            elif cell.get("t") == "inlineStr":
                value = "".join(part.text or "" for part in cell.iter(SPACE + "t"))
            cells[place] = value.strip()
        rows.append([cells.get(place, "") for place in range(max(cells, default=-1) + 1)])
    return [row for row in rows if any(row)]


def date_of(text):
    try:
        return datetime.date.fromisoformat(text[:10])
    except ValueError:
        pass
    try:
        days = float(text)
    except ValueError:
        return None
    return FIRST_DAY + datetime.timedelta(days=int(days)) if 30000 < days < LATEST_SERIAL else None


def number_of(text):
    share = text.endswith("%")
    figure = re.sub(r"\s", "", text.rstrip("%"))
    if re.search(r",\d{1,2}$", figure):
        figure = figure.replace(".", "").replace(",", ".")
    try:
        value = float(figure.replace(",", ""))
    except ValueError:
        return 0.0
    return value / 100 if share else value


def is_figures(row):
    return len(row) >= 3 and re.match(r"^[\d.,]+$", row[1]) is not None and re.match(r"^[\d.,]+$", row[2]) is not None


def find(sheets, belongs):
    for rows in sheets:
        found = [row for row in rows if is_figures(row) and belongs(row[0])]
        if found and len(found) >= (len(rows) - 1) / 2:
            return found
    return []


def write_tables(path, sheets):
    """All that the export holds, for who has to look a page or a query up."""
    with open(path, "w", encoding="utf-8", newline="") as file:
        writer = csv.writer(file, lineterminator="\n")
        for rows in sheets:
            if find([rows], lambda cell: date_of(cell) is not None):
                rows = [[str(date_of(row[0]) or row[0]), *row[1:]] for row in rows]
            writer.writerows(rows[: MOST_ROWS + 1])
            file.write("\n")


def by_week(days):
    weeks = {}
    for row in days:
        day = date_of(row[0])
        monday = day - datetime.timedelta(days=day.weekday())
        clicks, count = weeks.get(monday, (0, 0))
        weeks[monday] = (clicks + number_of(row[1]), count + 1)
    return sorted(weeks.items())


def main():
    parser = argparse.ArgumentParser()
    parser.add_argument("file")
    parser.add_argument("--brand", default="")
    parser.add_argument("--tables", help="a file for all tables of the export")
    options = parser.parse_args()
    sheets = read_sheets(options.file)
    days = find(sheets, lambda cell: date_of(cell) is not None)
    queries = find(sheets, lambda cell: date_of(cell) is None and not cell.lower().startswith(("http://", "https://")))
    if not days:
        raise shared.Problem("That file has no sheet by date, so it is no Performance export.")
    if options.tables:
        write_tables(options.tables, sheets)

    clicks = sum(number_of(row[1]) for row in days)
    shown = sum(number_of(row[2]) for row in days)
    dates = sorted(date_of(row[0]) for row in days)
    print("%s to %s, %s" % (dates[0], dates[-1], shared.plural(len(dates), "day")))
    print("Clicks: %s" % format(round(clicks), ","))
    print("Impressions: %s" % format(round(shown), ","))
    print("CTR: %.1f%%" % (100 * clicks / shown if shown else 0))
    places = [(number_of(row[4]), number_of(row[2])) for row in days if len(row) > 4]
    weight = sum(count for _, count in places)
    if weight:
        print("Average position: %.1f" % (sum(place * count for place, count in places) / weight))

    weeks = by_week(days)
    print("\nClicks by week")
    for monday, (count, length) in weeks:
        print("%s  %8s%s" % (monday, format(round(count), ","), "" if length == 7 else "  (%d days)" % length))
    whole = [(monday, count) for monday, (count, length) in weeks if length == 7]
    falls = sorted((after[1] - before[1], after[0]) for before, after in zip(whole, whole[1:]) if after[1] < before[1])
    for change, monday in falls[:SHOWN_FALLS]:
        print("Fell by %s in the week of %s" % (format(round(-change), ","), monday))

    terms = [term.strip().lower() for term in options.brand.split(",") if term.strip()]
    if terms and queries:
        total = sum(number_of(row[1]) for row in queries)
        branded = sum(number_of(row[1]) for row in queries if any(term in row[0].lower() for term in terms))
        share = 100 * branded / total if total else 0
        print("\nBranded: %s of %s clicks (%.0f%%)" % (format(round(branded), ","), format(round(total), ","), share))
        print("Of the %s in the export; Search Console leaves rare ones out." % shared.plural(len(queries), "query", "queries"))


shared.run(main)
