import type { RpcOutputs } from "../../kit/rpc.js";

export type ShowcaseClient = RpcOutputs["board"]["listShowcaseSlugs"][number];

/** By slug. */
export type ClientNames = Readonly<Record<string, string>>;

export const namesOf = (clients: readonly ShowcaseClient[]): ClientNames =>
  Object.fromEntries(clients.map(({ slug, canonical, name }) => [slug, canonical || name]));

/** What was typed and is another name than before. A field that was emptied takes no name away. */
export function changedNames(typed: ClientNames, began: ClientNames): Record<string, string> {
  const names = Object.entries(typed).map(([slug, name]) => [slug, name.trim()] as const);
  return Object.fromEntries(names.filter(([slug, name]) => name && name !== began[slug]));
}
