/** Returns the classes for one line of a unified diff. */
export function diffLineClass(line: string): string {
  if (line.startsWith("diff --git")) return "pt-3 font-semibold text-muted";
  if (line.startsWith("@@")) return "bg-running/6 text-muted";
  if (line.startsWith("+") && !line.startsWith("+++")) return "bg-running/14 text-running-badge";
  if (line.startsWith("-") && !line.startsWith("---")) return "bg-blocked/14 text-blocked-badge";
  return "text-muted";
}
