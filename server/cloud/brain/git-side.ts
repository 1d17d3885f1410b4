import { dirname, join, relative, sep } from "node:path";
import { ignoredAmong } from "../../agents/git/ignored.js";
import { usualRemote } from "../../agents/git/refs.js";
import { gitRead } from "../../agents/git/run-git.js";
import { entryExists } from "../../lib/file-there.js";
import { foldersUpwards } from "../../lib/paths-inside.js";

/** A file's repository, and the file's path in it. */
export interface GitFile {
  repo: string;
  path: string;
}

export interface GitState {
  /** Whether the index or HEAD has the file. After `git rm`, only HEAD has it. */
  isTracked: boolean;
  /** The id of the file's text in HEAD. Empty if HEAD doesn't have the file. */
  headBlob: string;
}

export const UNTRACKED: GitState = { isTracked: false, headBlob: "" };
/** Names to try if the repository doesn't say which branch is the default one. */
const USUAL_BRANCHES = ["main", "master"];
const SUBMODULE = "160000";
/** The maximum length of the paths in one git command, because Windows doesn't accept much longer command lines. */
const MAX_ARGUMENT_CHARACTERS = 24_000;

/**
 * Returns a function that finds a file's repository. It needs the file's real path, because a link can lead into
 * another repository.
 */
export function repositoryFinder(): (path: string) => Promise<GitFile | null> {
  const known = new Map<string, Promise<string | null>>();
  const find = (folder: string): Promise<string | null> => {
    const found = known.get(folder) ?? check(folder);
    known.set(folder, found);
    return found;
  };
  const check = async (folder: string) => {
    if (await entryExists(join(folder, ".git"))) return folder;
    const above = dirname(folder);
    return above === folder ? null : find(above);
  };
  return async (path) => {
    const repo = await find(dirname(path));
    return repo === null ? null : { repo, path: relative(repo, path).split(sep).join("/") };
  };
}

/**
 * Asks repositories about their files. Throws if git can't answer, because a failure must not look like an untracked
 * file.
 */
export class GitSide {
  private readonly options: { signal?: AbortSignal; env: NodeJS.ProcessEnv };

  constructor(signal?: AbortSignal) {
    // Otherwise git would download old texts in a partial clone.
    this.options = { env: { ...process.env, GIT_NO_LAZY_FETCH: "1" }, ...(signal && { signal }) };
  }

  async statesOf(repo: string, paths: readonly string[]): Promise<Map<string, GitState>> {
    const states = new Map<string, GitState>();
    for (const some of inPortions(paths)) {
      const [index, head] = await Promise.all([
        this.read(repo, ["--literal-pathspecs", "ls-files", "-z", "--", ...some]),
        this.headBlobs(repo, some),
      ]);
      for (const path of index.split("\0")) states.set(path, { isTracked: true, headBlob: "" });
      for (const [path, headBlob] of head) states.set(path, { isTracked: true, headBlob });
    }
    return new Map(paths.map((path) => [path, states.get(path) ?? UNTRACKED]));
  }

  /**
   * Returns the untracked paths that git used to track, except ignored ones. The team has moved or deleted these files.
   */
  async formerFiles(repo: string, paths: readonly string[]): Promise<Set<string>> {
    const head = paths.length > 0 ? await this.commitOf(repo, "HEAD") : null;
    if (!head) return new Set();
    const known = deletions.get(head) ?? new Map<string, boolean>();
    const unknown = paths.filter((path) => !known.has(path));
    for (const some of inPortions(unknown)) {
      const log = ["log", "--format=", "--name-only", "--no-renames", "--diff-filter=D", "-z", head];
      const names = (await this.read(repo, ["--literal-pathspecs", ...log, "--", ...some])).split("\0");
      for (const path of some) known.set(path, names.includes(path));
    }
    keepDeletions(head, known);
    const former = paths.filter((path) => known.get(path));
    // Leave out ignored files. The team removed them from git on purpose, but still uses them.
    const ignored = await ignoredAmong(repo, former, this.options.signal);
    return new Set(former.filter((path) => !ignored.includes(path)));
  }

