/*
 * Holds what the user picks before a deploy and turns it into the input for starting a run. The
 * raw choices are stored as typed. The helpers derive the rest in order: the target decides the
 * playbook, the playbook decides the environment, and both decide which fields are sent. The
 * dialog uses the same helpers for display, so what it shows matches what it starts.
 */
import type { DeployEnvironment, DeployTarget } from "../../../../common/deploy/records.js";
import { DraftKind } from "../../../kit/forms/drafts.js";
import { hostnameOf, splitHostList, typedHostname } from "../rules/host-names.js";
import type { Playbook } from "../rules/playbooks.js";
import type { StartInput } from "./start-run.js";

export interface DeployChoice {
  /** The chosen deploy target. Null until the user chooses one. The default target is used then. */
  targetId: string | null;
  /**
   * As picked in the form. Read it through environmentOf, because a WordPress target overrides it.
   */
  environment: DeployEnvironment;
  hostname: string;
  aliases: string;
  hostChanges: boolean;
  tagIds: string;
  registryEntryId: string;
}

interface Site {
  id: string;
  status?: string | null;
  liveUrl?: string | null;
}

/**
 * Only a deployed site has its hostname filled in from the live URL.
 */
export function initialChoice({ status, liveUrl }: Site): DeployChoice {
  return {
    targetId: null,
    environment: "staging",
    hostname: status === "deployed" ? hostnameOf(liveUrl) : "",
    aliases: "",
    hostChanges: false,
    tagIds: "",
    registryEntryId: "",
  };
}

/** The unsent choices, by site id. */
export const deployDrafts = new DraftKind<DeployChoice>("deploy", { startsSomething: true });

/**
 * A stored id that is no longer among the targets falls through to the default, then to the first
 * target. The result is undefined only if the list is empty.
 */
export function chosenTarget(
  targets: readonly DeployTarget[],
  { targetId }: DeployChoice,
): DeployTarget | undefined {
  return (
    targets.find(({ id }) => id === targetId) ?? targets.find(({ isDefault }) => isDefault) ?? targets[0]
  );
}

export const playbookOf = (target: DeployTarget | undefined): Playbook =>
  target?.kind === "wordpress" ? "wordpress" : "hosting";

/** A WordPress install has no staging environment here, so it always counts as production. */
export const environmentOf = (playbook: Playbook, { environment }: DeployChoice): DeployEnvironment =>
  playbook === "wordpress" ? "production" : environment;

export function wordpressOptions({ hostChanges, tagIds, registryEntryId }: DeployChoice) {
  // Split like the alias list. An empty result is left out of the options rather than sent as an
  // empty array.
  const tags = splitHostList(tagIds);
  return {
    hostChanges,
    ...(tags.length > 0 && { tagIds: tags }),
    ...(registryEntryId && { registryEntryId }),
  };
}

/**
 * Hosting on staging sends only the site, playbook and environment. Production adds the domain and
 * any aliases, and WordPress adds the target and its options.
 */
export function startInput(siteId: string, target: DeployTarget, choice: DeployChoice): StartInput {
  const playbook = playbookOf(target);
  const environment = environmentOf(playbook, choice);
  const aliases = splitHostList(choice.aliases).map(typedHostname);
  return {
    siteId,
    playbook,
    environment,
    ...(environment === "production" && {
      domain: typedHostname(choice.hostname),
      ...(aliases.length > 0 && { aliases }),
    }),
    ...(playbook === "wordpress" && { targetId: target.id, options: wordpressOptions(choice) }),
  };
}
