import { execFile } from "node:child_process";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import { createServerContext } from "../server/boot/create-server-context.js";
import { loadConfig } from "../server/store/config.js";
import { openSite, type Site } from "../test/flows/session-server.js";

export { apiOf } from "../test/bench/index.js";

export const run = promisify(execFile);

/** Runs `work` in a test environment with the project "site", and closes the environment afterwards. */
export async function withSite<T>(work: (site: Site) => Promise<T>): Promise<T> {
  const site = await openSite();
  const result = await work(site).catch(async (error) => {
    // Closing may complain about what the failed work left running, but only the first error matters.
    await site.sandbox.close().catch(() => undefined);
    throw error;
  });
  await site.sandbox.close();
  return result;
}

/** Registers `count` more projects. */
export async function addProjects({ sandbox }: Site, count: number): Promise<void> {
  const { registry } = createServerContext(await loadConfig());
  for (let number = 1; number <= count; number++) {
    const folder = join(sandbox.home, `project-${number}`);
    mkdirSync(folder);
    await registry.add(folder, `Project ${number}`);
  }
}

export const boardFile = ({ sandbox }: Site) => join(sandbox.dataDir, "projects/site/board.json");

/** Fills the board with copies of a real card that has a long prompt. Returns their ids. */
export async function fillBoard(site: Site, count: number, promptChars = 4_000): Promise<string[]> {
  const id = await site.addCard({ prompt: "Change the page. ".repeat(promptChars / 17) });
  const board = JSON.parse(readFileSync(boardFile(site), "utf8"));
  const [card] = board.cards.filter((each: { id: string }) => each.id === id);
  board.cards = Array.from({ length: count }, (_, at) => ({
    ...card,
    id: `card${String(at).padStart(6, "0")}`,
    title: `Task ${at + 1}`,
  }));
  writeFileSync(boardFile(site), JSON.stringify(board, null, 2));
  return board.cards.map((each: { id: string }) => each.id);
}

/** Commits and pushes `count` small files. */
export async function fillRepo({ repo }: Site, count: number): Promise<void> {
  for (let at = 0; at < count; at++) {
    const folder = join(repo, `part-${Math.floor(at / 100)}`);
    if (at % 100 === 0) mkdirSync(folder);
    writeFileSync(join(folder, `file-${at}.txt`), `This is file ${at}.\n`);
  }
  await run("git", ["add", "--all"], { cwd: repo });
  await run("git", ["commit", "--quiet", "--message=Many files"], { cwd: repo });
  await run("git", ["push", "--quiet"], { cwd: repo });
}
