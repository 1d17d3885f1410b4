/*
 * Has the agent write a client's relevance profile, either from what the team already knows or
 * from the current profile and the results of a run. Both functions send fixed instructions with a
 * message of labelled lists, and pass the reply through `cutProfile`.
 */
import type { BrainLoadProfile } from "../../../../common/records/brain-load.js";
import type { StructuredCall } from "../../../agents/agent/structured-call.js";
import { profileSchema } from "./candidates.js";
import { block, FIRST_PROFILE, PROFILE_REWRITE } from "./prompts.js";

/**
 * `PROFILE_FORM` in the prompts states the same limit to the agent, so change both together.
 */
const MAX_WORDS = 400;

/** What the agent needs to improve a client's relevance profile after a run. */
export interface ProfileSignals {
  /**
   * May be empty; the prompt then says "(none)".
   */
  current: string;
  /** Titles of the entries that the run added or changed. */
  kept: readonly string[];
  /**
   * Counts by reason: a count of 2 for "speaker-wrong" becomes the line "- speaker-wrong: 2".
   */
  dropReasons: Readonly<Record<string, number>>;
  used: readonly string[];
  undone: readonly string[];
}

export async function writeFirstProfile(
  knowledgeTitles: readonly string[],
  { clientName, domains, agent }: Pick<BrainLoadProfile, "clientName" | "domains" | "agent">,
  agentCall: StructuredCall,
): Promise<string> {
  const prompt = [
    `Client: ${clientName}`,
    block("Existing knowledge", knowledgeTitles),
    block("Client domains", domains),
  ];
  const { profile } = await agentCall(agent, FIRST_PROFILE, prompt.join("\n\n"), profileSchema);
  return cutProfile(profile);
}

export async function rewriteProfile(
  { current, kept, dropReasons, used, undone }: ProfileSignals,
  { clientName, agent }: Pick<BrainLoadProfile, "clientName" | "agent">,
  agentCall: StructuredCall,
): Promise<string> {
  const reasons = Object.entries(dropReasons).map(([reason, count]) => `${reason}: ${count}`);
  const prompt = [
    `Client: ${clientName}`,
    `Current profile:\n${current || "(none)"}`,
    block("Kept", kept),
    block("Dropped", reasons),
    block("Used", used),
    block("Undone", undone),
  ];
  const { profile } = await agentCall(agent, PROFILE_REWRITE, prompt.join("\n\n"), profileSchema);
  return cutProfile(profile);
}

/** Shortens the profile to its maximum length, because agents often exceed it. */
export function cutProfile(text: string): string {
  // Cuts the original text right after the 400th word instead of joining words again, so the line
  // breaks of the lists survive. A word is a run of non-space characters, so the dash of a list
  // item counts too: "- Web shop" is three words.
  let words = 0;
  for (const { index, 0: word } of text.matchAll(/\S+/g)) {
    words += 1;
    if (words === MAX_WORDS) return text.slice(0, index + word.length);
  }
  return text.trim();
}
