/*
 * Shows the manual's text for one outlined area in a box placed beside that area. The mark
 * supplies the position, the heading and the reference by which the text is found. Links in the
 * text and the button below it both leave through `onOpen`.
 */
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { Icon } from "../../kit/icon.js";
import { MarkdownBlock } from "../../kit/markdown-block.js";
import { onDocLink } from "./doc-link-click.js";
import { resolveHelpRef } from "./doc-pages.js";
import type { HelpMark } from "./measure-help-marks.js";
import { placeHelpTooltip } from "./place-help-tooltip.js";

interface HelpTooltipProps {
  mark: HelpMark;
  /**
   * Takes a reference, while links yield a location. A link to "#home/filters" is therefore passed
   * on as "home#filters", and one to "#home" as "home".
   */
  onOpen: (ref: string) => void;
}

/** Shows what the manual says about an outlined area. */
export function HelpTooltip({ mark, onOpen }: HelpTooltipProps) {
  const size = { width: window.innerWidth, height: window.innerHeight };
  // `maxHeight` sizes only the outer box, which lets the pointer through. The visible card inside
  // may be shorter. If the box is above the area, the card is pushed to its lower end.
  const { left, top, width, maxHeight, isAbove } = placeHelpTooltip(mark, size);
  // A reference without "#" yields the page's intro.
  const body = resolveHelpRef(mark.ref)?.section.body ?? "";
  return (
    <div
      style={{ left, top, width, height: maxHeight }}
      className={classNames("pointer-events-none fixed z-10 flex flex-col", isAbove && "justify-end")}
    >
      <section
        aria-label={mark.heading}
        className="pointer-events-auto flex min-h-0 flex-col rounded-card border border-hairline-strong bg-surface-1 shadow-float"
      >
        <h2 className="shrink-0 px-4 pt-3 text-title">{mark.heading}</h2>
        {/* biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: its links take Enter. */}
        <div
          className="min-h-0 overflow-y-auto px-4 py-2"
          onClick={onDocLink(({ page, section }) => onOpen(section ? `${page}#${section}` : page))}
        >
          <MarkdownBlock text={body} />
        </div>
        <div className="shrink-0 px-2 pb-2">
          <Button type="button" variant="ghost" size="sm" onClick={() => onOpen(mark.ref)}>
            Full documentation <Icon name="arrow-right" className="size-3" />
          </Button>
        </div>
      </section>
    </div>
  );
}
