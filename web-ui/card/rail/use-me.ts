/*
 * Combines the user's id, name and identity from three sources, and returns the same object until
 * one changes. The id is null until its query answers.
 */
import { useMemo } from "react";
import { rpc } from "../../kit/rpc.js";
import type { Me } from "../../shell/card-owner.js";
import { useMyCloudName, useMyIdentitySub } from "../../shell/cloud-user.js";

const FRESH_MS = 60_000;

export function useMe(): Me {
  const teamworkId = rpc.teamwork.getMe.useQuery(undefined, { staleTime: FRESH_MS }).data?.id ?? null;
  const name = useMyCloudName();
  const sub = useMyIdentitySub();
  return useMemo(() => ({ teamworkId, name, sub }), [teamworkId, name, sub]);
}
