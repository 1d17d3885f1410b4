/**
 * Whether a chip can end on this day, in UTC. If the user types "26" as the year, the browser returns the year 0026,
 * which is in the past.
 */
export function canEndOn(day: string, now: Date): boolean {
  return /^\d{4}-\d\d-\d\d$/.test(day) && day >= now.toISOString().slice(0, 10);
}

export const endOfDay = (day: string) => `${day}T23:59:59Z`;