  /** Returns the paths that exist on the default branch, with the ids of their texts there. */
  async landedFiles(repo: string, paths: readonly string[]): Promise<Map<string, string[]>> {
    const mergedFiles = new Map<string, string[]>();
    const branches = paths.length > 0 ? await this.defaultBranch(repo) : [];
    for (const some of inPortions(paths)) {
      const entries = await Promise.all(branches.map((ref) => this.entriesOf(repo, ref, some)));
      for (const { path, id } of entries.flat())
        mergedFiles.set(path, [...(mergedFiles.get(path) ?? []), id]);
    }
    return mergedFiles;
  }

  /**
   * Returns for each path whether its text is the one on the default branch. Leaves out paths that git tracks neither
   * here nor on that branch.
   */
  async haveLanded(repo: string, paths: readonly string[]): Promise<Map<string, boolean>> {
    const [mergedFiles, ids] = await Promise.all([this.landedFiles(repo, paths), this.idsOf(repo, paths)]);
    const others = paths.filter((path) => !mergedFiles.has(path));
    const states = await this.statesOf(repo, others);
    return new Map([
      ...others.filter((path) => states.get(path)?.isTracked).map((path) => [path, false] as const),
      ...[...mergedFiles].map(([path, texts]) => [path, texts.includes(ids.get(path) ?? "")] as const),
    ]);
  }

  /** Returns the ids that git would give to the files' texts. */
  private async idsOf(repo: string, paths: readonly string[]): Promise<Map<string, string>> {
    const ids = new Map<string, string>();
    for (const some of inPortions(paths)) {
      const lines = (await this.read(repo, ["hash-object", "--", ...some])).split("\n");
      for (const [index, path] of some.entries()) ids.set(path, lines[index] ?? "");
    }
    return ids;
  }

  /** Returns the checked-out branch. Empty if there is none. */
  async branchOf(repo: string): Promise<string> {
    return (await gitRead(repo, ["symbolic-ref", "--quiet", "--short", "HEAD"], this.options)).stdout.trim();
  }

  /**
   * Returns the default branch and its upstream, because the team may have merged work that isn't pulled yet. Doesn't
   * search other remotes, which may belong to other people. If there is no default branch, returns the commit that the
   * main checkout is on.
   */
  private async defaultBranch(repo: string): Promise<string[]> {
    const copies = `refs/remotes/${await usualRemote(repo)}/`;
    const head = await gitRead(repo, ["symbolic-ref", "--quiet", `${copies}HEAD`], this.options);
    for (const name of [head.stdout.trim().slice(copies.length), ...USUAL_BRANCHES].filter(Boolean)) {
      const refs = [`refs/heads/${name}`, copies + name];
      const found = await this.read(repo, ["for-each-ref", "--format=%(refname) %(upstream)", ...refs]);
      const [branch] = found.split("\n");
      if (branch) return branch.split(" ").filter(Boolean);
    }
    return ["main-worktree/HEAD"];
  }

  /** Checks whether HEAD has exactly this text. */
  async isHead({ repo, path }: GitFile, { headBlob }: GitState, text: string): Promise<boolean> {
    return headBlob !== "" && (await this.blobOf(repo, path, text)) === headBlob;
  }

  /** Checks whether HEAD has the local text, and whether the cloud's text is an older version from the history. */
  async compareWithGitHistory(
    file: GitFile,
    state: GitState,
    local: string,
    remote: string,
  ): Promise<{ isHead: boolean; isRemoteOutdated: boolean }> {
    const { repo, path } = file;
    const [isHead, remoteBlob] = await Promise.all([
      this.isHead(file, state, local),
      this.blobOf(repo, path, remote),
    ]);
    const mayBeOld = remoteBlob !== state.headBlob && (await this.mayHave(repo, remoteBlob));
    const isRemoteOutdated = mayBeOld && (await this.wasCommitted(repo, path, remoteBlob));
    return { isHead, isRemoteOutdated };
  }

