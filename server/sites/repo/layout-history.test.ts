/*
 * Runs the layout history from a missing clone to a finished copy, with small fake scripts in
 * place of the design skill's. One test goes through the states in order, and each step builds on
 * the files and log lines that the earlier ones left. The fake scripts also print noise and fail
 * for one design, so the parsing of their answer is covered too.
 */
import { mkdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { getLayoutHistoryDir } from "../../store/paths.js";
import { openSharedRepo, writeText } from "./design-repo.fixture.js";
import { withDesignRepo } from "./design-repo.js";
import { copyLayoutHistory, refreshLayoutHistory } from "./layout-history.js";

/**
 * Prints a line first, so the test fails if the answer isn't taken from the last line of the
 * output alone.
 */
const MODEL = `export async function loadSiteModel(dir) {
  const { readFileSync } = await import("node:fs");
  console.log("reading", dir);
  return readFileSync(dir + "/index.html", "utf8");
}`;
const SAMENESS = `export function fingerprintYaml(model, { slug, client }) {
  if (model === "broken") throw new Error("broken");
  return "  - " + client + "/" + slug + ": " + model + "\\n";
}`;

it("lists the layouts of all designs, once for each state of the repository", async () => {
  const said = vi.spyOn(console, "error").mockImplementation(() => undefined);
  // Only the two addresses in the first table count. The others stand outside a table row or under
  // another heading.
  const notes = `## Reference assets
| https://b.test/x | <https://a.test> |
https://no-row.test
## Other
| https://no.test |`;
  const shared = await openSharedRepo({
    "clients/acme/one/output/index.html": "split",
    "clients/acme/one/output/wireframe-notes.md": notes,
    "clients/acme/broken/output/index.html": "broken",
    "clients/acme/draft/output/about.html": "no first page",
    "clients/bolt/two/output/index.html": "grid",
  });
  await refreshLayoutHistory();
  await expect(readFile(join(getLayoutHistoryDir(), "layouts.yml"))).rejects.toThrow("ENOENT");

  await withDesignRepo(async () => undefined);
  await refreshLayoutHistory();
  expect(said.mock.lastCall?.[0]).toContain("shared layout history not rebuilt");
  const detector = join(shared.sandbox.home, ".claude/skills/dna/detector");
  await writeText(join(detector, "site-model.mjs"), MODEL);
  await writeText(join(detector, "rules/layout-sameness.mjs"), SAMENESS);
  // The two parallel calls share one rebuild. The third finds the commit already recorded and
  // returns early, so the summary is logged once.
  await Promise.all([refreshLayoutHistory(), refreshLayoutHistory()]);
  await refreshLayoutHistory();
  const lines = said.mock.calls.map(([line]) => String(line));
  expect(lines.filter((line) => line.includes("2 designs and 2 comp sources"))).toHaveLength(1);
  expect(lines.at(-1)).toMatch(/, 1 unreadable$/);

  const copy = join(shared.sandbox.root, "copy");
  await mkdir(copy);
  expect(await copyLayoutHistory(copy)).toBe(true);
  const read = (name: string) => readFile(join(copy, "history", name), "utf8");
  expect(await read("layouts.yml")).toBe("entries:\n  - acme/one: split\n  - bolt/two: grid\n");
  expect(await read("comp-sources.txt")).toBe("https://a.test\nhttps://b.test/x\n");
});
