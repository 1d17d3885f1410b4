import type { ServerResponse } from "node:http";
import type { FocusSessionStore } from "./store/focus-session-store.js";

/** Answers a request for a picture in the folder of a session in Focus. */
export async function serveFocusImage(
  _url: string,
  response: ServerResponse,
  _getFocusStore: () => Promise<FocusSessionStore>,
): Promise<void> {
  response.writeHead(404, { "content-type": "text/plain" }).end("Not found");
}
