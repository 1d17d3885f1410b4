import { clientSlugOf, isClientSlug } from "../../../common/designs/slugs.js";
import { type ClientBrand, clientBrandSchema } from "../../../common/records/brand.js";
import { mergeEdits } from "../../lib/edits/merge-edits.js";
import { addressPart } from "../../lib/plain-name.js";
import { ANYTHING, aList } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import { nullIfMissing, reasonOr } from "../../store/cloud/cloud-error.js";
import type { CloudAccess } from "../../store/context.js";

const PATH = "/api/brand-profiles";

export interface ClientBrandInput {
  clientSlug: string;
  name?: string;
  description?: string;
  vision?: string;
  competitors?: string[];
  future?: string;
  tone?: string;
  targetAudience?: string;
}

export async function listClientBrands(cloud: CloudAccess): Promise<ClientBrand[]> {
  const entries = await askCloud(cloud, PATH, aList());
  return entries.flatMap((entry) => clientBrandSchema.safeParse(entry).data ?? []);
}

/** Returns a client's brand profile. Null if nobody has entered one yet. */
export async function getBrandProfile(cloud: CloudAccess, clientSlug: string): Promise<ClientBrand | null> {
  const explain = reasonOr((status) => `Brand profile endpoint failed: HTTP ${status}`);
  const known = await nullIfMissing(
    askCloud(cloud, pathOf(clientSlug), clientBrandSchema.nullable(), { explain }),
  );
  if (known || !isClientSlug(clientSlug)) return known;
  // Older profiles may have a name that can't be part of an address, so search the list of all profiles for it.
  const isOlder = ({ client_slug }: ClientBrand) =>
    !isClientSlug(client_slug) && clientSlugOf(client_slug) === clientSlug;
  return (await listClientBrands(cloud)).find(isOlder) ?? null;
}

/**
 * Saves a profile. If `began` has the values from before the user's edit, only the user's changes are saved. Otherwise
 * the whole profile is replaced.
 */
export async function saveClientBrand(
  cloud: CloudAccess,
  { clientSlug, began, ...fields }: ClientBrandInput & { began?: object | undefined },
): Promise<unknown> {
  const json = began ? await mergeEdits(await storedFields(cloud, clientSlug), fields, began) : fields;
  return askCloud(cloud, pathOf(clientSlug), ANYTHING, { method: "PUT", json });
}

async function storedFields(cloud: CloudAccess, clientSlug: string) {
  const brand = await getBrandProfile(cloud, clientSlug);
  const text = (key: "name" | "description" | "vision" | "future" | "tone" | "target_audience") =>
    brand?.[key] ?? "";
  return {
    name: text("name"),
    description: text("description"),
    vision: text("vision"),
    competitors: brand?.competitors ?? [],
    future: text("future"),
    tone: text("tone"),
    targetAudience: text("target_audience"),
  };
}

const pathOf = (clientSlug: string) => `${PATH}/${addressPart(clientSlug, "client")}`;
