import { readdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { errorMessage } from "../../lib/log.js";
import { pushDesignToDnaRepo } from "../repo/push-design.js";
import {
  assertSiteUnchanged,
  beginSitePublish,
  bringSite,
  settleSitePublish,
  sitePushed,
} from "./site-publish.js";
import { openLiveSite } from "./updates.fixture.js";

const STEPS = 12;
const LINES = "a\nb\nc\nd\n";
const MARKS = /^(?:<<<<<<<|=======|>>>>>>>).*\n/gm;

type UpdateCard = Awaited<ReturnType<Awaited<ReturnType<typeof openLiveSite>>["update"]>>;
/** With the words that it has written and taken away since it last published. */
type Agent = UpdateCard & { added: Set<string>; removed: Set<string> };

/** Always the same row of numbers. */
function randomRow(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % below;
  };
}

it("loses no published word, in whatever order cards add, remove, publish and settle", async () => {
  const { ctx, slug, board, host, shared, update } = await openLiveSite({
    "index.html": LINES,
    "team.html": LINES,
  });
  const project = await ctx.registry.get(slug);
  if (!project) throw new Error("The project is missing.");
  const pick = randomRow(7);
  const wordsOf = (text: string) => text.match(/w\d+/g) ?? [];
  const expected = new Set<string>();
  const agents: Agent[] = [];
  for (const title of ["One", "Two", "Three"])
    agents.push({ ...(await update(title)), added: new Set(), removed: new Set() });

  async function edit({ pages, write, added, removed }: Agent, word: string): Promise<void> {
    const names = (await readdir(pages)).filter((name) => name !== "index.html");
    const name = names[pick(names.length + 1)] ?? "index.html";
    const text = await readFile(join(pages, name), "utf8");
    const kind = pick(8);
    if (kind === 0 && name !== "index.html") {
      for (const gone of wordsOf(text)) if (!added.delete(gone)) removed.add(gone);
      return rm(join(pages, name));
    }
    added.add(word);
    if (kind === 1) return write(`${word}.html`, `${word}\n`);
    const lines = text.split("\n");
    lines[pick(lines.length)] += ` ${word}`;
    return write(name, lines.join("\n"));
  }

  /** As an agent does it that is told of a conflict: it keeps what both have written. */
  async function settle({ git, worktreePath }: Agent, commit: string): Promise<void> {
    await git("merge", commit).catch(() => undefined);
    for (const path of (await git("diff", "--name-only", "--diff-filter=U")).split("\n").filter(Boolean)) {
      const file = join(worktreePath, path);
      const text = await readFile(file, "utf8");
      await writeFile(file, text.replace(MARKS, ""));
    }
    await git("add", "-A");
    await git("commit", "--quiet", "--allow-empty", "-m", "Settled");
  }

  let conflicts = 0;
  async function publish(agent: Agent): Promise<void> {
    const { worktreePath, pages } = agent;
    const card = await board.getCard(agent.card.id);
    if (!card || !project) throw new Error("The card is missing.");
    const preview = { slug, project, card, workspace: worktreePath, dir: pages };
    const begun = await beginSitePublish(ctx, preview);
    const refusal = await bringSite(begun).catch(errorMessage);
    if (typeof refusal === "string") {
      conflicts += 1;
      await settle(agent, /git merge (\w+)/.exec(refusal)?.[1] ?? refusal);
      return publish(agent);
    }
    expect(refusal).toBeNull();
    const title = card.title;
    const input = { cardId: card.id, clientSlug: "acme", title, version: null, url: null, outputDir: pages };
    const push = await pushDesignToDnaRepo(input, { check: (dir) => assertSiteUnchanged(begun, dir) });
    await sitePushed(begun, push);
    expect(await settleSitePublish(ctx, begun, push, { title, clientSlug: "acme" })).toBeNull();
    for (const word of agent.removed) expected.delete(word);
    for (const word of agent.added) expected.add(word);
    agent.added.clear();
    agent.removed.clear();
  }

  for (let step = 1; step <= STEPS; step += 1) {
    const agent = agents[pick(agents.length)];
    if (!agent) continue;
    await edit(agent, `w${step}`);
    if (pick(2) === 0) await publish(agent);
  }
  for (const agent of agents) await publish(agent);

  const source = join(shared.dir, String(host.sites[0]?.repoPath), "output");
  const texts = (await readdir(source)).map((name) => readFile(join(source, name), "utf8"));
  const words = new Set(wordsOf((await Promise.all(texts)).join("\n")));
  expect([...expected].filter((word) => !words.has(word))).toEqual([]);
  expect(expected.size).toBeGreaterThan(STEPS / 2);
  expect(conflicts).toBeGreaterThan(0);
});
