import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { beforeEach, expect, it } from "vitest";
import { openSandbox } from "../../../test/bench/index.js";
import { getProjectMetaPath, getProjectsDir } from "../paths.js";
import { ProjectRegistry } from "./project-registry.js";
import { projectSlug } from "./project-slug.js";

const registry = new ProjectRegistry(async () => undefined);
beforeEach(() => {
  openSandbox({ apply: true });
});

it("turns a project's id into its slug, and leaves everything else as it is", async () => {
  const { id } = await registry.add("", "Shop");
  await registry.add("", "Other");
  const sent = [id, "shop", "nobody", "", "..", "a/b", "x".repeat(300)];
  // Ask twice, because known projects are remembered.
  for (const _ of ["first", "again"]) {
    expect(await Promise.all(sent.map((key) => projectSlug.parseAsync(key)))).toEqual([
      "shop",
      ...sent.slice(1),
    ]);
  }
});

it("finds a project again whose file was damaged", async () => {
  const { id } = await registry.add("", "Shop");
  const path = getProjectMetaPath("shop");
  const meta = readFileSync(path, "utf8");
  writeFileSync(path, "{");
  expect(await projectSlug.parseAsync(id)).toBe(id);
  writeFileSync(path, meta);
  expect(await projectSlug.parseAsync(id)).toBe("shop");
});

it("doesn't lead from a removed project to a new one with its slug", async () => {
  const { id } = await registry.add("", "Shop");
  expect(await projectSlug.parseAsync(id)).toBe("shop");
  await registry.remove(id);
  await registry.add("", "Shop");
  expect(await projectSlug.parseAsync(id)).toBe(id);
});

it("doesn't blame the input if the projects can't be read", async () => {
  rmSync(getProjectsDir(), { recursive: true, force: true });
  writeFileSync(getProjectsDir(), "");
  await expect(projectSlug.parseAsync("0123456789abcdef")).rejects.toMatchObject({
    code: "INTERNAL_SERVER_ERROR",
  });
});
