/*
 * Turns the brain's projects and clients into options for a select, and finds the label of a
 * stored scope among those options.
 */
import type { RpcOutputs } from "../../kit/rpc.js";

type Projects = Pick<RpcOutputs["brain"]["projects"], "projects" | "clientBrains">;

/**
 * Stands in for a null slug, because an option needs a string value.
 */
const ORGANIZATION = "*org";

/** Returns what an entry can belong to: the organization, a client or a project. */
export function scopeOptions(reply: Projects | undefined): { value: string; label: string }[] {
  const named = ({ slug, name }: { slug: string; name: string }) => ({ value: slug, label: name });
  return [
    { value: ORGANIZATION, label: "Organization-wide" },
    ...(reply?.clientBrains ?? []).map(named),
    ...(reply?.projects ?? []).map(named),
  ];
}

/**
 * Falls back to the slug itself if no option has it, for example before the reply arrives. A null
 * slug gets its label even then.
 */
export function scopeName(reply: Projects | undefined, slug: string | null): string {
  const value = slug ?? ORGANIZATION;
  return scopeOptions(reply).find((option) => option.value === value)?.label ?? value;
}
