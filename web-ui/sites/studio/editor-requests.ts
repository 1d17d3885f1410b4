import { textOf } from "../../../common/json.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, type RpcInputs, type RpcOutputs, server } from "../../kit/rpc.js";
import { runStudioJob } from "../../shell/studio-job.js";
import { openBoardCard } from "../../shell/window-events.js";
import type { EditorMessage } from "./protocol.js";

/** What the editor's requests need from the screen. */
export interface EditorHost {
  post(type: `host:${string}`, fields: Record<string, unknown>): void;
  /** Shows an error above the editor. */
  fail(sentence: string): void;
  /** Says which review the current design belongs to. Null if clients can't comment on the design. */
  identity: RpcOutputs["studio"]["reviewIdentity"] | undefined;
  refreshComments(): Promise<unknown>;
}

/**
 * Answers the editor's requests to the server. Each answer has the id of its request, so several can be in progress.
 */
export function answerRequest(message: EditorMessage, host: EditorHost): void {
  switch (message.type) {
    case "editor:generate":
      void reply(message, host, "host:generated", async () => ({
        assetUrl: await runStudioJob(textOf(message.cartridgeId), Object(message.args)),
      }));
      break;
    case "editor:agent":
      void reply(message, host, "host:agentReply", () => askAgent(message));
      break;
    case "editor:resolveThread":
      void reply(message, host, "host:threadResolved", () => resolveThread(message, host));
      break;
    case "editor:pageEdited":
      void commitEdit(message, host);
      break;
    case "editor:openCard":
      void openCard(message, host);
      break;
    default:
  }
}

async function reply(
  { requestId }: EditorMessage,
  { post }: EditorHost,
  type: `host:${string}`,
  work: () => Promise<object>,
): Promise<void> {
  try {
    post(type, { requestId, ok: true, ...(await work()) });
  } catch (error) {
    post(type, { requestId, ok: false, error: errorSentence(error) });
  }
}

async function askAgent(message: EditorMessage): Promise<object> {
  // The message isn't checked here, because the server refuses invalid ones.
  const { kind, prompt, image, history, maxTokens }: RpcInputs["studio"]["agent"] = Object(message);
  const request = { kind, prompt, image, history, maxTokens };
  const { text, model, usage, cost } = await server.studio.agent.mutate(request, longCall);
  return { text, model, usage, cost };
}

/**
 * Notes that were sent although closing their thread failed. On the next attempt, the client must not get them again.
 */
const sentNotes = new Set<string>();

async function resolveThread({ threadId, note: text }: EditorMessage, host: EditorHost): Promise<object> {
  const { identity } = host;
  if (!identity) throw new Error("this design has no review link");
  const { projectSlug, designCardId, version, clientSlug } = identity;
  const design = { projectSlug, designCardId, version };
  const id = textOf(threadId);
  const body = textOf(text);
  const note = JSON.stringify([id, body]);
  if (!sentNotes.has(note)) {
    await server.review.reply.mutate({ ...design, clientSlug, body, threadRootId: id }, longCall);
    sentNotes.add(note);
  }
  await server.review.resolveThread.mutate({ ...design, id, status: "resolved" }, longCall);
  sentNotes.delete(note);
  await host.refreshComments();
  return {};
}

/** Commits an edit to the shared repository. The editor has already written the files. */
async function commitEdit(message: EditorMessage, { post, fail }: EditorHost): Promise<void> {
  const { files = [] }: { files?: string[] } = Object(message);
  const [designId, selector] = [textOf(message.designId), textOf(message.selector)];
  const page = textOf(message.page) || "index.html";
  try {
    const edit = { designId, selector, page, files };
    const { committed, reason } = await server.studio.commitPageEdit.mutate(edit, longCall);
    if (!committed && reason) post("host:editRejected", { designId, selector, reason });
  } catch (error) {
    fail(`page edit not committed: ${errorSentence(error)}`);
  }
}

async function openCard({ designId }: EditorMessage, { fail }: EditorHost): Promise<void> {
  try {
    const card = await server.studio.cardForDesign.query({ designId: textOf(designId) });
    if (card) openBoardCard(card.slug, card.cardId);
    else fail("this design's card is not on this machine");
  } catch (error) {
    fail(errorSentence(error));
  }
}
