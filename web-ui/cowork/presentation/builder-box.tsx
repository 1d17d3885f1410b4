/*
 * Frames controls under a heading and names the section after it through a generated id, so
 * several boxes can share a page.
 */
import { type ReactNode, useId } from "react";

/** A group of controls in the builder. */
export function BuilderBox({ title, children }: { title: string; children: ReactNode }) {
  const id = useId();
  return (
    <section
      aria-labelledby={id}
      className="flex min-w-0 flex-col gap-3 rounded-card border border-hairline p-4"
    >
      <h3 id={id} className="font-semibold">
        {title}
      </h3>
      {children}
    </section>
  );
}
