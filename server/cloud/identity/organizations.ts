/*
 * Exposes the registered switcher as two operations, one that reports the organizations and one
 * that switches. Without a switcher, reporting still works and switching fails.
 */
import { RpcError } from "../../lib/rpc-error.js";
import type { StoreContext } from "../../store/context.js";
import { type OrganizationEntry, organizationSwitcher } from "./organization-switcher.js";

export type { OrganizationEntry };

export interface Organizations {
  organizations: OrganizationEntry[];
  /** Null if the machine uses its main connection. */
  active: string | null;
  /** Whether this app has a sign-in that it can switch with. */
  available: boolean;
}

/**
 * Without a switcher the list is empty, but `active` still comes from the config. `available`
 * depends only on whether a switcher is registered.
 */
export async function listOrganizations({ config }: Pick<StoreContext, "config">): Promise<Organizations> {
  const switcher = organizationSwitcher();
  return {
    organizations: (await switcher?.list()) ?? [],
    active: config.activeOrganization ?? null,
    available: switcher !== null,
  };
}

export async function useOrganization({ organization }: { organization: string | null }) {
  const switcher = organizationSwitcher();
  if (!switcher)
    throw new RpcError(
      "PRECONDITION_FAILED",
      "This app has no Quellan session to switch organizations with.",
    );
  const result = await switcher.use(organization);
  // The switcher reports failures as values. They become an `RpcError` here, with the sentence
  // kept as its message.
  if (!result.ok) throw new RpcError("BAD_REQUEST", result.error);
  return { active: result.active };
}
