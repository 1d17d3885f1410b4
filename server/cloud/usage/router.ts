/*
 * Passes requests about usage and about the organization's users on to the team cloud. Each
 * procedure validates its input first; reads then go through `ask`, which builds the query string,
 * while writes call `askCloud` with a method and a body and accept an empty answer. Creating and
 * updating users takes more than one request at times: the former may have to find out whether an
 * earlier attempt succeeded, the latter whether somebody else has edited the same user.
 */
import { z } from "zod";
import {
  type AdminUser,
  AUDIT_KINDS,
  type AuditLog,
  type CardTime,
  type Engagement,
  type HoursTokens,
  LEADERBOARD_METRICS,
  type Leaderboard,
  type MemberUsage,
  type UsageOverview,
  type UsageSettings,
} from "../../../common/records/usage.js";
import type { AgentsContext } from "../../agents/context.js";
import { beganSchema } from "../../lib/edits/began.js";
import { mergeEdits } from "../../lib/edits/merge-edits.js";
import { createProcedureKit } from "../../lib/procedure-kit.js";
import { anObjectOrNothing } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import { reasonOr } from "../../store/cloud/cloud-error.js";
import { isMadeSince, isSameText, makeOnce } from "../../store/cloud/make-once.js";
import { requireCloud } from "../../store/cloud/require-cloud.js";
import { projectSlug } from "../../store/projects/project-slug.js";
import { askUsage, DESCRIBE_USAGE_REFUSAL } from "./ask-usage.js";
import { projectStats } from "./project-stats.js";

const { router, procedure } = createProcedureKit<AgentsContext>();

const days = z.number().int().positive().default(30);
/**
 * Needs a default of its own, because the one in `days` only applies if there is an object. Both a
 * call without input and one with {} end up with 30 days.
 */
const window = z.object({ days }).default({ days: 30 });
const member = z.object({ tokenHash: z.string() });

type Query = Record<string, string | number | undefined>;

/** Returns the team cloud's answer unchanged. The cloud decides who may see what. */
function ask<T extends object>(ctx: AgentsContext, path: string, query: Query = {}): Promise<T> {
  // Undefined values have to go before the conversion, or the cloud would get the word
  // "undefined". For example, { days: 30, projectSlug: undefined } becomes "?days=30".
  const words = Object.entries(query).flatMap(([key, value]) =>
    value === undefined ? [] : [[key, String(value)]],
  );
  const text = new URLSearchParams(words).toString();
  // Adds the question mark only if there are parameters, so a path without a query stays as it is.
  return askUsage<T>(requireCloud(ctx), `${path}${text && `?${text}`}`);
}

/**
 * The ranges differ: `audit` takes up to 180 days and `me` up to 90, while the other procedures
 * set no upper limit here. `cardTime` has no default, so without `days` the parameter is missing
 * from the request. In `updateSettings`, `planSeats` may be null, which reaches the cloud as a
 * value, whereas an undefined field is left out of the JSON.
 */
export const usageRouter = router({
  audit: procedure
    .input(
      z
        .object({
          days: z.number().int().min(1).max(180).default(30),
          kind: z.enum(AUDIT_KINDS).optional(),
          member: z.string().min(1).max(200).optional(),
        })
        .default({ days: 30 }),
    )
    .query(({ ctx, input }) => ask<AuditLog>(ctx, "/api/admin/audit", input)),
  overview: procedure
    .input(window)
    .query(({ ctx, input }) => ask<UsageOverview>(ctx, "/usage/overview", input)),
  user: procedure
    .input(member.extend({ days }))
    .query(({ ctx, input }) =>
      ask<MemberUsage>(ctx, `/usage/user/${encodeURIComponent(input.tokenHash)}`, { days: input.days }),
    ),
  me: procedure
    .input(z.object({ days: z.number().int().min(1).max(90).default(30) }).default({ days: 30 }))
    .query(({ ctx, input }) => ask<MemberUsage>(ctx, "/usage/me", input)),
  engagement: procedure.query(({ ctx }) => ask<Engagement>(ctx, "/usage/engagement")),
  leaderboard: procedure
    .input(
      z
        .object({ metric: z.enum(LEADERBOARD_METRICS).default("tasks"), days })
        .default({ metric: "tasks", days: 30 }),
    )
    .query(({ ctx, input }) =>
      ask<Leaderboard>(ctx, "/usage/leaderboard", { metric: input.metric, days: input.days }),
    ),
  hoursTokens: procedure
    .input(window)
    .query(({ ctx, input }) => ask<HoursTokens>(ctx, "/usage/hours-tokens", input)),
  cardTime: procedure
    .input(
      z
        .object({
          days: z.number().int().positive().optional(),
          projectSlug: z.string().optional(),
          tokenHash: z.string().optional(),
        })
        .default({}),
    )
    .query(({ ctx, input: { days, projectSlug, tokenHash } }) =>
      ask<CardTime>(ctx, "/usage/card-time", { days, projectSlug, tokenHash }),
    ),
  projectStats: procedure
    .input(z.object({ slug: z.string().min(1).pipe(projectSlug) }))
    .query(({ ctx, input }) => projectStats(ctx, input)),
  settings: procedure.query(({ ctx }) => ask<UsageSettings>(ctx, "/usage/settings")),
  updateSettings: procedure
    .input(
      z.object({
        hoursPerTask: z.number().optional(),
        hourlyRateUsd: z.number().optional(),
        planCostPerSeatUsd: z.number().optional(),
        planSeats: z.number().int().min(0).nullish(),
      }),
    )
    .mutation(({ ctx, input }) =>
      askCloud(requireCloud(ctx), "/usage/settings", anObjectOrNothing<UsageSettings>(), {
        method: "PUT",
        json: input,
        explain: DESCRIBE_USAGE_REFUSAL,
      }),
    ),
});

