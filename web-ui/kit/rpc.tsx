import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { createTRPCClient, TRPCClientError } from "@trpc/client";
import { createTRPCReact } from "@trpc/react-query";
import type { inferRouterInputs, inferRouterOutputs } from "@trpc/server";
import type { ReactNode } from "react";
import { watchPageVisibility } from "./page-focus.js";
import { type PageRouter, rpcLinks } from "./rpc-links.js";

/**
 * The server's procedures as hooks. Each screen reads and changes data through one hook of its own, in a file next to
 * it, so that its components only take values and render:
 *
 * ```tsx
 * const projects = rpc.project.list.useQuery();
 * const rename = useAction(rpc.project.rename, { onDone: () => cache.project.invalidate() });
 * ```
 *
 * `rpc.useUtils()` gives access to the cache. It refreshes a whole router, or a procedure by a part of its input:
 *
 * ```tsx
 * const cache = rpc.useUtils();
 * cache.board.invalidate();
 * cache.board.getCards.invalidate({ slug });
 * ```
 *
 * To poll, set `refetchInterval`; polls pause while the page is hidden. Read only `data`, `error` and `isPending` of a
 * query. Fields such as `isFetching` change with every poll, and would render everything again.
 */
export const rpc = createTRPCReact<PageRouter>();

/** The input of each procedure: `RpcInputs["board"]["getCards"]`. */
export type RpcInputs = inferRouterInputs<PageRouter>;
/** The result of each procedure: `RpcOutputs["project"]["list"][number]`. */
export type RpcOutputs = inferRouterOutputs<PageRouter>;

/** The procedures as plain calls, outside the cache: `server.session.approve.mutate(…)`. */
export const server = createTRPCClient<PageRouter>({ links: rpcLinks(globalThis.location?.origin ?? "") });

/**
 * For a call that can take minutes: `useAction(rpc.dependencies.install, { trpc: longCall })`. Otherwise six of them
 * would use up all connections, and the page could no longer reach the server.
 */
export const longCall = { context: { isLong: true } };

/**
 * For a change that the user hasn't asked for, such as saving a copied text as a clip. The page doesn't show that it is
 * running, and opens no dialog if it is refused.
 */
export const byItself = { context: { isByItself: true } };

/**
 * For a query that the team cloud answers. The cloud may not respond, so a query that is no longer needed is aborted.
 */
export const cloudRead = {
  trpc: { ...longCall, abortOnUnmount: true },
  // Try again once, but not if the error would stay the same, for example because a permission is missing. The user
  // then sees it at once.
  retry: (failures: number, error: unknown) => failures < 1 && !isLastingRefusal(error),
};

const LASTING = ["PRECONDITION_FAILED", "FORBIDDEN", "UNAUTHORIZED", "NOT_FOUND", "BAD_REQUEST"];

const isLastingRefusal = (error: unknown) => LASTING.includes(codeOf(error)) || isTimeout(error);

/** Whether the server got no answer in time. Trying again would delay the error by another half minute. */
const isTimeout = (error: unknown) => codeOf(error) === "TIMEOUT";

const codeOf = (error: unknown) => (error instanceof TRPCClientError ? String(error.data?.code) : "");

/** For a poll whose answer has megabytes and rarely changes: `useQuery(input, { trpc: largeAnswer })`. */
export const largeAnswer = { context: { isLarge: true } };

const FRESH_MS = 2000;

/** The page's only query client. The server is on this machine, so queries also run while the user is offline. */
export const queryClient = new QueryClient({
  defaultOptions: {
    queries: {
      retry: (failures, error) => failures < 1 && !isTimeout(error),
      refetchOnWindowFocus: false,
      staleTime: FRESH_MS,
      networkMode: "always",
    },
    mutations: { networkMode: "always" },
  },
});

watchPageVisibility();

/** Gives all screens access to the server. Mounted once for the page. */
export function RpcProvider({ children }: { children: ReactNode }) {
  return (
    <rpc.Provider client={server} queryClient={queryClient}>
      <QueryClientProvider client={queryClient}>{children}</QueryClientProvider>
    </rpc.Provider>
  );
}
