export const emailTones: readonly string[] = [
  "Professional",
  "Friendly",
  "Conversational",
  "Direct",
  "Warm",
  "Confident",
  "Authoritative",
  "Expert",
  "Casual",
  "Formal",
  "Enthusiastic",
  "Empathetic",
  "Reassuring",
  "Urgent",
  "Persuasive",
  "Playful",
  "Witty",
  "Inspirational",
  "Appreciative",
  "Apologetic",
  "Plain-spoken",
];

/** The tones that the user can choose from. Their own tone comes first. */
export function toneOptions(current: string): string[] {
  const own = current.trim();
  return own && !emailTones.includes(own) ? [own, ...emailTones] : [...emailTones];
}
