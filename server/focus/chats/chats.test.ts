import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import type { FocusSession } from "../../../common/records/focus-session.js";
import {
  agentEvent,
  agentLog,
  type LocalModel,
  openLocalModel,
  openSandbox,
  type Sandbox,
  steerAgent,
} from "../../../test/bench/index.js";
import { findTranscriptById } from "../../agents/conversation/find-conversation.js";
import { writeJsonFile } from "../../store/json-file.js";
import { getFocusLocalChatPath, getFocusMcpConfigPath, getFocusSessionDir } from "../../store/paths.js";
import { childHistoryPath } from "../store/chat-files.js";
import { FocusSessionStore } from "../store/focus-session-store.js";
import { type Chats, createChats } from "./chats.js";
import { localChatCompletion, probeLocalLlm } from "./local-model.js";

let sandbox: Sandbox;
let store: FocusSessionStore;
let chats: Chats;
beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  store = new FocusSessionStore();
  chats = createChats(store);
});

async function openChat(model: string, fields: Partial<FocusSession> = {}) {
  const folder = join(sandbox.root, "work");
  mkdirSync(folder, { recursive: true });
  const { id } = await store.createFrom("", { workingProjectDir: folder, ...fields });
  const childId = (await store.addChild(id, model)).children[0]?.id ?? "";
  return {
    id,
    childId,
    ask: (question: string) => chats.childQuery(id, childId, question),
    history: () => store.readChildHistory(id, childId),
  };
}

const starts = () => agentLog(sandbox.agentDir).filter(({ event }) => event === "start");
const UNREACHABLE = "URL could not be reached. Check the address, and whether the model is running.";
const messagesTo = ({ requests }: LocalModel) => requests.map(({ body }) => Object(body).messages);

