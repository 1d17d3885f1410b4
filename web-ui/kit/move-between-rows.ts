import type { KeyboardEvent } from "react";

/**
 * Moves the focus between the elements with `data-row`, by the up and down arrow keys, Home and End. In a text field,
 * Home and End move the cursor as usual.
 */
export function moveBetweenRows(event: KeyboardEvent<HTMLElement>): void {
  const isWriting = event.target instanceof HTMLInputElement && event.target.type !== "checkbox";
  if (event.defaultPrevented || event.nativeEvent.isComposing) return;
  if (isWriting && (event.key === "Home" || event.key === "End")) return;
  const rows = [...event.currentTarget.querySelectorAll<HTMLElement>("[data-row]:not(:disabled)")];
  const at = rows.findIndex((row) => row.matches(":focus"));
  const next = nextRow(event.key, at, rows.length);
  if (next === null) return;
  event.preventDefault();
  rows[next]?.focus();
}

/** Returns the index of the next row. After the last row comes the first. Null if the key moves nothing. */
export function nextRow(key: string, at: number, count: number): number | null {
  if (count === 0) return null;
  if (key === "ArrowDown") return (at + 1) % count;
  if (key === "ArrowUp") return at <= 0 ? count - 1 : at - 1;
  if (key === "Home") return 0;
  return key === "End" ? count - 1 : null;
}
