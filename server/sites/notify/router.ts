import type { AgentsContext } from "../../agents/context.js";
import { createProcedureKit } from "../../lib/procedure-kit.js";
import { cloudRequest, requireCloudConnection } from "../../store/cloud/cloud-api.js";
import { requireOrgFeature } from "../../store/cloud/feature-gates.js";

const { router, procedure } = createProcedureKit<AgentsContext>();

interface TestAnswer {
  ok: boolean;
  to?: string;
  error?: string;
}

/** Lets the team cloud send a mail to the user's own address, over the organization's connection. */
async function sendTest(ctx: Pick<AgentsContext, "getCloudConfig">): Promise<TestAnswer> {
  requireOrgFeature("email");
  const answer = await cloudRequest(
    requireCloudConnection(ctx),
    "/api/team-settings/mailgun-test",
    "POST",
    {},
  );
  const { ok, to, error }: { ok?: unknown; to?: unknown; error?: unknown } = Object(answer);
  return {
    ok: ok === true,
    ...(typeof to === "string" && { to }),
    ...(typeof error === "string" && { error }),
  };
}

/** What clients are told by mail. */
export const notifyRouter = router({
  sendTest: procedure.mutation(({ ctx }) => sendTest(ctx)),
});
