/** Returns the nearest element around this one that scrolls vertically. Null if there is none. */
export function scrollerAround(element: HTMLElement): HTMLElement | null {
  let parent = element.parentElement;
  while (parent && !/auto|scroll/.test(getComputedStyle(parent).overflowY)) parent = parent.parentElement;
  return parent;
}
