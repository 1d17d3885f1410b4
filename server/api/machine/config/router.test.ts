/*
 * Runs the config procedures through a tRPC caller against a sandbox with a real config file and
 * fake command-line tools. A setting lives in two places, the file and ctx.config, so the tests on
 * changes compare both, and often the returned view as well. The openLink tests start real child
 * processes and read the recorded calls to see which program got the link. They expect the Linux
 * commands, such as xdg-open.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { answerTool, isAlive, openSandbox, type Sandbox, toolCalls } from "../../../../test/bench/index.js";
import { FocusWorkspace } from "../../../focus/live/focus-workspace.js";
import { getConfigPath } from "../../../store/paths.js";
import { HIDDEN_SECRET } from "../../../store/tokens/hidden-secrets.js";
import type { ServerContext } from "../../context.js";
import { contextOf } from "../context.fixture.js";
import { configRouter } from "./router.js";

/** Starting a program can take long on a busy machine. */
const PATIENCE = { timeout: 30_000 };

let sandbox: Sandbox;
let ctx: ServerContext;
/**
 * Shared by the whole file, because the context hands out this same object and the editor test
 * spies on its methods.
 */
const workspace = new FocusWorkspace();
beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  ctx = contextOf({ getFocusWorkspace: async () => workspace });
  // The file has to start out equal to the live configuration, because setConfig passes the live
  // value to writeConfigKey as the one the page was shown.
  writeFileSync(getConfigPath(), JSON.stringify(ctx.config));
});
/**
 * A function, because beforeEach replaces ctx before each test; a caller built once at load time
 * would hold no context.
 */
const caller = () => configRouter.createCaller(ctx);
const stored = () => JSON.parse(readFileSync(getConfigPath(), "utf8"));

describe("config.get", () => {
  it("shows no tokens, and hides the user's own keys", async () => {
    // The credentials share one text, so a single search of the serialized view finds a leak in
    // whichever field it occurs. The empty studioToken shows that an unset key stays empty instead
    // of getting the hidden mark.
    Object.assign(ctx.config, {
      cloud: { enabled: true, workersUrl: "w", apiToken: "secret" },
      marrowbyApiToken: "secret",
      marrowbyIssuedToken: "secret",
      cloudflareApiToken: "secret",
      teamworkApiKey: "secret",
      studioToken: "",
      models: { providers: { openai: { apiKey: "secret" } } },
    });
    const view = await caller().get();
    expect(JSON.stringify(view)).not.toContain("secret");
    expect(view).toMatchObject({
      cloud: { enabled: true, workersUrl: "w" },
      teamworkApiKey: HIDDEN_SECRET,
      studioToken: "",
      models: { providers: { openai: { apiKey: HIDDEN_SECRET } } },
      mintedTokens: { brain: false },
      tokenStore: "unreadable",
    });
    expect(view).not.toHaveProperty("marrowbyApiToken");
    // The view is built from a clone. Hiding keys in the live object would leave the server
    // without them.
    expect(ctx.config.teamworkApiKey).toBe("secret");
  });
});

describe("config.set", () => {
  it("updates the file, the live configuration and the answer, and removes a setting without a value", async () => {
    expect(await caller().set({ key: "linkBrowser", value: "firefox" })).toMatchObject({
      linkBrowser: "firefox",
    });
    expect([ctx.config.linkBrowser, stored().linkBrowser]).toEqual(["firefox", "firefox"]);
    expect(await caller().set({ key: "linkBrowser" })).not.toHaveProperty("linkBrowser");
    // Checks both copies at once: neither the live configuration nor the file may still contain
    // the removed setting.
    expect([ctx.config, stored()]).not.toContainEqual(expect.objectContaining({ linkBrowser: "firefox" }));
  });

  it("keeps the stored keys if the page sends hidden ones", async () => {
    const models = (openai: string) => ({ providers: { openai: { apiKey: openai } } });
    await caller().set({ key: "models", value: models("secret") });
    const { models: shown } = await caller().get();
    // The page sends back the hidden mark where the key was, together with a real change. The mark
    // must be replaced by the stored key, while the new workflows entry is kept.
    await caller().set({ key: "models", value: { ...shown, workflows: {} } });
    const expected = { ...models("secret"), workflows: {} };
    expect([ctx.config.models, stored().models]).toEqual([expected, expected]);
  });

  it("applies changed editor settings to Focus at once", async () => {
    const spies = [vi.spyOn(workspace, "refreshLocks"), vi.spyOn(workspace, "refreshAwake")];
    await caller().set({ key: "theme", value: "light" });
    // No follower is registered for theme, so storing it must leave the workspace alone.
    for (const spy of spies) expect(spy).not.toHaveBeenCalled();
    await caller().set({ key: "editor", value: { keymap: "vim" } });
    for (const spy of spies) await expect.poll(() => spy, PATIENCE).toHaveBeenCalledOnce();
  });

  it("changes nothing if the file is damaged", async () => {
    // Cut-off JSON makes writeConfigKey reject before setConfig touches ctx.config. So the theme
    // stays dark in memory, and the damaged text stays as it was for the user to repair.
    writeFileSync(getConfigPath(), '{"port"');
    await expect(caller().set({ key: "theme", value: "light" })).rejects.toMatchObject({
      code: "INTERNAL_SERVER_ERROR",
      message: `${getConfigPath()} exists but could not be read; refusing to overwrite it.`,
    });
    expect([ctx.config.theme, readFileSync(getConfigPath(), "utf8")]).toEqual(["dark", '{"port"']);
  });
});

