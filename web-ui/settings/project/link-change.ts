import { type RpcInputs, rpc } from "../../kit/rpc.js";

type LinkChange = Omit<RpcInputs["marrowby"]["setProjectLink"], "slug">;

/** Returns a function that changes the link to Marrowby. It resolves when the page has the new link. */
export function useLinkChange(slug: string): (change: LinkChange) => Promise<unknown> {
  const cache = rpc.useUtils();
  const { mutateAsync } = rpc.marrowby.setProjectLink.useMutation({
    onSuccess: () =>
      Promise.all([cache.marrowby.projectLink.invalidate(), cache.time.cardDestinations.invalidate()]),
  });
  return (change) => mutateAsync({ slug, ...change });
}
