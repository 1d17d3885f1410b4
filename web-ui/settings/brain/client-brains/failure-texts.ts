/*
 * Turns the failures of a run into sentences for the user. Problems that concern the whole run or
 * a whole source get their own sentence, while failures of single emails or documents are only
 * counted by cause.
 */
import { ownValue } from "../../../../common/json.js";
import type { BrainLoadCounts } from "../../../../common/records/brain-load.js";
import { counted } from "../../../kit/counted.js";

const sources: Readonly<Record<string, string>> = {
  gemini: "Gemini notes",
  drive: "Drive",
  gmail: "Gmail",
};

/** The messages for problems with the run itself, not with a single email or document. */
const troubles: Readonly<Record<string, string>> = {
  agent: "The agent did not answer, so this run stopped. It runs again at its next time.",
  brain: "The brain did not answer, so this run stopped. It runs again at its next time.",
  app: "Plenara was closed during this run.",
  setup: "The setup was changed during this run.",
  profile: "Later runs can't use what this one learned about the client.",
};

const signIns: Readonly<Record<string, string>> = {
  "not-connected": "Gmail is not connected. Connect it in Settings → Connections → Integrations.",
  "reauth-required": "Gmail access has lapsed. Connect it again in Settings → Connections → Integrations.",
};

const causes: Readonly<Record<string, string>> = {
  "rate-limited": "Google answers no more for now",
  "read-error": "no text could be got out of it",
  "agent-output-invalid": "the agent could make nothing of it",
};

/** Returns the reasons why a run couldn't read everything, each only once. */
export function failureTexts({ failed }: Pick<BrainLoadCounts, "failed">): string[] {
  // A set keeps the order of first insertion and drops equal sentences, so two sources with the
  // same sign-in problem give one message.
  const texts = new Set<string>();
  const items = new Map<string, number>();
  for (const { item, reason } of failed) {
    // Without the prefix, "failed-permanent:http-404" and "http-404" fall under one cause and are
    // counted together.
    const cause = reason.replace(/^failed-permanent:/, "");
    const source = ownValue(sources, item);
    // The sign-in cause is looked up first, so it wins over the message for the item.
    const whole = ownValue(signIns, cause) ?? ownValue(troubles, item);
    if (whole) texts.add(whole);
    else if (cause === "mail-provider")
      texts.add(`${item} was left out: it is a mail provider. Enter the person's address instead.`);
    else if (source)
      texts.add(`${source} could not be searched${cause === "read-error" ? "" : `: ${wordsOf(cause)}`}.`);
    else items.set(cause, (items.get(cause) ?? 0) + 1);
  }
  // Waits until all failures are counted, which puts these sentences last.
  for (const [cause, count] of items) {
    texts.add(
      `${counted(count, "email or document", "emails or documents")} could not be read: ${wordsOf(cause)}.`,
    );
  }
  return [...texts];
}

function wordsOf(cause: string): string {
  // "http-403" yields the status "403". Other causes don't match, and the empty array leaves
  // `status` undefined.
  const [, status] = /^http-(\d+)$/.exec(cause) ?? [];
  return status ? `Google answered with ${status}` : (ownValue(causes, cause) ?? "no reason came back");
}
