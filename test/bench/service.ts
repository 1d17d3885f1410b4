import {
  type CloudReply,
  type CloudRequest,
  listenOnLoopback,
  matchRoute,
  type Replacement,
  type Route,
} from "./cloud-http.js";
import { fileSandbox } from "./sandbox.js";

/** A service that Plenara uses, on the loopback address. */
export interface Service {
  url: string;
  /** All requests, including refused ones, the oldest first. */
  requests: CloudRequest[];
  requestsTo(route: Route): CloudRequest[];
  /**
   * Replaces the response of a route, and returns the function that restores it. The latest replacement applies. With
   * `isDone`, the service first carries out the request, so that only its response gets lost.
   */
  replace(route: Route, reply: Replacement & { isDone?: boolean }): () => void;
  close(): Promise<void>;
}

export type ServiceRoute = [
  Route,
  (request: CloudRequest, ...parts: string[]) => CloudReply | Promise<CloudReply>,
];

/**
 * Starts a service. It closes with the test file at the latest. `refuse` runs before any route, and may return a
 * refusal.
 */
export async function openService(
  routes: readonly ServiceRoute[],
  refuse: (request: CloudRequest) => CloudReply | null = () => null,
): Promise<Service> {
  const requests: CloudRequest[] = [];
  const replacements: { route: Route; reply: Replacement & { isDone?: boolean }; left: number }[] = [];

  const answer = async (request: CloudRequest): Promise<CloudReply> => {
    const refusal = refuse(request);
    if (refusal) return refusal;
    for (const [route, handler] of routes) {
      const parts = matchRoute(route, request);
      if (parts) return handler(request, ...parts);
    }
    return { status: 404, json: { error: { message: `Not found: ${request.path}` } } };
  };

  const server = await listenOnLoopback(async (request) => {
    requests.push(request);
    const replaced = replacements.findLast(({ route, left }) => left > 0 && matchRoute(route, request));
    if (!replaced) return answer(request);
    replaced.left -= 1;
    if (replaced.reply.isDone) await answer(request);
    return replaced.reply;
  });
  fileSandbox().onClose(server.close);
  return {
    url: server.url,
    requests,
    requestsTo: (route) => requests.filter((request) => matchRoute(route, request)),
    replace(route, reply) {
      const entry = { route, reply, left: reply.times ?? Number.POSITIVE_INFINITY };
      replacements.push(entry);
      return () => {
        entry.left = 0;
      };
    },
    close: server.close,
  };
}
