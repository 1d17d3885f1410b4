import type { ReactNode } from "react";

export function TeamworkGroup({ label, children }: { label: string; children: ReactNode }) {
  return (
    <section aria-label={label} className="flex flex-col gap-4 border-t border-hairline pt-4">
      <h4 className="text-label font-semibold text-muted uppercase">{label}</h4>
      {children}
    </section>
  );
}

interface Option {
  value: string;
  label: string;
  secondary?: string | undefined;
}

/** What is chosen shows its name also while the list is not there, or lacks it. */
export function withStored(
  options: readonly Option[] | undefined,
  id: number | undefined,
  name: string | undefined,
): Option[] {
  const listed = [...(options ?? [])];
  if (!id || listed.some(({ value }) => value === String(id))) return listed;
  return [{ value: String(id), label: name || `#${id}` }, ...listed];
}
