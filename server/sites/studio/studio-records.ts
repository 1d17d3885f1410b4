import { ownValue } from "../../../common/json.js";
import { type DeployedTo, isSameSite } from "../../../common/site-host.js";
import { readStateFile, UNCHANGED, updateJsonFile } from "../../store/json-file.js";
import { getStudioDeploysPath, getStudioPublishesPath } from "../../store/paths.js";
import type { LiveCheck } from "../live-check/live-check.js";
import type { WpDeployRecord } from "../wordpress/deploy-record.js";

/** A published export of a design. */
export interface StudioPublish {
  version: number;
  url: string;
  publishedAt: string;
  /** The export's name in its public address. */
  slug: string;
  /** The folder of the export. Missing if it was published before deploys existed. */
  dir?: string;
  /** A checksum of the exported design, to find out whether it has changed since. */
  designSum?: string;
}

/** A deploy of an export to a client's WordPress site. */
export interface StudioDeploy {
  /** The card whose agent does the deploy, and the card's project. */
  cardId: string;
  boardSlug: string;
  wpSiteId: string;
  siteUrl: string;
  mode: "deploy" | "update";
  publishUrl: string;
  exportDir: string;
  startedAt: string;
  state: "running" | "done" | "failed";
  /** The pages that have changed since the last deploy. Only set for an update. */
  changedPages?: string[];
  error?: string;
  finishedAt?: string;
  /**
   * The last valid record that the agent has written. It stays even if the worktree is deleted or the agent continues.
   */
  record?: WpDeployRecord;
  check?: LiveCheck;
  /** When the agent last did something, and up to when its work has been checked. */
  workedAt?: string;
  checkedWork?: string;
}

const KEPT = 50;

/** A list for each design, newest first. */
type Lists<Entry> = Record<string, Entry[]>;

const publishes = listFile<StudioPublish>(getStudioPublishesPath, "publishes");
const deploys = listFile<StudioDeploy>(getStudioDeploysPath, "deploys");

export const readStudioPublishes = publishes.read;
export const addStudioPublish = publishes.add;
export const readStudioDeploys = deploys.read;
export const readAllStudioDeploys = deploys.readAll;
export const addStudioDeploy = deploys.add;

export function updateStudioDeploy(
  designId: string,
  cardId: string,
  fields: Partial<StudioDeploy>,
): Promise<void> {
  return deploys.change(designId, (list) =>
    list.some((deploy) => deploy.cardId === cardId)
      ? list.map((deploy) => (deploy.cardId === cardId ? { ...deploy, ...fields } : deploy))
      : null,
  );
}

/** Returns the last finished deploy to a site; null if there is none. The next update is compared with it. */
export function lastDoneDeployTo(
  list: readonly StudioDeploy[],
  site: DeployedTo,
): (StudioDeploy & { record: WpDeployRecord }) | null {
  for (const deploy of list) {
    const { record } = deploy;
    if (isSameSite(deploy, site) && record) return { ...deploy, record };
  }
  return null;
}

function listFile<Entry>(path: () => string, member: string) {
  type File = Record<string, unknown>;
  const listsOf = (file: File | null): Lists<Entry> => Object(file?.[member]);

  async function change(designId: string, next: (list: readonly Entry[]) => Entry[] | null): Promise<void> {
    await updateJsonFile<File>(path(), (file) => {
      const lists = listsOf(file);
      const list = next(ownValue(lists, designId) ?? []);
      if (!list) return UNCHANGED;
      return { updatedAt: new Date().toISOString(), [member]: { ...lists, [designId]: list.slice(0, KEPT) } };
    });
  }

  const readAll = async () => listsOf((await readStateFile<File>(path())).value);

  return {
    change,
    readAll,
    read: async (designId: string): Promise<Entry[]> => ownValue(await readAll(), designId) ?? [],
    add: (designId: string, entry: Entry) => change(designId, (list) => [entry, ...list]),
  };
}
