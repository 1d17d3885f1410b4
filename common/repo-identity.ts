const SCHEME = /^([a-z][a-z0-9+.-]*):\/\//i;
/** "git@host:owner/name"; the host has two characters at least, since one is a Windows drive. */
const SCP_FORM = /^(?:[^/:@\s]+@)?([^/:@\s]{2,}):(?!\/\/)(.+)$/s;
/** On these hosts, letter case in a path means nothing. */
export const CASE_BLIND_HOSTS: ReadonlySet<string> = new Set(["github.com", "gitlab.com"]);

/**
 * Whether a text is the address of a repository on another machine. Two colons are never part of one: they end
 * the name of a program that git would run to reach the repository.
 */
export function isRemoteRepoUrl(text: string): boolean {
  const address = text.trim();
  if (address.includes("::")) return false;
  const scheme = SCHEME.exec(address)?.[1];
  return scheme ? scheme.toLowerCase() !== "file" : SCP_FORM.test(address);
}

/** The same key for every way to write a repository's address; null for anything but a remote address. */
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

/** Without what may or may not stand at the end of an address: slashes and ".git". */
export function withoutEnding(text: string): string {
  return text
    .trim()
    .replace(/(?<!\/)\/+$/, "")
    .replace(/\.git$/i, "");
}

/** An address fit to be stored and shared, without a password; null for one that is not remote. */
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
