/*
 * Draws a coloured box with an optional title and any content, where the tone picks the colours of
 * both the border and the title.
 */
import type { ReactNode } from "react";
import { classNames } from "../../kit/class-names.js";

interface ScopeNoticeProps {
  tone: "warn" | "blocked" | "review";
  title?: ReactNode;
  /**
   * Makes screen readers announce the notice when it appears. Leave it out for a notice that is
   * simply part of the screen.
   */
  role?: "alert" | "status";
  children?: ReactNode;
}

/**
 * The class names are written out in full, because Tailwind finds only those that stand whole in
 * the source.
 */
const tones = {
  warn: { box: "border-warn/40 bg-warn/8", title: "text-warn" },
  blocked: { box: "border-blocked/40 bg-blocked/8", title: "text-blocked" },
  review: { box: "border-review/40 bg-review/8", title: "text-review" },
};

/** Something that the user should know before they continue. */
export function ScopeNotice({ tone, title, role, children }: ScopeNoticeProps) {
  return (
    <div
      role={role}
      className={classNames(
        "flex flex-col gap-1 rounded-card border px-3.5 py-2.5 wrap-anywhere",
        tones[tone].box,
      )}
    >
      {title && <p className={classNames("font-semibold", tones[tone].title)}>{title}</p>}
      {children}
    </div>
  );
}
