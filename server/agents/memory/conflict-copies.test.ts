import { existsSync, mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { openSandbox } from "../../../test/bench/index.js";
import { deleteConflictCopies, findConflictCopies } from "./conflict-copies.js";

it("finds and deletes conflict copies, and nothing else", async () => {
  const { root } = openSandbox();
  const put = (path: string) => {
    mkdirSync(join(root, path, ".."), { recursive: true });
    writeFileSync(join(root, path), "12345");
    return path;
  };
  const copies = [".skerrow/memory.conflict.2026-01-01.md", ".skerrow/a/b/x.conflict.1.json"].map(put);
  const others = [".skerrow/memory.md", ".skerrow/conflict.md", "CLAUDE.conflict.1.md"].map(put);
  symlinkSync(root, join(root, ".skerrow", "out"));

  const found = await findConflictCopies(root, "shop");
  expect(found.map(({ relPath }) => relPath).sort()).toEqual([...copies].sort());
  expect(found[0]).toMatchObject({ label: "shop", bytes: 5 });

  const stray = { ...found[0], relPath: "CLAUDE.conflict.1.md", absPath: join(root, "CLAUDE.conflict.1.md") };
  const gone = { ...found[0], relPath: "gone", absPath: join(root, ".skerrow/x.conflict.2.md") };
  const listed = [...found, stray, gone].map((copy) => ({ mtimeMs: 0, bytes: 0, label: "shop", ...copy }));
  const result = await deleteConflictCopies(listed);
  expect(result).toEqual({
    deleted: 2,
    bytes: 10,
    failed: [
      "shop: CLAUDE.conflict.1.md (refused: not a conflict copy)",
      expect.stringMatching(/^shop: gone \(ENOENT/),
    ],
  });
  expect([...copies, ...others].filter((path) => existsSync(join(root, path)))).toEqual(others);
  expect(await findConflictCopies(join(root, "nowhere"), "x")).toEqual([]);
});
