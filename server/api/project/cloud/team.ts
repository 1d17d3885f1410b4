import { z } from "zod";
import { withoutTrailingSlashes } from "../../../../common/without-end.js";
import { recordMainBrainIsPlatform } from "../../../cloud/identity/platform-flag.js";
import { anObject } from "../../../store/cloud/answer-shapes.js";
import { activeOrgCloudConfig, usableCloud } from "../../../store/cloud/platform-cloud-config.js";
import { resolveQuellanSettings } from "../../../store/cloud/quellan-settings.js";
import type { ServerContext } from "../../context.js";
import { fieldsOf, readFromCloud } from "./read-from-cloud.js";

type Context = Pick<ServerContext, "config">;

const optionalText = z.string().nullable().catch(null);

/** Without a cloud, all fields have their defaults: no name and no special rights. */
const whoamiSchema = z.object({
  name: z.string().catch(""),
  role: z.string().catch("member"),
  isAdmin: z.boolean().catch(false),
  canPlatformChips: z.boolean().catch(false),
  departments: z.array(z.unknown()).catch([]),
  mainDepartment: z.unknown().default(null),
  isPlatform: z.boolean().nullable().catch(null),
  picture: optionalText,
  color: optionalText,
  /** The user's id at the identity service. */
  quellanSub: optionalText,
  canDeploySites: z.boolean().catch(false),
});
export type CloudWhoami = z.infer<typeof whoamiSchema>;

const memberSchema = z.looseObject({
  name: z.string(),
  picture: z.string().nullable(),
  color: z.string().nullable(),
  quellanSub: optionalText,
});
export type CloudMember = z.infer<typeof memberSchema>;

const activeCloud = ({ config }: Context) => usableCloud(activeOrgCloudConfig(config));

/** Returns the user's name and rights in the team cloud. */
export async function cloudWhoami(ctx: Context): Promise<CloudWhoami> {
  const answer = await readFromCloud(activeCloud(ctx), "/api/whoami", anObject());
  const whoami = whoamiSchema.parse(fieldsOf(answer));
  if (answer && !hasActiveClient(ctx)) {
    await recordMainBrainIsPlatform(ctx.config, whoami.isPlatform).catch(() => undefined);
  }
  return whoami;
}

function hasActiveClient({ config: { activeOrganization, clientOrganizations } }: Context): boolean {
  return Boolean(activeOrganization) && Object.hasOwn(clientOrganizations ?? {}, activeOrganization ?? "");
}

export async function cloudMembers(ctx: Context): Promise<CloudMember[]> {
  const { members } = fieldsOf(await readFromCloud(activeCloud(ctx), "/api/members", anObject()));
  if (!Array.isArray(members)) return [];
  return members.flatMap((member) => memberSchema.safeParse(member).data ?? []);
}

/** Returns the organization's note that is shown next to its pages. Null if there is none. */
export async function cloudPageNote(ctx: Context): Promise<{ note: string | null }> {
  const { note } = fieldsOf(await readFromCloud(activeCloud(ctx), "/api/pages/note", anObject()));
  return { note: typeof note === "string" && note ? note : null };
}

export function quellanSettingsUrl({ config }: Context): string {
  return `${withoutTrailingSlashes(resolveQuellanSettings(config).baseUrl)}/settings`;
}
