import { isObject } from "../../common/json.js";
import { type CloudReply, type CloudRequest, listenOnLoopback } from "./cloud-http.js";
import { fileSandbox } from "./sandbox.js";

/** A language model on this machine, with the HTTP interface that most model servers have. */
export interface LocalModel {
  /** The value for `localLlm.baseUrl`. Ends with "/v1". */
  baseUrl: string;
  /** The only key that is accepted. Undefined accepts any. */
  key?: string;
  /** The answer to every question. If null, the response has no text. */
  answer: string | null;
  /** Returned instead of the answer, for example a status 500. */
  failure?: CloudReply;
  /** Responses wait for this. */
  until?: Promise<unknown>;
  /** All requests, including refused ones, the oldest first. */
  requests: CloudRequest[];
  close(): Promise<void>;
}

/** Starts a model server. It closes with the test file at the latest. */
export async function openLocalModel(options: Partial<Pick<LocalModel, "key" | "answer">> = {}) {
  const requests: CloudRequest[] = [];
  const server = await listenOnLoopback(async (request) => {
    requests.push(request);
    await model.until;
    if (model.failure) return model.failure;
    if (model.key !== undefined && request.token !== model.key)
      return { status: 401, json: { error: { message: "Incorrect API key provided" } } };
    return replyTo(request, model.answer);
  });
  const model: LocalModel = {
    answer: "Yes.",
    ...options,
    baseUrl: `${server.url}/v1`,
    requests,
    close: server.close,
  };
  fileSandbox().onClose(model.close);
  return model;
}

function replyTo({ method, path, body }: CloudRequest, answer: string | null): CloudReply {
  if (method === "GET" && path === "/v1/models")
    return { json: { object: "list", data: [{ id: "small", object: "model" }] } };
  if (method !== "POST" || path !== "/v1/chat/completions") return { status: 404, text: "Not Found" };
  if (!isObject(body) || typeof body.model !== "string" || !Array.isArray(body.messages))
    return { status: 400, json: { error: { message: "model and messages are required" } } };
  const message = { role: "assistant", content: answer };
  return {
    json: {
      id: "chatcmpl-1",
      object: "chat.completion",
      model: body.model,
      choices: [{ index: 0, message, finish_reason: "stop" }],
    },
  };
}
