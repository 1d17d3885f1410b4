/*
 * Starts WordPress deploys through the app's own caller and checks what they leave behind: the
 * item in the coworker store, the card on the board, the agents' tool config and the files with
 * logins. Each test gets its own sandbox and context, registers a site and then deploys to it. A
 * deploy can fail in two ways, and the tests keep them apart. Problems found after the item was
 * created are recorded with it as status "failed", while a site that another agent still holds
 * makes the call itself reject. Cards, sessions and terminals are set up or mocked directly where
 * a test needs an agent in a certain state.
 */
import { mkdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import type { SessionState } from "../../../common/records/session.js";
import { openSandbox } from "../../../test/bench/index.js";
import { createAppCaller } from "../../api/app-router.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { getDeployCredentialsDir, getWordpressDeploysRepoDir } from "../../store/paths.js";
import { sweepDeployCredentials, writeWpDeployCredentials } from "./deploy-credentials.js";
import { rirorazConfigPath } from "./riroraz-file.js";
import { findRunningDeploy } from "./site-hold.js";

let ctx: ReturnType<typeof createServerContext>;
let sandbox: ReturnType<typeof openSandbox>;
let app: ReturnType<typeof createAppCaller>;
// `app` wraps the same `ctx` object that the tests change, so a method replaced on `ctx` also
// affects calls made through `app`. Both are created again for each test, so that such a
// replacement can't leak into the next one.
beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  ctx = createServerContext(defaultConfig());
  app = createAppCaller(ctx);
  vi.spyOn(console, "error").mockImplementation(() => undefined);
});

/**
 * The site uses an SSH alias, so its deploys write no file with a login. Only sites with
 * `authMethod: "password"` get one.
 */
const add = (name: string, siteUrl: string) =>
  app.sites.upsert({
    ...{ name, siteUrl, authMethod: "ssh-alias", sshAlias: "prod" },
    ...{ wpUsername: "ann", wpAppPassword: "s3cret" },
  });
/**
 * Reads the item back from the store, because a failure is recorded there. `cardId` is undefined
 * if the deploy failed before it had a card. A refusal because of another agent is not caught
 * here, so tests can expect the rejection.
 */
const deploy = async (wpSiteId: string) => {
  const design = { dnaSlug: "acme", dnaName: "Acme", dnaUrl: "https://designs.example/acme/v1/" };
  const { itemId, cardId } = await app.coworker.runWpDeploy({ ...design, wpSiteId, mode: "deploy" });
  return { cardId, item: await (await ctx.getCoworkerStore()).get(itemId) };
};

// The two names differ only in their brackets, and the expected error names both sites with their
// hosts. The refusal comes after the item is created but before the card, hence a failed item
// without a `cardId`.
it("starts no deploy that could reach another site", async () => {
  const { id } = await add("Acme (prod)", "https://acme.example");
  await add("Acme Prod", "https://other.example");
  const { cardId, item } = await deploy(id);
  expect(cardId).toBeUndefined();
  expect(item).toMatchObject({
    ...{ type: "wpdeploy", title: "Deploy Acme", status: "failed" },
    error: expect.stringMatching(/"Acme \(prod\)" \(acme\.example\) and "Acme Prod" \(other\.example\)/),
  });
  // An unknown site has no address, so the check for another agent is skipped and the error ends
  // up in the item.
  expect((await deploy("gone")).item).toMatchObject({
    error: "WordPress site not found in the registry.",
  });
});

// The order matters: the config is changed before a card is created. An agent must not start with
// a profile that still points to the old address.
it("updates the site's address for the agents' tool first, and fails if it can't", async () => {
  const { id } = await add("Acme", "https://acme.example");
  mkdirSync(dirname(rirorazConfigPath()), { recursive: true });
  writeFileSync(
    rirorazConfigPath(),
    JSON.stringify({ sites: { acme: { host: "old.example", mode: "full" } } }),
  );
  // Keep the real method, because it has to be put back for the second half of the test. While it
  // rejects, the deploy fails at its card, which is after the config was written.
  const { getBoardManager } = ctx;
  ctx.getBoardManager = () => Promise.reject(new Error("offline"));
  expect((await deploy(id)).item).toMatchObject({ status: "failed", error: "offline" });
  // The deploy has failed, yet the host has already changed from old.example to acme.example. This
  // proves which step ran first.
  expect(JSON.parse(readFileSync(rirorazConfigPath(), "utf8")).sites.acme.host).toBe("acme.example");

  ctx.getBoardManager = getBoardManager;
  // Half a JSON object can't be parsed, so now the config step itself fails, and no card may
  // follow.
  writeFileSync(rirorazConfigPath(), "{");
  expect((await deploy(id)).item).toMatchObject({
    error: expect.stringContaining("exists but could not be read"),
  });
  const { slug } = await app.coworker.ensureWpDeployProject();
  // Neither attempt may leave a card: the first had no board to put it on, the second ended before
  // that step.
  expect(await (await getBoardManager(slug)).getCards()).toEqual([]);
});

