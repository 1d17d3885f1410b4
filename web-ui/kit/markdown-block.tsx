import { type ComponentType, memo, useEffect, useState } from "react";

export interface MarkdownBlockProps {
  text: string;
}

let loaded: ComponentType<MarkdownBlockProps> | undefined;

/**
 * Markdown from anywhere: mail, agents' words, files of a repository. Its renderer is fetched with the first text;
 * until then, and when it can't be had, the text stands there as it was written.
 */
export const MarkdownBlock = memo(function MarkdownBlock({ text }: MarkdownBlockProps) {
  const [Content, setContent] = useState(() => loaded);
  useEffect(() => {
    if (Content) return;
    let isShown = true;
    import("./markdown-content.js").then(
      ({ MarkdownContent }) => {
        loaded = MarkdownContent;
        if (isShown) setContent(() => MarkdownContent);
      },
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
