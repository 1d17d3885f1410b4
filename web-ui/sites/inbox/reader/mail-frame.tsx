import { useLayoutEffect, useRef } from "react";
import { followLinks, linksOpenByThemselves } from "./mail-links.js";

const MIN_HEIGHT_PX = 120;
const PARSE_POLL_MS = 10;
const CLOSED = "allow-same-origin";
const OPENS_LINKS = `${CLOSED} allow-popups allow-popups-to-escape-sandbox`;

interface MailFrameProps {
  /** The document that `buildMailDocument` returns. */
  source: string;
  title: string;
}

/** Shows a mail's document in its full height. */
export function MailFrame({ source, title }: MailFrameProps) {
  const box = useRef<HTMLDivElement>(null);
  const frame = useRef<HTMLIFrameElement>(null);
  useLayoutEffect(() => {
    const [outer, inner] = [box.current, frame.current];
    if (!outer || !inner) return;
    const before = inner.contentDocument;
    inner.srcdoc = source;
    let observer: ResizeObserver | undefined;
    // Poll for the document, because the frame's load event never comes if one picture's server doesn't answer.
    const timer = setInterval(() => {
      const page = inner.contentDocument;
      if (!page?.body || page === before || page.readyState === "loading") return;
      clearInterval(timer);
      followLinks(page);
      passOnEscape(page, inner);
      const fit = () => fitHeight(outer, inner, page);
      observer = new ResizeObserver(fit);
      observer.observe(page.body);
      // Measure again after each picture that loads late, because the observer doesn't notice it if the body has a
      // fixed height.
      page.addEventListener("load", fit, true);
    }, PARSE_POLL_MS);
    return () => {
      clearInterval(timer);
      observer?.disconnect();
    };
  }, [source]);
  return (
    <div ref={box} className="overflow-hidden rounded-control bg-paper" style={{ height: MIN_HEIGHT_PX }}>
      <iframe
        ref={frame}
        sandbox={linksOpenByThemselves() ? OPENS_LINKS : CLOSED}
        title={title}
        className="block h-full w-full"
      />
    </div>
  );
}

/**
 * Makes the box as high as the document. Measures the document while the frame has its minimum height, because some
 * mails are always as high as their frame and would otherwise grow forever. The box keeps its height during that, so
 * that nothing around it moves.
 */
function fitHeight(box: HTMLElement, frame: HTMLIFrameElement, page: Document): void {
  const { body, documentElement: root } = page;
  frame.style.height = `${MIN_HEIGHT_PX}px`;
  root.style.overflowY = "hidden";
  const height = Math.max(body.scrollHeight, root.scrollHeight);
  // Make room for the scroll bar that a wide table has below it.
  const barHeight = root.scrollWidth > root.clientWidth ? frame.clientHeight - root.clientHeight : 0;
  frame.style.height = "";
  root.style.overflowY = "";
  if (height > 0) box.style.height = `${Math.max(MIN_HEIGHT_PX, height) + barHeight}px`;
}

function passOnEscape(page: Document, frame: HTMLIFrameElement): void {
  page.addEventListener("keydown", (event) => {
    if (event.key !== "Escape" || event.defaultPrevented) return;
    const { key, code, repeat, isComposing } = event;
    frame.dispatchEvent(
      new KeyboardEvent("keydown", { key, code, repeat, isComposing, bubbles: true, cancelable: true }),
    );
  });
}
