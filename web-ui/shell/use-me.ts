import { useMemo } from "react";
import { rpc } from "../kit/rpc.js";
import type { Me } from "./card-owner.js";
import { useWhoami } from "./cloud-user.js";

const FRESH_MS = 60_000;

/** Returns who the user is, to recognize their cards. The same object until a response changes it. */
export function useMe(): { me: Me; isLoading: boolean } {
  const whoami = useWhoami();
  const teamwork = rpc.teamwork.getMe.useQuery(undefined, { staleTime: FRESH_MS });
  const teamworkId = teamwork.data?.id ?? null;
  const name = whoami.data?.name.trim() ?? "";
  const sub = whoami.data?.quellanSub ?? null;
  const me = useMemo(() => ({ teamworkId, name, sub }), [teamworkId, name, sub]);
  return { me, isLoading: whoami.isPending || teamwork.isPending };
}
