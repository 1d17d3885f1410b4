export interface CopyNotice {
  chars: number;
  to: "clipboard" | "tmux";
}

/** Parses the message that an agent shows on its screen after it has copied something. Null if there is none. */
export function parseCopyNotice(screen: string): CopyNotice | null {
  const [, chars, to] = /copied (\d+) chars? to (clipboard|tmux buffer)/.exec(screen) ?? [];
  return chars ? { chars: Number(chars), to: to === "clipboard" ? to : "tmux" } : null;
}
