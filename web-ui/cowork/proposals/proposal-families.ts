/*
 * Turns the groups of the capabilities catalog into the families of documents offered beside a
 * proposal, and gives each a label.
 */
import { PROPOSAL_SKILL } from "../../../common/cowork/proposals.js";
import type { RpcOutputs } from "../../kit/rpc.js";

type Group = RpcOutputs["capabilities"]["catalog"]["groups"][number];
export type Deliverable = Group["skills"][number];

/** Documents of one kind that can accompany a proposal, such as the technical ones. */
export interface ProposalFamily {
  id: string;
  deliverables: readonly Deliverable[];
}

export function proposalFamilies(groups: readonly Group[]): ProposalFamily[] {
  // The proposal's own skill is removed first, because that can leave a group empty, and empty
  // groups are then dropped.
  return groups
    .map(({ id, skills }) => ({ id, deliverables: skills.filter((skill) => skill.id !== PROPOSAL_SKILL) }))
    .filter(({ deliverables }) => deliverables.length > 0);
}

export const PROPOSAL_FAMILY_LABELS: Readonly<Record<string, string>> = {
  proposal: "Proposal & Scope",
  technical: "Technical",
  ux: "UX & Structure",
};

export function familyLabel({ id }: ProposalFamily): string {
  // The own-property check keeps an id such as "constructor" from finding an inherited member. An
  // id without a label is shown as it is.
  return (Object.hasOwn(PROPOSAL_FAMILY_LABELS, id) && PROPOSAL_FAMILY_LABELS[id]) || id;
}
