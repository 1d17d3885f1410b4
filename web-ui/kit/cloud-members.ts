import { useMemo } from "react";
import { type CloudMember, findCloudMemberByName } from "./cloud-member-rules.js";
import { rpc } from "./rpc.js";

/** Long enough for all avatars of a screen to share one response. */
const FRESH_MS = 60_000;

function useCloudMembers(): readonly CloudMember[] | undefined {
  return rpc.project.cloudMembers.useQuery(undefined, { staleTime: FRESH_MS }).data;
}

export function useCloudMemberByName(name: string | null | undefined): CloudMember | null {
  return findCloudMemberByName(useCloudMembers(), name);
}

/** Returns the members by `quellanSub`, without those whom the identity service doesn't know. */
export function useCloudMembersBySub(): ReadonlyMap<string, CloudMember> {
  const members = useCloudMembers();
  return useMemo(
    () =>
      new Map((members ?? []).flatMap((member) => (member.quellanSub ? [[member.quellanSub, member]] : []))),
    [members],
  );
}
