import type { IncomingMessage, ServerResponse } from "node:http";
import type { ServerContext } from "../api/context.js";
import { type Callers, STRANGER_SENTENCE } from "../lib/callers/callers.js";
import { errorMessage } from "../lib/log.js";
import type { PreviewServer } from "./preview-server.js";
import type { ProcedureHandlers } from "./procedures.js";

/** What all routes need to answer requests. There is one such object for the whole server. */
export interface HttpSite {
  ctx: ServerContext;
  version: string | null;
  /** The folder of the built page. Null if there is none. */
  webUiDir: string | null;
  callers: Callers;
  isClosing(): boolean;
  /** Returns the handlers for the remote procedures. Loads them on first use. */
  getProcedures(): Promise<ProcedureHandlers>;
  /** The separate server for pages that agents wrote. Opened on first use. */
  getPreviewServer(): Promise<PreviewServer>;
}

/** A request with its response. */
export interface Exchange {
  request: IncomingMessage;
  response: ServerResponse;
  /** The request's target up to the first "?", not decoded. */
  path: string;
  query: URLSearchParams;
  site: HttpSite;
}

/** Answers a request. If it throws before it has sent anything, the error is sent as the response. */
export type Answer = (exchange: Exchange) => Promise<void> | void;

export const NO_SNIFF = { "x-content-type-options": "nosniff" };

/**
 * Headers for files that we didn't write. If the user opens such a file by itself, its scripts must not run with the
 * page's rights.
 */
export const SANDBOXED = { ...NO_SNIFF, "content-security-policy": "sandbox" };

export function sendJson(response: ServerResponse, status: number, value: unknown): void {
  response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(value));
}

export function sendText(response: ServerResponse, status: number, text: string): void {
  response.writeHead(status, { "content-type": "text/plain" }).end(text);
}

/**
 * Refuses a request from another account of this machine. Calls of procedures get JSON, because their callers read the
 * message from it.
 */
export function refuseStranger(request: IncomingMessage, response: ServerResponse): void {
  if (request.url?.startsWith("/trpc")) sendJson(response, 403, { error: { message: STRANGER_SENTENCE } });
  else sendText(response, 403, STRANGER_SENTENCE);
}

export function sendNotFound(response: ServerResponse): void {
  sendText(response, 404, "Not found");
}

/** Returns an error's message, or `otherwise` if it has none. */
export function sentenceOf(error: unknown, otherwise = "Unknown error"): string {
  return (error instanceof Error && errorMessage(error)) || otherwise;
}

/** Sends an error as JSON. If the response has already begun, closes the connection instead. */
export function sendFailure(response: ServerResponse, error: unknown): void {
  if (response.headersSent) response.destroy();
  else sendJson(response, 500, { error: sentenceOf(error) });
}
