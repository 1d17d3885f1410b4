import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { createTRPCClient, TRPCClientError } from "@trpc/client";
import { createTRPCReact } from "@trpc/react-query";
import type { inferRouterInputs, inferRouterOutputs } from "@trpc/server";
import type { ReactNode } from "react";
import { watchPageVisibility } from "./page-focus.js";
import { type PageRouter, rpcLinks } from "./rpc-links.js";

/**
 * The server's procedures as hooks. A screen reads and changes through one hook of its own, which lies beside it,
 * so that its components only take values and draw:
 *
 *     const projects = rpc.project.list.useQuery();
 *     const rename = useAction(rpc.project.rename, { onDone: () => cache.project.invalidate() });
 *
 * `rpc.useUtils()` is the handle to the cache. It refreshes a whole router, or a procedure by part of its input:
 *
 *     const cache = rpc.useUtils();
 *     cache.board.invalidate();
 *     cache.board.getCards.invalidate({ slug });
 *
 * A poll is `refetchInterval`; it pauses while the page is hidden. Read `data`, `error` and `isPending` off a query,
 * never whether it is fetching: that changes with every poll, and draws everything again.
 */
export const rpc = createTRPCReact<PageRouter>();

/** What each procedure takes: `RpcInputs["board"]["getCards"]`. */
export type RpcInputs = inferRouterInputs<PageRouter>;
/** What each procedure answers: `RpcOutputs["project"]["list"][number]`. */
export type RpcOutputs = inferRouterOutputs<PageRouter>;

/** The procedures as plain calls, outside the cache: `server.session.approve.mutate(…)`. */
export const server = createTRPCClient<PageRouter>({ links: rpcLinks(globalThis.location?.origin ?? "") });

/**
 * For a call that can take minutes, where it is made: `useAction(rpc.dependencies.install, { trpc: longCall })`.
 * Six of them would otherwise silence the page.
 */
export const longCall = { context: { isLong: true } };

/**
 * For a change that nobody has asked for, such as the clip of a copied text: nothing shows that it is under way, and
 * its refusal opens no dialog.
 */
export const byItself = { context: { isByItself: true } };

/** For a query that the team cloud answers: it may be silent, and what was replaced or left ends. */
export const cloudRead = {
  trpc: { ...longCall, abortOnUnmount: true },
  // Whoever has no cloud, or no right, is told at once.
  retry: (failures: number, error: unknown) => failures < 1 && !isLastingRefusal(error),
};

const LASTING = ["PRECONDITION_FAILED", "FORBIDDEN", "UNAUTHORIZED", "NOT_FOUND", "BAD_REQUEST"];

const isLastingRefusal = (error: unknown) => LASTING.includes(codeOf(error)) || isSilence(error);

/** The server has waited for half a minute by then. Nobody waits as long again before they are told. */
const isSilence = (error: unknown) => codeOf(error) === "TIMEOUT";

const codeOf = (error: unknown) => (error instanceof TRPCClientError ? String(error.data?.code) : "");

/** For a poll that brings megabytes, and mostly the same ones: `useQuery(input, { trpc: largeAnswer })`. */
export const largeAnswer = { context: { isLarge: true } };

const FRESH_MS = 2000;

/** One for the page. Its server is on this machine, so being offline means nothing. */
export const queryClient = new QueryClient({
  defaultOptions: {
    queries: {
      retry: (failures, error) => failures < 1 && !isSilence(error),
      refetchOnWindowFocus: false,
      staleTime: FRESH_MS,
      networkMode: "always",
    },
    mutations: { networkMode: "always" },
  },
});

watchPageVisibility();

/** What every screen reaches the server through. Mounted once for the page. */
export function RpcProvider({ children }: { children: ReactNode }) {
  return (
    <rpc.Provider client={server} queryClient={queryClient}>
      <QueryClientProvider client={queryClient}>{children}</QueryClientProvider>
    </rpc.Provider>
  );
}
