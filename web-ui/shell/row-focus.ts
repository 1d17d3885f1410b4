/**
 * A row that goes takes the focus along. Call this with the pressed button before the change, and what it gives once the
 * list is new: the same button of the next row has the focus then, else the list.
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
    const sameIn = (place: Element | null | undefined) =>
      Array.from(place?.querySelectorAll("button") ?? []).find(({ textContent }) => textContent === name);
    // Both neighbours may have gone meanwhile.
    const target = button.isConnected ? button : (sameIn(next) ?? sameIn(list) ?? list);
    if (target === list) list?.setAttribute("tabindex", "-1");
    target?.focus();
  };
}
