import { RpcError } from "../../lib/rpc-error.js";
import type { StoreContext } from "../../store/context.js";

export interface OrganizationEntry {
  uuid: string;
  name: string;
  active: boolean;
}

export interface Organizations {
  organizations: OrganizationEntry[];
  /** Null for the machine's main connection. */
  active: string | null;
  /** Whether this app has a sign-in that it can switch with. */
  available: boolean;
}

export async function listOrganizations({ config }: Pick<StoreContext, "config">): Promise<Organizations> {
  return { organizations: [], active: config.activeOrganization ?? null, available: false };
}

export async function switchOrganization(): Promise<{ active: string | null }> {
  throw new RpcError("PRECONDITION_FAILED", "This app has no Quellan session to switch organizations with.");
}
