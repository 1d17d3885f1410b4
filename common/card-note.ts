/** Adds an entry to a card's notes: "**Claude, 2026-03-10 14:05:** text", in local time. */
export function appendCardNote(
  notes: string | null | undefined,
  text: string,
  time: Date,
  author = "Claude",
): string {
  const two = (value: number) => String(value).padStart(2, "0");
  const day = `${time.getFullYear()}-${two(time.getMonth() + 1)}-${two(time.getDate())}`;
  const entry = `**${author}, ${day} ${two(time.getHours())}:${two(time.getMinutes())}:** ${text.trim()}`;
  return notes?.trim() ? `${notes.trimEnd()}\n\n${entry}` : entry;
}
