import { CHIP_FAMILIES, type ChipDraft, type ChipFamily } from "../../../common/cowork/chip-package.js";
import { holdsDraft } from "../../../common/cowork/saved-draft.js";
import { longCall, type RpcOutputs, server } from "../../kit/rpc.js";
import { EMPTY_CHIP, inputText, shownFiles } from "./chip-text.js";
import type { SavedChip } from "./editor-state.js";
import { detailsOf } from "./saved-details.js";

export type Submission = RpcOutputs["capabilities"]["submissions"]["submissions"][number];

export type LibraryChip = RpcOutputs["capabilities"]["library"]["capabilities"][number];

/** A chip to edit, as the library lists it. */
export interface ChipTarget {
  id: string;
  label: string;
  /** Null for a draft that was never published, because the registry doesn't return its family. */
  family: ChipFamily | null;
  groupId: string | null;
  description: string | null;
  tools: readonly string[] | null;
  dependsOn: readonly { id: string }[];
  version: number;
}

const UNREADABLE = "Couldn't check for your open draft. Try again.";
const TOO_OLD = "The registry needs updating before chips can be edited here.";

/**
 * Returns the viewer's open draft of a chip. Null if there is none. Throws if we can't be sure, because the next save
 * would overwrite a draft that we don't know of.
 */
export async function findOpenDraft(id: string): Promise<Submission | null> {
  const answer = await server.capabilities.submissions.query(undefined, longCall).catch(() => null);
  if (!answer) throw new Error(UNREADABLE);
  const { submissions } = answer;
  if (submissions.some(({ mine }) => mine === undefined)) throw new Error(TOO_OLD);
  return submissions.find(({ capabilityId, mine }) => capabilityId === id && mine) ?? null;
}

/** Returns the text that an edit starts from: the viewer's open draft, or else the published version. */
export async function readChip(target: ChipTarget): Promise<{ saved: SavedChip; draft: Submission | null }> {
  const { id } = target;
  const [draft, listed] = await Promise.all([findOpenDraft(id), readTarget(target)]);
  const version = draft?.version ?? listed.version;
  const reviewHash = draft?.reviewHash || undefined;
  const [stored, sample] = await Promise.all([
    server.capabilities.versionFiles.query({ id, version, reviewHash }, longCall),
    draft
      ? { summary: draft.sampleSummary ?? "", input: draft.sampleInput }
      : server.capabilities.preview.query({ id }, longCall).then((preview) => preview.sample),
  ]);
  const { tools, dependsOn } = draft ?? listed;
  const details = draft && detailsOf(draft.reviewHash);
  const text = {
    ...EMPTY_CHIP,
    label: draft?.label || listed.label,
    family: listed.family,
    groupId: listed.groupId ?? "",
    description: listed.description ?? "",
    ...details,
    files: shownFiles(stored.files),
    summary: sample?.summary ?? "",
    input: inputText(sample?.input),
    tools: tools ?? null,
    dependsOn: dependsOn?.[0]?.id ?? null,
  };
  const isFromElsewhere = draft !== null && details === null;
  return { saved: { id, version, reviewHash: stored.reviewHash ?? null, text, isFromElsewhere }, draft };
}

/** Reads the chip again, because the list on the screen may be older than the last publication. */
async function readTarget(target: ChipTarget): Promise<ChipTarget> {
  const { id, family } = target;
  if (!family) return target;
  const { capabilities } = await server.capabilities.library.query({ family }, longCall);
  const listed = capabilities.find((chip) => chip.id === id);
  return listed ? targetOf(listed, family) : target;
}

/**
 * Finds the chip of a draft. Drafts don't name their family, so this searches all families. If the chip was never
 * published, returns what the draft says about it.
 */
export async function targetOfDraft(draft: Submission): Promise<ChipTarget> {
  const { capabilityId: id, label, version, tools = null, dependsOn } = draft;
  for (const { id: family } of CHIP_FAMILIES) {
    const { capabilities } = await server.capabilities.library.query({ family }, longCall);
    const listed = capabilities.find((chip) => chip.id === id);
    if (listed) return targetOf(listed, family);
  }
  const parts = { family: null, groupId: null, description: null, tools, dependsOn: dependsOn ?? [] };
  return { id, label: label || id, version, ...parts };
}

export function targetOf(chip: LibraryChip, family: ChipFamily): ChipTarget {
  return {
    id: chip.id,
    label: chip.label,
    family,
    groupId: chip.groupId ?? null,
    description: chip.description ?? null,
    tools: chip.tools ?? null,
    dependsOn: chip.dependsOn ?? [],
    version: chip.version ?? 1,
  };
}

/**
 * Returns the hash of a draft that the registry has stored although we got no response. Null if there is none. Without
 * the hash, the registry would reject the next save as outdated.
 */
export async function findLostSave(id: string, sent: readonly ChipDraft[]): Promise<string | null> {
  const draft = await findOpenDraft(id);
  if (!draft || sent.every(({ baseHash }) => baseHash === draft.reviewHash)) return null;
  const { version, reviewHash } = draft;
  const { files } = await server.capabilities.versionFiles.query({ id, version, reviewHash }, longCall);
  return sent.some((one) => holdsDraft(draft, files, one)) ? reviewHash : null;
}
