/**
 * A heading of a page. Its key is its level and text, such as "h2 Our work". If a page has the same heading again, the
 * second key ends with "#2".
 */
export interface HeadingMark {
  key: string;
  visible: boolean;
}

/**
 * Runs in the page and returns {status, marks}: the HTTP status, 0 if the browser doesn't know it, and a `HeadingMark`
 * for each heading. Scrolls to each heading first, because many appear only then. A heading is visible if it isn't
 * transparent and nothing covers the middle of its text.
 */
export const MEASURE_HEADINGS = `(async () => {
  const status = performance.getEntriesByType("navigation")[0]?.responseStatus ?? 0;
  const textOf = (heading) => heading.textContent.replace(/\\s+/g, " ").trim().slice(0, 80).trim();
  const firstText = (heading) => {
    const texts = document.createTreeWalker(heading, NodeFilter.SHOW_TEXT);
    while (texts.nextNode()) if (texts.currentNode.data.trim()) return texts.currentNode;
    return null;
  };
  const opacityOf = (text) => {
    let opacity = 1;
    for (let element = text.parentElement; element; element = element.parentElement) {
      const style = getComputedStyle(element);
      opacity *= style.visibility === "hidden" ? 0 : Number(style.opacity);
    }
    return opacity;
  };
  const isVisible = (heading) => {
    const text = firstText(heading);
    if (!text) return false;
    const range = document.createRange();
    range.selectNodeContents(text);
    const box = range.getClientRects()[0];
    if (!box?.width || !box.height) return false;
    const top = document.elementFromPoint(box.left + box.width / 2, box.top + box.height / 2);
    return heading.contains(top) && opacityOf(text) > 0.05;
  };
  const headings = [...document.querySelectorAll("h1, h2, h3")].filter(textOf).slice(0, 40);
  const seen = new Map();
  const marks = [];
  for (const heading of headings) {
    heading.scrollIntoView({ block: "center", behavior: "instant" });
    await new Promise((resolve) => setTimeout(resolve, 700));
    const name = heading.localName + " " + textOf(heading);
    const count = (seen.get(name) ?? 0) + 1;
    seen.set(name, count);
    marks.push({ key: count > 1 ? name + " #" + count : name, visible: isVisible(heading) });
  }
  return { status, marks };
})()`;
