/*
 * Checks the template store against a real file in a sandbox, along with the normalizer that reads
 * old forms and the built-in list. Tests of the store go through its exported functions, which
 * share one templates.json, and look at the file directly where its raw text matters. The current
 * brand is state shared by the whole module, so it is put back after each test.
 */
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { NEUTRAL_BRAND } from "../../../common/org-brand.js";
import { normalizeTemplate } from "../../../common/task-template.js";
import { openSandbox } from "../../../test/bench/index.js";
import { setCurrentBrand } from "../brand/current-brand.js";
import { listBuiltinTemplates } from "./builtin-templates.js";
import { addTemplate, deleteStoredTemplate, readTemplates, updateStoredTemplate } from "./template-store.js";

let path: string;

beforeEach(() => {
  path = join(openSandbox({ apply: true }).dataDir, "templates.json");
});
afterEach(() => setCurrentBrand(NEUTRAL_BRAND));

it.each([
  [
    "a number as id and a setting beside the name",
    { id: 5, name: "A", prompt: "B", planMode: true },
    { id: "5", name: "A", prompt: "B", options: { planMode: true }, skills: [] },
  ],
  [
    "options next to older settings",
    { id: "a", options: { model: "m" }, autoReview: true, group: null, skills: ["s"] },
    { id: "a", name: "", prompt: "", options: { model: "m" }, skills: ["s"] },
  ],
  ["an empty group", { id: "a", group: "", skills: "s" }, { id: "a", name: "", prompt: "", skills: [] }],
])("reads a template with %s", (_, stored, template) => {
  expect(normalizeTemplate(stored)).toEqual(template);
});

it("stores the user's templates", async () => {
  expect(await readTemplates()).toEqual([]);
  const stored = await addTemplate({ name: "A", prompt: "B", group: null, skills: [] });
  expect(stored).toEqual({
    id: expect.stringMatching(/^[a-z0-9]{7}$/),
    name: "A",
    prompt: "B",
    group: null,
    skills: [],
  });
  // `addTemplate` returns its input as given, with `group: null`, but reading goes through
  // `normalizeTemplate`, which drops an empty group.
  expect(await readTemplates()).toEqual([{ id: stored.id, name: "A", prompt: "B", skills: [] }]);

  // An undefined name has to count as missing, or "A" would be lost. The foreign id has no effect,
  // because the update sets the id after merging.
  const changes = { prompt: "C", name: undefined, id: "other" };
  expect(await updateStoredTemplate(stored.id, changes)).toMatchObject({
    id: stored.id,
    name: "A",
    prompt: "C",
  });
  await expect(updateStoredTemplate("none", {})).rejects.toThrow("Template not found: none");

  await deleteStoredTemplate("none");
  expect(await readTemplates()).toHaveLength(1);
  await deleteStoredTemplate(stored.id);
  expect(await readTemplates()).toEqual([]);
});

it("loses none of several changes at the same time", async () => {
  const names = ["A", "B", "C", "D"];
  // Each call appends to the list it is handed. If two calls got the same list, the later write
  // would drop the other's template. The names are sorted below because the order of arrival isn't
  // fixed.
  await Promise.all(names.map((name) => addTemplate({ name, prompt: "", skills: [] })));
  expect((await readTemplates()).map(({ name }) => name).sort()).toEqual(names);
});

// The first text is cut off and can't be parsed. The second is valid JSON but no array, which
// `listOf` refuses with the same error.
it.each(['[{"id": "a"', '{"id": "a"}'])("never overwrites a damaged file: %s", async (text) => {
  await writeFile(path, text);
  const refusal = `${path} exists but could not be read; refusing to overwrite it.`;
  await expect(readTemplates()).rejects.toThrow(refusal);
  await expect(addTemplate({ name: "A", prompt: "", skills: [] })).rejects.toThrow(refusal);
  expect(await readFile(path, "utf8")).toBe(text);
});

it("offers the built-in templates, with the organization's name in the report", () => {
  // Builds the list again on each call, so that a brand set in between shows up.
  const preparedBy = () => /"Prepared by: (.*?)"/.exec(listBuiltinTemplates().at(-1)?.prompt ?? "")?.[1];
  expect(listBuiltinTemplates().map(({ id, skills }) => [id, skills.length])).toEqual([
    ["qa-pass", 0],
    ["code-review", 0],
    ["write-tests", 0],
    ["cleanup", 0],
    ["e2e-test", 9],
    ["seo-audit", 0],
  ]);
  expect(preparedBy()).toBe("[ YOUR COMPANY ]");
  setCurrentBrand({ ...NEUTRAL_BRAND, companyName: "Acme Works" });
  expect(preparedBy()).toBe("Acme Works");
  setCurrentBrand({ ...NEUTRAL_BRAND, companyName: "Acme Works", shortName: "Acme" });
  expect(preparedBy()).toBe("Acme");
});
