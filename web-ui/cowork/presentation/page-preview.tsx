import { useMemo } from "react";

/**
 * Makes links such as "#landing" work in the preview. A frame with `srcDoc` resolves links against the address of the
 * page around it, so such a link would load the whole application inside the frame.
 */
export function withOwnAddress(html: string): string {
  return html.replace(/<head\b[^>]*>/i, (head) => `${head}<base href="about:srcdoc">`);
}

interface PagePreviewProps {
  title: string;
  /** The page as the client gets it. */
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
