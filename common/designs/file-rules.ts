/** Folders next to a design that aren't part of it. Names that start with a dot are left out as well. */
export const IGNORED_DESIGN_DIRS: ReadonlySet<string> = new Set([
  "node_modules",
  ".git",
  ".skerrow",
  ".claude",
  ".next",
  ".nuxt",
  ".turbo",
  ".vercel",
  ".netlify",
  ".output",
  ".cache",
  "__pycache__",
  "coverage",
  ".plenara",
]);

const words = (text: string): ReadonlySet<string> => new Set(text.split(" "));

const WEB_FILES =
  "html htm css png jpg jpeg gif webp avif svg ico woff woff2 ttf otf eot mp4 webm mp3 wav ogg glb gltf splat ksplat ply spz hdr exr ktx2 usdz";

/** The extensions that a design's public address serves. */
export const PUBLISHABLE_EXTENSIONS = words(`${WEB_FILES} js mjs json txt xml webmanifest pdf bin`);

/** Files with these extensions are copied into the shared repository, whatever their names are. */
const DESIGN_EXTENSIONS = words(`${WEB_FILES} scss sass less`);

/** These files aren't copied together with a design, because they describe the repository around it. */
export const REPO_MANIFEST_NAMES = words(
  "package.json package-lock.json npm-shrinkwrap.json yarn.lock pnpm-lock.yaml composer.json composer.lock tsconfig.json jsconfig.json phpunit.xml phpunit.xml.dist phpcs.xml web.config wrangler.toml wrangler.json wrangler.jsonc vercel.json netlify.toml firebase.json deno.json bun.lockb gemfile.lock cargo.lock go.sum",
);

const KEY_EXTENSIONS = words("key pem p12 pfx crt cer jks keystore");
const SECRET_NAMES = words("wp-config.php auth.json");

const DESIGN_TOKENS =
  /^(?:(?:design|color|colour|brand|theme|spacing|typography|type|font|motion|shadow|radius|size|semantic|base|core|global|component|light|dark)[-_]?tokens?|tokens)\.(?:json|js|mjs|ts)$/;
const LOOKS_SECRET =
  /token|api[-_]?key|secret|credential|passw(?:or)?d|private[-_]?key|service[-_]?account|^id_(?:rsa|dsa|ecdsa|ed25519)\b|(?:^|[._-])env(?:$|[._-])/;

/** Returns the file extension in lower case, without the dot. Empty if there is none. */
export function extensionOf(path: string): string {
  return /[^/]\.([^./]*)$/.exec(path)?.[1]?.toLowerCase() ?? "";
}

export function isRepoManifest(name: string): boolean {
  return REPO_MANIFEST_NAMES.has(name.toLowerCase()) || /^tsconfig\..+\.json$/i.test(name);
}

/**
 * Whether a file may be copied into the shared repository even if no page uses it. False if its name looks like
 * credentials, which many design folders contain.
 */
export function mayEnterRepo(name: string): boolean {
  const lower = name.toLowerCase();
  const extension = extensionOf(lower);
  if (KEY_EXTENSIONS.has(extension) || SECRET_NAMES.has(lower)) return false;
  return DESIGN_EXTENSIONS.has(extension) || DESIGN_TOKENS.test(lower) || !LOOKS_SECRET.test(lower);
}

/** Whether a file looks like credentials but could also be data that a page loads. */
export function mayHoldCredentials(name: string): boolean {
  return /\.(?:json|txt|xml)$/i.test(name) && !mayEnterRepo(name);
}

/**
 * Whether a file of a design may be missing in the shared repository. Publishing copies some of these files today, but
 * folders that were published long ago lack them.
 */
export function isLeftOutOfRepo(path: string): boolean {
  const parts = path.toLowerCase().split("/");
  const name = parts.at(-1) ?? "";
  const isHidden = parts.some((part) => part.startsWith(".") || IGNORED_DESIGN_DIRS.has(part));
  return isHidden || isRepoManifest(name) || !mayEnterRepo(name);
}
