/**
 * Keeps the focus in a list when a row is removed. Call this with the pressed button before the change, and call the
 * returned function once the list has changed. It focuses the same button in a neighbouring row, or the list if there
 * is none.
 */
export function rowFocusKeeper(button: HTMLElement): () => void {
  const row = button.closest("li, tr");
  const list = row?.parentElement;
  const neighbours = [row?.nextElementSibling, row?.previousElementSibling];
  const name = button.textContent;
  return () => {
    const isLost = document.activeElement === document.body || document.activeElement === button;
    if (!isLost) return;
    const next = neighbours.find((other) => other?.isConnected);
    const sameIn = (container: Element | null | undefined) =>
      Array.from(container?.querySelectorAll("button") ?? []).find(({ textContent }) => textContent === name);
    // If both neighbours have been removed in the meantime, search the whole list.
    const target = button.isConnected ? button : (sameIn(next) ?? sameIn(list) ?? list);
    if (target === list) list?.setAttribute("tabindex", "-1");
    target?.focus();
  };
}
