const SECOND_MS = 1000;
const MINUTE_MS = 60 * SECOND_MS;

/** Returns how long ago a commit was made, in minutes, hours or days. */
export function commitAge(iso: string, now: number): string {
  const minutes = Math.floor((now - Date.parse(iso)) / MINUTE_MS);
  if (Number.isNaN(minutes)) return "";
  if (minutes < 60) return `${Math.max(0, minutes)}m ago`;
  const hours = Math.floor(minutes / 60);
  return hours < 24 ? `${hours}h ago` : `${Math.floor(hours / 24)}d ago`;
}

/** Returns how long ago a pull request was last changed. */
export function pullRequestAge(iso: string, now: number): string {
  const seconds = Math.round((now - Date.parse(iso)) / SECOND_MS);
  if (Number.isNaN(seconds)) return "";
  if (seconds < 60) return `${Math.max(0, seconds)}s ago`;
  const minutes = Math.round(seconds / 60);
  if (minutes < 60) return `${minutes}m ago`;
  const hours = Math.round(minutes / 60);
  return hours < 48 ? `${hours}h ago` : `${Math.round(hours / 24)}d ago`;
}
