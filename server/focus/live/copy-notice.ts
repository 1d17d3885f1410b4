export interface CopyNotice {
  chars: number;
  to: "clipboard" | "tmux";
}

/** What an agent says on its screen when it has copied something. */
export function parseCopyNotice(screen: string): CopyNotice | null {
  const [, chars, to] = /copied (\d+) chars? to (clipboard|tmux buffer)/.exec(screen) ?? [];
  return chars ? { chars: Number(chars), to: to === "clipboard" ? to : "tmux" } : null;
}
