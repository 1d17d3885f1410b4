import { randomUUID } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import type { AnyRouter, AnyTRPCProcedure } from "@trpc/server";
import { ANSWER_NAME, changesOf, KNOWN_ANSWER, snapshotAnswer } from "../../common/answer-changes.js";
import type { ServerContext } from "../api/context.js";

/** A procedure's context when an HTTP request calls it. */
export interface RequestContext {
  ctx: ServerContext;
  request: IncomingMessage;
  response: ServerResponse;
}

interface RequestCall extends Omit<Parameters<AnyTRPCProcedure>[0], "ctx"> {
  ctx: RequestContext;
}

/**
 * How long a sent answer is kept, so that the next one only needs the changes. Must be longer than the longest interval
 * between two polls.
 */
const KEPT_MS = 5 * 60_000;
/** How many answers are kept. Enough for about five open windows, which each poll about a dozen answers. */
const MAX_KEPT = 60;

/**
 * Wraps the procedures for calls by HTTP request. A caller that names the answer it already has gets only the changes
 * since then.
 */
export function answerWithChanges(router: AnyRouter): AnyRouter {
  const sentAnswers = new SentAnswers();
  const procedures: Record<string, AnyTRPCProcedure> = router._def.procedures;
  const calls = Object.entries(procedures).map(([path, procedure]) => {
    const call = async ({ ctx: { ctx, request, response }, ...rest }: RequestCall) => {
      const answer = await procedure({ ...rest, ctx });
      const known = request.headers[KNOWN_ANSWER];
      return typeof known === "string" ? sentAnswers.tell(known, answer, response) : answer;
    };
    return [path, Object.assign(call, { _def: procedure._def })];
  });
  return { ...router, _def: { ...router._def, procedures: Object.fromEntries(calls) } };
}

/**
 * Returns status 200 for the page's polls, even if the procedure fails. The page shows the error itself, and with any
 * other status, the browser would log an error at every poll.
 */
export function statusFor({ headers }: IncomingMessage): { status?: number } {
  return KNOWN_ANSWER in headers ? { status: 200 } : {};
}

/**
 * Keeps the last answer to each poll, to find out what has changed since. This costs little memory, because most
 * answers are lists of objects that the stores keep anyway.
 */
class SentAnswers {
  private readonly answers = new Map<string, { answer: unknown; timer: NodeJS.Timeout }>();

  tell(known: string, answer: unknown, response: ServerResponse): unknown {
    if (typeof answer !== "object" || answer === null) return answer;
    const last = this.answers.get(known);
    this.forget(known);
    const changes = last ? changesOf(last.answer, answer) : null;
    response.setHeader(ANSWER_NAME, this.keep(answer));
    if (!changes) return answer;
    response.setHeader(KNOWN_ANSWER, known);
    return changes;
  }

  private keep(answer: unknown): string {
    const name = randomUUID();
    const timer = setTimeout(() => this.forget(name), KEPT_MS).unref();
    this.answers.set(name, { answer: snapshotAnswer(answer), timer });
    if (this.answers.size > MAX_KEPT) this.forget([...this.answers.keys()][0] ?? "");
    return name;
  }

  private forget(name: string): void {
    clearTimeout(this.answers.get(name)?.timer);
    this.answers.delete(name);
  }
}
