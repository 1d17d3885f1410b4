import { createTRPCQueryUtils } from "@trpc/react-query";
import { queryClient, server } from "../kit/rpc.js";

/**
 * The page's cache outside of components, for what follows an answer that may come when the component that asked has
 * gone: `pageCache.session.list.invalidate()`. Components use `rpc.useUtils()`.
 */
export const pageCache = createTRPCQueryUtils({ queryClient, client: server });
