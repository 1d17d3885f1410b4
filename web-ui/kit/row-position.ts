/** The position of a control in a list's row, for finding the same control in the row that takes its place. */
export interface RowPosition {
  list: Element;
  row: Element;
  index: number;
  name: string;
}

export function rowPositionOf(control: Element): RowPosition | null {
  const row = control.closest("li, tr");
  const list = row?.parentElement;
  return row && list ? { list, row, index: [...list.children].indexOf(row), name: nameOf(control) } : null;
}

/**
 * After a row was removed, returns the control with the same name in the row that took its place. Null if the row still
 * exists, or if there is no such control.
 */
export function controlMovedUp({ list, row, index, name }: RowPosition): HTMLElement | null {
  if (row.isConnected || !list.isConnected) return null;
  const next = list.children[Math.min(index, list.children.length - 1)];
  return [...(next?.querySelectorAll("button") ?? [])].find((button) => nameOf(button) === name) ?? null;
}

export const nameOf = (control: Element) => control.getAttribute("aria-label") ?? control.textContent;
