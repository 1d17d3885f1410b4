import { clientSlugOf } from "../../../common/designs/slugs.js";
import type { RpcOutputs } from "../../kit/rpc.js";

type ShowcaseClient = Pick<RpcOutputs["board"]["listShowcaseSlugs"][number], "slug" | "name" | "canonical">;
type ClientBrand = Pick<RpcOutputs["brand"]["list"][number], "client_slug" | "name">;

export interface ClientOption {
  /** The client's name in the form that addresses need. */
  client_slug: string;
  name: string | null;
}

/**
 * Returns all clients for whom something was published, or whose brand is known. Leaves out brands whose name can't be
 * used in an address.
 */
export function clientOptions(
  showcase: readonly ShowcaseClient[],
  brands: readonly ClientBrand[],
): ClientOption[] {
  const options = new Map<string, ClientOption>();
  for (const { slug, name, canonical } of showcase) {
    options.set(slug, { client_slug: slug, name: canonical || name || null });
  }
  for (const { client_slug: brand, name } of brands) {
    const client_slug = clientSlugOf(brand);
    if (client_slug)
      options.set(client_slug, {
        client_slug,
        name: name || options.get(client_slug)?.name || (brand === client_slug ? null : brand),
      });
  }
  return [...options.values()].sort((a, b) => clientLabel(a).localeCompare(clientLabel(b)));
}

export function clientLabel({ client_slug, name }: ClientOption): string {
  return name || client_slug;
}

/**
 * Returns a warning if the name of a new client leads to another client's address, because everybody with that address
 * sees all that is published there. Null otherwise.
 */
export function sharedAddressNote(name: string, options: readonly ClientOption[]): string | null {
  const slug = clientSlugOf(name.trim());
  const known = options.find(({ client_slug }) => client_slug === slug)?.name;
  if (!known || known.trim().toLowerCase() === name.trim().toLowerCase()) return null;
  return `${known} has the address "${slug}" already, and would see this. Another client needs another name.`;
}

/** Says which address a new client's name leads to, or what is wrong with the name. */
export function clientAddressNote(name: string): string {
  const slug = clientSlugOf(name.trim());
  if (slug) return `In addresses: ${slug}`;
  return name.trim() ? NO_ADDRESS : "The client's name, as people write it.";
}

export const NO_ADDRESS = "Addresses need a letter from a to z, or a digit. Write the name with one.";
