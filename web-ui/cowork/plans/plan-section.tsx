/*
 * Gives the parts of a plan a common look: a bordered section under a small heading, and a bullet
 * list for texts. Long words and addresses wrap inside the section.
 */
import type { ReactNode } from "react";

export function PlanSection({ heading, children }: { heading: string; children: ReactNode }) {
  return (
    <section className="flex min-w-0 flex-col gap-3 rounded-card border border-hairline p-4 wrap-anywhere">
      <h3 className="text-label font-semibold tracking-wide text-muted uppercase">{heading}</h3>
      {children}
    </section>
  );
}

export function PlanBulletList({ items }: { items: readonly string[] }) {
  // Lets callers pass an empty list without leaving an empty list element behind.
  if (items.length === 0) return null;
  return (
    <ul className="flex list-disc flex-col gap-1 pl-5 marker:text-faint">
      {items.map((item, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes, and can contain the same text twice.
        <li key={index}>{item}</li>
      ))}
    </ul>
  );
}
