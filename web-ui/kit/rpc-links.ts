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
 * The server's router as the page sees it: every result has the type that the server gave it, since all of them are
 * plain JSON. Left to itself, the library works out what JSON makes of a type, and loses the optional fields of all
 * records that keep unknown ones.
 */
export type PageRouter = TRPCBuiltRouter<
  Omit<Root, "transformer"> & { transformer: true },
  AppRouter["_def"]["record"]
>;

/** What the library wants of whoever sees to the types. */
const transformer = { serialize: (value: unknown) => value, deserialize: (value: unknown) => value };

/** The server takes no longer frame. */
const MAX_FRAME_BYTES = 1024 * 1024;

/** Whoever goes from one screen to the next listens again at once. */
const IDLE_SOCKET_MS = 1_000;
/** The server is on this machine, and a restart of it takes a second. */
const RECONNECT_MS = 1_000;

/** Lists that many places ask for every few seconds, and that grow with the years. */
const GROWING = new Set([
  ...["session.list", "focus.list", "blueprint.listAll"],
  ...["project.activeSessions", "project.stats"],
]);

export const NO_ANSWER = "Plenara's server does not answer.";

/**
 * The ways from the page to the server's procedures. What is called together goes in one request, and each call
 * settles with its own answer.
 *
 * A browser grants one address six HTTP connections for all its windows, and a call holds one until it is
 * answered. So calls that can take minutes have a socket of their own: see `longCall`. All events share another. Those
 * that bring much go alone, since of a known answer only what has changed comes: see `largeAnswer`.
 */
export function rpcLinks(origin: string): TRPCLink<PageRouter>[] {
  const url = `${origin}/trpc`;
  const socketUrl = url.replace(/^http/, "ws");
  return [
    watchChanges,
    nameSilence,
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
            // Too long for the socket. In a batch it would end only when all of the batch is given up.
            condition: ({ context }) => context.isLong === true,
            true: httpLink({ url, transformer, methodOverride: "POST" }),
            // By POST, since inputs can be longer than an address may be.
            false: httpBatchStreamLink({ url, transformer, methodOverride: "POST" }),
          }),
        }),
      }),
    }),
  ];
}

/** Whether the server itself refused: its sentence is then the error's message. */
export function isServerRefusal(error: unknown): boolean {
  return error instanceof TRPCClientError && error.shape != null;
}

/** Gives one sentence to all the ways in which an answer can fail to come. */
const nameSilence: TRPCLink<PageRouter> =
  () =>
  ({ op, next }) =>
    observable((observer) =>
      next(op).subscribe({
        next: (value) => observer.next(value),
        complete: () => observer.complete(),
        error: (error) =>
          observer.error(isServerRefusal(error) || op.signal?.aborted ? error : silence(error)),
      }),
    );

function silence(cause: unknown): TRPCClientError<PageRouter> {
  return TRPCClientError.from(new Error(NO_ANSWER, { cause }));
}

/** Follows events by one socket, which is there as long as somebody listens, and comes back after a cut. */
function eventSocket(url: string): TRPCLink<PageRouter> {
  return (runtime) => {
    let link: ReturnType<TRPCLink<PageRouter>> | undefined;
    return (call) => {
      // Made with the first of them: programs that load this module may have no sockets.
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
 * The client library's own socket keeps a call that it can't send, and sends it when the server is back, minutes
 * after the click. Here it fails at once. Where no socket gets through, as by some proxies, nothing was sent, and it goes
 * the other way.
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
          if (isSent) observer.error(silence(undefined));
          else other = callOtherWay({ op, next }).subscribe(observer);
        });
        // The server ends what nobody waits for when the socket closes.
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
