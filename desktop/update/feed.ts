import { createPublicKey, verify } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import { isObject, parseJson } from "../../common/json.js";
import { resourcePath } from "../../server/lib/program.js";

/** Where updates come from, and the key that must have signed them. Written by the packaging. */
export interface UpdateFeed {
  url: string;
  /** An Ed25519 key in its SPKI form, as Base64. */
  publicKey: string;
}

/** The newest build, as the feed's `latest.json` describes it. */
export interface Release {
  version: string;
  platform: string;
  arch: string;
  file: string;
  sha256: string;
  /** Base64. It signs all fields above together, otherwise an old archive could be offered under a new version. */
  signature: string;
}

const FEED_FILE = "app-update.yml";
const FIELDS = ["version", "platform", "arch", "file", "sha256", "signature"] as const;
const VERSION = /^\d+\.\d+\.\d+$/;
const REQUEST_LIMIT_MS = 30_000;

export const isFeedPresent = (): boolean => existsSync(resourcePath(FEED_FILE));

export function readFeed(text = readFileSync(resourcePath(FEED_FILE), "utf8")): UpdateFeed {
  // This needs no YAML parser, because each value is written as JSON.
  const read = (key: string) => parseJson(new RegExp(`^${key}: (.*)$`, "m").exec(text)?.[1] ?? "");
  const [url, publicKey] = [read("url"), read("publicKey")];
  if (typeof url !== "string" || typeof publicKey !== "string") throw new Error(`${FEED_FILE} is damaged`);
  return { url: url.endsWith("/") ? url : `${url}/`, publicKey };
}

export async function fetchRelease({ url }: UpdateFeed): Promise<Release> {
  const response = await fetch(new URL("latest.json", url), {
    signal: AbortSignal.timeout(REQUEST_LIMIT_MS),
  });
  if (!response.ok) throw new Error(`the update feed answered HTTP ${response.status}`);
  const body: unknown = await response.json();
  const release = isObject(body) ? body : {};
  const textOf = (key: (typeof FIELDS)[number]) => {
    const value = release[key];
    if (typeof value !== "string") throw new Error("the update feed's answer is damaged");
    return value;
  };
  return {
    version: textOf("version"),
    platform: textOf("platform"),
    arch: textOf("arch"),
    file: textOf("file"),
    sha256: textOf("sha256"),
    signature: textOf("signature"),
  };
}

/** Returns the text that is signed. `scripts/package.mjs` must create the same. */
export function signedText({ version, platform, arch, file, sha256 }: Omit<Release, "signature">): string {
  return JSON.stringify([version, platform, arch, file, sha256]);
}

/** Throws unless the release was signed by the makers of this program, and is for this kind of machine. */
export function assertGenuine(release: Release, { publicKey }: UpdateFeed, machine = process): void {
  const key = createPublicKey({ key: Buffer.from(publicKey, "base64"), format: "der", type: "spki" });
  const isSigned = verify(
    null,
    Buffer.from(signedText(release)),
    key,
    Buffer.from(release.signature, "base64"),
  );
  if (!isSigned) throw new Error(`the signature of version ${release.version} is not valid`);
  if (release.platform !== machine.platform || release.arch !== machine.arch)
    throw new Error(`version ${release.version} is for ${release.platform} on ${release.arch}`);
  // The version becomes part of a path, and the file's name becomes part of an address. Neither may lead elsewhere.
  if (!VERSION.test(release.version) || !/^[\w.-]+$/.test(release.file) || release.file.startsWith("."))
    throw new Error(`version ${release.version} has no usable name`);
}

export function isAbove(version: string, than: string): boolean {
  if (!VERSION.test(version)) return false;
  const [a, b] = [version, than].map((text) => text.split(/[.-]/).slice(0, 3).map(Number));
  for (let index = 0; index < 3; index++) {
    const difference = (a?.[index] ?? 0) - (b?.[index] ?? 0);
    if (difference !== 0) return difference > 0;
  }
  return false;
}