/** Changes the organization's users. Returns null if the cloud confirms the change without a text. */
function changeUsers<T extends object>(
  ctx: AgentsContext,
  method: string,
  path: string,
  json?: object,
): Promise<T | null> {
  const explain = reasonOr((status) => `Admin users endpoint failed: HTTP ${status}`);
  return askCloud(requireCloud(ctx), path, anObjectOrNothing<T>(), { method, json, explain });
}

/**
 * Uses `userPath`, a constant from further down. That works because it is only read when a request
 * comes in, after the module has loaded.
 */
const reissueToken = (ctx: AgentsContext, user: { tokenHash: string }) =>
  changeUsers<{ token: string }>(ctx, "POST", `${userPath(user)}/reissue`);

/** Adds a member. If the response with their token gets lost, the next attempt issues another token. */
function createUser(ctx: AgentsContext, input: { name: string; email?: string; role?: AdminUser["role"] }) {
  // Compares the email as well as the name, so a namesake with another address isn't taken for the
  // new member.
  const isMade = ({ name, email }: AdminUser) =>
    isSameText(name, input.name) && isSameText(email, input.email);
  return makeOnce(requireCloud(ctx), {
    dedupeKey: ["user", input],
    // Only this response contains the token of a new member. The list of users that `find` reads
    // is just used to recognize the member, so `find` has to request a token separately.
    make: () => changeUsers<{ name: string; token: string }>(ctx, "POST", USERS, input),
    async find(since) {
      const users = await ask<AdminUser[]>(ctx, USERS);
      // The time matters because a member with the same name and email may have existed before
      // this attempt. Without it, that member would get a new token issued.
      const user = users.find((other) => isMade(other) && isMadeSince(other.createdAt, since));
      const answer = user && (await reissueToken(ctx, user));
      // Has the same form as the answer of `make`, so the caller can't tell which of the two ran.
      // Null means that no such member was found, or that the cloud sent no token.
      return answer ? { name: input.name, token: answer.token } : null;
    },
  });
}

const role = z.enum(["admin", "member"]).optional();
const USERS = "/admin/users";
/**
 * Encodes the hash because it comes from the input: a slash or a question mark in it would
 * otherwise change the path.
 */
const userPath = ({ tokenHash }: { tokenHash: string }) => `${USERS}/${encodeURIComponent(tokenHash)}`;

export const adminUsersRouter = router({
  list: procedure.query(({ ctx }) => ask<AdminUser[]>(ctx, USERS)),
  /** The new member's token is only shown this once. */
  create: procedure
    .input(z.object({ name: z.string(), email: z.string().optional(), role }))
    .mutation(({ ctx, input }) => createUser(ctx, input)),
  update: procedure
    .input(
      member.extend({ name: z.string().optional(), email: z.string().optional(), role, began: beganSchema }),
    )
    .mutation(async ({ ctx, input: { tokenHash, began, ...changes } }) => {
      // Without `began`, there is no earlier state to compare with, so this saves the request and
      // the changes go out unchecked.
      const users = began ? await ask<AdminUser[]>(ctx, USERS) : [];
      // If the list doesn't contain the user, the check is skipped and the cloud has to respond to
      // the unknown hash.
      const user = users.find((other) => other.tokenHash === tokenHash);
      // Only call this because it throws if another admin has changed the same fields in the meantime.
      if (user) await mergeEdits(user, changes, began);
      // Sends just the fields from the input, not a merged user. `tokenHash` and `began` were
      // split off above, so they don't end up in the body.
      return changeUsers(ctx, "PATCH", userPath({ tokenHash }), changes);
    }),
  remove: procedure.input(member).mutation(({ ctx, input }) => changeUsers(ctx, "DELETE", userPath(input))),
  reissue: procedure.input(member).mutation(({ ctx, input }) => reissueToken(ctx, input)),
});