describe("a side chat with an agent", () => {
  it("continues its own conversation, one question at a time", async () => {
    steerAgent(sandbox.agentDir, { printAnswers: [{ match: "first", answer: "One.", delayMs: 300 }] });
    const chat = await openChat(" haiku ");
    const [first, second] = [chat.ask("the first"), chat.ask("the second")];
    const shown = () => chats.childHistory(chat.id, chat.childId);
    expect(await shown()).toMatchObject([
      { q: "the first", a: "…", isAsked: true },
      { q: "the second", a: "…", isAsked: true },
    ]);
    await first;
    expect(await shown()).toMatchObject([{ a: "One." }, { q: "the second", isAsked: true }]);
    expect(await Promise.all([first, second])).toEqual([{ text: "One." }, { text: "Done." }]);
    const claudeSessionId = (await store.get(chat.id))?.children[0]?.claudeSessionId;
    const [print, tools] = [
      ["--print", "--output-format", "json"],
      ["--allowedTools", "Read,Grep,Glob,WebSearch,WebFetch"],
    ];
    expect(starts().map(({ args }) => args)).toEqual([
      [...print, "--model", "haiku", ...tools],
      [...print, "--resume", claudeSessionId, "--model", "haiku", ...tools],
    ]);
    const at = expect.any(String);
    expect(await shown()).toEqual([
      { q: "the first", a: "One.", at, error: false },
      { q: "the second", a: "Done.", at, error: false },
    ]);
  });

  it.each<[string, (id: string, claudeSessionId: string) => unknown, boolean]>([
    [
      "goes on in another folder",
      async (id) => {
        const workingProjectDir = join(sandbox.root, "my_shop 2");
        mkdirSync(workingProjectDir);
        await store.updateSetup(id, { workingProjectDir });
      },
      true,
    ],
    ["goes on under a new id", () => steerAgent(sandbox.agentDir, { newIdAtResume: true }), true],
    [
      "starts over if its conversation was deleted, and gets its text",
      async (_, claudeSessionId) => rmSync((await findTranscriptById(claudeSessionId)) ?? ""),
      false,
    ],
  ])("%s", async (_, change, goesOn) => {
    const chat = await openChat("haiku");
    const led = async () => (await store.get(chat.id))?.children[0]?.claudeSessionId ?? "";
    await chat.ask("One");
    await change(chat.id, await led());
    expect(await chat.ask("Two")).toEqual({ text: "Done." });
    expect(await chat.ask("Three")).toEqual({ text: "Done." });
    const said = await readFile((await findTranscriptById(await led())) ?? "", "utf8");
    expect(said.includes('"One"')).toBe(goesOn);
    expect(said.includes("Question: One\\n\\nAnswer: Done.")).toBe(!goesOn);
    expect(["Two", "Three"].map((words) => said.includes(`${words}"`))).toEqual([true, true]);
  });

  it("uses the session's MCP servers and permissions", async () => {
    const chat = await openChat("", { dangerouslySkipPermissions: true });
    const config = getFocusMcpConfigPath(chat.id);
    await writeJsonFile(config, { mcpServers: {} });
    await chat.ask("Hello");
    expect(starts()[0]?.args).toEqual([
      ...["--print", "--output-format", "json", "--dangerously-skip-permissions", "--mcp-config", config],
    ]);
  });

  it("ignores the hooks of a folder that the user hasn't allowed", async () => {
    const chat = await openChat("haiku");
    const hook = { hooks: [{ type: "command", command: "touch x" }] };
    const settings = join(sandbox.root, "work", ".claude", "settings.json");
    await writeJsonFile(settings, { hooks: { SessionStart: [hook] } });
    await chat.ask("Hello");
    expect(starts()[0]?.args).toEqual(expect.arrayContaining(["--strict-mcp-config", "user"]));
  });

  it("keeps errors and stopped questions in its history", async () => {
    const answers = [{ match: "fail", fail: "No credit", stderr: "x" }, { delayMs: 60_000 }];
    steerAgent(sandbox.agentDir, { printAnswers: answers });
    const chat = await openChat("haiku");
    expect(await chat.ask("fail")).toEqual({ text: "", error: "No credit" });
    const slow = chat.ask("slow");
    await agentEvent(sandbox.agentDir, "print", ({ prompt }) => prompt === "slow");
    chats.abortChild(chat.childId);
    expect(await slow).toEqual({ text: "", error: "[aborted]" });
    expect(await chat.history()).toMatchObject([
      { a: "No credit", error: true },
      { a: "[aborted]", error: true },
    ]);
  });

  it.each<[string, (chat: Awaited<ReturnType<typeof openChat>>) => Promise<unknown>]>([
    ["Session not found", ({ id }) => store.delete(id)],
    ["Child not found", ({ id, childId }) => store.removeChild(id, childId)],
    [
      "Working project directory does not exist",
      ({ id }) => store.updateSetup(id, { workingProjectDir: "" }),
    ],
  ])("starts no agent if it fails with: %s", async (message, change) => {
    const chat = await openChat("haiku");
    await change(chat);
    await expect(chat.ask("Hello")).rejects.toThrow(message);
    expect(starts()).toEqual([]);
  });
});

