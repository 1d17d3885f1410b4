/*
 * Lists, composes, dismisses and sends client emails, whose queue is kept by the team cloud. Each
 * operation resolves the cloud access from the context and makes its requests through `askCloud`.
 * Sending does more: it joins an attempt that is already running for the same id, checks that the
 * email is still queued, and tells a refusal from an answer that got lost.
 */
import type {
  ClientEmail,
  ClientEmailStatus,
  ClientEmailToCompose,
} from "../../../common/mail/client-email.js";
import type { AgentsContext } from "../../agents/context.js";
import { logFailure } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { aList, anObjectOrNothing, NOTHING } from "../../store/cloud/answer-shapes.js";
import { askCloud, CLOUD_LONG_LIMIT_MS } from "../../store/cloud/ask-cloud.js";
import { CloudError } from "../../store/cloud/cloud-error.js";
import { requireOrgFeature } from "../../store/cloud/feature-gates.js";
import { requireCloud } from "../../store/cloud/require-cloud.js";
import type { CloudAccess } from "../../store/context.js";

type Context = Pick<AgentsContext, "getCloudConfig">;

const QUEUE = "/api/client-notifications";

/**
 * Encoding keeps an id with a slash in one path segment: `a/1` becomes
 * `/api/client-notifications/a%2F1`.
 */
const pathOf = (id: string) => `${QUEUE}/${encodeURIComponent(id)}`;

export function listClientEmails(ctx: Context, status: ClientEmailStatus = "queued"): Promise<ClientEmail[]> {
  return readList(requireCloud(ctx), status);
}

function readList(cloud: CloudAccess, status: ClientEmailStatus): Promise<ClientEmail[]> {
  return askCloud(cloud, `${QUEUE}?status=${encodeURIComponent(status)}`, aList<ClientEmail>());
}

/** Adds an email to the queue. The user has to send it from there. */
export function composeClientEmail(ctx: Context, email: ClientEmailToCompose): Promise<void> {
  return askCloud(requireCloud(ctx), `${QUEUE}/compose`, NOTHING, { method: "POST", json: email });
}

export function dismissClientEmail(ctx: Context, { id }: { id: string }): Promise<void> {
  // Dismissing only changes the status, which takes the email out of the default list of queued
  // ones.
  const json = { status: "dismissed" };
  return askCloud(requireCloud(ctx), pathOf(id), NOTHING, { method: "PATCH", json });
}

export interface EmailToSend {
  id: string;
  /** If set, the subject and the texts replace the composed ones. */
  subject?: string | undefined;
  bodyHtml?: string | undefined;
  bodyText?: string | undefined;
}

/** How many recipients the email reached, and how many it didn't. */
export interface SentEmail {
  sent: number;
  failed: number;
}

/**
 * Attempts in progress by email id. The map is in this process's memory, so it can't join attempts
 * from elsewhere; for those there is only the queue check in `send`.
 */
const beingSent = new Map<string, Promise<SentEmail>>();

/**
 * Sends an email to a client. Overlapping requests share one attempt, because the client must get the email only once.
 */
export function sendClientEmail(ctx: Context, email: EmailToSend): Promise<SentEmail> {
  // A caller that joins gets the first caller's result, and its own subject and texts are not
  // used. Nothing is awaited between this lookup and `set`, so two callers can't both miss.
  const known = beingSent.get(email.id);
  if (known) return known;
  // Removes the entry after failures too, so that the user can try again. The callback runs after
  // `set` even if `send` fails at once, because promise callbacks are never called synchronously.
  const sending = send(ctx, email).finally(() => beingSent.delete(email.id));
  beingSent.set(email.id, sending);
  return sending;
}

async function send(ctx: Context, { id, ...changes }: EmailToSend): Promise<SentEmail> {
  requireOrgFeature("email");
  const cloud = requireCloud(ctx);
  // Read anew for each attempt, because the email may have been sent or dismissed since the user's
  // list was loaded.
  const queue = await readList(cloud, "queued");
  if (!queue.some((email) => email.id === id)) {
    throw new RpcError("CONFLICT", "This email is no longer in the queue, so it was not sent again.");
  }
  try {
    const request = { method: "POST", json: changes, silenceMs: CLOUD_LONG_LIMIT_MS };
    const answer = await askCloud(cloud, `${pathOf(id)}/send`, anObjectOrNothing<SentEmail>(), request);
    // Without an object in the answer, the outcome is unknown, so control goes on to the timeout
    // error below.
    if (answer) return answer;
  } catch (error) {
    // Only a request that may have taken effect without a clear answer counts as open. A refusal,
    // such as a 400 with "The domain is not verified", is thrown on with its own message.
    const isOpen = error instanceof CloudError && error.trouble !== "refused" && error.mayHaveHappened;
    if (!isOpen) throw error;
    logFailure("notify.send", "the team cloud did not answer", error);
  }
  throw new RpcError(
    "TIMEOUT",
    "There was no answer. The mail may have been sent. Check the list before you send it again.",
  );
}
