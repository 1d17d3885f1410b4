import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { docxText } from "../../server/lib/documents/document-text.js";
import { type Api, agentEvent, agentLog, git, releaseAgent, steerAgent } from "../bench/index.js";
import { openCowork } from "./cowork-page.js";

/**
 * Calls read again and again until the matcher passes, for at most 30 seconds.
 */
const eventually = <T>(read: () => T) => expect.poll(read, { timeout: 30_000 });

/** Returns a function that reads a conversation step by step, like the page does, and returns its texts. */
function follow(card: { slug: string; cardId: string }) {
  // The position of the next read. Calls must follow one another, since each continues where the
  // last one ended.
  let at = { offset: 0, file: "" };
  let texts: string[] = [];
  return async (api: Api) => {
    const { turns, reset, offset, file } = await api.coworker.sessionTranscript.query({ ...card, ...at });
    at = { offset, file };
    const said = turns.flatMap(({ blocks }) =>
      blocks.flatMap((block) => ("text" in block ? [block.text] : [])),
    );
    // After a reset, the turns replace the collected texts; otherwise they are added. This is how
    // the list shrinks to the two new texts after /clear.
    texts = reset ? said : [...texts, ...said];
    return texts;
  };
}

it("gives each chat its own agent, and shows each answer once", async () => {
  const { sandbox, own, serve } = await openCowork();
  const server = await serve();
  const { api } = server;
  await api.project.add.mutate({ repoPath: own, name: "Cowork" });
  const chat = (title: string) =>
    api.coworker.continueWithClaude.mutate({ title, prompt: `reply: ${title} is done.` });
  // Both chats start at once, while their shared project doesn't exist yet. They must still end up
  // in one project, with a repository that was seeded once.
  const [first, second] = await Promise.all([chat("One"), chat("Two")]);

  const projects = await api.project.list.query();
  // One is the project added above; the other is the app's own, which therefore gets the slug
  // cowork-2.
  expect(projects.filter(({ name }) => name === "Cowork")).toHaveLength(2);
  expect([first.slug, second.slug]).toEqual(["cowork-2", "cowork-2"]);
  const repo = join(sandbox.dataDir, "cowork-repo");
  expect(await git(repo, "log", "--all", "--format=%s")).toBe("seed cowork repo");

  const check = follow(first);
  await eventually(() => check(api)).toEqual(["reply: One is done.", "One is done."]);
  // Makes a new reader for each attempt, so each one reads the conversation from its start.
  await eventually(() => follow(second)(api)).toContain("Two is done.");
  await server.stop();

  const again = await serve();
  // The reader keeps its position across the restart. If the new server ignored it, the same texts
  // would be added a second time.
  expect(await check(again.api)).toEqual(["reply: One is done.", "One is done."]);
  const { slug, cardId: taskId } = first;
  // The new server may not have found the agents yet that the old one left running. The text must reach them anyway.
  expect(await again.api.session.sendText.mutate({ slug, taskId, text: "/clear" })).toEqual({
    delivered: true,
  });
  // The next message may go out only once the agent has received the command, or it could land in
  // the old conversation.
  await agentEvent(sandbox.agentDir, "command-typed", ({ name }) => name === "clear");
  await again.api.session.sendText.mutate({ slug, taskId, text: "reply: Fresh." });
  await eventually(() => check(again.api)).toEqual(["reply: Fresh.", "Fresh."]);
  // Two starts for two chats: neither the restart nor /clear has launched another agent.
  expect(
    agentLog(sandbox.agentDir).filter(({ event, terminal }) => event === "start" && terminal),
  ).toHaveLength(2);
});

it("can export an item again after the server was killed during an export", async () => {
  const { sandbox, serve } = await openCowork();
  const server = await serve();
  const { itemId: id } = await server.api.coworker.continueWithClaude.mutate({ title: "Plan", prompt: "x" });
  const draft = { title: "Plan", body: "- one\n- two" };
  steerAgent(sandbox.agentDir, {
    printAnswers: [{ match: "Google Doc", orders: ["until: never"], answer: "" }],
  });
  await server.api.coworker.exportGoogleDoc.mutate({ id, draft });
  // Makes sure that the agent is in the middle of the export when the server is killed.
  await agentEvent(sandbox.agentDir, "order", ({ verb }) => verb === "until");
  await server.kill();
  // The agent may outlive its server, so its order to wait is lifted here.
  releaseAgent(sandbox.agentDir, "never");

  const { api } = await serve();
  const links = async () => (await api.coworker.listItems.query()).find((item) => item.id === id)?.links;
  // The new server has to clear the mark that the killed one left, before the export is tried
  // again.
  await eventually(links).toMatchObject({ exportingGdoc: false });
  // This time the agent reports a failure, and the export has to end as a Word file instead.
  steerAgent(sandbox.agentDir, { printAnswers: [{ match: "Google Doc", fail: "no Drive" }] });
  await api.coworker.exportGoogleDoc.mutate({ id, draft });
  const ref = join(sandbox.dataDir, "gdoc-exports/plan.docx");
  await eventually(links).toMatchObject({ exportingGdoc: false, exports: [{ kind: "docx", ref }] });
  // The title becomes the first line, and the list items lose their dashes: "- one" is read back
  // as "one".
  expect(await docxText(readFileSync(ref))).toBe("Plan\none\ntwo");
});