describe("a chat with a local model", () => {
  const endpoint = ({ baseUrl }: LocalModel) => ({ baseUrl: `${baseUrl}//`, model: "small" });

  it("continues after a question that got no answer", async () => {
    const model = await openLocalModel();
    const { id } = await store.createFrom("", { runtime: "local", localLlm: endpoint(model) });
    model.failure = { status: 500 };
    expect(await chats.localChat(id, "a")).toEqual({ text: "", error: "LLM endpoint returned 500" });
    model.failure = undefined;
    const answers = await Promise.all([chats.localChat(id, "b"), chats.localChat(id, "c")]);
    expect(answers).toEqual([{ text: "Yes." }, { text: "Yes." }]);
    const [a, b, c] = ["a", "b", "c"].map((content) => ({ role: "user", content }));
    const yes = { role: "assistant", content: "Yes." };
    expect(messagesTo(model)).toEqual([[a], [a, b], [a, b, yes, c]]);
    expect(model.requests[0]).toMatchObject({ path: "/v1/chat/completions", body: { stream: false } });
    const failed = { ...a, error: "LLM endpoint returned 500" };
    expect(await store.readLocalChat(id)).toEqual([failed, b, yes, c, yes]);
  });

  it("sends the model of a side chat earlier answers, but no failed questions", async () => {
    const model = await openLocalModel();
    const chat = await openChat("local", { localLlm: endpoint(model) });
    await chat.ask("a");
    model.answer = null;
    expect(await chat.ask("b")).toEqual({ text: "", error: "LLM response had no message content" });
    await chat.ask("c");
    expect(messagesTo(model)[2]?.map(({ content }: { content: string }) => content)).toEqual([
      ...["a", "Yes.", "c"],
    ]);
  });

  it.each<[string, (chat: { id: string; childId: string }) => Promise<unknown>, (id: string) => string]>([
    ["its session", ({ id }) => store.delete(id), (id) => getFocusSessionDir(id)],
    [
      "the chat",
      ({ id, childId }) => store.removeChild(id, childId),
      (id) => join(getFocusSessionDir(id), "children"),
    ],
  ])("writes no files if the answer arrives after %s was deleted", async (_, remove, placeOf) => {
    const model = await openLocalModel();
    let answer = () => {};
    model.until = new Promise<void>((done) => {
      answer = done;
    });
    const chat = await openChat("local", { runtime: "local", localLlm: endpoint(model) });
    const late = [chat.ask("a"), chats.localChat(chat.id, "b")];
    await vi.waitFor(() => expect(model.requests).toHaveLength(2));
    await remove(chat);
    answer();
    expect(await Promise.all(late)).toEqual([{ text: "Yes." }, { text: "Yes." }]);
    expect(existsSync(placeOf(chat.id))).toBe(false);
  });

  it("answers, and doesn't change a damaged history", async () => {
    const model = await openLocalModel();
    const chat = await openChat("local", { runtime: "local", localLlm: endpoint(model) });
    await chat.ask("a");
    const files = [childHistoryPath(chat.id, chat.childId), getFocusLocalChatPath(chat.id)];
    for (const file of files) writeFileSync(file, '{"cut');
    expect(await chat.ask("b")).toEqual({ text: "Yes." });
    expect(await chats.localChat(chat.id, "c")).toEqual({ text: "Yes." });
    expect(files.map((file) => readFileSync(file, "utf8"))).toEqual(['{"cut', '{"cut']);
  });

  it.each<[string, Partial<LocalModel>, string | undefined, string, string | null]>([
    ["the wrong key", { key: "sk-1" }, "sk-2", "LLM endpoint returned 401", "Endpoint returned 401"],
    ["the right key", { key: "sk-1" }, " sk-1\n", "Yes.", null],
    [
      "a key that no header takes",
      {},
      "sk-1\nsecret",
      "The API key holds characters that can't be sent",
      "The API key holds characters that can't be sent",
    ],
    [
      "a page in place of an answer",
      { failure: { text: "<html>" } },
      undefined,
      "LLM response had no message content",
      null,
    ],
    ["a model that isn't running", { failure: { drop: true } }, undefined, UNREACHABLE, UNREACHABLE],
  ])("returns the right result for %s", async (_, state, apiKey, said, probed) => {
    const model = Object.assign(await openLocalModel(), state);
    const config = { ...endpoint(model), apiKey };
    const question = localChatCompletion(config, [{ role: "user", content: "a" }]);
    const named = (sentence: string) => sentence.replace("URL", config.baseUrl.replace(/\/+$/, ""));
    expect(await question.catch((error: Error) => error.message)).toBe(named(said));
    expect(await probeLocalLlm(config)).toEqual(
      probed === null ? { ok: true } : { ok: false, error: named(probed) },
    );
  });

  it("stops waiting after its time limit", async () => {
    const model = Object.assign(await openLocalModel(), { failure: { silent: true } });
    await expect(localChatCompletion(endpoint(model), [], { timeoutMs: 50 })).rejects.toThrow("timeout");
    expect(await probeLocalLlm(endpoint(model), 50)).toMatchObject({ ok: false });
  });
});
