import { skipToken } from "@tanstack/react-query";
import { useState } from "react";
import { slugOfName } from "../../../common/slug.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { type FilesChoice, folderName } from "./files-choice.js";
import { cloneTarget, type JoinVerdict, joinVerdict } from "./join-verdict.js";
import { matchingProject, type TeamProject } from "./team-projects.js";
import { type FolderCheckState, useFolderCheck } from "./use-folder-check.js";

export type Choice = "join" | "create";

export interface BrainDraft {
  choice: Choice;
  /** The slug of the chosen team project. */
  slug: string | null;
  search: string;
  name: string;
  groupId: string | null;
  cloudSync: boolean;
}

export interface RegisteredProject {
  id: string;
  slug: string;
  browseOnly: boolean;
  cloudSynced: boolean;
  cloudError: string | null;
  /** Whether Claude is writing a CLAUDE.md into the project's folder. */
  draftsInstructions: boolean;
}

export interface BrainStep {
  files: FilesChoice | null;
  isCloudOn: boolean;
  offersJoin: boolean;
  offersCreate: boolean;
  draft: BrainDraft;
  change(part: Partial<BrainDraft>): void;

  isLoadingTeam: boolean;
  /** The reason why the team's projects couldn't be loaded. */
  teamFailure: string | null;
  teamProjects: readonly TeamProject[];
  /** The team project whose repository is in the chosen folder. */
  matched: TeamProject | null;

  chosen: TeamProject | null;
  /**
   * Whether the chosen project can be joined, and how. Null if no project is chosen, or until it is known what is on
   * this machine.
   */
  verdict: JoinVerdict | null;
  /**
   * Why this machine couldn't check whether it already has the project, and a function that checks again. Null if there
   * is no error.
   */
  localFailure: { error: unknown; again(): void } | null;
  /** The folder that the project will be cloned into, and what exists there. */
  target: { path: string; check: FolderCheckState } | null;
  /** The project's id if it is already on this machine. */
  hereId: string | null;

  /** The name that the project will get. */
  name: string;
  isNameTaken: boolean;

  isBusy: boolean;
  /** The error of the last attempt, until the user changes something. */
  failure: string | null;
  canSubmit: boolean;
  submit(): void;
}

/** Returns the state of the wizard's second step, which joins a project of the team or creates a new one. */
export function useBrainStep(
  files: FilesChoice | null,
  isCloudOn: boolean,
  onRegistered: (project: RegisteredProject) => void,
): BrainStep {
  const team = rpc.project.cloudProjects.useQuery(undefined, { retry: false });
  const teamProjects = team.data ?? [];
  const matched = matchingProject(teamProjects, files);
  const offersJoin = isCloudOn;
  const offersCreate = files?.kind === "existing" && !matched;

  const basis = JSON.stringify([files, matched?.slug, isCloudOn]);
  const [draft, change] = useBrainDraft(basis, {
    choice: matched || !offersCreate ? "join" : "create",
    slug: matched?.slug ?? null,
    search: "",
    name: "",
    groupId: null,
    cloudSync: true,
  });
  const chosen = teamProjects.find(({ slug }) => slug === draft.slug) ?? null;
  const join = useJoinVerdict(chosen, files);
  const registration = useRegistration(`${draft.choice} ${basis}`, onRegistered);

  const name = draft.name.trim() || (files?.kind === "existing" ? folderName(files.path) : "");
  const isShared = isCloudOn && draft.cloudSync;
  const isNameTaken = isShared && teamProjects.some(({ slug }) => slug === slugOfName(name));
  const mayCreate =
    files?.kind === "existing" && name !== "" && !isNameTaken && (!isShared || team.data !== undefined);

  const submit = () => {
    if (draft.choice === "join") {
      if (join.verdict?.ok) registration.join(join.verdict.input);
    } else if (mayCreate) {
      const { groupId: parentFolderId, cloudSync } = draft;
      registration.create({ repoPath: files.path, name, parentFolderId, cloudSync });
    }
  };
  return {
    files,
    isCloudOn,
    offersJoin,
    offersCreate,
    draft,
    change(part) {
      registration.forgetFailure();
      change(part);
    },
    isLoadingTeam: isCloudOn && team.isPending,
    teamFailure: team.error && !team.data ? errorSentence(team.error) : null,
    teamProjects,
    matched,
    chosen,
    ...join,
    name,
    isNameTaken,
    isBusy: registration.isBusy,
    failure: registration.failure,
    canSubmit: !registration.isBusy && (draft.choice === "join" ? join.verdict?.ok === true : mayCreate),
    submit,
  };
}

