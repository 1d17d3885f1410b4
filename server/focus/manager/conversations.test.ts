/*
 * Drives a session's manager against a scripted agent in a sandbox, to check which conversation a
 * session resumes and when it switches to another. Most tests start the agent, let it speak or
 * type commands, end it, and then look at the session's record. The agent works in its own time,
 * so the tests wait for events in its log before they go on; acting sooner would race with it.
 */
import { mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, it, vi } from "vitest";
import { agentEvent, agentLog, steerAgent } from "../../../test/bench/index.js";
import { findTranscriptById } from "../../agents/conversation/find-conversation.js";
import { searchTranscriptFile } from "../lists/transcript.js";
import { followConversation, transcriptOf } from "./conversations.js";
import { openFocus } from "./manager.fixture.js";

type Focus = Awaited<ReturnType<typeof openFocus>>;

/** A session that has ended, with a message in its conversation. */
async function openSpoken() {
  const focus = await openFocus({ name: "Research" });
  const { sandbox, manager, id, begin } = focus;
  const events = (event: string) => agentLog(sandbox.agentDir).filter((entry) => entry.event === event);
  const say = async (text: string) => {
    // Counted before the text is sent, so that the wait ends with this turn and not with an
    // earlier one.
    const turns = events("turn-end").length;
    await manager.injectText(id, text);
    await expect.poll(() => events("turn-end").length, { timeout: 15_000 }).toBe(turns + 1);
  };
  await begin();
  await say("reply: The harbour is closed");
  await manager.kill(id);
  return { ...focus, events, say };
}

/**
 * Only the session's setup changes. The conversation must still be found, since it is looked up by
 * its id and not by its folder.
 */
async function moveTo({ sandbox, store, id }: Focus, name: string): Promise<void> {
  const workingProjectDir = join(sandbox.root, name);
  mkdirSync(workingProjectDir);
  await store.updateSetup(id, { workingProjectDir });
}

describe("a conversation continues", () => {
  // Each change happens after the first conversation has ended and before it is resumed.
  it.each<[string, (focus: Focus) => unknown]>([
    ["in the same folder", () => undefined],
    ["in another folder, whatever its name", (focus) => moveTo(focus, "my_shop (new) Größe")],
    ["under a new id", ({ sandbox }) => steerAgent(sandbox.agentDir, { newIdAtResume: true })],
    [
      "after a fresh start in which nothing was said",
      async ({ begin, manager, id, sandbox }) => {
        // This start gets a conversation without messages, which must not hide the earlier one
        // that has some.
        await begin();
        await agentEvent(sandbox.agentDir, "command-typed");
        await manager.kill(id);
      },
    ],
    [
      "after a start that failed",
      async ({ sandbox, manager, id }) => {
        steerAgent(sandbox.agentDir, { refuseStart: "Error: the model is not available" });
        // The spawn itself resolves; the agent's refusal shows up later, so it is polled for.
        await manager.spawn(id, "fresh");
        await expect.poll(() => manager.startFailure(id)).toContain("the model is not available");
        // Without this reset, the resume that follows would be refused as well.
        steerAgent(sandbox.agentDir, { refuseStart: undefined });
      },
    ],
  ])("%s", async (_, change) => {
    const focus = await openSpoken();
    const { manager, id, record, events, say } = focus;
    await change(focus);
    expect(await manager.canResume(await record())).toBe(true);
    // Earlier starts have already logged "ready", so only one more than before proves that this
    // resume worked.
    const before = events("ready").length;
    await manager.spawn(id, "resume");
    await expect.poll(() => events("ready").length, { timeout: 15_000 }).toBe(before + 1);
    // In the case of the failed start, this also shows that a successful one clears the old
    // failure.
    expect(manager.startFailure(id)).toBeNull();
    // Make this turn long enough for the server to notice it.
    await say("wait: 1500\nreply: The ferry leaves at six");
    // The search and the usage both cover the whole conversation, before and after it was resumed.
    await expect
      .poll(async () => (await manager.usage(await record()))?.messages, { timeout: 10_000 })
      .toBe(2);
    // Each phrase is found twice, in the prompt and in the reply. If resuming had begun an empty
    // conversation, the harbour would be missing.
    const transcript = (await transcriptOf(await record())) ?? "";
    for (const words of ["harbour is closed", "ferry leaves"])
      expect(await searchTranscriptFile(transcript, words, 9)).toHaveLength(2);
  });

  it("as long as its file exists, and the user can choose an earlier one", async () => {
    const { manager, id, record, begin, say, events } = await openSpoken();
    const first = (await record()).claudeSessionId;
    await begin();
    await say("reply: Another matter");
    await manager.kill(id);
    const second = (await record()).claudeSessionId;
    // The second start added a conversation without dropping the first, and the latest comes
    // first.
    expect((await manager.conversations(id)).map((one) => one.id)).toEqual([second, first]);
    await manager.spawn(id, "resume", first);
    // Choosing the first swaps the two: the second moves to the earlier ones, so it can still be
    // chosen later.
    expect(await record()).toMatchObject({ claudeSessionId: first, earlierConversations: [second] });
    await expect.poll(() => events("ready").at(-1)?.sessionId).toBe(first);
    await manager.kill(id);
    // Both files must go, because with one left the session would fall back to that conversation.
    for (const one of [first, second]) rmSync((await findTranscriptById(one)) ?? "");
    expect(await manager.canResume(await record())).toBe(false);
    await expect(manager.spawn(id, "resume")).rejects.toThrow("No local transcript to resume");
  });
});

it("starts nothing if Claude isn't installed, and says so", async () => {
  const { manager, id, record } = await openFocus();
  vi.stubEnv("PATH", "/nowhere");
  await expect(manager.spawn(id, "fresh")).rejects.toThrow("Claude Code was not found on this machine.");
  vi.unstubAllEnvs();
  // The failed start leaves no trace: no start time and no time entry that would count.
  expect(await record()).toMatchObject({ lastSpawnedAt: null, timeEntries: [] });
});

it("switches to the conversation that the agent started with /clear", async () => {
  const { sandbox, manager, id, record, store, begin } = await openFocus({ name: "Research" });
  await begin();
  await agentEvent(sandbox.agentDir, "command-typed");
  // Nothing has followed the current conversation yet, so there is nothing to switch to.
  expect(await followConversation(store, id)).toBeNull();

  await manager.injectText(id, "/clear");
  const { sessionId } = await agentEvent(sandbox.agentDir, "command-typed", ({ name }) => name === "clear");
  // While another session holds the new id, it counts as taken and is filtered out. Deleting that
  // session frees the id, and the same call then finds it.
  const other = await store.duplicate(id);
  await store.setClaudeSessionId(other.id, String(sessionId));
  expect(await followConversation(store, id)).toBeNull();
  await store.delete(other.id);
  expect(await followConversation(store, id)).toBe(sessionId);
  // The switch is also stored, so a later resume continues the new conversation.
  expect(await record()).toMatchObject({ claudeSessionId: sessionId });
  expect(await manager.canResume(await record())).toBe(true);
});
