const SECOND_MS = 1000;
const MINUTE_MS = 60 * SECOND_MS;

const twoDigits = (value: number) => String(value).padStart(2, "0");

/** "1h 2m 03s", or "2m 03s" under an hour. */
export function formatElapsed(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / SECOND_MS));
  const hours = Math.floor(seconds / 3600);
  const rest = `${Math.floor((seconds % 3600) / 60)}m ${twoDigits(seconds % 60)}s`;
  return hours > 0 ? `${hours}h ${rest}` : rest;
}

export function roundUpToFiveMinutes(ms: number): { hours: number; minutes: number } {
  return splitMinutes(Math.ceil(ms / (5 * MINUTE_MS)) * 5);
}

export function splitMinutes(minutes: number): { hours: number; minutes: number } {
  const whole = Math.max(0, Math.floor(minutes));
  return { hours: Math.floor(whole / 60), minutes: whole % 60 };
}

/** Converts two form fields to minutes. Each field is limited to its own range. */
export function joinHoursMinutes(hours: number, minutes: number): number {
  return Math.max(0, Math.floor(hours)) * 60 + Math.min(59, Math.max(0, Math.floor(minutes)));
}

/** "45 min", "2 h" or "1 h 5 min". */
export function formatMinutes(minutes: number): string {
  const { hours, minutes: rest } = splitMinutes(minutes);
  if (hours === 0) return `${rest} min`;
  return rest === 0 ? `${hours} h` : `${hours} h ${rest} min`;
}

/** YYYY-MM-DD in the time zone of the machine. */
export function localDateString(date: Date): string {
  return `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`;
}

export function todayDateString(date: Date = new Date()): string {
  return localDateString(date);
}

/** HH:MM in the time zone of the machine. */
export function localTimeString(date: Date): string {
  return `${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`;
}

/** In the user's own language and order: "Mar 4". */
export function shortMonthDay(date: Date): string {
  return date.toLocaleDateString(undefined, { month: "short", day: "numeric" });
}

/** Converts a local date and time to ISO 8601 in UTC. Throws if they are invalid. */
export function localMoment(date: string, time: string): string {
  return new Date(`${date}T${time}`).toISOString();
}

/** Converts a local date and time to UTC. */
export function localToUtcDateTime(date: string, time: string): { date: string; time: string } {
  const moment = localMoment(date, time);
  return { date: moment.slice(0, 10), time: moment.slice(11, 16) };
}
