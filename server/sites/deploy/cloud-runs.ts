import { z } from "zod";
import { type DeployRun, deployRunSchema } from "../../../common/deploy/records.js";
import { isObject } from "../../../common/json.js";
import type { AppConfig } from "../../../common/records/config.js";
import { addressPart } from "../../lib/plain-name.js";
import { RpcError, type RpcErrorCode } from "../../lib/rpc-error.js";
import type { AnswerShape } from "../../store/cloud/answer-shapes.js";
import type { CloudRequest } from "../../store/cloud/ask-cloud.js";
import { CloudError } from "../../store/cloud/cloud-error.js";
import { askBrain, type BrainOf, ownBrain } from "./brain-api.js";

type Config = Pick<AppConfig, "cloud">;

export type StepVerb = "claim" | "heartbeat" | "run" | "finish" | "skip";

/** Reads and changes the runs in the team cloud. Throws a `CloudError` if the cloud refuses or doesn't answer. */
export class CloudRuns {
  constructor(
    private readonly config: Config,
    private readonly brain: BrainOf = ownBrain,
    private readonly signal?: AbortSignal,
  ) {}

  async ask<T>(schema: AnswerShape<T>, path: string, json?: unknown): Promise<T> {
    return this.send(schema, path, json === undefined ? {} : { method: "POST", json });
  }

  read(runId: string): Promise<DeployRun> {
    return this.runOf(runPath(runId));
  }

  async list(query: string): Promise<DeployRun[]> {
    return (await this.ask(z.object({ runs: z.array(deployRunSchema) }), `/api/deploy-runs${query}`)).runs;
  }

  post(path: string, json: unknown): Promise<DeployRun> {
    return this.runOf(path, { method: "POST", json });
  }

  step(runId: string, idx: number, verb: StepVerb, json?: unknown): Promise<DeployRun> {
    return this.runOf(`${runPath(runId)}/steps/${idx}/${verb}`, { method: "POST", json });
  }

  private async runOf(path: string, request: CloudRequest = {}): Promise<DeployRun> {
    return (await this.send(z.object({ run: deployRunSchema }), path, request)).run;
  }

  private async send<T>(schema: AnswerShape<T>, path: string, request: CloudRequest): Promise<T> {
    return askBrain(this.brain(this.config), path, schema, { ...request, signal: this.signal });
  }
}

export const runPath = (runId: string) => `/api/deploy-runs/${addressPart(runId, "run")}`;

const CODES: Readonly<Record<number, RpcErrorCode>> = {
  400: "BAD_REQUEST",
  403: "FORBIDDEN",
  404: "NOT_FOUND",
  409: "CONFLICT",
  413: "PAYLOAD_TOO_LARGE",
};

/**
 * Turns an error of the team cloud into one for the page. Keeps the details that the page shows, such as who is working
 * on a step.
 */
export function rpcErrorFromCloud({ status, message, body }: CloudError): RpcError {
  const { holder, sealed } = isObject(body) ? body : {};
  return new RpcError(CODES[status] ?? "INTERNAL_SERVER_ERROR", message, {
    status,
    ...(typeof holder === "string" && { holder }),
    ...(sealed !== undefined && { sealed }),
  });
}

/** Waits for a request to the team cloud. Turns its errors into errors that the page understands. */
export async function asRpc<T>(work: Promise<T>): Promise<T> {
  try {
    return await work;
  } catch (error) {
    throw error instanceof CloudError ? rpcErrorFromCloud(error) : error;
  }
}
