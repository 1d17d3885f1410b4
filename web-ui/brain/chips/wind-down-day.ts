/** A chip ends with its day in UTC. Whoever types "26" for the year has chosen the year 26. */
export function canEndOn(day: string, now: Date): boolean {
  return /^\d{4}-\d\d-\d\d$/.test(day) && day >= now.toISOString().slice(0, 10);
}

export const endOfDay = (day: string) => `${day}T23:59:59Z`;
