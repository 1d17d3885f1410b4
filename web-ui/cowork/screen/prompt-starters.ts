/**
 * Offers ready-made prompts for starting a chat. Some are forms with a line per question, others
 * are sentence openings that end in a space, so the user can type on directly.
 */
export interface PromptStarter {
  label: string;
  prompt: string;
  /** Whether to show the starter only if the organization uses the marketing feature. */
  isMarketing?: true;
}

/**
 * The extra line break leaves a blank line after the first sentence: "Write a blog post.", an
 * empty line, then "- Topic:" and so on.
 */
const form = (first: string, ...questions: string[]) =>
  [`${first}\n`, ...questions.map((question) => `- ${question}:`)].join("\n");

export const promptStarters: readonly PromptStarter[] = [
  {
    label: "Draft a follow-up email",
    prompt: form(
      "Draft a follow-up email.",
      "Recipient (name / email)",
      "Regarding (prior thread or context)",
      "Key points to make",
      "Tone (professional, friendly, brief)",
    ),
  },
  {
    label: "Write a blog post",
    prompt: form(
      "Write a blog post.",
      "Topic",
      "Target audience",
      "Key points to cover",
      "Approx length and tone",
    ),
    isMarketing: true,
  },
  { label: "Research a competitor", prompt: "Research the competitor ", isMarketing: true },
  { label: "Write an ad", prompt: "Write an ad for ", isMarketing: true },
];
