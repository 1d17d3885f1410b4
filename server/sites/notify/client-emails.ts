import type {
  ClientEmail,
  ClientEmailStatus,
  ClientEmailToCompose,
} from "../../../common/mail/client-email.js";
import type { AgentsContext } from "../../agents/context.js";
import { logFailure } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import {
  type CloudConnection,
  cloudGet,
  cloudRequest,
  requireCloudConnection,
} from "../../store/cloud/cloud-api.js";
import { CLOUD_LONG_LIMIT_MS } from "../../store/cloud/cloud-fetch.js";
import { requireOrgFeature } from "../../store/cloud/feature-gates.js";

type Context = Pick<AgentsContext, "getCloudConfig">;

const QUEUE = "/api/client-notifications";

const pathOf = (id: string) => `${QUEUE}/${encodeURIComponent(id)}`;

export function listClientEmails(ctx: Context, status: ClientEmailStatus = "queued"): Promise<ClientEmail[]> {
  return readList(requireCloudConnection(ctx), status);
}

function readList(connection: CloudConnection, status: ClientEmailStatus): Promise<ClientEmail[]> {
  return cloudGet(connection, `${QUEUE}?status=${encodeURIComponent(status)}`);
}

/** Puts an email into the queue, where it waits for a person. */
export function composeClientEmail(ctx: Context, email: ClientEmailToCompose): Promise<unknown> {
  return cloudRequest(requireCloudConnection(ctx), `${QUEUE}/compose`, "POST", email);
}

export function dismissClientEmail(ctx: Context, { id }: { id: string }): Promise<unknown> {
  return cloudRequest(requireCloudConnection(ctx), pathOf(id), "PATCH", { status: "dismissed" });
}

export interface EmailToSend {
  id: string;
  /** These take the place of what was composed. */
  subject?: string | undefined;
  bodyHtml?: string | undefined;
  bodyText?: string | undefined;
}

/** How many people it reached. */
export interface SentEmail {
  sent: number;
  failed: number;
}

const underWay = new Map<string, Promise<SentEmail>>();

/** A client gets an email once, however often and in how many windows somebody presses. */
export function sendClientEmail(ctx: Context, email: EmailToSend): Promise<SentEmail> {
  const known = underWay.get(email.id);
  if (known) return known;
  const sending = send(ctx, email).finally(() => underWay.delete(email.id));
  underWay.set(email.id, sending);
  return sending;
}

async function send(ctx: Context, { id, ...changes }: EmailToSend): Promise<SentEmail> {
  requireOrgFeature("email");
  const connection = requireCloudConnection(ctx);
  const queue = await readList(connection, "queued");
  if (!queue.some((email) => email.id === id)) {
    throw new RpcError("CONFLICT", "This email is no longer in the queue, so it was not sent again.");
  }
  let answer: SentEmail | null;
  try {
    answer = await cloudRequest<SentEmail>(connection, `${pathOf(id)}/send`, "POST", changes, {
      timeoutMs: CLOUD_LONG_LIMIT_MS,
    });
  } catch (error) {
    if (error instanceof RpcError) throw error;
    logFailure("notify.send", "the team cloud did not answer", error);
    answer = null;
  }
  if (answer) return answer;
  throw new RpcError(
    "TIMEOUT",
    "No answer came. It may have been sent: look at the list before you send again.",
  );
}
