/*
 * Measures the work on shared designs: publishing one, keeping edits of the studio, and the stops
 * of the server while it uploads films or fingerprints all designs. Every measurement runs inside
 * withTeam, which opens a design team and closes its sandboxes afterwards. The two comparisons do
 * the same job with shell scripts and plain uploads in a separate clone of the shared repository.
 * The other two start a watched server and ask for its longest stops since a noted moment.
 */
import { randomBytes } from "node:crypto";
import { existsSync, mkdirSync, openAsBlob, readdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { listOpenSandboxes, openSandbox } from "../test/bench/sandbox.js";
import { type DesignTeam, openDesignTeam, slug } from "../test/flows/design-machine.fixture.js";
import { startWatchedServer } from "./loop-stops.js";
import { compareTimes, type Measured, type Row } from "./measure.js";
import { apiOf, run } from "./site.js";

const DESIGNS = 300;
const FILES = 40;
const FILE_BYTES = 750_000;
const FILMS = 6;
const FILM_BYTES = 90_000_000;
const EDITS = 20;
const SETTLING_MS = 5_000;
const RUNS = 5;
const REQUEST = { slug, clientSlug: "acme", author: "Ann" };

async function withTeam<T>(work: (team: DesignTeam) => Promise<T>): Promise<T> {
  openSandbox();
  try {
    return await work(await openDesignTeam());
  } finally {
    // Closes whatever is open by now, including sandboxes opened during the work. A failed close
    // is passed over, so the rest still get closed and an error of the work itself is not
    // replaced.
    for (const sandbox of listOpenSandboxes()) await sandbox.close().catch(() => undefined);
  }
}

/**
 * Gives index.html for 0 and file-3.html for 3. The edits rely on the same names to hit pages that
 * exist.
 */
const nameOf = (at: number) => (at === 0 ? "index.html" : `file-${at}.html`);

/**
 * Adds as many designs to the shared repository as a busy team has. Returns the clone in which the bare tools are
 * measured.
 */
async function fillDesignRepo({ github }: DesignTeam, folder: string): Promise<string> {
  const clone = join(folder, "by-hand");
  await run("git", ["clone", "--quiet", github.repo, clone]);
  for (let design = 0; design < DESIGNS; design++) {
    // Spreads the designs over 30 clients, ten for each: design 31 lands in
    // clients/client-1/design-31/output.
    const output = join(clone, "clients", `client-${design % 30}`, `design-${design}`, "output");
    mkdirSync(output, { recursive: true });
    // 300 designs of 40 files make 12,000 small files, and each text differs, so git stores every
    // one as an object of its own.
    for (let at = 0; at < FILES; at++) writeFileSync(join(output, nameOf(at)), `<p>${design} ${at}</p>\n`);
  }
  await run("git", ["add", "--all"], { cwd: clone });
  await run("git", ["commit", "--quiet", "--message=Designs"], { cwd: clone });
  // Names main as the target, whatever the branch of the clone is called.
  await run("git", ["push", "--quiet", "origin", "HEAD:main"], { cwd: clone });
  return clone;
}

function writeDesign(folder: string): void {
  mkdirSync(folder, { recursive: true });
  // Writes 40 files of 750,000 bytes, 30 MB in all. They are random and new on each call, so
  // neither git nor an upload can profit from the run before or from compression.
  for (let at = 0; at < FILES; at++) writeFileSync(join(folder, nameOf(at)), randomBytes(FILE_BYTES));
}

/**
 * Gets the clone as $1 and the design as $2; the word before them in the call fills $0. The old
 * folder has to go first, because cp -r into an existing output would put the copy inside it and
 * leave old files behind. Pulling first lets the push succeed when main has moved on, -f adds
 * files that are ignored, and set -e stops at the first command that fails.
 */
const BY_HAND = `
set -e
cd "$1"
git pull --quiet --rebase origin main
rm -rf "clients/acme/by-hand"
mkdir -p "clients/acme/by-hand"
cp -r "$2" "clients/acme/by-hand/output"
git add -f -A -- "clients/acme/by-hand"
git commit --quiet --message=Publish
git push --quiet origin HEAD:main
`;

async function uploadByHand({ cloud }: DesignTeam, folder: string): Promise<void> {
  // This is one iterator and not a list. The six loops below draw from it together, so each file
  // is taken exactly once and a loop that finishes early goes on with the next file.
  const files = readdirSync(folder).entries();
  const upload = async () => {
    for (const [, name] of files) {
      const url = `${cloud.url}/api/design-files/designs/by-hand/v1/${name}`;
      const headers = { authorization: `Bearer ${cloud.token}` };
      const answer = await fetch(url, { method: "PUT", headers, body: await openAsBlob(join(folder, name)) });
      // Reads the answer to its end, which frees the connection for the next file.
      await answer.arrayBuffer();
    }
  };
  await Promise.all(Array.from({ length: 6 }, upload));
}

function publishing(): Promise<Measured> {
  return withTeam(async (team) => {
    const machine = await team.openMachine();
    const clone = await fillDesignRepo(team, machine.sandbox.root);
    const cardId = await machine.addDesign("Acme", { "design-dna.yml": "dna_hash: a\n", "index.html": "" });
    // The design is written into the worktree of its card, so the page given to addDesign is
    // replaced by new content before each run.
    const output = join(machine.sandbox.worktreeDir, cardId, "output/site");
    const { api } = await machine.serve();
    const publish = () => api.board.publishPreview.mutate({ ...REQUEST, cardId });
    await publish();
    const source = join(machine.sandbox.root, "source");
    return compareTimes(
      RUNS,
      async () => {
        // Both sides write their 30 MB before they take the start time and return their own
        // duration, so creating the files does not count.
        writeDesign(source);
        const start = performance.now();
        await run("sh", ["-c", BY_HAND, "by-hand", clone, source]);
        await uploadByHand(team, source);
        return performance.now() - start;
      },
      async () => {
        writeDesign(output);
        const start = performance.now();
        await publish();
        return performance.now() - start;
      },
    );
  });
}

/**
 * The paths arrive as one text in $2, which is left unquoted so that the shell splits it at
 * blanks; no path may contain one. The nanoseconds give each page new content, since a commit
 * without a change fails and would end the script.
 */
const COMMITS_BY_HAND = `
set -e
cd "$1"
git pull --quiet --rebase origin main
for page in $2; do
  date +%N > "$page"
  git add -- "$page"
  git commit --quiet --message="Edit" -- "$page"
done
git push --quiet origin HEAD:main
`;

function keptEdits(): Promise<Measured> {
  return withTeam(async (team) => {
    const machine = await team.openMachine();
    const clone = await fillDesignRepo(team, machine.sandbox.root);
    const { api } = await machine.serve();
    // The edits below write straight into the local copy of the repository, and writeFileSync
    // creates no folders, so the sync must have brought the design first.
    await api.dnaGit.sync.mutate();
    // Takes index.html and file-1.html to file-19.html, so EDITS must not exceed FILES.
    const pages = Array.from({ length: EDITS }, (_, at) => nameOf(at));
    const design = "clients/client-0/design-0/output";
    let count = 0;
    return compareTimes(
      RUNS,
      async () => {
        // Turns the design into clients/client-1/design-1/output, which exists as well. The two
        // sides thus edit different files and cannot run into conflicts with each other.
        const paths = pages.map((page) => `${design.replaceAll("0", "1")}/${page}`).join(" ");
        await run("sh", ["-c", COMMITS_BY_HAND, "by-hand", clone, paths]);
      },
      async () => {
        // A new number for each run, so every page differs from what the last run committed.
        count += 1;
        // Changes the page on disk first and then asks for the commit, as the call carries only
        // the names of the files. The designId joins client and design with two underscores.
        const keep = async (page: string) => {
          writeFileSync(join(machine.sandbox.dataDir, "dna-git", design, page), `${count}`);
          const edit = { designId: "client-0__design-0", selector: "p", page, files: [page] };
          const { committed, reason } = await api.studio.commitPageEdit.mutate(edit);
          // An edit that was not committed must not count as a quick one.
          if (!committed) throw new Error(reason ?? "not committed");
        };
        // All twenty edits are under way at once, whereas the script makes its commits one after
        // another.
        await Promise.all(pages.map(keep));
      },
    );
  });
}

function stopsWhileUploading(): Promise<Measured> {
  return withTeam(async (team) => {
    const machine = await team.openMachine();
    const cardId = await machine.addDesign("Films", { "index.html": "" });
    const output = join(machine.sandbox.worktreeDir, cardId, "output/site");
    const server = await startWatchedServer(machine.sandbox);
    const publish = () => apiOf(server).board.publishPreview.mutate({ ...REQUEST, cardId });
    // Publish once before measuring: a new server still has work to do, and the first call loads code for all later
    // ones.
    await publish();
    await sleep(SETTLING_MS);
    // One film serves for all six files, which keeps 90 MB in memory and not 540. They are written
    // before begin, so only the upload falls into the measured time.
    const film = randomBytes(FILM_BYTES);
    for (let at = 0; at < FILMS; at++) writeFileSync(join(output, `film-${at}.mp4`), film);
    const begin = Date.now();
    await publish();
    return server.longestStops(begin);
  });
}

/**
 * Stands in for the design skill: reads every page and keeps the processor busy for 5 ms, like the skill's real
 * scripts.
 */
const SKILL = {
  "SKILL.md": "---\nname: dna\n---\n",
  "detector/site-model.mjs": `
import { readdirSync, readFileSync } from "node:fs";
export function loadSiteModel(dir) {
  const pages = readdirSync(dir).map((name) => readFileSync(dir + "/" + name, "utf8"));
  for (const end = Date.now() + 5; Date.now() < end; );
  return pages;
}`,
  "detector/rules/layout-sameness.mjs":
    'export const fingerprintYaml = (pages, { slug }) => "  - " + slug + ": " + pages.length + "\\n";',
};

function stopsWhileFingerprinting(): Promise<Measured> {
  return withTeam(async (team) => {
    const machine = await team.openMachine();
    const { sandbox } = machine;
    await fillDesignRepo(team, sandbox.root);
    const skills = join(sandbox.root, "skills");
    for (const [path, text] of Object.entries(SKILL)) {
      mkdirSync(dirname(join(skills, "dna", path)), { recursive: true });
      writeFileSync(join(skills, "dna", path), text);
    }
    // Must be set before the server starts, because a process gets its environment at that point.
    sandbox.env.PLENARA_HARNESS_DIR = skills;
    const input = { title: "Card", prompt: "reply: Done.", columnId: "backlog", baseRef: "main" };
    const server = await startWatchedServer(sandbox);
    const api = apiOf(server);
    // Fetches the 300 designs beforehand, so that this work does not count among the stops.
    await api.dnaGit.sync.mutate();
    const card = await api.board.createCard.mutate({
      slug,
      isolation: "worktree",
      skills: ["dna"],
      ...input,
    });
    // At 5 ms for each design, 300 of them keep a processor busy for 1.5 s. Done in one go on the
    // server's own thread, that would be thirty times the 50 ms this row allows.
    const begin = Date.now();
    await api.session.start.mutate({ slug, cardId: card.id });
    // The start of the session returns before the fingerprints are done, so this file serves as
    // the sign of their end. The wait has no time limit.
    while (!existsSync(join(sandbox.dataDir, "dna-history/layouts.commit"))) await sleep(50);
    return server.longestStops(begin);
  });
}

export const designRows: readonly Row[] = [
  {
    path: "publishing a design of 40 files, 30 MB",
    tool: "uploads six at a time, and git by hand",
    unit: "ms",
    aim: { times: 1.3 },
    measure: publishing,
  },
  {
    path: "keeping twenty edits of the studio",
    tool: "twenty commits and one push",
    unit: "ms",
    aim: { times: 1.5 },
    measure: keptEdits,
  },
  {
    path: "longest stop while six films of 90 MB are uploaded",
    tool: "an idle process",
    unit: "ms",
    aim: { atMost: 50 },
    measure: stopsWhileUploading,
  },
  {
    path: "longest stop while 300 designs are fingerprinted",
    tool: "an idle process",
    unit: "ms",
    aim: { atMost: 50 },
    measure: stopsWhileFingerprinting,
  },
];
