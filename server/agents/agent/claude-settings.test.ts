/*
 * Checks how ensureClaudeFolderTrusted edits a settings file that belongs to the agent. Each test
 * prepares the file in a new sandbox's home folder, calls the function and reads the file back.
 * What matters is as much what stays the same as what changes: other settings, the file's mode, a
 * link and damaged text.
 */
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { openSandbox, type Sandbox } from "../../../test/bench/index.js";
import { ensureClaudeFolderTrusted } from "./claude-settings.js";

let sandbox: Sandbox;
let file: string;

beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  // This must be the path that claudeUserFile builds from homedir(), or the tests would look at
  // another file than the code changes.
  file = join(sandbox.home, ".claude.json");
});

const read = () => JSON.parse(readFileSync(file, "utf8"));

describe("ensureClaudeFolderTrusted", () => {
  it("marks folders as trusted and keeps all other settings", async () => {
    const folders = ["a", "b", "c"].map((name) => join(sandbox.root, name));
    const [first = "", second = "", third = ""] = folders;
    for (const folder of folders) mkdirSync(folder);
    const link = join(sandbox.root, "link");
    // The function resolves links before it looks up a folder, so trusting `link` has to update
    // the existing record of `first`.
    symlinkSync(first, link);
    const record = { allowedTools: ["Read"], hasTrustDialogAccepted: false };
    writeFileSync(file, JSON.stringify({ userID: "u", projects: { [first]: record } }));

    // Each call rewrites the whole file. Running them at once shows that no call overwrites the
    // folder another has just added.
    await Promise.all([link, second, third].map(ensureClaudeFolderTrusted));
    const { userID, projects } = read();
    expect(userID).toBe("u");
    expect(Object.keys(projects).sort()).toEqual(folders);
    // The old record is laid over the defaults, so its tools survive. Only the trust flag is then
    // forced from false to true.
    expect(projects[first]).toMatchObject({ allowedTools: ["Read"], hasTrustDialogAccepted: true });
    expect(projects[second]).toMatchObject({ mcpServers: {}, hasCompletedProjectOnboarding: true });
  });

  it("keeps the file's mode, and writes to the target of a link", async () => {
    const target = join(sandbox.root, "dotfiles.json");
    writeFileSync(target, "{}");
    chmodSync(target, 0o600);
    symlinkSync(target, file);
    await ensureClaudeFolderTrusted(sandbox.root);
    // Replacing the link with a normal file would cut the user's settings off from the file they
    // keep elsewhere.
    expect(lstatSync(file).isSymbolicLink()).toBe(true);
    expect(statSync(target).mode & 0o777).toBe(0o600);
    expect(read().projects[sandbox.root].hasTrustDialogAccepted).toBe(true);
  });

  it("doesn't change a missing or damaged file", async () => {
    await ensureClaudeFolderTrusted(sandbox.root);
    expect(existsSync(file)).toBe(false);
    // This text breaks off in the middle. Writing fresh settings over it would destroy what the
    // user could still repair.
    writeFileSync(file, '{"projects": ');
    await ensureClaudeFolderTrusted(sandbox.root);
    expect(readFileSync(file, "utf8")).toBe('{"projects": ');
  });
});
