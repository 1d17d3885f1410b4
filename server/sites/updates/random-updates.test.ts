import { readdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { git } from "../../../test/bench/index.js";
import { getSessionContext } from "../../agents/session/card-session.js";
import { recreateWorktree } from "../../agents/session/prepare-workspace.js";
import { createWorktree } from "../../agents/worktrees/worktrees.js";
import { errorMessage } from "../../lib/log.js";
import { publishPreview } from "../publish/publish-preview.js";
import { writeText } from "../repo/design-repo.fixture.js";
import { commitStudioChanges, withDesignRepo } from "../repo/design-repo.js";
import { NeedsAgent } from "./needs-agent.js";
import { openLiveSite } from "./updates.fixture.js";

const STEPS = 16;
const LINES = "a\nb\nc\nd\n";
const MARKS = /^(?:<<<<<<<|=======|>>>>>>>).*\n/gm;

/** An agent, with the words that it has added and removed since it last published. */
interface Agent {
  id: string;
  worktree: string;
  pages: string;
  added: Set<string>;
  removed: Set<string>;
}

/** Returns the same series of numbers for the same seed. */
function seededRandom(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % below;
  };
}

it("loses no word that was published or saved, whatever fails in between", async () => {
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  const { ctx, slug, board, host, cloud, shared, site, update } = await openLiveSite({});
  const project = await ctx.registry.get(slug);
  if (!project) throw new Error("The project is missing.");
  const pick = seededRandom(7);
  const wordsOf = (text: string) => text.match(/w\d+/g) ?? [];
  const expected = new Set<string>();

  // A design that has become a site, and two updates of it.
  const prompt = { title: "Bolt", prompt: "", columnId: "backlog", baseRef: "dna-base" };
  const { id } = await board.createCard({ ...prompt, isolation: "worktree" });
  await board.updateCard(id, { dnaOutputSlug: "bolt" });
  const worktree = await createWorktree(project.repoPath, id, "dna-base");
  const agentOf = (card: string, worktree: string, folder: string): Agent => ({
    ...{ id: card, worktree, pages: join(worktree, "output", folder) },
    ...{ added: new Set(), removed: new Set() },
  });
  const agents = [agentOf(id, worktree, "bolt")];
  for (const page of ["index.html", "team.html"]) await writeText(join(worktree, "output/bolt", page), LINES);
  await publishPreview(ctx, { slug, cardId: id, clientSlug: "bolt" });
  const row = { ...site, ...host.sites[1], id: String(host.sites[1]?.id) };
  for (const title of ["One", "Two"]) {
    const { card, worktreePath } = await update(title, { site: row });
    agents.push(agentOf(card.id, worktreePath, card.dnaOutputSlug ?? ""));
  }

  async function edit({ pages, added, removed }: Agent, word: string): Promise<void> {
    const names = (await readdir(pages)).filter((name) => name !== "index.html");
    const name = names[pick(names.length + 1)] ?? "index.html";
    const text = await readFile(join(pages, name), "utf8");
    const kind = pick(8);
    if (kind === 0 && name !== "index.html") {
      for (const gone of wordsOf(text)) if (!added.delete(gone)) removed.add(gone);
      return rm(join(pages, name));
    }
    added.add(word);
    if (kind === 1) return writeText(join(pages, `${word}.html`), `${word}\n`);
    return writeText(join(pages, name), withWord(text, word));
  }

  function withWord(text: string, word: string): string {
    const lines = text.split("\n");
    lines[pick(lines.length)] += ` ${word}`;
    return lines.join("\n");
  }

  /** Edits the folder into which the card has published, even if the site's source has moved. */
  async function editInStudio({ id: cardId }: Agent, word: string): Promise<void> {
    const page = `${(await board.getCard(cardId))?.dnaRepoPath}/output/index.html`;
    await withDesignRepo(async () => undefined);
    await shared.write(page, withWord((await shared.read(page)) ?? "", word));
    expect(await commitStudioChanges([page], `studio edit ${word}`)).toBe(true);
    expected.add(word);
  }

  /** Resolves a conflict as an agent does that is told about it: keeps what both have written. */
  async function settle({ worktree: dir }: Agent, commit: string): Promise<void> {
    await git(dir, "merge", commit).catch(() => undefined);
    const names = await git(dir, "diff", "--name-only", "--diff-filter=U");
    for (const path of names.split("\n").filter(Boolean)) {
      const text = await readFile(join(dir, path), "utf8");
      await writeFile(join(dir, path), text.replace(MARKS, ""));
    }
    await git(dir, "add", "-A");
    await git(dir, "commit", "--quiet", "--allow-empty", "-m", "Settled");
  }

  const orderOf = (error: unknown) => (error instanceof NeedsAgent ? error.order.text : errorMessage(error));
  let conflicts = 0;
  async function publish(agent: Agent): Promise<void> {
    const request = { slug, cardId: agent.id, clientSlug: "bolt" };
    const refusal = await publishPreview(ctx, request).then(({ siteAlert }) => siteAlert, orderOf);
    const commit = /git merge (\w+)/.exec(refusal ?? "")?.[1];
    if (commit) {
      conflicts += 1;
      await settle(agent, commit);
      return publish(agent);
    }
    expect(refusal).toBeNull();
    for (const word of agent.removed) expected.delete(word);
    for (const word of agent.added) expected.add(word);
    agent.added.clear();
    agent.removed.clear();
  }

  let isFull = false;
  cloud.handle("PUT /api/design-files/designs/**", () =>
    isFull ? { status: 500, json: { error: "full" } } : undefined,
  );

  /** Lets an upload fail, deletes the worktree and recreates it. */
  async function disturb(agent: Agent): Promise<void> {
    isFull = true;
    const request = { slug, cardId: agent.id, clientSlug: "bolt" };
    const refusal = await publishPreview(ctx, request).then(() => "published", orderOf);
    const commit = /git merge (\w+)/.exec(refusal)?.[1];
    if (commit) await settle(agent, commit);
    else expect(refusal).toContain("failed: index.html");
    isFull = false;
    await rm(agent.worktree, { recursive: true });
    const card = await board.getCard(agent.id);
    if (!card || !project) throw new Error("The card is missing.");
    await recreateWorktree(ctx, { ...(await getSessionContext(ctx, slug, project, card.id)), card });
  }

  for (let step = 1; step <= STEPS; step += 1) {
    const agent = agents[pick(agents.length)];
    if (!agent) continue;
    await edit(agent, `w${step}`);
    const next = pick(5);
    if (next < 2) await publish(agent);
    else if (next === 2) await disturb(agent);
    else if (next === 3 && agent === agents[0]) await editInStudio(agent, `w${step}00`);
  }
  for (const agent of agents) await publish(agent);

  await withDesignRepo(async () => undefined);
  const source = join(shared.dir, String(host.sites[1]?.repoPath), "output");
  const texts = (await readdir(source)).map((name) => readFile(join(source, name), "utf8"));
  const words = new Set(wordsOf((await Promise.all(texts)).join("\n")));
  expect([...expected].filter((word) => !words.has(word))).toEqual([]);
  expect(expected.size).toBeGreaterThan(STEPS / 3);
  expect(conflicts).toBeGreaterThan(0);
});
