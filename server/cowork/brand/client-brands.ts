/** How a client wants to be seen, as the team keeps it. */
export interface ClientBrand {
  client_slug: string;
  name: string;
}

export async function listClientBrands(): Promise<ClientBrand[]> {
  return [];
}
