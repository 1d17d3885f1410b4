/*
 * Renders a titled group: a small uppercase heading with the given content stacked below it.
 */
import type { ReactNode } from "react";

export function RailSection({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="flex flex-col gap-2">
      <h3 className="text-label font-semibold tracking-[0.04em] text-muted uppercase">{title}</h3>
      {children}
    </section>
  );
}
