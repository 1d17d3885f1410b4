/*
 * Runs the real seeding and drafting code on small folders in a sandbox, with clients that only
 * record what they are sent. The first group covers `seedCapabilities` and the sentences for
 * registry errors. The second covers `runChipsDraft`, mostly through the lines that it logs. Both
 * groups take their input from `folderWith`, which turns a map of paths and texts into a new
 * folder.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { describe, expect, it } from "vitest";
import { fileSandbox } from "../../../../test/bench/index.js";
import { refusedBy } from "../../../store/cloud/cloud-error.js";
import type { SeedCatalog } from "./collect-skills.js";
import { runChipsDraft } from "./save-packages.js";
import { explainRegistryFailure, seedCapabilities } from "./seed-capabilities.js";

let count = 0;
/**
 * The counter gives each call its own folder, so one test can use several. An empty map still
 * creates the folder, which the test of an empty family needs.
 */
function folderWith(files: Record<string, string>): string {
  count += 1;
  const folder = join(fileSandbox().tmpDir, `seed${count}`);
  mkdirSync(folder);
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  }
  return folder;
}

describe("the first skills of a registry", () => {
  // The catalog has the same two chips each time, so a test decides through its folder which of
  // them are installed. With a `sharedSkill`, the chips refer to that skill instead of their own.
  const catalog = (family: "marketing" | "proposals", folder: string, sharedSkill: string | null = null) => ({
    family,
    folder,
    sourceRepo: null,
    sharedSkill,
    entries: [
      { id: "plan", label: "Plan", groupId: "g" },
      { id: "sow", label: "SOW", groupId: "g" },
    ],
  });
  // `sent` joins the entries of all `publish` calls, so an empty `sent` shows that nothing reached
  // the registry for any family.
  const seed = async (...catalogs: SeedCatalog[]) => {
    const sent: unknown[] = [];
    const client = {
      async publish(entries: readonly unknown[]) {
        sent.push(...entries);
        return entries.length;
      },
    };
    return { ...(await seedCapabilities({ apply: true, client, catalogs })), sent };
  };

  it("are those that are installed, and all chips of a family can share one skill", async () => {
    const own = folderWith({ ".claude/skills/plan/a/b.md": "x", ".claude/skills/sow/.keep/x": "" });
    const { families, sent } = await seed(
      catalog("marketing", folderWith({ ".claude/skills/plan/SKILL.md": "x" })),
    );
    // The folder holds `plan` but not `sow`, so one chip is captured and the other is reported as
    // missing, without stopping the run.
    expect(families).toEqual([{ family: "marketing", captured: 1, missing: ["sow"], published: 1 }]);
    expect(sent).toMatchObject([{ record: { id: "plan", skillRef: "plan" }, files: [{ path: "SKILL.md" }] }]);
    const shared = await seed(catalog("proposals", own, "plan"));
    // One family is enough for a duplicate: the id `plan` turns up twice within `proposals`, so
    // the family is named twice.
    expect(shared.duplicates).toEqual([{ id: "plan", families: ["proposals", "proposals"] }]);
    const architect = await seed(catalog("proposals", own, "architect"));
    // The shared skill isn't in the folder, so it is listed as missing. Both chips are published
    // all the same, and the first one carries no files.
    expect(architect.families).toMatchObject([{ captured: 2, missing: ["architect"], published: 2 }]);
    expect(architect.sent).toMatchObject([
      { record: { skillRef: "architect", sortOrder: 0, description: null }, files: [] },
      { record: { id: "sow", description: expect.stringMatching(/^An SOW/) } },
    ]);
  });

  it("are not published if two families have the same id, but an empty family doesn't stop the others", async () => {
    const both = folderWith({ ".claude/skills/plan/SKILL.md": "x" });
    // Both families read the same folder, so each captures `plan`. That one clash leaves `sent`
    // empty.
    const twice = await seed(catalog("marketing", both), catalog("proposals", both));
    expect(twice.sent).toEqual([]);
    expect(twice.duplicates).toEqual([{ id: "plan", families: ["marketing", "proposals"] }]);
    // The empty family comes first, to show that the loop goes on to the next catalog after a
    // refusal.
    const { families, refused } = await seed(
      catalog("proposals", folderWith({})),
      catalog("marketing", both),
    );
    // A refused family has no row in `families`, so only `marketing` is counted there.
    expect([families.length, refused]).toEqual([
      1,
      [{ family: "proposals", reason: expect.stringContaining("Refusing to capture nothing.") }],
    ]);
  });

  // The two rows with 403 differ only in their body. The text about the token must win over the
  // general advice about admin rights.
  it.each([
    [404, {}, "was not found"],
    [403, { error: "Admins only" }, "requires an admin token"],
    [403, { error: "Invalid API token" }, "token was rejected"],
    [401, {}, "token was rejected"],
    [500, {}, "Could not reach the capability registry: "],
  ])("come with an explanation if the registry refuses with %d %j", (status, body, sentence) => {
    expect(explainRegistryFailure(refusedBy(status, body, false))).toContain(sentence);
  });
});