  /** Returns the submodules that contain the paths, even if they haven't been fetched. */
  async submodulesAround(repo: string, paths: readonly string[]): Promise<string[]> {
    const folders = new Set(paths.flatMap((path) => foldersUpwards(dirname(path))));
    folders.delete(".");
    const submodules: string[] = [];
    for (const some of inPortions([...folders])) {
      const entries = await this.entriesOf(repo, "HEAD", some);
      submodules.push(...entries.filter(({ mode }) => mode === SUBMODULE).map(({ path }) => path));
    }
    return submodules;
  }

  private async headBlobs(repo: string, paths: readonly string[]): Promise<[string, string][]> {
    return (await this.entriesOf(repo, "HEAD", paths)).map(({ path, id }) => [path, id]);
  }

  private async entriesOf(
    repo: string,
    ref: string,
    paths: readonly string[],
  ): Promise<{ mode: string; id: string; path: string }[]> {
    const args = ["ls-tree", "-z", ref, "--", ...paths];
    const { code, stdout } = await gitRead(repo, args, this.options);
    if (code !== 0) {
      // Return nothing if the ref doesn't exist. A new repository has no HEAD yet, and a branch's upstream may have
      // been deleted.
      if ((await this.commitOf(repo, ref)) === null) return [];
      throw new Error(`git can't say what ${ref} holds in ${repo}`);
    }
    return stdout
      .split("\0")
      .filter(Boolean)
      .map((entry) => {
        const [about = "", path = ""] = entry.split("\t");
        const [mode = "", , id = ""] = about.split(" ");
        return { mode, id, path };
      });
  }

  private async commitOf(repo: string, ref: string): Promise<string | null> {
    const args = ["rev-parse", "--verify", "--quiet", ref];
    const { code, stdout } = await gitRead(repo, args, this.options);
    if (code !== 0 && code !== 1) throw new Error(`git can't read ${ref} in ${repo}`);
    return stdout.trim() || null;
  }

  private async blobOf(repo: string, path: string, text: string): Promise<string> {
    const args = ["hash-object", `--path=${path}`, "--stdin"];
    const options = { ...this.options, check: true, input: text };
    return (await gitRead(repo, args, options)).stdout.trim();
  }

  /**
   * Checks quickly whether the repository may contain a text, because searching the history for it takes half a second
   * in a large repository.
   */
  private async mayHave(repo: string, blob: string): Promise<boolean> {
    return (await gitRead(repo, ["cat-file", "-e", blob], this.options)).code !== 1;
  }

  private async wasCommitted(repo: string, path: string, blob: string): Promise<boolean> {
    const log = ["log", "--format=", "--raw", "--no-abbrev", "--no-renames", "HEAD", "--", path];
    return (await this.read(repo, ["--literal-pathspecs", ...log])).includes(` ${blob} `);
  }

  private async read(repo: string, args: readonly string[]): Promise<string> {
    return (await gitRead(repo, args, { ...this.options, check: true })).stdout;
  }
}

function inPortions(paths: readonly string[]): string[][] {
  const portions: string[][] = [];
  let left = 0;
  for (const path of paths) {
    left -= path.length + 1;
    if (left < 0) {
      portions.push([]);
      left = MAX_ARGUMENT_CHARACTERS;
    }
    portions.at(-1)?.push(path);
  }
  return portions;
}

const HEADS_KEPT = 50;

/**
 * Whether a path was deleted before a commit, by commit and path. This is kept because it never changes, and takes long
 * to read.
 */
const deletions = new Map<string, Map<string, boolean>>();

function keepDeletions(head: string, known: Map<string, boolean>): void {
  deletions.delete(head);
  deletions.set(head, known);
  const [oldest] = deletions.keys();
  if (deletions.size > HEADS_KEPT && oldest) deletions.delete(oldest);
}
