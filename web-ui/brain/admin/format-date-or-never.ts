/** A local date; "Never" for nothing, and other texts as they are. */
export function formatDateOrNever(time: string | number | null | undefined): string {
  if (!time) return "Never";
  const date = new Date(time);
  return Number.isNaN(date.getTime()) ? String(time) : date.toLocaleDateString();
}
