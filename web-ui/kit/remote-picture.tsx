import { useState } from "react";
import { Button } from "./button.js";

interface RemotePictureProps {
  /** A web address. */
  src: string;
  alt: string;
}

/**
 * A picture in somebody else's text. Its address could send what an agent has read to the owner of the host, so it
 * isn't loaded before the user asks for it.
 */
export function RemotePicture({ src, alt }: RemotePictureProps) {
  // The address of the picture that the user asked for. A text that is still being written may replace it with another
  // one.
  const [shown, setShown] = useState<string | null>(null);
  if (shown === src) return <img src={src} alt={alt} referrerPolicy="no-referrer" />;
  return (
    <span className="inline-flex max-w-full flex-wrap items-center gap-x-2 gap-y-1 rounded-control bg-surface-2 px-2 py-1 text-label text-muted">
      <span title={src}>
        {alt || "Picture"} ({URL.canParse(src) ? new URL(src).host : src})
      </span>
      <Button
        type="button"
        size="sm"
        aria-label={`Show ${alt || "picture"}`}
        onClick={(event) => {
          // The button may be inside a link, which must not open.
          event.preventDefault();
          event.stopPropagation();
          setShown(src);
        }}
      >
        Show
      </Button>
    </span>
  );
}
