import { type ClientBrand, clientBrandSchema } from "../../../common/records/brand.js";
import { mergeEdits } from "../../lib/edits/merge-edits.js";
import { addressPart } from "../../lib/plain-name.js";
import { RpcError } from "../../lib/rpc-error.js";
import {
  type CloudConnection,
  cloudGet,
  cloudRequest,
  readAnswer,
  unreadableAnswer,
} from "../../store/cloud/cloud-api.js";
import { cloudFetch, withSilenceLimit } from "../../store/cloud/cloud-fetch.js";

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

export async function listClientBrands(connection: CloudConnection): Promise<ClientBrand[]> {
  const answer = await cloudGet(connection, PATH);
  if (!Array.isArray(answer)) throw unreadableAnswer();
  return answer.flatMap((entry) => {
    const brand = clientBrandSchema.safeParse(entry);
    return brand.success ? [brand.data] : [];
  });
}

/** How a client wants to be seen; null while nobody has said so. */
export async function getBrandProfile(
  connection: CloudConnection,
  clientSlug: string,
): Promise<ClientBrand | null> {
  return withSilenceLimit(async (signal) => {
    const response = await cloudFetch(connection, `${connection.baseUrl}${pathOf(clientSlug)}`, { signal });
    if (response.status === 404) return null;
    if (!response.ok) {
      const code = response.status === 403 ? "FORBIDDEN" : "INTERNAL_SERVER_ERROR";
      throw new RpcError(code, `Brand profile endpoint failed: HTTP ${response.status}`);
    }
    const brand = clientBrandSchema.nullable().safeParse(await readAnswer(response));
    if (!brand.success) throw unreadableAnswer();
    return brand.data;
  });
}

/**
 * Takes the place of the whole profile. A form says what its editing `began` from and sends the touched fields alone:
 * the others go along as they are stored by now.
 */
export async function saveClientBrand(
  connection: CloudConnection,
  { clientSlug, began, ...fields }: ClientBrandInput & { began?: object | undefined },
): Promise<unknown> {
  const next = began ? await mergeEdits(await storedFields(connection, clientSlug), fields, began) : fields;
  return cloudRequest(connection, pathOf(clientSlug), "PUT", next);
}

async function storedFields(connection: CloudConnection, clientSlug: string) {
  const brand = await getBrandProfile(connection, clientSlug);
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
