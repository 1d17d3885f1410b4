import type { AnyRouter, AnyTRPCProcedure } from "@trpc/server";
import type { ServerContext } from "../api/context.js";

/** What a procedure is called with over a socket. */
export interface SocketContext {
  ctx: ServerContext;
  /** Fires when the socket closes, also after the answer. */
  closed: AbortSignal;
}

interface SocketCall extends Omit<Parameters<AnyTRPCProcedure>[0], "ctx"> {
  ctx: SocketContext;
}

/**
 * The same procedures for calls over a socket. Left to the library, their signal fires when somebody stops listening
 * to events, and never for a caller who has gone: a search would go on for nobody.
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
