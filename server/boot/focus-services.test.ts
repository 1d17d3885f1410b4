/*
 * Checks what the server hands to the Focus workspace: the board for an agent, the saving of
 * copied text and the switch that keeps the computer awake. The tests call these functions through
 * the `needs` of a real manager or workspace, which a server context builds, so the wiring between
 * them is covered too. The command line is replaced by a fixed one, and the clipboard's text is
 * supplied by the test.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import { defaultConfig } from "../../common/records/default-config.js";
import { openSandbox } from "../../test/bench/index.js";
import * as copiedText from "../focus/live/copied-text.js";
import { KeepAwake } from "../focus/running/keep-awake.js";
import { aSession } from "../focus/session.fixture.js";
import { createServerContext } from "./create-server-context.js";

// The fixed command keeps the expected arguments independent of how the tests are started.
// `hasCliCommand` must return true, or every session would get null instead of a board.
vi.mock("../lib/self-invocation.js", () => ({
  hasCliCommand: () => true,
  cliInvocation: () => ({ exec: "node", args: ["cli.js"], env: {} }),
}));

beforeEach(() => {
  openSandbox({ apply: true });
});

const session = aSession({ name: "Login" });

async function openSite(config = defaultConfig()) {
  const context = createServerContext(config);
  // A new context has port 0, for which no board is offered. The port also becomes part of the
  // address that the agent gets.
  context.port = 7123;
  // The slash at the end matters: the sessions below name the folder with no slash or with two,
  // and both paths lose their end slashes before they are compared.
  const { id } = await context.registry.add("/home/ann/site/", "Site");
  const { needs } = await context.getFocusManager();
  return {
    context,
    id,
    boardMcpServer: async (more: object) => needs.boardMcpServer({ ...session, ...more }),
  };
}

describe("the board of an agent in Focus", () => {
  // The card is passed on only if its own project was found. In the last case no project is called
  // `x`, so the folder decides and `--card` is left out.
  it.each([
    [
      "its card's project, by slug",
      () => ({ cardLink: { projectSlug: "site", cardId: "c1" } }),
      ["--card", "c1"],
    ],
    [
      "its card's project, by id",
      (id: string) => ({ cardLink: { projectSlug: id, cardId: "c1" } }),
      ["--card", "c1"],
    ],
    ["its folder's project", () => ({ workingProjectDir: "/home/ann/site" }), []],
    [
      "its folder's project, when its card's is gone",
      () => ({ cardLink: { projectSlug: "x", cardId: "c1" }, workingProjectDir: "/home/ann/site//" }),
      [],
    ],
  ])("is that of %s", async (_, more, card) => {
    const { id, boardMcpServer } = await openSite();
    const url = "http://127.0.0.1:7123";
    // `--slug` is followed by the project's id, even if the session's link contains the slug.
    expect(await boardMcpServer(more(id))).toEqual({
      name: "board",
      transport: "stdio",
      command: "node",
      args: ["cli.js", "board-mcp", "--url", url, "--slug", id, "--session", "focus-f1", ...card],
      env: {},
      headers: {},
    });
  });

  // The second case uses the folder of an existing project, so only the setting can be the reason
  // for null.
  it.each([
    ["a folder of no project", {}, "/work"],
    ["a user who doesn't want it", { boardMcp: false }, "/home/ann/site"],
  ])("isn't offered to %s", async (_, setting, workingProjectDir) => {
    const { boardMcpServer } = await openSite({ ...defaultConfig(), ...setting });
    expect(await boardMcpServer({ workingProjectDir })).toBeNull();
  });
});

it.each([
  ["a text", "a".repeat(262_144), true],
  ["too long a text", "a".repeat(262_145), false],
  ["blanks", " \n", false],
])("keeps an agent's copy of %s: %s", async (_, text, isKept) => {
  vi.spyOn(copiedText, "readClipboard").mockResolvedValue(text);
  const { context } = await openSite();
  const addClip = vi.spyOn(await context.getFocusStore(), "addClip");
  // The length given here is that of the clipboard's text, so the check for a text copied since
  // then passes. Only the size and the blanks decide: 262,144 characters are kept, one more is
  // not.
  (await context.getFocusWorkspace()).needs?.onClaudeCopy("f1", text.length, "clipboard");
  // `onClaudeCopy` returns nothing to wait for, because it saves the text in the background.
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(addClip.mock.calls).toEqual(isKept ? [["f1", { label: "", text }]] : []);
});

it("keeps the computer awake while an agent works, if the user wants that at the moment", async () => {
  const set = vi.spyOn(KeepAwake.prototype, "set");
  const { context } = await openSite();
  const { needs } = await context.getFocusWorkspace();
  needs?.keepAwake(true);
  // The setting changes after the workspace was built. The second call still passes on false,
  // because the setting is read at each call.
  context.config.editor = { keymap: "default", keepAwakeDuringTurns: false };
  needs?.keepAwake(true);
  expect(set.mock.calls).toEqual([[true], [false]]);
});
