import { byItself, type RpcInputs, server } from "../kit/rpc.js";
import { pageCache } from "../shell/page-cache.js";

/** Adds a copied text to the project's clips. Ignores errors, because the text is in the clipboard anyway. */
export function saveClip(clip: RpcInputs["scratch"]["clips"]["add"]): void {
  server.scratch.clips.add.mutate(clip, byItself).then(
    () => pageCache.scratch.clips.list.invalidate({ slug: clip.slug }),
    () => {},
  );
}
