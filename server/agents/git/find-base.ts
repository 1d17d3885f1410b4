import { gitRemotes, isBranchName } from "./refs.js";
import { gitRead } from "./run-git.js";

/** A card's base, as this repository knows it. */
export interface FoundBase {
  /** The name that it has here, or would have. */
  name: string;
  /** Where it is, by full references: as a branch of this repository first. Empty when nobody has it. */
  refs: string[];
  /** Whether the branch here and its remote's copy are at the same commit. */
  isInStep: boolean;
  /** The remote with which it is kept in step; null when there is none, or nobody said which. */
  remote: string | null;
  /** Where git itself would push it. */
  pushRemote: string | null;
  /** Set when there are several remotes and no hint at one: says how to choose. */
  undecided: string | null;
}

/**
 * Looks a base up. A name such as "ann/login" is a branch of this repository if there is one, and only then the branch
 * "login" of the remote "ann". Null for a card without a base.
 */
export async function findBase(repo: string, baseRef: string | null): Promise<FoundBase | null> {
  const wanted = baseRef?.trim() ?? "";
  // Git shortens a branch that shares its name with a tag to "heads/main", and older cards have such a base.
  const name = wanted.replace(/^(?:refs\/)?(?:heads|remotes)\//, "");
  if (!name) return null;
  const places = await readPlaces(repo, name);
  const isLocal = places.local !== null && !/^(?:refs\/)?remotes\//.test(wanted);
  // Mostly the branch says what it follows, and each look is a process.
  if (isLocal && places.local?.follows) return describe(name, places, []);
  const remotes = await gitRemotes(repo);
  if (isLocal) return describe(name, places, remotes);
  // The remote may have been removed since the card was made.
  const owners = (remotes.length > 0 ? remotes : ["origin"]).filter((remote) =>
    name.startsWith(`${remote}/`),
  );
  const [owner] = owners.sort((a, b) => b.length - a.length);
  if (owner === undefined) return describe(name, places, remotes);
  const shortName = name.slice(owner.length + 1);
  return describe(shortName, await readPlaces(repo, shortName), remotes, owner);
}

interface Places {
  local: { commit: string; follows: string; pushesTo: string } | null;
  /** The remotes' copies, by remote. */
  copies: Map<string, { ref: string; commit: string }>;
}

async function readPlaces(repo: string, name: string): Promise<Places> {
  const places: Places = { local: null, copies: new Map() };
  if (!isBranchName(name)) return places;
  const format = ["%(refname)", "%(objectname)", "%(upstream:remotename)", "%(push:remotename)"].join("%00");
  // A remote may be called "team/ann".
  const patterns = [`refs/heads/${name}`, `refs/remotes/**/${name}`];
  const { stdout } = await gitRead(repo, ["for-each-ref", `--format=${format}`, ...patterns], {
    check: true,
  });
  for (const line of stdout.split("\n")) {
    const [ref = "", commit = "", follows = "", pushesTo = ""] = line.split("\0");
    if (ref === patterns[0]) places.local = { commit, follows: nameOf(follows), pushesTo: nameOf(pushesTo) };
    const remote = ref.startsWith("refs/remotes/") && ref.slice("refs/remotes/".length, -name.length - 1);
    if (remote && ref.endsWith(`/${name}`)) places.copies.set(remote, { ref, commit });
  }
  return places;
}

/** A branch can also follow another one of the same repository, which git calls the remote ".". */
function nameOf(remote: string): string {
  return remote === "." ? "" : remote;
}

function describe(
  name: string,
  { local, copies: found }: Places,
  remotes: readonly string[],
  owner?: string,
): FoundBase {
  const { follows, pushesTo } = local ?? {};
  // "origin/ann" is mostly no remote, but has the first half of a branch's name.
  const isRemote = (remote: string) =>
    !remote.includes("/") || remote === follows || remotes.includes(remote);
  const copies = new Map([...found].filter(([remote]) => isRemote(remote)));
  const hints = [
    follows,
    owner !== undefined && remotes.includes(owner) && owner,
    !local && !copies.has("origin") && copies.size === 1 && [...copies.keys()][0],
    remotes.includes("origin") && "origin",
    remotes.length === 1 && remotes[0],
    pushesTo,
  ];
  const remote = hints.find((hint) => typeof hint === "string" && hint !== "") || null;
  const copy = remote ? copies.get(remote) : undefined;
  const known = remote ? (copy ? [copy] : []) : [...copies.values()];
  return {
    name,
    refs: [...(local ? [`refs/heads/${name}`] : []), ...known.map(({ ref }) => ref)],
    isInStep: copy !== undefined && copy.commit === local?.commit,
    remote,
    pushRemote: pushesTo || remote,
    undecided: remote || remotes.length === 0 ? null : describeChoice(name, remotes),
  };
}

function describeChoice(name: string, remotes: readonly string[]): string {
  return (
    `'${name}' follows none of the remotes ${remotes.join(", ")}. Choose one with ` +
    `git config branch.${name}.remote <remote>, then push it.`
  );
}
