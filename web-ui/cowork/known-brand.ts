import { cloudRead, longCall } from "../kit/rpc.js";
import { pageCache } from "../shell/page-cache.js";

/** What is known of a client's brand; null also when nobody answers. */
export function knownBrand(clientSlug: string) {
  const asked = { trpc: longCall, retry: cloudRead.retry };
  return pageCache.brand.get.fetch({ clientSlug }, asked).catch(() => null);
}
