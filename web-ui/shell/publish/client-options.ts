import type { RpcOutputs } from "../../kit/rpc.js";

type ShowcaseClient = Pick<RpcOutputs["board"]["listShowcaseSlugs"][number], "slug" | "name" | "canonical">;
type ClientBrand = Pick<RpcOutputs["brand"]["list"][number], "client_slug" | "name">;

export interface ClientOption {
  client_slug: string;
  name: string | null;
}

/** Everybody for whom something was published, or whose brand is known. */
export function clientOptions(
  showcase: readonly ShowcaseClient[],
  brands: readonly ClientBrand[],
): ClientOption[] {
  const options = new Map<string, ClientOption>();
  for (const { slug, name, canonical } of showcase) {
    options.set(slug, { client_slug: slug, name: canonical || name || null });
  }
  for (const { client_slug, name } of brands) {
    options.set(client_slug, { client_slug, name: name || options.get(client_slug)?.name || null });
  }
  return [...options.values()].sort((a, b) => clientLabel(a).localeCompare(clientLabel(b)));
}

export function clientLabel({ client_slug, name }: ClientOption): string {
  return name || client_slug;
}
