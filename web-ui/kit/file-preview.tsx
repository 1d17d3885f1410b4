/*
 * Turns a base64 file into a preview that fits its content type. The bytes are decoded once, then
 * either read as text for the Markdown, plain text or HTML view, or passed to a viewer that loads
 * them through a temporary object URL.
 */
import { useEffect, useMemo, useState } from "react";
import { bytesOfBase64 } from "./base64.js";
import { HtmlPreview } from "./html-preview.js";
import { MarkdownBlock } from "./markdown-block.js";

export interface PreviewedFile {
  /** Must not include a character set, otherwise the file isn't recognised as text. */
  contentType: string;
  base64: string;
}

const TEXT_TYPES = ["text/markdown", "text/html", "text/plain"];

export function FilePreview({ file }: { file: PreviewedFile }) {
  const { contentType, base64 } = file;
  // Keeps the same array between renders, because `BinaryPreview` makes a new URL whenever `bytes`
  // changes.
  const bytes = useMemo(() => bytesOfBase64(base64), [base64]);
  const isText = TEXT_TYPES.includes(contentType);
  const text = useMemo(() => (isText ? new TextDecoder().decode(bytes) : ""), [isText, bytes]);
  if (!isText) return <BinaryPreview bytes={bytes} type={contentType} />;
  if (contentType === "text/markdown") return <MarkdownBlock text={text} />;
  if (contentType === "text/plain") {
    return (
      <pre className="max-h-96 overflow-auto font-mono text-label whitespace-pre-wrap wrap-anywhere">
        {text}
      </pre>
    );
  }
  // Only HTML is left here. A type added to `TEXT_TYPES` without its own branch would be shown as
  // HTML too.
  return <HtmlPreview html={text} />;
}

function BinaryPreview({ bytes, type }: { bytes: Uint8Array<ArrayBuffer>; type: string }) {
  const [url, setUrl] = useState<string>();
  useEffect(() => {
    const made = URL.createObjectURL(new Blob([bytes], { type }));
    setUrl(made);
    // The URL keeps the bytes in memory until it is revoked.
    return () => {
      URL.revokeObjectURL(made);
      setUrl(undefined);
    };
  }, [bytes, type]);
  if (!url) return null;
  if (type === "application/pdf") {
    return <iframe title="Preview" src={url} className="h-128 w-full rounded-control bg-paper" />;
  }
  return <img src={url} alt="Preview" className="max-w-full self-start" />;
}
