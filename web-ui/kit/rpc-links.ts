import {
  createWSClient,
  httpBatchStreamLink,
  httpLink,
  type Operation,
  splitLink,
  TRPCClientError,
  type TRPCLink,
  wsLink,
} from "@trpc/client";
import type { TRPCBuiltRouter } from "@trpc/server";
import { observable } from "@trpc/server/observable";
import type { AppRouter } from "../../server/api/app-router.js";
import { watchChanges } from "./changes-under-way.js";
import { fetchWithKnownAnswers } from "./known-answers.js";

type Root = AppRouter["_def"]["_config"]["$types"];

/**
 * The server's router as the page sees it. All results are plain JSON, so they keep the types that the server gave
 * them. Otherwise the library would derive new types, without the optional fields of records that also allow unknown
 * fields.
 */
export type PageRouter = TRPCBuiltRouter<
  Omit<Root, "transformer"> & { transformer: true },
  AppRouter["_def"]["record"]
>;

/** Changes nothing, but the library requires it because of the router's type above. */
const transformer = { serialize: (value: unknown) => value, deserialize: (value: unknown) => value };

/** The longest frame that the server accepts. */
const MAX_FRAME_BYTES = 1024 * 1024;

/**
 * How long the socket stays open when nothing listens any more, because a user who goes to another screen needs it
 * again at once.
 */
const IDLE_SOCKET_MS = 1_000;
/** How long to wait before connecting again. The server is on this machine, and restarts in about a second. */
const RECONNECT_MS = 1_000;

/**
 * Lists that many components request every few seconds, and that grow over the years. The server only sends what has
 * changed in them.
 */
const GROWING = new Set([
  ...["session.list", "focus.list", "blueprint.listAll"],
  ...["project.activeSessions", "project.stats"],
]);

export const NO_ANSWER = "Plenara's server does not answer.";

/**
 * The connections from the page to the server's procedures. Calls that are made together share a request, but each
 * completes with its own answer.
 *
 * A browser allows six HTTP connections per address for all its windows, and a call holds one until it is answered. So
 * calls that can take minutes have a socket of their own (see `longCall`), and all events share another one. Calls with
 * large answers go alone, because only what has changed is sent (see `largeAnswer`).
 */
export function rpcLinks(origin: string): TRPCLink<PageRouter>[] {
  const url = `${origin}/trpc`;
  const socketUrl = url.replace(/^http/, "ws");
  return [
    watchChanges,
    unifyNoAnswer,
    splitLink({
      condition: ({ type }) => type === "subscription",
      true: eventSocket(socketUrl),
      false: splitLink({
        condition: (operation) => operation.context.isLong === true && fitsFrame(operation),
        true: socketPerCall(socketUrl, httpLink({ url, transformer, methodOverride: "POST" })),
        false: splitLink({
          condition: ({ context, path }) => context.isLarge === true || GROWING.has(path),
          true: httpLink({ url, transformer, methodOverride: "POST", fetch: fetchWithKnownAnswers() }),
          false: splitLink({
            // For a long call whose input is too large for the socket. It isn't in a batch either, because the server
            // would only cancel it if the whole batch was aborted.
            condition: ({ context }) => context.isLong === true,
            true: httpLink({ url, transformer, methodOverride: "POST" }),
            // Use POST, because an input can be too long for an address.
            false: httpBatchStreamLink({ url, transformer, methodOverride: "POST" }),
          }),
        }),
      }),
    }),
  ];
}

/** Whether the server itself refused the call. The error then has the server's message. */
export function isServerRefusal(error: unknown): boolean {
  return error instanceof TRPCClientError && error.shape != null;
}

/** Gives all errors without an answer from the server the same message. */
const unifyNoAnswer: TRPCLink<PageRouter> =
  () =>
  ({ op, next }) =>
    observable((observer) =>
      next(op).subscribe({
        next: (value) => observer.next(value),
        complete: () => observer.complete(),
        error: (error) =>
          observer.error(isServerRefusal(error) || op.signal?.aborted ? error : noAnswerError(error)),
      }),
    );

function noAnswerError(cause: unknown): TRPCClientError<PageRouter> {
  return TRPCClientError.from(new Error(NO_ANSWER, { cause }));
}

/** Receives events over one socket. It stays open while something listens, and reconnects after an interruption. */
function eventSocket(url: string): TRPCLink<PageRouter> {
  return (runtime) => {
    let link: ReturnType<TRPCLink<PageRouter>> | undefined;
    return (call) => {
      // Create the socket only when something first listens, because some programs that load this module have no
      // sockets.
      link ??= wsLink<PageRouter>({
        client: createWSClient({
          url,
          lazy: { enabled: true, closeMs: IDLE_SOCKET_MS },
          retryDelayMs: (attempt) => (attempt === 0 ? 0 : RECONNECT_MS),
        }),
        transformer,
      })(runtime);
      return link(call);
    };
  };
}

/**
 * Sends each call over a socket of its own. The library's socket would keep a call that it can't send, and send it when
 * the server is back, perhaps minutes after the click. This one fails at once. If no socket can connect, for example
 * because of a proxy, the call uses `otherWay`.
 */
function socketPerCall(url: string, otherWay: TRPCLink<PageRouter>): TRPCLink<PageRouter> {
  return (runtime) => {
    const callOtherWay = otherWay(runtime);
    return ({ op, next }) =>
      observable((observer) => {
        let isSent = false;
        let isOver = false;
        let other: { unsubscribe(): void } | undefined;
        const socket = new WebSocket(url);
        socket.addEventListener("open", () => {
          isSent = true;
          socket.send(frameOf(op));
        });
        socket.addEventListener("message", ({ data }) => {
          const message: { result?: { data: unknown } } = JSON.parse(data);
          if (message.result) {
            observer.next({ result: { type: "data", data: message.result.data } });
            observer.complete();
          } else observer.error(TRPCClientError.from(message));
          socket.close();
        });
        socket.addEventListener("close", () => {
          if (isOver) return;
          if (isSent) observer.error(noAnswerError(undefined));
          else other = callOtherWay({ op, next }).subscribe(observer);
        });
        // This error also closes the socket, which makes the server cancel the call.
        const abort = () => observer.error(TRPCClientError.from(op.signal?.reason));
        op.signal?.addEventListener("abort", abort);
        if (op.signal?.aborted) abort();
        return () => {
          isOver = true;
          op.signal?.removeEventListener("abort", abort);
          socket.close();
          other?.unsubscribe();
        };
      });
  };
}

function frameOf({ id, type, path, input }: Operation): string {
  return JSON.stringify({ id, jsonrpc: "2.0", method: type, params: { path, input } });
}

function fitsFrame(operation: Operation): boolean {
  return new Blob([frameOf(operation)]).size <= MAX_FRAME_BYTES;
}
