/** What was last copied in a tmux server; null when that can't be learnt. */
export async function readTmuxBuffer(_socket: string): Promise<string | null> {
  return null;
}

/** The text on the system's clipboard; null when that can't be learnt. */
export async function readClipboard(): Promise<string | null> {
  return null;
}
