/*
 * Walks a server context through sixty pseudo-random user actions per seed and checks after each
 * one that at most one agent runs on the site. Only the terminals are replaced: the module-level
 * sets stand in for live processes, so they outlast a simulated restart while the context is
 * swapped. Both starting cards deploy to the same address, and further cards may join during the
 * walk. After each action the reported deploy states are compared with what the sessions and the
 * living agents allow.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { isTurnOpen } from "../../../common/open-turn.js";
import { defaultConfig } from "../../../common/records/default-config.js";
import { openSandbox } from "../../../test/bench/index.js";
import { createAppCaller } from "../../api/app-router.js";
import { createServerContext, type OpenedContext } from "../../boot/create-server-context.js";
import { resumeInterruptedSessions } from "../../boot/recovery.js";
import { studioDeploys } from "../studio/follow-deploys.js";
import { addStudioDeploy } from "../studio/studio-records.js";
import { ensureWordpressDeploysProject } from "./deploy-project.js";

const SITE = "https://acme.example";
const DESIGN = "acme__site";
const STEPS = 60;

/** Returns the same series of numbers for the same seed. */
function seededRandom(seed: number): (sides: number) => number {
  // The seed must not be a multiple of the modulus, or the state would stay 0. The product stays
  // below 2^53, so the arithmetic is exact. Seed 1 gives 48271 first, and with 14 steps that rolls
  // 13, the restart.
  let state = seed;
  return (sides) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % sides;
  };
}

/** The cards whose agents are running. The test only counts them and starts no terminals. */
const living = new Set<string>();
/**
 * Unlike the living set, this one never shrinks during a run, so the end of the test can tell
 * whether any agent ran at all.
 */
const started = new Set<string>();

function openServer(): { ctx: OpenedContext; app: ReturnType<typeof createAppCaller> } {
  const ctx = createServerContext(defaultConfig());
  const { terminalManager } = ctx;
  // Each new context gets its own spies, but they all write to the same sets, so agents are
  // counted across restarts.
  vi.spyOn(terminalManager, "spawn").mockImplementation(async (id) => {
    living.add(id);
    started.add(id);
  });
  vi.spyOn(terminalManager, "killSession").mockImplementation(async (id) => void living.delete(id));
  vi.spyOn(terminalManager, "isAlive").mockImplementation((id) => living.has(id));
  return { ctx, app: createAppCaller(ctx) };
}

