import { mkdir, readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { isObject, parseJson } from "../../../common/json.js";
import { resolvesInside } from "../../agents/git/inside.js";
import { replaceFile } from "../../lib/atomic-write.js";
import { isMissing } from "../../lib/file-error.js";
import { errorMessage } from "../../lib/log.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import { withDesignRepo } from "../repo/design-repo.js";
import { readDesignAt } from "../repo/repo-designs.js";
import type { DeployedSites } from "./deployed-sites.js";
import { changesFromDna, type DnaFields, dnaFileContent, rowFromDna } from "./dna-row.js";
import { repoPathError } from "./path-rules.js";
import { findRegisteredRow } from "./site-source.js";

/** Says at which step a registration failed. */
export class RegistrationFailed extends Error {
  override name = "RegistrationFailed";

  constructor(
    readonly step: "write" | "push" | "row",
    sentence: string,
  ) {
    super(sentence);
  }
}

type Choice = { repo: string; from: "card" | "file" | "organization" } | { error: string };

export function chooseRegistrationRepo(repos: {
  cardRepo?: string | null | undefined;
  fileRepo?: string | null | undefined;
  organizationRepo?: string | null | undefined;
}): Choice {
  const choices = [
    { repo: repos.cardRepo, from: "card" },
    { repo: repos.fileRepo, from: "file" },
    { repo: repos.organizationRepo, from: "organization" },
  ] as const;
  for (const { repo, from } of choices) if (repo?.trim()) return { repo: repo.trim(), from };
  return {
    error:
      "No repo to register this site in. Set your organization's DNA repo in Settings → Connections → Voxbury, or give the site its own repo.",
  };
}

/** Records a design's site in the shared repository, and adds it to the list of sites or updates its row there. */
export async function registerDesignSite(
  { repoPath, ...fields }: DnaFields & { repoPath: string },
  sites: DeployedSites,
): Promise<{ id: string; committed: boolean }> {
  const refusal = repoPathError(repoPath);
  if (refusal) throw new RegistrationFailed("write", refusal);
  const file = repoPath === "." ? "dna.json" : `${repoPath}/dna.json`;
  let isWritten = false;
  const { committed, record } = await withDesignRepo(async (repo) => {
    await writeRecord(repo.dir, repoPath, file, fields);
    isWritten = true;
    const isChanged = await repo.commit([file], `chore: register ${fields.title}`);
    return { committed: isChanged, record: await readDesignAt(repo.dir, repoPath) };
  }).catch((error: unknown) => {
    if (!isWritten || error instanceof FolderNotTrustedError) throw error;
    throw new RegistrationFailed("push", `Could not push ${file}: ${errorMessage(error)}`);
  });
  try {
    if (!record) throw new Error("the record can't be read");
    const row = rowFromDna(fields.repo, repoPath, record);
    const known = findRegisteredRow(await sites.list(), row, fields.repo);
    if (known) await sites.update(known.id, changesFromDna(row));
    return { id: known?.id ?? (await sites.create(row)) ?? "", committed };
  } catch (error) {
    const reason = errorMessage(error);
    throw new RegistrationFailed("row", `${file} is pushed, but the registry row was not created: ${reason}`);
  }
}

async function writeRecord(clone: string, repoPath: string, file: string, fields: DnaFields): Promise<void> {
  const path = join(clone, file);
  if (!(await resolvesInside(clone, path)))
    throw new RegistrationFailed(
      "write",
      `"${repoPath}" leads outside the repo through a symlink, so nothing was written.`,
    );
  try {
    const text = await readFile(path, "utf8").catch((error: unknown) => {
      if (isMissing(error)) return "{}";
      throw error;
    });
    const known = parseJson(text);
    if (!isObject(known)) throw new Error("it exists but could not be read; refusing to overwrite it.");
    await mkdir(dirname(path), { recursive: true });
    await replaceFile(path, dnaFileContent(known, fields), { mode: 0o644 });
  } catch (error) {
    throw new RegistrationFailed("write", `Could not write ${file}: ${errorMessage(error)}`);
  }
}
