/*
 * Checks the input of the client email procedures and passes it on to the functions in
 * `client-emails.ts`, which talk to the team cloud. Queries and mutations get their cloud access
 * from the procedure's context. The test mail is the exception: its request is made here, and its
 * answer is checked field by field.
 */
import { z } from "zod";
import type { AgentsContext } from "../../agents/context.js";
import { createProcedureKit } from "../../lib/procedure-kit.js";
import { anObject } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import { requireOrgFeature } from "../../store/cloud/feature-gates.js";
import { requireCloud } from "../../store/cloud/require-cloud.js";
import {
  composeClientEmail,
  dismissClientEmail,
  listClientEmails,
  sendClientEmail,
} from "./client-emails.js";

const { router, procedure } = createProcedureKit<AgentsContext>();

/**
 * A failure that the cloud reports in its answer arrives here as `ok: false`, perhaps with an
 * `error`, and is not thrown.
 */
interface TestAnswer {
  ok: boolean;
  to?: string;
  error?: string;
}

/** Asks the team cloud to send a test mail to the user's own address, through the organization's mail service. */
async function sendTest(ctx: Pick<AgentsContext, "getCloudConfig">): Promise<TestAnswer> {
  // Checked before the request, as in `sendClientEmail`, so an organization without email set up
  // gets that error first.
  requireOrgFeature("email");
  const request = { method: "POST", json: {} };
  const path = "/api/team-settings/mailgun-test";
  // The fields' types aren't certain, so each one is checked below. An `ok` of "true" or 1 counts
  // as false, and a `to` or `error` that isn't a string is left out.
  const { ok, to, error } = await askCloud(requireCloud(ctx), path, anObject(), request);
  return {
    ok: ok === true,
    ...(typeof to === "string" && { to }),
    ...(typeof error === "string" && { error }),
  };
}

const text = z.string().optional();
const version = z.number().int();
/**
 * An empty id would produce an address that ends in a slash and names no email.
 */
const email = z.object({ id: z.string().min(1) });

/** Procedures for emails to clients. */
export const notifyRouter = router({
  queue: procedure
    .input(z.object({ status: z.enum(["queued", "sent", "dismissed"]).optional() }).optional())
    .query(({ ctx, input }) => listClientEmails(ctx, input?.status)),
  composeForVersion: procedure
    .input(
      z.object({
        clientSlug: z.string(),
        projectSlug: text,
        designCardId: text,
        designName: z.string(),
        toVersion: version,
        fromVersion: version.nullable(),
        newUrl: z.string(),
        oldUrl: z.string().nullable(),
        clientName: text,
      }),
    )
    .mutation(({ ctx, input }) => composeClientEmail(ctx, input)),
  send: procedure
    .input(email.extend({ subject: text, bodyHtml: text, bodyText: text }))
    .mutation(({ ctx, input }) => sendClientEmail(ctx, input)),
  dismiss: procedure.input(email).mutation(({ ctx, input }) => dismissClientEmail(ctx, input)),
  sendTest: procedure.mutation(({ ctx }) => sendTest(ctx)),
});
