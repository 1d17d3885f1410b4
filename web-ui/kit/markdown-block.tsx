import { type ComponentType, memo, useEffect, useState } from "react";

export interface MarkdownBlockProps {
  text: string;
}

let loaded: ComponentType<MarkdownBlockProps> | undefined;

/**
 * Loads the renderer early, for a screen that scrolls to one of its texts. Otherwise the texts would change their
 * height after the screen has scrolled.
 */
export async function fetchMarkdown(): Promise<ComponentType<MarkdownBlockProps>> {
  loaded ??= (await import("./markdown-content.js")).MarkdownContent;
  return loaded;
}

/**
 * Shows Markdown from any source, such as mails, agents or repositories. The renderer is loaded with the first text.
 * Until then, or if it can't be loaded, the plain text is shown.
 */
export const MarkdownBlock = memo(function MarkdownBlock({ text }: MarkdownBlockProps) {
  const [Content, setContent] = useState(() => loaded);
  useEffect(() => {
    if (Content) return;
    let isShown = true;
    fetchMarkdown().then(
      (component) => isShown && setContent(() => component),
      () => {},
    );
    return () => {
      isShown = false;
    };
  }, [Content]);
  return (
    <div className="max-w-[70ch] text-reading text-ink wrap-anywhere">
      {Content ? <Content text={text} /> : <p className="whitespace-pre-wrap">{text}</p>}
    </div>
  );
});
