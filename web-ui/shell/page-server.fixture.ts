import { initTRPC, TRPCError } from "@trpc/server";
import { fetchRequestHandler } from "@trpc/server/adapters/fetch";
import { vi } from "vitest";

const t = initTRPC.create({
  // Like the server, sends the cause of an error in addition to its message.
  errorFormatter: ({ shape, error }) => ({
    ...shape,
    data: { ...shape.data, cause: error.cause instanceof Refusal ? error.cause.details : undefined },
  }),
});

/** Thrown by a test's answer to refuse a call with a cause. */
export class Refusal extends Error {
  constructor(
    message: string,
    readonly details?: object,
  ) {
    super(message);
  }
}

type Answers = Record<string, (input: never) => unknown>;

/**
 * Answers the page's calls instead of the server, by path: `{ "board.getCards": () => [] }`. Refuses all other calls.
 */
export function answerCalls(answers: Answers): void {
  const origin = "http://page.test";
  vi.stubGlobal("fetch", (address: string, init: RequestInit) =>
    fetchRequestHandler({
      endpoint: "/trpc",
      req: new Request(new URL(address, origin), { ...init, signal: null }),
      router: routerOf(answers),
      allowMethodOverride: true,
    }),
  );
  vi.stubGlobal("WebSocket", socketTo(answers));
}

function routerOf(answers: Answers) {
  const groups: Record<string, Record<string, ReturnType<typeof procedureOf>>> = {};
  for (const [path, answer] of Object.entries(answers)) {
    const [group = "", name = ""] = path.split(".");
    groups[group] = { ...groups[group], [name]: procedureOf(answer) };
  }
  return t.router(groups);
}

function procedureOf(answer: (input: never) => unknown) {
  // All procedures are mutations here, because the page also sends its queries as POST requests.
  return t.procedure
    .input((input: unknown) => input)
    .mutation(async ({ input }) => {
      try {
        return await Reflect.apply(answer, null, [input]);
      } catch (cause) {
        const message = cause instanceof Error ? cause.message : String(cause);
        throw new TRPCError({ code: "PRECONDITION_FAILED", message, cause });
      }
    });
}

/** Answers long calls, because the page uses a socket for each of them. */
function socketTo(answers: Answers) {
  return class extends EventTarget {
    constructor() {
      super();
      queueMicrotask(() => this.dispatchEvent(new Event("open")));
    }
    async send(text: string) {
      const { id, params } = JSON.parse(text);
      const answer = answers[params.path];
      const frame = await Promise.resolve()
        .then(() => Reflect.apply(answer ?? refuse, null, [params.input]))
        .then(
          (data) => ({ id, result: { type: "data", data } }),
          (error) => ({
            id,
            error: { message: error.message, code: -32000, data: { cause: error.details } },
          }),
        );
      this.dispatchEvent(new MessageEvent("message", { data: JSON.stringify(frame) }));
    }
    close() {}
  };
}

function refuse(): never {
  throw new Error("Nobody answers this.");
}
