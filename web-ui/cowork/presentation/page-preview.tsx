import { useMemo } from "react";

/**
 * A frame that shows a text has the address of the page around it, to which a link such as "#landing" would lead: the
 * whole application would load inside the frame.
 */
export function withOwnAddress(html: string): string {
  return html.replace(/<head\b[^>]*>/i, (head) => `${head}<base href="about:srcdoc">`);
}

interface PagePreviewProps {
  title: string;
  /** The page as its client gets it. */
  html: string;
}

export function PagePreview({ title, html }: PagePreviewProps) {
  const shown = useMemo(() => withOwnAddress(html), [html]);
  return (
    <iframe
      title={title}
      srcDoc={shown}
      sandbox="allow-scripts"
      className="h-[70vh] w-full rounded-control border border-hairline bg-paper"
    />
  );
}
