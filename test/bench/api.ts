import { createTRPCClient, httpLink } from "@trpc/client";
import type { AppRouter } from "../../server/api/app-router.js";

export type Api = ReturnType<typeof apiOf>;

/** Calls the procedures of a running server, as its page does. */
export function apiOf({ url }: { url: string }) {
  return createTRPCClient<AppRouter>({ links: [httpLink({ url: `${url}/trpc` })] });
}
