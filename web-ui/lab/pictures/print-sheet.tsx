/*
 * Puts one page per board into the document body, each with the board's path as heading, and opens
 * the print dialog when the pictures are ready. The pictures become object URLs on mount, which
 * the effect waits for, prints and finally releases.
 */
import { useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
import { createPortal } from "react-dom";
import type { Blueprint } from "../../../common/records/blueprint.js";
import { allNodesById, breadcrumbPath } from "../model/board-path.js";
import "./print-sheet.css";

interface PrintSheetProps {
  boards: Blueprint["boards"];
  /** The pictures by board key. Each gets its own page. */
  pictures: ReadonlyMap<string, Blob>;
  onPrinted: () => void;
}

const MAX_WAIT_MS = 10_000;

/** Opens the browser's print dialog once all pictures have loaded. Visible only on paper. */
export function PrintSheet({ boards, pictures, onPrinted }: PrintSheetProps) {
  const sheet = useRef<HTMLDivElement>(null);
  // Lets the effect call the latest callback without depending on it. Otherwise a new function
  // from the parent would rerun the effect, which revokes the URLs.
  const reportPrinted = useEffectEvent(onPrinted);
  const nodes = useMemo(() => allNodesById(boards), [boards]);
  // Created once, so a later change of `pictures` has no effect on a mounted sheet.
  const [urls] = useState(
    () => new Map([...pictures].map(([key, blob]) => [key, URL.createObjectURL(blob)])),
  );
  useEffect(() => {
    // The browser also sends this event when the user cancels the dialog.
    const afterPrint = () => reportPrinted();
    window.addEventListener("afterprint", afterPrint);
    let isLeft = false;
    const images = [...(sheet.current?.querySelectorAll("img") ?? [])];
    const isTooLate = new Promise((done) => setTimeout(done, MAX_WAIT_MS));
    // Print even if a picture can't be shown. Its page is then empty.
    const areLoaded = Promise.allSettled(images.map((image) => image.decode()));
    // Leaving during the wait must not open a print dialog on another page.
    void Promise.race([areLoaded, isTooLate]).then(() => isLeft || window.print());
    return () => {
      isLeft = true;
      window.removeEventListener("afterprint", afterPrint);
      for (const url of urls.values()) URL.revokeObjectURL(url);
    };
  }, [urls]);
  return createPortal(
    <div ref={sheet} className="lab-print-sheet">
      {[...urls].map(([key, url]) => {
        const path = breadcrumbPath(boards, nodes, key)
          .map(({ name }) => name)
          .join(" › ");
        return (
          <section key={key}>
            <h2>{path}</h2>
            <img src={url} alt={`Board: ${path}`} />
          </section>
        );
      })}
    </div>,
    document.body,
  );
}
