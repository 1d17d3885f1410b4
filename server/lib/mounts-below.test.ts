/*
 * Puts a script in place of the `mount` command, so that one machine can check the output formats
 * of both systems.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { fileSandbox } from "../../test/bench/index.js";
import { mountsBelow } from "./mounts-below.js";

it.each([
  ["Linux", (path: string) => `/dev/sda1 on ${path} type ext4 (rw,relatime)`],
  ["macOS", (path: string) => `/dev/disk3s1 on ${path} (apfs, local, journaled)`],
])("names what is mounted in a folder on %s", async (_, line) => {
  const { home, binDir } = fileSandbox();
  const folder = join(home, "My type on file");
  await mkdir(folder, { recursive: true });
  // The folder above, the folder itself and `/mnt` have to be left out. The other two names
  // contain " (" and "type", which also occur in the line's own syntax.
  const lines = [home, folder, join(folder, "a disk (old)"), join(folder, "type x"), "/mnt"].map(line);
  await writeFile(join(binDir, "mount"), `#!/bin/sh\ncat <<'END'\n${lines.join("\n")}\nEND\n`, {
    mode: 0o755,
  });
  expect(await mountsBelow(folder)).toEqual(["a disk (old)/", "type x/"]);
});
