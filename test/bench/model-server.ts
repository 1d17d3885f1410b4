import { isObject } from "../../common/json.js";
import { type CloudReply, type CloudRequest, listenOnLoopback } from "./cloud-http.js";
import { filePlace } from "./place.js";

/** A model on this machine that speaks the HTTP interface of most model servers. */
export interface LocalModel {
  /** For `localLlm.baseUrl`, with "/v1" at its end. */
  baseUrl: string;
  /** The one key that is accepted; any when undefined. */
  key?: string;
  /** What it says to every question; null answers without a text. */
  answer: string | null;
  /** Takes the place of the answer, as a status 500 does. */
  failure?: CloudReply;
  /** Its answers wait for this. */
  until?: Promise<unknown>;
  /** All requests, refused ones too, oldest first. */
  requests: CloudRequest[];
  close(): Promise<void>;
}

/** Opens a model server, which closes with the test file at the latest. */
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
  filePlace().onClose(model.close);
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
