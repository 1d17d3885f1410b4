import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, it, vi } from "vitest";
import { fileSandbox, git, makeRepo, openTeamCloud } from "../../../test/bench/index.js";
import type { BrainSyncPhase } from "../../agents/context.js";
import { clearSyncedFiles } from "../../agents/memory/clear-synced-files.js";
import { syncBrain } from "./brain-sync.js";

/**
 * Machines and cards write, sync, finish and get killed at random, and no word may be lost. A few rounds find most
 * mistakes. After a change to the sync, run a hundred games of 30 rounds by hand.
 */
const GAMES: [setting: Setting, seed: number, rounds: number][] = [
  ["no git", 1, 20],
  ["ignored", 2, 5],
  ["tracked", 3, 5],
];

type Setting = "no git" | "untracked" | "ignored" | "tracked";

/** Simulates a killed process: after a number of steps, nothing is written or sent any more. */
const life = vi.hoisted(() => ({
  stepsLeft: Number.POSITIVE_INFINITY,
  /** What another process does between two steps of the sync. */
  between: () => {},
  step() {
    this.stepsLeft -= 1;
    return this.stepsLeft >= 0;
  },
}));

vi.mock("node:fs/promises", async (importOriginal) => {
  const fs = await importOriginal<typeof import("node:fs/promises")>();
  const gated: Record<string, unknown> = {};
  for (const name of ["writeFile", "appendFile", "rename", "rm", "rmdir", "mkdir", "utimes"] as const) {
    const write: (...args: never[]) => Promise<unknown> = fs[name];
    gated[name] = async (...args: never[]) => {
      life.between();
      if (!life.step()) throw new Error("killed");
      return write(...args);
    };
  }
  return { ...fs, ...gated };
});

const EXTRA = ["notes.md"];
const KEYS = [
  "CLAUDE.md",
  "app/CLAUDE.md",
  "notes.md",
  ".skerrow/memory.md",
  ".skerrow/voxbury.md",
  ".claude/buglog.json",
];
const PHASES: BrainSyncPhase[] = ["start", "heartbeat", "end", "sync-now"];

/** Returns the file's text with one more entry, as an agent would write it. */
function withEntry(key: string, text: string, word: string): string {
  if (key.endsWith(".json")) {
    const { bugs = [] } = text ? JSON.parse(text) : {};
    return `${JSON.stringify({ version: 1, bugs: [...bugs, { id: word, error_message: word }] }, null, 2)}\n`;
  }
  if (key.endsWith("memory.md")) return `${text || "## Monday\n"}| 10:00 | ${word} |\n`;
  if (key.endsWith("voxbury.md")) return `${text || "# Shop\n\n## Key Learnings\n"}- ${word}\n`;
  return `${text}${word}\n`;
}

function addEntry(folder: string, key: string, word: string): void {
  const path = join(folder, key);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, withEntry(key, existsSync(path) ? readFileSync(path, "utf8") : "", word));
}

function textsBelow(folder: string): string[] {
  if (!existsSync(folder)) return [];
  return readdirSync(folder)
    .filter((name) => name !== ".git")
    .flatMap((name) => {
      const path = join(folder, name);
      return statSync(path).isDirectory() ? textsBelow(path) : [readFileSync(path, "utf8")];
    });
}

interface Workspace {
  folder: string;
  /** If this is a card's worktree, the repository that it belongs to. */
  repo?: string;
}

async function openWorkspaces(setting: Setting, parent: string): Promise<Workspace[]> {
  const names = ["one", "two"];
  if (setting === "no git") {
    for (const name of names) mkdirSync(join(parent, name), { recursive: true });
    return names.map((name) => ({ folder: join(parent, name) }));
  }
  const files: Record<string, string> = { "a.txt": "a" };
  if (setting === "tracked") for (const key of KEYS) files[key] = withEntry(key, "", "start");
  if (setting === "ignored") files[".gitignore"] = "CLAUDE.md\n.skerrow/\n";
  const workspaces: Workspace[] = [];
  for (const name of names) {
    const folder = join(parent, name);
    const repo = await makeRepo({ files, run: [`worktree add -q -b ${name} ${folder}`] });
    workspaces.push({ folder: repo }, { folder, repo });
  }
  return workspaces;
}

function randomFrom(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}

/**
 * Plays one game. Returns the lost words, the requests that still transfer files in the end, and a log of all steps.
 */
