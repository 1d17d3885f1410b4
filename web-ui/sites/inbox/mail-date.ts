const DAY_MS = 24 * 60 * 60_000;

/** The time of today's mails, "Yesterday", and the date of older ones. */
export function formatMailDate(time: string | undefined, now = new Date()): string {
  const at = new Date(time ?? "");
  if (Number.isNaN(at.getTime())) return "";
  // Rounded, since two days a year are longer or shorter than the others.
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
