export const EFFORT_LEVELS = ["low", "medium", "high", "max"] as const;

export const SLASH_COMMANDS = [
  { command: "/clear", hint: "Start fresh, keep the session" },
  { command: "/compact", hint: "Summarise the conversation so far" },
  { command: "/context", hint: "Show what is in context" },
  { command: "/cost", hint: "Tokens and spend this session" },
  { command: "/review", hint: "Review the current changes" },
] as const;

/**
 * Returns the command that changes the agent's model. Null without a model, because there is no command for returning
 * to the default.
 */
export function modelCommand(model: string): string | null {
  return model.trim() ? `/model ${model.trim()}` : null;
}

export function effortCommand(level: string): string {
  return `/effort ${level}`;
}

/** Whether a text is a command such as "/clear", and not a file path. Commands never appear in the conversation. */
export function isCommand(text: string): boolean {
  return /^\/[\w:-]+(?: .*)?$/.test(text.trim());
}