it("stores the user's templates", async () => {
  const saved = await caller().saveTemplate({ name: "a", prompt: "p", group: null });
  // skills was not sent; the empty list comes from the default in the input schema. The null group
  // is returned here but is absent when the templates are read back below.
  expect(saved).toEqual({ id: saved.id, name: "a", prompt: "p", group: null, skills: [] });
  expect(await caller().updateTemplate({ id: saved.id, name: "b" })).toMatchObject({
    name: "b",
    prompt: "p",
  });
  await expect(caller().updateTemplate({ id: "none", name: "c" })).rejects.toMatchObject({
    code: "INTERNAL_SERVER_ERROR",
    message: "Template not found: none",
  });
  // Deleting an unknown id succeeds, unlike updating one, so a repeated delete does no harm.
  expect(await caller().deleteTemplate({ id: "none" })).toEqual({ ok: true });
  expect(await caller().getTemplates()).toEqual([{ id: saved.id, name: "b", prompt: "p", skills: [] }]);
  await caller().deleteTemplate({ id: saved.id });
  expect(await caller().getTemplates()).toEqual([]);
});

describe("config.openLink", () => {
  const url = "https://a.test/x";
  const open = (browser: string) => {
    // Sets the browser directly in the live configuration, which openLink reads on each call, so
    // no file is written.
    Object.assign(ctx.config, { linkBrowser: browser });
    return caller().openLink({ url });
  };

  it("doesn't wait until the browser is closed", async () => {
    // The fake browser doesn't exit, so the answer can come only from the timer that starts once
    // the program has been spawned.
    answerTool(sandbox, { tool: "firefox", hang: true });
    expect(await open("firefox")).toEqual({ ok: true, opened: "firefox" });
    await expect.poll(() => toolCalls(sandbox, "firefox"), PATIENCE).toMatchObject([{ args: [url] }]);
    const pid = toolCalls(sandbox, "firefox")[0]?.pid ?? 0;
    // The program was started detached and would outlive the test run if it weren't killed here.
    onTestFinished(() => void process.kill(pid, "SIGKILL"));
    expect(isAlive(pid)).toBe(true);
  });

  it("uses the system's browser if the chosen one doesn't exist", async () => {
    // Safari has no command on Linux, so openLinkCommand returns null and openLink asks again for
    // the system's browser. The answer still names the configured browser, not the one that was
    // used.
    expect(await open("safari")).toEqual({ ok: true, opened: "safari" });
    await expect.poll(() => toolCalls(sandbox, "xdg-open"), PATIENCE).toMatchObject([{ args: [url] }]);
  });

  it("fails if a browser is missing or opens nothing, so that the page tries it", async () => {
    const logged = vi.spyOn(console, "error").mockReturnValue();
    onTestFinished(() => logged.mockRestore());
    const refusal = { message: "No browser could be opened." };
    // Edge does have a Linux command, so there is no second try with the system's browser: that
    // covers a null command, not a program that fails to start.
    await expect(open("edge")).rejects.toMatchObject(refusal);
    expect(logged.mock.calls.flat()).toEqual([
      expect.stringMatching(/^\[openLink\] microsoft-edge failed: /),
    ]);
    // This program does start, but exits with code 3 during the 500 ms that openLink keeps
    // watching, which counts as a failure too.
    answerTool(sandbox, { tool: "xdg-open", exit: 3 });
    await expect(open("system")).rejects.toMatchObject(refusal);
  });

  it("only opens web pages", async () => {
    await expect(caller().openLink({ url: "file:///etc/passwd" })).rejects.toMatchObject({
      code: "BAD_REQUEST",
      message: "Only http and https links can be opened.",
    });
  });
});

it("config.resetChromeDevtoolsMcp works without input", async () => {
  // The sandbox has no browser profile and nothing to stop, so the counts are zero with and
  // without dryRun.
  const report = { killed: 0, locksRemoved: 0, profileExists: false, warnings: [] };
  expect(await caller().resetChromeDevtoolsMcp()).toEqual({ ...report, dryRun: false });
  expect(await caller().resetChromeDevtoolsMcp({ dryRun: true })).toEqual({ ...report, dryRun: true });
});
