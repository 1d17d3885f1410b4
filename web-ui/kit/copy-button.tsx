import { useEffect, useState } from "react";
import { Button, type ButtonSize, type ButtonVariant } from "./button.js";

const COPIED_MS = 1500;

export interface CopyButtonProps {
  text: string;
  label?: string;
  variant?: ButtonVariant;
  size?: ButtonSize;
  className?: string;
  title?: string;
}

export function CopyButton({
  text,
  label = "Copy text",
  variant = "ghost",
  size,
  className,
  title,
}: CopyButtonProps) {
  /** When the text was last copied, or 0. It isn't a boolean, because copying again must restart the timer. */
  const [copiedAt, setCopiedAt] = useState(0);
  useEffect(() => {
    if (!copiedAt) return;
    const timer = setTimeout(() => setCopiedAt(0), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copiedAt]);
  const copy = async () => {
    try {
      await navigator.clipboard.writeText(text);
      setCopiedAt(Date.now());
    } catch {
      // The label doesn't change, so the user sees that nothing was copied.
    }
  };
  return (
    <Button
      type="button"
      variant={variant}
      size={size}
      className={className}
      title={title}
      disabled={!text.trim()}
      onClick={copy}
    >
      {copiedAt ? "Copied" : label}
    </Button>
  );
}
