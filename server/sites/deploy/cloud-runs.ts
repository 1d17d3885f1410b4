import { z } from "zod";
import { type DeployRun, deployRunSchema } from "../../../common/deploy/records.js";
import type { AppConfig } from "../../../common/records/config.js";
import { addressPart } from "../../lib/plain-name.js";
import { RpcError, type RpcErrorCode } from "../../lib/rpc-error.js";
import { unreadableAnswer } from "../../store/cloud/cloud-api.js";
import { BrainError, type BrainRequest, brainApi } from "./brain-api.js";

type Config = Pick<AppConfig, "cloud">;

export type StepVerb = "claim" | "heartbeat" | "run" | "finish" | "skip";

/** The runs, as the team cloud keeps them. A refusal is a `BrainError`. */
export class CloudRuns {
  constructor(
    private readonly config: Config,
    private readonly brain: BrainRequest = brainApi,
    private readonly signal?: AbortSignal,
  ) {}

  async ask<T>(schema: z.ZodType<T>, path: string, body?: unknown): Promise<T> {
    const answer = schema.safeParse(await this.send(path, body === undefined ? {} : postOf(body)));
    if (!answer.success) throw unreadableAnswer();
    return answer.data;
  }

  read(runId: string): Promise<DeployRun> {
    return this.runOf(runPath(runId));
  }

  async list(query: string): Promise<DeployRun[]> {
    return (await this.ask(z.object({ runs: z.array(deployRunSchema) }), `/api/deploy-runs${query}`)).runs;
  }

  post(path: string, body: unknown): Promise<DeployRun> {
    return this.runOf(path, postOf(body));
  }

  step(runId: string, idx: number, verb: StepVerb, body?: unknown): Promise<DeployRun> {
    const init = body === undefined ? { method: "POST" } : postOf(body);
    return this.runOf(`${runPath(runId)}/steps/${idx}/${verb}`, init);
  }

  private async runOf(path: string, init: RequestParts = {}): Promise<DeployRun> {
    const answer = z.object({ run: deployRunSchema }).safeParse(await this.send(path, init));
    if (!answer.success) throw unreadableAnswer();
    return answer.data.run;
  }

  private send(path: string, init: RequestParts): Promise<unknown> {
    return this.brain(this.config, path, { ...init, signal: this.signal });
  }
}

type RequestParts = Pick<RequestInit, "method" | "headers" | "body">;

const postOf = (body: unknown): RequestParts => ({
  method: "POST",
  headers: { "content-type": "application/json" },
  body: JSON.stringify(body),
});

export const runPath = (runId: string) => `/api/deploy-runs/${addressPart(runId, "run")}`;

const CODES: Readonly<Record<number, RpcErrorCode>> = {
  400: "BAD_REQUEST",
  403: "FORBIDDEN",
  404: "NOT_FOUND",
  409: "CONFLICT",
  413: "PAYLOAD_TOO_LARGE",
};

/** With what the page needs to tell who is at work on a step. */
export function rpcErrorFromCloud({ status, message, body }: BrainError): RpcError {
  return new RpcError(CODES[status] ?? "INTERNAL_SERVER_ERROR", message, {
    status,
    ...(typeof body?.holder === "string" && { holder: body.holder }),
    ...(body && "sealed" in body && { sealed: body.sealed }),
  });
}

/** Refusals of the team cloud as the page expects them. */
export async function asRpc<T>(work: Promise<T>): Promise<T> {
  try {
    return await work;
  } catch (error) {
    throw error instanceof BrainError ? rpcErrorFromCloud(error) : error;
  }
}
