import { expect, it } from "vitest";
import {
  applySiteEdits,
  formatSitesTsv,
  parseSitesTsv,
  planSiteEdits,
  SITES_TSV_HEADER,
} from "./sites-tsv.js";

const SITES = [
  { id: "1", name: "Acme\tshop\r\n", status: "deployed", liveUrl: "https://acme.example", repoPath: "a" },
  { id: "2", name: "Bolt", status: "candidate" },
  { id: "3", name: "Cora", status: "candidate" },
];
const lines = (...rows: string[]) => [SITES_TSV_HEADER, ...rows].join("\n");

it("writes a line for each site, and reads it back", () => {
  const text = formatSitesTsv(SITES);
  expect(text).toBe(
    `${lines("1\tdeployed\thttps://acme.example\tAcme shop \ta", "2\tcandidate\t\tBolt\t", "3\tcandidate\t\tCora\t")}\n`,
  );
  const saved = `\uFEFF${text.replaceAll("\n", "\r\n")}`;
  expect(parseSitesTsv(saved).rows.map(({ id }) => id)).toEqual(["1", "2", "3"]);
  const unedited = { updates: [], unchanged: 3, errors: [] };
  expect(planSiteEdits(parseSitesTsv(text).rows, SITES)).toEqual(unedited);
});

it.each([
  ["", []],
  [" \n\n", []],
  [`${SITES_TSV_HEADER} \n1`, [`line 1: expected header "${SITES_TSV_HEADER}", got "${SITES_TSV_HEADER} "`]],
  [lines("1\ta\tb\tc\td\te"), ["line 2: expected 5 tab-separated columns, got 6"]],
  [lines("", "\tdeployed\t\tx\t"), ["line 3: id is required"]],
])("reports the errors in %j: %j", (text, errors) => {
  expect(parseSitesTsv(text)).toEqual({ rows: [], errors });
});

it("sends the differences, and continues after a refusal", async () => {
  const { rows } = parseSitesTsv(
    lines(
      "1\tdeployed\thttps://acme.example\tAcme\telsewhere",
      "2\tcandidate\t\tBolt\tmoved",
      "3\tdeployed\thttps://cora.example\tCora\t",
      "3\tlive\t\tCora\t",
      "3\tdeployed\t \tCora\t",
      "9\tretired\t\tNobody\t",
    ),
  );
  const sent: string[] = [];
  const apply = (dryRun: boolean) =>
    applySiteEdits({
      rows,
      existing: SITES,
      dryRun,
      async send({ id }) {
        if (id === "1") throw new Error("HTTP 409");
        sent.push(id);
      },
    });
  const errors = [
    '3: status must be one of candidate, deployed, retired (got "live")',
    '3: status is "deployed" but liveUrl is empty',
    "9: no site with this id in the registry",
  ];
  expect(await apply(true)).toEqual({ updated: 2, unchanged: 1, rejected: 3, errors, failures: [] });
  expect(sent).toEqual([]);
  expect(await apply(false)).toMatchObject({ updated: 1, errors, failures: ["1: HTTP 409"] });
  expect(sent).toEqual(["3"]);
});
