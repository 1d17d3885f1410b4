import { createTRPCQueryUtils } from "@trpc/react-query";
import { queryClient, server } from "../kit/rpc.js";

/**
 * The page's cache for use outside of components, because a response may arrive after its component is gone:
 * `pageCache.session.list.invalidate()`. Components use `rpc.useUtils()`.
 */
export const pageCache = createTRPCQueryUtils({ queryClient, client: server });
