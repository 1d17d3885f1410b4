import { truncateText } from "../../common/truncate-text.js";
import { errorMessage } from "../../server/lib/log.js";
import type { CloudAccess } from "../../server/store/context.js";
import { printError } from "../output.js";
import { readHookPayload } from "./payload.js";
import { openSyncedProject } from "./synced-project.js";

const MIN_PROMPT_CHARACTERS = 40;
const MAX_SENT_CHARACTERS = 2_000;
const MAX_REASON_CHARACTERS = 200;
const MAX_TITLE_CHARACTERS = 80;
/** The limit for the whole check. It is short, because the user's prompt waits for the result. */
const TIME_LIMIT_MS = 4_000;

/** Warns the agent if a prompt asks for more than was agreed with the client. */
export async function scopeCheckHook({ slug }: { slug: string }): Promise<void> {
  const payload = await readHookPayload(process.stdin);
  if (typeof payload?.prompt !== "string") return;
  try {
    const cloud = await openSyncedProject(slug, "hooks scope-check");
    const warning = cloud && (await scopeCheck(payload.prompt, { ...cloud, slug }));
    if (warning) await new Promise((resolve) => process.stdout.write(`${warning}\n`, resolve));
  } catch (error) {
    printError(`[scope-check] skipped: ${errorMessage(error)}`);
  }
}

/**
 * Returns a warning for the agent that the prompt may be outside the scope. Empty if it is within the scope, or if that
 * can't be checked.
 */
export async function scopeCheck(
  prompt: string,
  { slug, timeoutMs = TIME_LIMIT_MS, ...cloud }: CloudAccess & { slug: string; timeoutMs?: number },
): Promise<string> {
  const text = prompt.trim();
  if (text.length < MIN_PROMPT_CHARACTERS) return "";
  try {
    // Load these modules only when needed, because that takes longer than everything else here.
    const [{ ScopeClient }, { scopeMatchSchema }] = await Promise.all([
      import("../../server/cloud/scope/scope-client.js"),
      import("../../common/records/scope.js"),
    ]);
    const client = new ScopeClient(cloud, slug);
    const signal = AbortSignal.timeout(timeoutMs);
    const { scope } = await client.get(signal);
    if (scope?.matchMode !== "flag") return "";
    const work = { text: text.slice(0, MAX_SENT_CHARACTERS), kind: "prompt", record: false } as const;
    const { verdict, itemIds, reason } = scopeMatchSchema.parse(await client.match(work, signal));
    if (verdict !== "out" && verdict !== "partial") return "";
    const closest = scope.doc.items.find((item) => item.id === itemIds[0]);
    return warningLine(reason, closest?.title ?? "none");
  } catch {
    return "";
  }
}

function warningLine(reason: string, title: string): string {
  const additionalContext =
    `Scope check: this request may be outside the agreed scope (${truncateText(reason, MAX_REASON_CHARACTERS)}). ` +
    `Closest item: ${truncateText(title, MAX_TITLE_CHARACTERS)}. Tell the developer before starting.`;
  return JSON.stringify({ hookSpecificOutput: { hookEventName: "UserPromptSubmit", additionalContext } });
}
