import type { RpcOutputs } from "../../kit/rpc.js";

export type ShowcaseClient = RpcOutputs["board"]["listShowcaseSlugs"][number];

/** The names of clients by slug. */
export type ClientNames = Readonly<Record<string, string>>;

export const namesOf = (clients: readonly ShowcaseClient[]): ClientNames =>
  Object.fromEntries(clients.map(({ slug, canonical, name }) => [slug, canonical || name]));

/** Returns the names that the user has changed. Emptying a field doesn't remove a name. */
export function changedNames(typed: ClientNames, began: ClientNames): Record<string, string> {
  const names = Object.entries(typed).map(([slug, name]) => [slug, name.trim()] as const);
  return Object.fromEntries(names.filter(([slug, name]) => name && name !== began[slug]));
}
