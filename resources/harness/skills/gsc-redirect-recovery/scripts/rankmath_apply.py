"""Writes corrections into a Rank Math export. The plugin changes a redirect by its id, with all of its sources."""

import argparse
import csv

import shared


def main():
    parser = argparse.ArgumentParser()
    for name in ("--export", "--corrections", "--out"):
        parser.add_argument(name, required=True)
    options = parser.parse_args()

    with open(options.export, encoding="utf-8-sig", newline="") as file:
        header = file.readline()
        file.seek(0)
        # Saved by a spreadsheet it may have tabs or semicolons.
        delimiter = max(",\t;", key=header.count)
        rows = [row for row in csv.reader(file, delimiter=delimiter) if any(cell.strip() for cell in row)]
    if not rows:
        raise shared.Problem("The export is empty.")
    header = [cell.strip() for cell in rows[0]]
    if not {"id", "destination", "type"} <= set(header):
        raise shared.Problem("The export has no columns id, destination and type, so it is no Rank Math export.")
    places = {name: index for index, name in enumerate(header)}

    wanted = {}
    skipped = []
    for correction in shared.read_rows(options.corrections):
        if correction["id"]:
            wanted[correction["id"]] = correction
        else:
            skipped.append(
                {"source": correction["source"], "intended_destination": correction["destination"] or "410 (gone)"}
            )

    written = [header]
    for row in rows[1:]:
        row = row + [""] * (len(header) - len(row))
        correction = wanted.get(row[places["id"]].strip())
        if correction:
            row[places["destination"]] = correction["destination"]
            row[places["type"]] = correction["type"]
        written.append(row)
    with open(options.out, "w", encoding="utf-8", newline="") as file:
        csv.writer(file, lineterminator="\n").writerows(written)
    name = options.out[: -len(".csv")] if options.out.endswith(".csv") else options.out
    shared.write_rows(name + "-SKIPPED-multisource.csv", ["source", "intended_destination"], skipped)
    print("%s in the file" % shared.plural(len(written) - 1, "redirect"))


shared.run(main)