// The other project is registered first and has the same name, so a lookup by name would return
// it. The last call checks that repeating this finds the same project instead of adding one.
it("finds its project by the folder, because the user may have another one with that name", async () => {
  const { id } = await ctx.registry.add("/home/me/deploys", "WordPress Deploys");
  const { slug } = await app.coworker.ensureWpDeployProject();
  expect(slug).not.toBe(await ctx.registry.resolveSlug(id));
  expect(await ctx.registry.get(slug)).toMatchObject({ repoPath: getWordpressDeploysRepoDir() });
  expect(await app.coworker.ensureWpDeployProject()).toEqual({ slug });
});

it("gives an agent that continues a deploy the login from the current settings", async () => {
  // No real agent process is started; the test only looks at the files that are prepared for it.
  vi.spyOn(ctx.terminalManager, "spawn").mockResolvedValue();
  const login = { authMethod: "password", host: "ssh.example", username: "deploy" } as const;
  const acme = {
    ...login,
    name: "Acme",
    siteUrl: "https://acme.example",
    wpUsername: "ann",
    wpAppPassword: "x",
  };
  const { id } = await app.sites.upsert({ ...acme, password: "old" });
  const { cardId = "" } = await deploy(id);
  const file = join(getDeployCredentialsDir(), `${cardId}.json`);
  // Delete the file, as the server does a day after the card was closed.
  rmSync(file);
  // Saving with the same `id` changes the site instead of adding one. The file is gone by now, so
  // the start has to write it again, and "new" can only come from the settings.
  await app.sites.upsert({ ...acme, id, password: "new" });
  const { slug } = await app.coworker.ensureWpDeployProject();
  await app.session.start({ slug, cardId });
  expect(JSON.parse(readFileSync(file, "utf8"))).toMatchObject({ host: "ssh.example", password: "new" });

  // A copy gets its own file, because its prompt would otherwise name that of the first card.
  const copy = await app.board.duplicateCard({ slug, cardId });
  await app.board.moveCard({ slug, cardId, toColumnId: "backlog" });
  await app.session.start({ slug, cardId: copy.id });
  // `copy.prompt` is what `duplicateCard` returned before the start, so the copy must name its own
  // file from the beginning. The contents are read after the start and must equal those of the
  // first card.
  const named = /\S+\.json/.exec(copy.prompt)?.[0] ?? "";
  expect([named, readFileSync(named, "utf8")]).toEqual([
    join(getDeployCredentialsDir(), `${copy.id}.json`),
    readFileSync(file, "utf8"),
  ]);
});

it("removes the logins of cards that no longer exist, after a day", async () => {
  for (const id of ["live", "gone", "new"]) {
    const path = await writeWpDeployCredentials(id, { host: "ssh.example", password: "s3cret" });
    // Sets the file's time to 1970, far more than a day ago. "gone" is old and has no card, so it
    // goes; "live" is just as old but has a card; "new" has no card but was only just written.
    if (id !== "new") utimesSync(path, 0, 0);
  }
  await sweepDeployCredentials([{ id: "live" }]);
  expect((await readdir(getDeployCredentialsDir())).sort()).toEqual(["live.json", "new.json"]);
});

