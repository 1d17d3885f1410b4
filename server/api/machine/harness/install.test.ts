/*
 * Runs the harness installation for real, with a small bundle whose setup.sh is a shell script,
 * and checks what ends up in the home folder and beside it. Each test starts with a fresh sandbox,
 * a shipped bundle and no installed harness. The tests then change the bundle, the installed files
 * or the version and install again, since the stamp and manifest from one installation decide what
 * the next one does. The cases at the end call needsHarnessSetup and harnessSetupCommand directly,
 * without touching files.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { openSandbox, type Sandbox } from "../../../../test/bench/index.js";
import { harnessHome, needsHarnessSetup, readHarnessError, readInstalledStamp } from "./home.js";
import { describeHarnessSetup, installHarnessFromBundle } from "./install.js";
import { harnessSetupCommand } from "./setup-command.js";

let sandbox: Sandbox;
let bundle: string;
let home: string;
// The sandbox has to be open first, because both folders are derived from it or from the current
// home directory.
beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  bundle = join(sandbox.root, "bundle");
  home = harnessHome();
  // The script logs its arguments, `CI` and working folder to a file beside the harness, where
  // replacing the harness doesn't remove it. Its other lines show how the output is summarised.
  ship(
    "setup.sh",
    'echo "one"; echo "$@ CI=$CI in $PWD" >> ../runs; echo "two"; echo "three" >&2; echo "four"',
  );
  ship("rules/a.md", "shipped");
  ship(".harness-commit", '{"commit":"c1"}');
});

function put(root: string, path: string, text: string): void {
  mkdirSync(dirname(join(root, path)), { recursive: true });
  writeFileSync(join(root, path), text);
}
const ship = (path: string, text: string) => put(bundle, path, text);
/**
 * Reads `bundle` and `home` at the time of the call, so a test can point `home` elsewhere before
 * it installs.
 */
const install = (version = "1.0.0", options = {}) => installHarnessFromBundle(bundle, version, home, options);
const read = (path: string) => readFileSync(join(home, path), "utf8");
/** Everything next to the harness: backups, and whatever an installation has left behind. */
const beside = () => readdirSync(dirname(home)).filter((name) => name !== "harness" && name !== "runs");