describe("packages that ship with the app", () => {
  // The label equals the id, which is why the dry run below prints `a  a`.
  const manifest = (id: string, more = {}) =>
    JSON.stringify({ id, label: id, family: "marketing", description: "x", tools: [], ...more });
  const run = async (root: string, { ids = [], apply = true }: { ids?: string[]; apply?: boolean } = {}) => {
    const lines: string[] = [];
    const saved: string[] = [];
    const client = {
      // The registry knows `a`, `b` and `c`. The last two have no version but still count as
      // present.
      list: async () => [
        { id: "a", label: "A", version: 1 },
        { id: "b", label: "B" },
        { id: "c", label: "C" },
      ],
      // Refusing only `b` shows what happens to the other package when one save fails.
      async saveDraft(id: string) {
        if (id === "b") throw refusedBy(403, {}, true);
        saved.push(id);
        return { version: 4, reviewHash: "x" };
      },
    };
    const { ok } = await runChipsDraft({ client, root, ids, apply, log: (line) => lines.push(line) });
    return { ok, lines, saved, last: lines.at(-1) };
  };

  it("become drafts of chips that are in the registry", async () => {
    const root = folderWith({
      "a/chip.json": manifest("a", { tools: ["Read"], sample: { summary: "For a bakery", input: {} } }),
      "a/skill/SKILL.md": "x",
      "b/chip.json": manifest("b", { dependsOn: "a" }),
      "b/skill/SKILL.md": "x",
    });
    const dry = await run(root, { apply: false });
    // The dry run is `ok` although the registry would refuse `b`, because the refusal only comes
    // up when a draft is really saved.
    expect(dry).toMatchObject({ ok: true, saved: [], last: expect.stringMatching(/^Dry run: 2 package/) });
    expect(dry.lines.slice(0, 5)).toEqual([
      "a  a",
      "  tools: Read",
      "  dependsOn: none",
      "  sample: For a bakery",
      "  files: 1",
    ]);
    const applied = await run(root);
    // A refusal by the registry during saving doesn't undo earlier saves: `a` stays saved, but the
    // run as a whole is not `ok`.
    expect(applied).toMatchObject({ ok: false, saved: ["a"] });
    expect(applied.lines.slice(-3, -1)).toEqual([
      "a: saved as draft version 4.",
      "b: could not be saved. The registry refused the draft. Check that your account can edit this chip.",
    ]);
  });

  it("are not saved at all if one of them can't be saved", async () => {
    const root = folderWith({
      "a/chip.json": manifest("a"),
      "a/skill/SKILL.md": "x",
      "c/chip.json": manifest("other"),
      "c/skill/SKILL.md": "x",
      "new/chip.json": manifest("new"),
      "new/skill/SKILL.md": "x",
    });
    // Only `a` could be saved, and it is asked for twice. The other three each fail for a
    // different reason, and that keeps `a` from being saved too.
    const { ok, saved, lines } = await run(root, { ids: ["a", "c", "new", "none", "a"] });
    expect([ok, saved, lines.at(-1)]).toEqual([false, [], "Nothing was saved."]);
    expect(lines.filter((line) => line.startsWith("REFUSED"))).toEqual([
      "REFUSED c: the folder is called c but chip.json says other. Rename one so they match.",
      "REFUSED new: no registry row in the marketing family. Draft only updates a chip the registry already has.",
      `REFUSED none: there is no package folder for it in ${root}.`,
    ]);
    // A root folder that doesn't exist counts as having no packages, not as an error.
    expect(await run(join(root, "nowhere"))).toMatchObject({
      ok: true,
      last: expect.stringMatching(/^No chip/),
    });
  });
});