// Each row gives the session's state, what differs from an open card with a dead terminal and no
// record, and whether the site is still held. With null no session is created, which counts as
// held, because the agent may be running on another machine.
it.each<[string, SessionState | null, { column?: string; isAlive?: boolean; hasRecord?: boolean }, boolean]>([
  ["a colleague's machine has", null, {}, true],
  ["is at work", "running", { isAlive: true }, true],
  ["asks something", "review", { isAlive: true }, true],
  ["has written its record", "review", { isAlive: true, hasRecord: true }, false],
  ["was paused", "paused", {}, false],
  ["died", "running", {}, false],
  ["was completed", "review", { column: "done", isAlive: true }, false],
])(
  "decides whether a second agent may work on a site whose first agent %s",
  async (_, state, more, isRefused) => {
    const { column = "in-progress", isAlive = false, hasRecord = false } = more;
    const { id } = await add("Acme", "https://acme.example");
    const { slug } = await app.coworker.ensureWpDeployProject();
    const board = await ctx.getBoardManager(slug);
    const prompt = 'Deploy to WordPress: Deploy "Acme" -> https://www.acme.example/\n\nGo.';
    const input = { title: "Deploy Acme", prompt, columnId: column, baseRef: "main" };
    const card = await board.createCard({ ...input, isolation: "worktree" });
    const workspace = join(sandbox.root, card.id);
    if (state) {
      const sessions = await ctx.getSessionManager(slug);
      await sessions.create(card.id, workspace);
      await sessions.setState(card.id, state);
    }
    // `{}` would not pass `validateDeployRecord`, so here the mere presence of the file frees the
    // site.
    if (hasRecord) {
      mkdirSync(workspace, { recursive: true });
      writeFileSync(join(workspace, "deploy-record.json"), "{}");
    }
    vi.spyOn(ctx.terminalManager, "isAlive").mockReturnValue(isAlive);
    const running = await findRunningDeploy(ctx, slug, "acme.example");
    expect(running?.id).toBe(isRefused ? card.id : undefined);
    // The call rejects instead of returning a failed item, because the site is checked before an
    // item is created.
    if (isRefused) await expect(deploy(id)).rejects.toThrow('"Deploy Acme" has not ended');
  },
);

it("recognizes a copy of a deploy by its site, even if the prompt was edited before", async () => {
  vi.spyOn(ctx.terminalManager, "spawn").mockResolvedValue();
  const { id } = await add("Acme", "https://acme.example");
  const { cardId = "" } = await deploy(id);
  const { slug } = await app.coworker.ensureWpDeployProject();
  // The new prompt no longer mentions acme.example, so the site of the copy can't be found by
  // reading its text.
  await app.board.updateCard({ slug, cardId, updates: { prompt: "Make the header blue." } });
  const copy = await app.board.duplicateCard({ slug, cardId });
  // Terminals have the ids of their cards. Only the first card's agent is alive, so the copy is
  // refused because of that one and not because of itself.
  vi.spyOn(ctx.terminalManager, "isAlive").mockImplementation((terminal) => terminal === cardId);
  await expect(app.session.start({ slug, cardId: copy.id })).rejects.toThrow(
    '"Deploy Acme" has not ended, and two agents would build on acme.example at once.',
  );
});

it("refuses a second agent for a site from Focus too, or while a Focus session is working there", async () => {
  const { id } = await add("Acme", "https://acme.example");
  const { slug } = await app.coworker.ensureWpDeployProject();
  const board = await ctx.getBoardManager(slug);
  const prompt = 'Deploy to WordPress: Deploy "Acme" -> https://acme.example\n\nGo.';
  const base = { prompt, baseRef: "main", isolation: "worktree" } as const;
  // "First" is in progress without a session on this machine, which is enough to hold the site.
  const first = await board.createCard({ ...base, title: "First", columnId: "in-progress" });
  const second = await board.createCard({ ...base, title: "Second", columnId: "backlog" });
  const { id: sessionId } = await app.focus.create();
  await app.focus.adoptCard({ sessionId, projectSlug: slug, cardId: second.id });
  await expect(app.focus.spawn({ sessionId, mode: "fresh" })).rejects.toThrow('"First" has not ended');
  // A running session can't take over or release a card, because the site is only checked when an agent starts.
  const running = vi.spyOn(await ctx.getFocusManager(), "isRunning").mockReturnValue(true);
  const { id: other } = await app.focus.create();
  const third = await board.createCard({ ...base, title: "Third", columnId: "backlog" });
  const adopted = app.focus.adoptCard({ sessionId: other, projectSlug: slug, cardId: third.id });
  await expect(adopted).rejects.toThrow("End this session first.");
  await expect(app.focus.unlinkCard({ sessionId })).rejects.toThrow("End this session first.");
  // From here on, the refusal must not depend on the mock, which reported every Focus session as
  // running.
  running.mockRestore();

  await board.moveCard(first.id, "done");
  await board.moveCard(second.id, "in-progress");
  // With a session of its own, "Second" no longer counts as a card of another machine. It is still
  // linked to the Focus session, because unlinking was refused above.
  await (await ctx.getSessionManager(slug)).create(second.id, sandbox.root);
  await expect(deploy(id)).rejects.toThrow('"Second" has not ended');
});
