/*
 * Checks which profile folder a browser gets, depending on whether its executable leads to a snap.
 * Each case puts a script or a link into a new sandbox, or only names a path, and then asks for
 * two folders with it. The platform and the home folder are passed in, so those of the machine
 * don't matter.
 */
import { symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { openSandbox } from "../../../test/bench/index.js";
import { browserFolder } from "./browser-folder.js";

/**
 * The snap's path comes after the first line, so the search must read beyond `#!/bin/sh`.
 */
const START_SNAP = '#!/bin/sh\n[ -x /snap/bin/chromium ] || exit 1\nexec /snap/bin/chromium "$@"\n';

it.each([
  ["of a snap", () => "/snap/bin/chromium", true],
  ["that a script starts from a snap", (folder: string) => script(folder, START_SNAP), true],
  ["that is a link to a snap", (folder: string) => link(folder, "/snap/bin/chromium"), true],
  [
    "with a script of its own",
    (folder: string) => script(folder, "#!/bin/sh\nexec /usr/lib/chrome\n"),
    false,
  ],
  ["that is missing", (folder: string) => join(folder, "none"), false],
])("gives a browser %s a folder that it may write to", (_, make, isSnap) => {
  const { root } = openSandbox();
  const executable = make(root);
  // Both usual folders end in `browser`, so in a snap only the hash of the whole path keeps the
  // two results apart.
  const [one, other] = ["/home/ann/.plenara/browser", "/home/ann/.other/browser"].map((usual) =>
    browserFolder(executable, usual, { platform: "linux", home: "/home/ann" }),
  );
  if (isSnap) expect(one).toMatch(/^\/home\/ann\/snap\/chromium\/common\/plenara\/browser-\w+$/);
  else expect(one).toBe("/home/ann/.plenara/browser");
  expect(other).not.toBe(one);
});

function script(folder: string, text: string): string {
  const path = join(folder, "chromium-browser");
  writeFileSync(path, text);
  return path;
}

function link(folder: string, target: string): string {
  const path = join(folder, "chromium-browser");
  symlinkSync(target, path);
  return path;
}
