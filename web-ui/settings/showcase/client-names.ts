import type { RpcOutputs } from "../../kit/rpc.js";

export type ShowcaseClient = RpcOutputs["board"]["listShowcaseSlugs"][number];

/** What was typed, by slug. */
export type TypedNames = Readonly<Record<string, string>>;

export const shownName = ({ canonical, name }: ShowcaseClient) => canonical || name;

/** The new names by slug. A field that was emptied takes no name away. */
export function changedNames(clients: readonly ShowcaseClient[], typed: TypedNames): Record<string, string> {
  const changed = clients.flatMap((client) => {
    const name = Object.hasOwn(typed, client.slug) ? (typed[client.slug] ?? "").trim() : "";
    return name && name !== shownName(client) ? [[client.slug, name]] : [];
  });
  return Object.fromEntries(changed);
}
