import { byItself, type RpcInputs, server } from "../kit/rpc.js";
import { pageCache } from "../shell/page-cache.js";

/** Keeps a copied text among the project's clips. It is in the clipboard all the same, so a failure tells nothing. */
export function keepClip(clip: RpcInputs["scratch"]["clips"]["add"]): void {
  server.scratch.clips.add.mutate(clip, byItself).then(
    () => pageCache.scratch.clips.list.invalidate({ slug: clip.slug }),
    () => {},
  );
}