/**
 * Returns the form's values, and a function that changes them. When `basis` changes, drops the user's changes, because
 * the defaults are different then.
 */
function useBrainDraft(
  basis: string,
  defaults: BrainDraft,
): [BrainDraft, (part: Partial<BrainDraft>) => void] {
  const [changed, setChanged] = useState<{ basis: string; parts: Partial<BrainDraft> }>({ basis, parts: {} });
  const parts = changed.basis === basis ? changed.parts : {};
  return [
    { ...defaults, ...parts },
    (part) => setChanged((last) => ({ basis, parts: { ...(last.basis === basis && last.parts), ...part } })),
  ];
}

function useJoinVerdict(
  project: TeamProject | null,
  files: FilesChoice | null,
): Pick<BrainStep, "verdict" | "localFailure" | "target" | "hereId"> {
  const local = rpc.project.localStatus.useQuery(project ? { slug: project.slug } : skipToken);
  const path = project && cloneTarget(project, files);
  const check = useFolderCheck(path);
  const status = local.data;
  return {
    verdict:
      project && files && status ? joinVerdict({ project, files, local: status, target: check.found }) : null,
    localFailure: local.error && !status ? { error: local.error, again: () => void local.refetch() } : null,
    target: path === null ? null : { path, check },
    hereId: status?.registered ? status.id : null,
  };
}

/**
 * Returns functions that join or create the project. `attempt` identifies what the user has chosen now, so that the
 * error of an earlier choice isn't shown.
 */
function useRegistration(attempt: string, onRegistered: (project: RegisteredProject) => void) {
  const cache = rpc.useUtils();
  const isOpen = useIsShown();
  const [failure, setFailure] = useState<string | null>(null);
  const [tried, setTried] = useState("");
  const begin = () => {
    setFailure(null);
    setTried(attempt);
  };
  const outcome = {
    onDone: () => cache.project.list.invalidate(),
    onFailed(error: unknown) {
      // A clone takes minutes, so the user may have closed the wizard.
      if (isOpen()) setFailure(errorSentence(error));
      else showToast(errorSentence(error), "error");
    },
  };
  const joining = useAction(rpc.project.joinProject, { ...outcome, trpc: longCall });
  const adding = useAction(rpc.project.add, {
    ...outcome,
    onDone({ cloudError }) {
      // If the wizard is still open, it shows the error itself.
      if (!isOpen() && cloudError) showToast(cloudError, "error");
      return outcome.onDone();
    },
  });
  return {
    isBusy: joining.isBusy || adding.isBusy,
    failure: tried === attempt ? failure : null,
    forgetFailure: () => setFailure(null),
    join(input: Parameters<typeof joining.run>[0]) {
      begin();
      joining.run(input, ({ id, slug, browseOnly }) =>
        onRegistered({
          id: id ?? slug,
          slug,
          browseOnly,
          cloudSynced: true,
          cloudError: null,
          draftsInstructions: false,
        }),
      );
    },
    create(input: Parameters<typeof adding.run>[0]) {
      begin();
      adding.run(input, ({ id, slug, cloudSynced, cloudError, draftsInstructions }) =>
        onRegistered({ id, slug, browseOnly: false, cloudSynced, cloudError, draftsInstructions }),
      );
    },
  };
}