describe("installHarnessFromBundle", () => {
  it("runs the setup once for each version of the app and of the harness", async () => {
    const first = await install();
    // Only the last three lines of output are kept, with stderr after stdout. That drops "one" and
    // puts "three" behind "four", although the script printed it earlier.
    expect(describeHarnessSetup(first)).toBe("harness installed (two | four | three)");
    // A single line proves that the script ran once, from within the installed folder.
    expect(readFileSync(join(home, "../runs"), "utf8")).toBe(`--profile team CI=1 in ${home}\n`);
    expect(await readInstalledStamp()).toMatchObject({ appVersion: "1.0.0", harnessCommit: "c1" });

    // The version and the commit both match the stamp here. The steps below then override the
    // stamp with `force`, change only the version, and change only the commit; each must run the
    // setup again.
    expect(describeHarnessSetup(await install())).toBe("skipped: already installed for this version");
    expect(await install("1.0.0", { force: true })).toMatchObject({ ran: true, ok: true });
    expect(await install("1.1.0")).toMatchObject({ ran: true, ok: true });
    ship(".harness-commit", '{"commit":"c2"}');
    expect(await install("1.1.0")).toMatchObject({ ran: true });
    // Nothing was edited locally, so no copies may exist, nor any leftovers of the four
    // installations.
    expect(beside()).toEqual([]);
  });

  it("does nothing for users who opted out, and in builds without a harness", async () => {
    expect(await install("1.0.0", { optedOut: true })).toMatchObject({
      ran: false,
      skipped: expect.any(String),
    });
    // A build counts as having a harness only if setup.sh exists, so removing that one file is
    // enough.
    rmSync(join(bundle, "setup.sh"));
    expect(await install()).toEqual({ ran: false, skipped: "no harness bundled in this build" });
    expect(existsSync(home)).toBe(false);
  });

  it("keeps copies of the last three sets of local edits, and the design engine in its place", async () => {
    await install();
    // Each installation restores a.md and removes new.md, so both must be edited anew in every
    // round to be reported again.
    for (const round of ["1", "2", "3", "4"]) {
      put(home, "rules/a.md", `mine ${round}`);
      put(home, "rules/new.md", "added");
      // The design engine's folder is left out of the search for edits, so this file must survive
      // without being listed.
      put(home, "vendor/dna/work.txt", "work");
      // A file that only the new build has changed isn't a local edit.
      ship("rules/b.md", round);
      // The commit stays c1 throughout, so the new version number is what triggers the
      // installation.
      const result = await install(`2.${round}.0`);
      expect(result.localEdits).toEqual(["rules/a.md", "rules/new.md"]);
      expect(readFileSync(join(result.preservedAt ?? "", "rules/a.md"), "utf8")).toBe(`mine ${round}`);
      expect(describeHarnessSetup(result)).toContain(
        `. Overwrote 2 locally edited file(s): rules/a.md, rules/new.md. Copied to ${result.preservedAt}`,
      );
    }
    expect([read("rules/a.md"), read("rules/b.md"), read("vendor/dna/work.txt")]).toEqual([
      "shipped",
      "4",
      "work",
    ]);
    expect(existsSync(join(home, "rules/new.md"))).toBe(false);
    // Four rounds each made a copy, but only three remain.
    expect(beside()).toHaveLength(3);
  });

  it("replaces nothing if a local edit can't be copied", async () => {
    // This name is so long that the folder for the copies can't be created, because its name is even longer.
    home = join(sandbox.root, "h".repeat(240));
    // Succeeds despite the long name, because a first installation has no edits to copy.
    await install();
    put(home, "rules/a.md", "mine");
    const result = await install("2.0.0");
    expect(result).toEqual({ ran: false, error: expect.stringMatching(/^could not unpack the harness: /) });
    expect(read("rules/a.md")).toBe("mine");
    // The error is stored in the old harness folder, which is still in place.
    expect(await readHarnessError(home)).toBe(result.error);
  });

  it("tries again after a failed setup, and stores the reason", async () => {
    ship("setup.sh", "echo 'no network' >&2; exit 3");
    const failed = await install();
    expect(describeHarnessSetup(failed)).toBe(
      "harness setup FAILED: setup.sh ended with exit code 3: no network",
    );
    expect(await readHarnessError()).toBe(failed.error);
    // Without a stamp, the next start with the same version counts as not installed. That is what
    // makes the retry below run.
    expect(await readInstalledStamp()).toBeNull();
    ship("setup.sh", "exit 0");
    // A script that prints nothing is summarised as "ok".
    expect(describeHarnessSetup(await install())).toBe("harness installed (ok)");
    expect(await readHarnessError()).toBeNull();
  });

  it("changes nothing on Windows without bash or jq", async () => {
    put(home, "rules/a.md", "mine");
    // Bash is given, so jq is the only thing lacking. The next call lacks bash, which has its own
    // message.
    const result = await install("1.0.0", { platform: "win32", gitBash: "C:\\bash.exe", jq: false });
    expect(result.error).toBe(
      "jq is required for the team harness. Run `winget install --id jqlang.jq -e --source winget " +
        "--accept-source-agreements --accept-package-agreements`, then restart Plenara.",
    );
    expect([read("rules/a.md"), await readHarnessError()]).toEqual(["mine", result.error]);
    expect(await install("1.0.0", { platform: "win32", gitBash: null })).toMatchObject({
      error: "Git for Windows is required for the team harness. Install it, then restart Plenara.",
    });
  });
});

it.each([
  ["nothing installed", null, { harnessCommit: "c" }, true],
  ["the same version", { appVersion: "1", harnessCommit: "c" }, { harnessCommit: "c" }, false],
  ["another app", { appVersion: "0", harnessCommit: "c" }, { harnessCommit: "c" }, true],
  ["another commit", { appVersion: "1", harnessCommit: "b" }, { harnessCommit: "c" }, true],
  ["the same content and another app", { appVersion: "0", harnessHash: "h" }, { harnessHash: "h" }, false],
  ["other content", { appVersion: "1", harnessHash: "g" }, { harnessHash: "h" }, true],
  ["nothing known of the harness", { appVersion: "1" }, {}, false],
])("needsHarnessSetup with %s", (_, stamp, current, expected) => {
  // A row names only what matters to it; an empty commit or hash means unknown. The hash decides
  // only if the commit is unknown, and then the app's version is ignored: "0" against "1" with
  // equal hashes needs no setup.
  const harness = { appVersion: "1", harnessCommit: "", harnessHash: "", ...current };
  expect(needsHarnessSetup(stamp, harness)).toBe(expected);
});

it("harnessSetupCommand gives bash on Windows a home folder and real symlinks", () => {
  const tools = { platform: "win32", gitBash: "B", jq: true, home: "H", env: { A: "1" } } as const;
  // The caller's variables are kept, and `HOME` comes from the given home folder. The script is an
  // argument to bash, not the command itself.
  expect(harnessSetupCommand("s", tools)).toEqual({
    command: "B",
    args: ["s", "--profile", "team"],
    env: { A: "1", CI: "1", HOME: "H", MSYS: "winsymlinks:native" },
  });
});
