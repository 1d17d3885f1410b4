const DAY_MS = 24 * 60 * 60_000;

/** Returns the time for today's mails, "Yesterday", or the date for older ones. */
export function formatMailDate(time: string | undefined, now = new Date()): string {
  const at = new Date(time ?? "");
  if (Number.isNaN(at.getTime())) return "";
  // Rounded, because two days a year are an hour longer or shorter.
  const days = Math.round((midnight(now) - midnight(at)) / DAY_MS);
  if (days === 0) return at.toLocaleTimeString([], { hour: "numeric", minute: "2-digit" });
  if (days === 1) return "Yesterday";
  const isThisYear = at.getFullYear() === now.getFullYear();
  return at.toLocaleDateString([], {
    month: "short",
    day: "numeric",
    ...(!isThisYear && { year: "numeric" }),
  });
}

function midnight(time: Date): number {
  return new Date(time.getFullYear(), time.getMonth(), time.getDate()).getTime();
}
