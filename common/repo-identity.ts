const SCHEME = /^([a-z][a-z0-9+.-]*):\/\//i;
/** "git@host:owner/name". The host must have at least two characters, because a single one is a Windows drive. */
const SCP_FORM = /^(?:[^/:@\s]+@)?([^/:@\s]{2,}):(?!\/\/)(.+)$/s;
/** On these hosts, paths that only differ in upper and lower case are the same. */
export const CASE_BLIND_HOSTS: ReadonlySet<string> = new Set(["github.com", "gitlab.com"]);

/**
 * Whether a text is the address of a repository on another machine. Rejects "::", because the word before it is a
 * program that git would run.
 */
export function isRemoteRepoUrl(text: string): boolean {
  const address = text.trim();
  if (address.includes("::")) return false;
  const scheme = SCHEME.exec(address)?.[1];
  return scheme ? scheme.toLowerCase() !== "file" : SCP_FORM.test(address);
}

/** Returns the same key for every way to write a repository's address. Null if the address isn't remote. */
export function normalizeRepoIdentity(text: string): string | null {
  const address = withoutEnding(text);
  if (!isRemoteRepoUrl(address)) return null;
  if (!SCHEME.test(address)) {
    const [, host = "", path = ""] = SCP_FORM.exec(address) ?? [];
    return keyOf(host, path);
  }
  const url = parseUrl(address);
  return url ? keyOf(url.hostname, url.pathname) : address;
}

function keyOf(host: string, path: string): string {
  const name = host.toLowerCase();
  const plainPath = path.replace(/^\/+/, "");
  return `${name}/${CASE_BLIND_HOSTS.has(name) ? plainPath.toLowerCase() : plainPath}`;
}

/** Removes the optional end of an address: slashes and ".git". */
export function withoutEnding(text: string): string {
  return text
    .trim()
    .replace(/(?<!\/)\/+$/, "")
    .replace(/\.git$/i, "");
}

/**
 * Returns an address without its password or token, so that it can be stored and shared. Null if the address isn't
 * valid or isn't remote.
 */
export function normalizeRemoteUrl(text: string): string | null {
  const address = text.trim();
  if (/\s/.test(address) || !isRemoteRepoUrl(address)) return null;
  if (!SCHEME.test(address)) return address;
  const url = parseUrl(address);
  if (!url) return null;
  if (!url.username && !url.password) return address;
  url.password = "";
  if (/^https?:$/.test(url.protocol)) url.username = "";
  return url.href;
}

function parseUrl(text: string): URL | null {
  return URL.canParse(text) ? new URL(text) : null;
}
