/*
 * Checks how files that aren't UTF-8 are handled: a text type loses its charset, and staging
 * refuses a UTF-16 page. Real files are written to a sandbox folder, because the result depends on
 * their bytes.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { fileSandbox } from "../../../../test/bench/index.js";
import { writeText } from "../../repo/design-repo.fixture.js";
import { contentTypeOf } from "./content-type.js";
import { stageSite } from "./stage-site.js";

const folder = () => fileSandbox().root;

// In latin1, "ä" is a single byte that isn't valid UTF-8 before an "s". The png keeps its type, as
// it names no charset.
it.each<[string, string, BufferEncoding, string]>([
  ["a.html", "Käse", "utf8", "text/html; charset=utf-8"],
  ["a.html", "Käse", "latin1", "text/html"],
  ["a.css", "Käse", "latin1", "text/css"],
  ["a.png", "Käse", "latin1", "image/png"],
])("serves %s with %s in %s as %s", async (path, text, encoding, type) => {
  const file = join(folder(), path);
  await writeFile(file, text, encoding);
  expect(await contentTypeOf(path, file)).toBe(type);
});

it("refuses a page in UTF-16, because its forms can't be found", async () => {
  const site = join(folder(), "site");
  await writeText(join(site, "index.html"), "");
  await writeFile(join(site, "order.html"), "\ufeff<form>", "utf16le");
  const staged = stageSite(site, join(folder(), "staged"), AbortSignal.timeout(60_000));
  await expect(staged).rejects.toThrow("order.html is written in UTF-16");
});
