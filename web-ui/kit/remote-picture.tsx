import { useState } from "react";
import { Button } from "./button.js";

interface RemotePictureProps {
  /** A web address. */
  src: string;
  alt: string;
}

/**
 * A picture in somebody else's text. Its address may carry what an agent has read to whoever owns the host, so nothing
 * is asked of it before somebody says so.
 */
export function RemotePicture({ src, alt }: RemotePictureProps) {
  // By its address: a text that is still being written may put another one in the same place.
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
          // It may stand in a link.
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
