import type { ReactNode } from "react";
import { AccentGroup } from "../dialog/settings-section.js";

export function TeamworkGroup({ label, children }: { label: string; children: ReactNode }) {
  return (
    <AccentGroup label={label}>
      <div className="flex flex-col gap-4">{children}</div>
    </AccentGroup>
  );
}

interface Option {
  value: string;
  label: string;
  secondary?: string | undefined;
}

/** Returns the options, and adds the chosen one if the list lacks it or isn't loaded. */
export function withStored(
  options: readonly Option[] | undefined,
  id: number | undefined,
  name: string | undefined,
): Option[] {
  const listed = [...(options ?? [])];
  if (!id || listed.some(({ value }) => value === String(id))) return listed;
  return [{ value: String(id), label: name || `#${id}` }, ...listed];
}
