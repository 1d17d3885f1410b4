/*
 * Compares keeping 20 page edits through the studio's API with a shell script that makes as many
 * commits and one push. Both sides have the same 300 designs, but in separate repositories, so
 * their pushes can't get in each other's way. In each round, `edit` writes the pages first, and
 * `timeOf` then covers only the keeping of them.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { openGitHub } from "../test/bench/github.js";
import { runProgram } from "../test/bench/program.js";
import { startServer } from "../test/bench/server.js";
import { compareTimes, type Measured, type Row, timeOf } from "./measure.js";
import { apiOf, run, withSite } from "./site.js";

const DESIGNS = 300;
const FILES = 40;
const EDITS = 20;
const RUNS = 5;
const REPO = "acme/designs";

/**
 * `$1` is the clone, and `shift` leaves the files for the loop. Each file gets a commit of its
 * own. A failing command ends the script, so nothing is pushed after a failed commit.
 */
const BY_HAND = `
set -e
cd "$1"
shift
for file do
  git add -f -A -- "$file"
  git commit --quiet -m "Edit $file" -- "$file"
done
git push --quiet
`;

const design = (at: number) => `clients/acme/site-${at}`;

/** Clones `origin` into `dir` and adds the designs of a team. */
async function fillDesigns(origin: string, dir: string): Promise<void> {
  await run("git", ["clone", "--quiet", origin, dir]);
  // 300 designs with 40 pages and one `dna.json` each make 12,300 files.
  for (let at = 0; at < DESIGNS; at++) {
    const output = join(dir, design(at), "output");
    mkdirSync(output, { recursive: true });
    writeFileSync(join(dir, design(at), "dna.json"), JSON.stringify({ version: at }));
    for (let file = 0; file < FILES; file++) {
      writeFileSync(join(output, `page-${file}.html`), `<h1>Page ${file} of design ${at}</h1>\n`.repeat(50));
    }
  }
  await run("git", ["add", "--all"], { cwd: dir });
  await run("git", ["commit", "--quiet", "--message=Designs"], { cwd: dir });
  await run("git", ["push", "--quiet", "origin", "HEAD:main"], { cwd: dir });
}

function keepEdits(): Promise<Measured> {
  return withSite(async ({ sandbox }) => {
    const github = openGitHub(sandbox);
    const byHand = join(sandbox.tmpDir, "by-hand");
    await fillDesigns(await github.addRepo("acme/by-hand"), byHand);
    // This clone only fills the shared repository. The server is measured in the folder that
    // `sync` returns.
    await fillDesigns(await github.addRepo(REPO), join(sandbox.tmpDir, "colleague"));
    await runProgram(sandbox, ["config", "set", "dnaRepo", REPO]);
    const api = apiOf(await startServer(sandbox));
    const synced = await api.dnaGit.sync.mutate();
    if (!synced.ok) throw new Error(synced.message);

    let round = 0;
    /** Changes pages of one design, as the design studio does. Returns their names. */
    const edit = (clone: string) => {
      // Both sides share this count, so every round writes new text. Unchanged pages would leave
      // nothing to commit.
      round += 1;
      const files = Array.from({ length: EDITS }, (_, at) => `page-${at}.html`);
      for (const file of files) {
        writeFileSync(join(clone, design(7), "output", file), `<h1>Round ${round}</h1>\n`);
      }
      return files;
    };
    return compareTimes(
      RUNS,
      () => {
        // The script runs at the root of the clone and needs paths from there, while the API gets
        // the bare names of the pages.
        const files = edit(byHand).map((file) => `${design(7)}/output/${file}`);
        return timeOf(() => run("sh", ["-c", BY_HAND, "by-hand", byHand, ...files]));
      },
      () => {
        const files = edit(synced.repoDir);
        // `acme__site-7` stands for `clients/acme/site-7`, the design that `edit` changes.
        const keep = (file: string) =>
          api.studio.commitPageEdit.mutate({ designId: "acme__site-7", selector: "h1", files: [file] });
        return timeOf(async () => {
          // Sends all 20 edits without waiting in between, so they reach the server together.
          const kept = await Promise.all(files.map(keep));
          // An edit that wasn't committed would make the time look too good.
          if (!kept.every(({ committed }) => committed)) throw new Error(JSON.stringify(kept));
        });
      },
    );
  });
}

export const keptEditsRow: Row = {
  path: `${EDITS} kept edits in the studio, ${DESIGNS} designs`,
  tool: "as many commits and one push",
  unit: "ms",
  aim: { times: 1.5 },
  measure: keepEdits,
};
