import { type ComponentType, memo, useEffect, useState } from "react";

export interface MarkdownBlockProps {
  text: string;
}

let loaded: ComponentType<MarkdownBlockProps> | undefined;

/** For a screen whose texts must have their final height at once, since it scrolls to one of them. */
export async function fetchMarkdown(): Promise<ComponentType<MarkdownBlockProps>> {
  loaded ??= (await import("./markdown-content.js")).MarkdownContent;
  return loaded;
}

/**
 * Markdown from anywhere: mail, agents' words, files of a repository. Its renderer is fetched with the first text;
 * until then, and when it can't be had, the text stands there as it was written.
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
