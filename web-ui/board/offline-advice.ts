/**
 * Says how to go on with a shared board while the team cloud doesn't answer, for example on a train. Empty for all other
 * failures.
 */
export function offlineAdvice(failure: string): string {
  if (!failure.startsWith("The team cloud")) return "";
  return " To go on without it, switch Voxbury off in Settings → Connections → Voxbury.";
}
