import type { OrgBrand } from "../org-brand.js";

/** Describes an organization's voice as lines for a prompt. Empty without a voice. */
export function brandVoiceLines(voice: OrgBrand["voice"]): string[] {
  if (!voice) return [];
  const { tone, bannedWords, bannedPhrases, rules } = voice;
  return [
    tone.trim() && `Tone: ${tone}`,
    bannedWords.length > 0 && `Never use these words: ${bannedWords.join(", ")}`,
    bannedPhrases.length > 0 &&
      `Never use these phrases: ${bannedPhrases.map((phrase) => `"${phrase}"`).join(", ")}`,
    ...rules.filter((rule) => rule.trim()),
  ].flatMap((line) => (line ? [`- ${line.trim().replace(/\.$/, "")}.`] : []));
}
