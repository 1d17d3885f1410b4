/** The state of something, as a colour. A tone must always come with a text or an accessible name. */
export type Tone = "running" | "review" | "blocked" | "warn" | "done" | "neutral" | "accent";

/** Text in a tone, readable on every surface. */
export const toneTextClasses: Record<Tone, string> = {
  running: "text-running",
  review: "text-review",
  blocked: "text-blocked",
  warn: "text-warn",
  done: "text-done",
  neutral: "text-muted",
  accent: "text-accent",
};

/** The plain colour, for dots, stripes and fills. */
export const toneFillClasses: Record<Tone, string> = {
  running: "bg-running",
  review: "bg-review",
  blocked: "bg-blocked",
  warn: "bg-warn",
  done: "bg-done",
  neutral: "bg-muted",
  accent: "bg-accent",
};

/** A soft tint of the tone with text that is readable on it. */
export const toneBadgeClasses: Record<Tone, string> = {
  running: "bg-running/14 text-running-badge",
  review: "bg-review/14 text-review-badge",
  blocked: "bg-blocked/14 text-blocked-badge",
  warn: "bg-warn/14 text-warn-badge",
  done: "bg-done/14 text-done-badge",
  neutral: "bg-muted/14 text-neutral-badge",
  accent: "bg-accent/14 text-accent-badge",
};
