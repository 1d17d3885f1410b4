const MINUTE_MS = 60_000;

export function hoursAndMinutes(ms: number): { hours: number; minutes: number } {
  const minutes = Math.floor(ms / MINUTE_MS);
  return { hours: Math.floor(minutes / 60), minutes: minutes % 60 };
}

export function formatLoggedTime(ms: number): string {
  const { hours, minutes } = hoursAndMinutes(ms);
  return `${hours}h ${minutes}m`;
}

/** The day here, as Teamwork writes it. */
export function eightDigitDate(date: Date): string {
  const digits = (value: number) => String(value).padStart(2, "0");
  return `${date.getFullYear()}${digits(date.getMonth() + 1)}${digits(date.getDate())}`;
}
