import type { AnyRouter, AnyTRPCProcedure } from "@trpc/server";
import type { ServerContext } from "../api/context.js";

/** A procedure's context when it is called over a WebSocket. */
export interface SocketContext {
  ctx: ServerContext;
  /** Aborted when the socket closes, even if that is after the answer. */
  closed: AbortSignal;
}

interface SocketCall extends Omit<Parameters<AnyTRPCProcedure>[0], "ctx"> {
  ctx: SocketContext;
}

/**
 * Wraps the procedures for calls over a socket, so that their signal also fires when the caller disconnects. The
 * library only fires it when a client stops listening to events. A search, for example, would continue although nobody
 * waits for it.
 */
export function socketRouter(router: AnyRouter): AnyRouter {
  const procedures: Record<string, AnyTRPCProcedure> = router._def.procedures;
  const ended = Object.entries(procedures).map(([path, procedure]) => {
    const call = ({ ctx: { ctx, closed }, signal, ...rest }: SocketCall) =>
      procedure({ ...rest, ctx, signal: signal ? AbortSignal.any([signal, closed]) : closed });
    return [path, Object.assign(call, { _def: procedure._def })];
  });
  return { ...router, _def: { ...router._def, procedures: Object.fromEntries(ended) } };
}