it.each([1, 2, 3])(
  "never has two agents on one site, whatever the user does, and reports the state of each deploy (%i)",
  async (seed) => {
    vi.spyOn(console, "error").mockImplementation(() => undefined);
    living.clear();
    started.clear();
    const sandbox = openSandbox({ apply: true });
    // The restart step reassigns both variables. The steps must therefore read them when they run
    // and not keep a manager from an earlier context.
    let { ctx, app } = openServer();
    const slug = await ensureWordpressDeploysProject(ctx.registry);
    const wordpress = { wpUsername: "ann", wpAppPassword: "s3cret" };
    const { id: wpSiteId } = await app.sites.upsert({
      name: "Acme",
      siteUrl: SITE,
      authMethod: "ssh-alias",
      sshAlias: "prod",
      ...wordpress,
    });
    const cards: string[] = [];
    for (const name of ["Home", "Landing"]) {
      // The address belongs in the prompt, because findRunningDeploy learns a card's site from
      // there.
      const prompt = `Deploy to WordPress: Deploy "${name}" -> ${SITE}\n\nGo.`;
      const input = {
        title: name,
        prompt,
        columnId: "backlog",
        baseRef: "main",
        isolation: "worktree",
      } as const;
      const { id } = await (await ctx.getBoardManager(slug)).createCard(input);
      cards.push(id);
      await addStudioDeploy(DESIGN, {
        ...{ cardId: id, boardSlug: slug, wpSiteId: "acme", siteUrl: SITE, mode: "deploy", publishUrl: "p" },
        ...{ exportDir: "", startedAt: new Date().toISOString(), state: "running" },
      });
    }
    const sessions = () => ctx.getSessionManager(slug);
    // Ends the turn without taking the card out of the living set: an agent at rest still counts
    // as one on the site.
    const rest = async (id: string) => {
      if (living.has(id)) await (await sessions()).endTurn(id, "review");
    };
    // Each step gets a card and the one after it. Those that race two calls use both, to hit the
    // gap between checking the site and starting an agent.
    const steps: ((id: string, other: string) => Promise<unknown>)[] = [
      (cardId) => app.session.start({ slug, cardId }),
      (taskId) => app.session.resume({ slug, taskId }),
      (cardId, other) =>
        Promise.allSettled([
          app.session.start({ slug, cardId }),
          app.session.resume({ slug, taskId: other }),
        ]),
      () => app.session.startAll({ slug }),
      (taskId) => app.session.stop({ slug, taskId }),
      (cardId) => app.board.moveCard({ slug, cardId, toColumnId: "backlog" }),
      (cardId) => app.board.trashCard({ slug, cardId }),
      (taskId) => app.session.approve({ slug, taskId }),
      async () => {
        const design = { dnaSlug: "acme", dnaName: "Acme", dnaUrl: "https://designs.example/acme/v1/" };
        const { cardId } = await app.coworker.runWpDeploy({ ...design, wpSiteId, mode: "deploy" });
        if (cardId) cards.push(cardId);
      },
      (cardId) => app.board.updateCard({ slug, cardId, updates: { prompt: "Make it blue." } }),
      async (id) => void (living.has(id) && (await (await sessions()).beginTurn(id))),
      rest,
      async (id) => {
        // Plays an agent's last act: the record is written first and the turn ended after it, so
        // that the record is there once the session is at rest.
        const workspace = join(sandbox.worktreeDir, id);
        if (!living.has(id)) return;
        const pages = [{ source: "index.html", slug: "home", id: 1 }];
        const record = { siteUrl: SITE, rirorazProfile: "acme", designId: DESIGN, publishUrl: "p", pages };
        mkdirSync(workspace, { recursive: true });
        writeFileSync(
          join(workspace, "deploy-record.json"),
          JSON.stringify({ ...record, snippets: [], assets: {} }),
        );
        await rest(id);
      },
      async () => {
        // The order matters: sessions are marked through the old context, then the set is emptied,
        // and only then does recovery run. Emptying it later would forget the agents that recovery
        // has just started.
        for (const id of living) await (await sessions()).markInterrupted(id);
        living.clear();
        ({ ctx, app } = openServer());
        await resumeInterruptedSessions(ctx);
        ctx.hasRecovered = true;
      },
    ];
    const roll = seededRandom(seed);
    const done: string[] = [];
    for (let step = 0; step < STEPS; step++) {
      const [which, at] = [roll(steps.length), roll(cards.length)];
      // Picks the rolled card and its successor, wrapping around: with cards A and B, a roll of 1
      // gives B, A, B, so id is B and other is A.
      const [id = "", other = ""] = [...cards.slice(at), ...cards];
      done.push(`${which}:${at}`);
      // A step may be refused, for example when the site is taken. That is a valid outcome, so
      // only the state afterwards counts.
      await steps[which]?.(id, other).catch(() => undefined);
      // The last six steps stand on both sides, so they never decide the result but show up in the
      // failure message.
      expect([living.size > 1, done.slice(-6)]).toEqual([false, done.slice(-6)]);
      const check = async () => ({ state: "fail" as const, pages: [], findings: ["x"], checkedAt: "" });
      for (const { cardId, state, record } of await studioDeploys(ctx, { designId: DESIGN }, check)) {
        const session = await (await sessions()).get(cardId);
        const isAtWork = session !== null && living.has(cardId) && isTurnOpen(session);
        // A living agent with an open turn outranks a record. Without either, several states are
        // acceptable, since a deploy may not have begun or may have ended without a result.
        const expected = isAtWork ? ["running"] : record ? ["done"] : ["waiting", "failed", "running"];
        expect({ expected, state, session, steps: done.slice(-6) }).toMatchObject({
          expected: expect.arrayContaining([state]),
        });
      }
    }
    // Guards against an empty success: if every start were refused, the limit of one agent would
    // hold trivially.
    expect(started.size).toBeGreaterThan(0);
  },
);