async function play(setting: Setting, seed: number, rounds: number) {
  const random = randomFrom(seed);
  const pick = <T>(list: readonly T[]): T => {
    const found = list[random(list.length)];
    if (found === undefined) throw new Error("nothing to pick from");
    return found;
  };
  const { home, dataDir, tmpDir } = fileSandbox();
  const cloud = await openTeamCloud();
  const files = cloud.brain.files("shop");
  const workspaces = await openWorkspaces(setting, join(tmpDir, `game-${seed}`));
  const story: string[] = [];
  const words: string[] = [];
  let isOver = false;
  let checks = 0;

  const newWord = (key: string, path: string) => {
    const word = `word-${seed}-${words.length}-`;
    words.push(word);
    story.push(`  ${word} into ${key} of ${path}`);
    return word;
  };
  const edit = ({ folder }: Workspace) => {
    const key = pick(KEYS);
    // Don't edit while this temporary file exists. The sync may already have checked the original for the last time,
    // and would overwrite the edit.
    if (existsSync(join(folder, key.replace(/(\.\w+)$/, ".conflict.part$1")))) return;
    addEntry(folder, key, newWord(key, folder));
  };
  const editInCloud = () => {
    const key = pick(KEYS);
    const text = withEntry(key, files.get(key)?.text ?? "", newWord(key, "the cloud"));
    cloud.brain.put("shop", key, text);
  };

  cloud.handle("* /api/brain/shop/**", ({ method, text }, key = "") => {
    if (key === "_index") checks += 1;
    // Only change the cloud before the sync reads the index for the second time, because it can't notice later changes.
    else if (method === "GET" && checks === 1 && !isOver && random(10) === 0) editInCloud();
    if (life.step()) return undefined;
    // The last upload before a kill may have arrived anyway.
    if (method === "PUT" && life.stepsLeft === -1 && random(2) === 0) cloud.brain.put("shop", key, text);
    return { drop: true };
  });

  const sync = async (workspace: Workspace, phase: BrainSyncPhase, steps = Number.POSITIVE_INFINITY) => {
    checks = 0;
    life.stepsLeft = steps;
    life.between = () => {
      if (!isOver && random(40) === 0) edit(workspace);
    };
    const access = { workersUrl: cloud.url, apiToken: cloud.token };
    const result = await syncBrain("shop", workspace.folder, access, EXTRA, phase).catch(String);
    life.stepsLeft = Number.POSITIVE_INFINITY;
    life.between = () => {};
    // Otherwise the next process would wait until these locks are old.
    rmSync(join(dataDir, "locks"), { recursive: true, force: true });
    const moved = JSON.stringify(result, (name, value) => (name === "unchanged" ? undefined : value));
    story.push(`${phase} of ${workspace.folder}, ${steps} steps: ${moved}`);
    return moved;
  };
  const finish = async ({ folder, repo = "" }: Workspace) => {
    story.push(`finish ${folder}`);
    await sync({ folder, repo }, "end", random(3) === 0 ? random(40) : undefined);
    await git(folder, "commit", "-q", "--allow-empty", "-am", "Work");
    await clearSyncedFiles(folder, "a1b2c");
    await git(repo, "worktree", "remove", folder).catch(() => story.push("  it stays"));
    if (existsSync(folder)) return;
    await git(repo, "worktree", "add", "-q", "-b", `card-${story.length}`, folder, "main");
  };

  for (let round = 0; round < rounds; round++) {
    const workspace = pick(workspaces);
    const choice = random(12);
    if (choice < 4) edit(workspace);
    else if (choice === 4) editInCloud();
    else if (choice === 5 && workspace.repo) await finish(workspace);
    else await sync(workspace, pick(PHASES), random(3) === 0 ? random(60) : undefined);
  }
  const texts = [...files.values()].map(({ text }) => text);
  for (const folder of [...workspaces.map(({ folder }) => folder), join(home, ".plenara/conflicts")]) {
    texts.push(...textsBelow(folder));
  }
  for (const { repo } of workspaces) if (repo) texts.push(await git(repo, "log", "-p", "--all"));
  const all = texts.join("\n");

  isOver = true;
  for (let round = 0; round < 3; round++)
    for (const workspace of workspaces) await sync(workspace, "sync-now");
  cloud.requests.length = 0;
  for (const workspace of workspaces) await sync(workspace, "sync-now");
  const restless = cloud.requests.map(({ path }) => path).filter((path) => !path.endsWith("_index"));
  return { lost: words.filter((word) => !all.includes(word)), restless, story };
}

it.each(GAMES)(
  "loses no text, and has nothing left to transfer in the end: %s",
  async (setting, seed, rounds) => {
    const { lost, restless, story } = await play(setting, seed, rounds);
    expect({ lost, restless }, story.join("\n")).toEqual({ lost: [], restless: [] });
  },
);
