/*
 * Renders the manual as a table of contents beside the text of one page. One location, a page with
 * a section id, decides which page is rendered, where its text is scrolled and which entries are
 * highlighted. Entries in the table and links in the text both go through `open`, which replaces
 * that location. The layout effects then scroll the text and the table, once the new page is in
 * the DOM.
 */
import { useLayoutEffect, useRef, useState } from "react";
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import { MarkdownBlock } from "../../kit/markdown-block.js";
import { Modal } from "../../kit/modal.js";
import { onDocLink } from "./doc-link-click.js";
import { type DocLocation, docGroups, docPages, locationOfRef } from "./doc-pages.js";

interface DocumentationDialogProps {
  /**
   * A reference such as "home#filters". Without it, the dialog starts at the first guide.
   */
  initialRef?: string;
  onClose: () => void;
}

/** Shows the manual in a dialog that fills the whole window. */
export function DocumentationDialog({ initialRef, onClose }: DocumentationDialogProps) {
  // Read on the first render only, so a later change of `initialRef` doesn't move an open dialog.
  // An unknown page is replaced by the first guide, but the section id is kept.
  const [location, setLocation] = useState(() => locationOfRef(initialRef));
  /** Whether the table of contents is open. In wide windows it is always visible. */
  const [isListOpen, setListOpen] = useState(false);
  const content = useRef<HTMLElement>(null);
  // Undefined only if the manual has no pages at all, because unknown pages never get into
  // `location`. The article is then empty.
  const doc = docPages.find(({ page }) => page === location.page);
  // Runs before the browser paints, so a new page never flashes at the old page's scroll position.
  // It depends on the location object rather than its fields. Each click passes a new object, so
  // choosing the same entry again scrolls back to it.
  useLayoutEffect(() => {
    // For the section "filters", this finds the element "help-filters". An empty section stays an
    // empty string, which leads to the page's top below.
    const heading = location.section && document.getElementById(`help-${location.section}`);
    // The id is looked up in the whole document, so an element outside this article is ignored. A
    // section that the page doesn't have also ends at the top.
    if (heading && content.current?.contains(heading)) heading.scrollIntoView({ block: "start" });
    else content.current?.scrollTo({ top: 0 });
  }, [location]);
  const open = (next: DocLocation) => {
    // In narrow windows the list lies over the text, so it must close to reveal what was chosen.
    setListOpen(false);
    // An unknown page leaves the reader where they are. The section isn't checked, because the
    // effect above copes with an unknown one.
    if (docPages.some(({ page }) => page === next.page)) setLocation(next);
  };
  return (
    <Modal open label="Documentation" onClose={onClose} className="h-full max-h-full! max-w-full!">
      <div className="-mx-5 -my-4 flex h-[calc(100%+2rem)] flex-col">
        <header className="flex shrink-0 items-center gap-2 border-b border-hairline py-2 pr-2 pl-5">
          <Button
            type="button"
            variant="ghost"
            size="sm"
            aria-expanded={isListOpen}
            className="-ml-2 md:hidden"
            onClick={() => setListOpen(!isListOpen)}
          >
            <Icon name="file" /> Contents
          </Button>
          <Icon name="help" className="size-4 text-accent" />
          <h2 className="flex-1 text-title">Documentation</h2>
          <IconButton label="Close documentation" onClick={onClose}>
            <Icon name="close" />
          </IconButton>
        </header>
        <div className="relative flex min-h-0 flex-1">
          <Contents location={location} isOpen={isListOpen} onOpen={open} />
          {/* biome-ignore lint/a11y/useKeyWithClickEvents: its links take Enter. */}
          <article
            ref={content}
            // biome-ignore lint/a11y/noNoninteractiveTabindex: a long text is scrolled by keys.
            tabIndex={0}
            onClick={onDocLink(open)}
            className="focus-inset min-w-0 flex-1 overflow-y-auto px-5 py-6 md:px-10"
          >
            {doc && (
              <div className="mx-auto flex max-w-[70ch] flex-col gap-8 pb-[40vh]">
                <div className="flex flex-col gap-3">
                  <h3 className="text-display">{doc.title}</h3>
                  <MarkdownBlock text={doc.intro} />
                </div>
                {doc.sections.map(({ id, heading, body }) => (
                  <section key={id} id={`help-${id}`} className="flex scroll-mt-4 flex-col gap-3">
                    <h4 className="text-title">{heading}</h4>
                    <MarkdownBlock text={body} />
                  </section>
                ))}
              </div>
            )}
          </article>
        </div>
      </div>
    </Modal>
  );
}

interface ContentsProps {
  location: DocLocation;
  isOpen: boolean;
  /**
   * Gets an empty section when a page's own entry is chosen, which leads to the page's top.
   */
  onOpen: (location: DocLocation) => void;
}

function Contents({ location, isOpen, onOpen }: ContentsProps) {
  const list = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    if (!location) return;
    // While a section is open, both its page's entry and its own entry have `aria-current`. The
    // page's entry comes first in the DOM, so the last match is the more exact one.
    const current = [...(list.current?.querySelectorAll("[aria-current]") ?? [])].at(-1);
    // Scrolls only as far as needed. An entry that is already visible doesn't move under the
    // pointer.
    current?.scrollIntoView({ block: "nearest" });
  }, [location]);
  const entry = (isCurrent: boolean) =>
    classNames(
      "focus-inset block w-full rounded-control px-2.5 py-1 text-left transition-colors hover:bg-surface-2",
      isCurrent ? "text-accent" : "text-muted hover:text-ink",
    );
  return (
    <nav
      ref={list}
      aria-label="Contents"
      className={classNames(
        "w-72 shrink-0 overflow-y-auto border-r border-hairline bg-surface-1 px-3 py-4 md:static md:block",
        isOpen ? "absolute inset-y-0 left-0 z-10 shadow-float" : "hidden",
      )}
    >
      {docGroups.map(({ label, pages }) => (
        <section key={label} aria-label={label} className="mb-5">
          <h3 className="mb-1 px-2.5 text-label font-semibold text-muted uppercase">{label}</h3>
          {pages.map(({ page, title, sections }) => (
            <div key={page} className="mb-1">
              <button
                type="button"
                aria-current={page === location.page ? "page" : undefined}
                onClick={() => onOpen({ page, section: "" })}
                className={classNames(entry(page === location.page), "font-medium")}
              >
                {title}
              </button>
              {sections.map(({ id, heading }) => (
                <button
                  key={id}
                  type="button"
                  aria-current={page === location.page && id === location.section ? "location" : undefined}
                  onClick={() => onOpen({ page, section: id })}
                  className={classNames(entry(page === location.page && id === location.section), "pl-5!")}
                >
                  {heading}
                </button>
              ))}
            </div>
          ))}
        </section>
      ))}
    </nav>
  );
}
