import type { IncomingMessage, ServerResponse } from "node:http";
import type { ServerContext } from "../api/context.js";
import { type Callers, STRANGER_SENTENCE } from "../lib/callers/callers.js";
import { errorMessage } from "../lib/log.js";
import type { PreviewServer } from "./preview-server.js";
import type { ProcedureHandlers } from "./procedures.js";

/** What the routes share: one for the whole server. */
export interface HttpSite {
  ctx: ServerContext;
  version: string | null;
  /** The folder of the built page. */
  webUiDir: string | null;
  callers: Callers;
  isClosing(): boolean;
  /** Loads what procedures need on first use. */
  getProcedures(): Promise<ProcedureHandlers>;
  /** The listener that pages written by agents have to themselves; opened on first use. */
  getPreviewServer(): Promise<PreviewServer>;
}

/** One request and its answer. */
export interface Exchange {
  request: IncomingMessage;
  response: ServerResponse;
  /** The request's target up to the first "?", as it came. */
  path: string;
  query: URLSearchParams;
  site: HttpSite;
}

/** Answers a request. What it throws becomes the answer when nothing was sent yet. */
export type Answer = (exchange: Exchange) => Promise<void> | void;

export const NO_SNIFF = { "x-content-type-options": "nosniff" };

/** For files from elsewhere: opened by themselves, their scripts must not run as the page's own. */
export const SANDBOXED = { ...NO_SNIFF, "content-security-policy": "sandbox" };

export function sendJson(response: ServerResponse, status: number, value: unknown): void {
  response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(value));
}

export function sendText(response: ServerResponse, status: number, text: string): void {
  response.writeHead(status, { "content-type": "text/plain" }).end(text);
}

/** Programs that call a procedure show the sentence only where its answer would have one. */
export function refuseStranger(request: IncomingMessage, response: ServerResponse): void {
  if (request.url?.startsWith("/trpc")) sendJson(response, 403, { error: { message: STRANGER_SENTENCE } });
  else sendText(response, 403, STRANGER_SENTENCE);
}

export function sendNotFound(response: ServerResponse): void {
  sendText(response, 404, "Not found");
}

/** The words of an error as the JSON routes give them. */
export function sentenceOf(error: unknown, otherwise = "Unknown error"): string {
  return (error instanceof Error && errorMessage(error)) || otherwise;
}

/** An answer that has begun can't be taken back, so its connection is cut. */
export function sendFailure(response: ServerResponse, error: unknown): void {
  if (response.headersSent) response.destroy();
  else sendJson(response, 500, { error: sentenceOf(error) });
}
