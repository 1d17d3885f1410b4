/**
 * The storage key of a file in a published version. Null if a part of it isn't valid, because the key could then lead
 * elsewhere.
 */
export function designObjectKey(slug: string, version: number, path: string): string | null {
  const name = path.replace(/^\/+/, "");
  const isSafe =
    /^[a-z0-9][a-z0-9-]*$/.test(slug) &&
    Number.isSafeInteger(version) &&
    version >= 1 &&
    !/[\\\0]/.test(name) &&
    !name.split("/").some((part) => part === "." || part === "..");
  if (!isSafe) return null;
  return `designs/${slug}/v${version}/${name === "" || name.endsWith("/") ? `${name}index.html` : name}`;
}

export function designVersionUrl(publicUrl: string, slug: string, version: number): string {
  return `${publicUrl.trim().replace(/\/+$/, "")}/${slug}/v${version}/`;
}
