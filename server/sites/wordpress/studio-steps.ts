/*
 * Builds the text of the numbered steps by which an agent brings a design export to a WordPress
 * site. There is one list for a first deploy and one for an update, and both take the addresses
 * and hashes from the same source, so a pulled file and the tag that loads it agree. Both end with
 * writing a deploy record. An update gets that record back, together with the changed pages and
 * files, and limits its steps to those. The code here only returns strings; the agent does the
 * work.
 */
import { ownValue, parseJson } from "../../../common/json.js";
import { withoutTrailingSlashes } from "../../../common/without-end.js";
import type { StudioBundle } from "../studio/studio-exports.js";
import type { StudioDeploySource, StudioUpdate } from "./deploy-target.js";

const ENGINE = "studio-engine.js";
const VERSION_CHARACTERS = 12;

/** Where a design's files are: at the published address, and on the site. */
interface FileAddresses {
  /**
   * Ends in a slash, so that a file name can follow directly.
   */
  base: string;
  /**
   * Has no slash at the end, so whoever adds a file name must add the slash too.
   */
  uploads: string;
}

function fileAddressesOf({ publishUrl, designId }: StudioDeploySource, siteUrl: string): FileAddresses {
  return {
    base: publishUrl.endsWith("/") ? publishUrl : `${publishUrl}/`,
    uploads: `${withoutTrailingSlashes(siteUrl)}/wp-content/uploads/fennick/${designId}`,
  };
}

/** Returns the steps for building a site from an export for the first time. */
export function studioDeploySteps(source: StudioDeploySource, siteUrl: string): string[] {
  const { designId, designDir, dnaFile, bundle } = source;
  const { base, uploads } = fileAddressesOf(source, siteUrl);
  // Without a mount script there are no selectors, and step 3 then leaves out the list in
  // brackets.
  const selectors = mountSelectors(bundle.mountScript ?? "");
  const mounts = selectors.length > 0 ? ` (${selectors.join(", ")})` : "";
  const scene = `${uploads}/${ENGINE}?v=${versionOf(bundle, ENGINE)}`;
  // The step numbers are written by hand, so a new step means renumbering those after it,
  // including the 7 for the deploy record. Optional parts only change the wording of a step or add
  // lines within it, so the numbers hold with or without a DNA file, a scoped stylesheet or a
  // mount script.
  return [
    exportLine(designId, base),
    "It is the design as the editor left it: the page's markup and styles, and a scroll-engine scene mounted on named elements. Build the site to match that page.",
    `The design's files on this machine are at ${designDir} (index.html, the stylesheet, sections/*.html when the design keeps them).`,
    dnaFile
      ? `The vediza DAV is at ${dnaFile}. Read it for brand_tokens and the typography preset.`
      : "There is no design-dna.yml for this design: take colours and type from the page's stylesheet and say so in the report.",
    "",
    "Do these in order:",
    dnaFile
      ? "1. Kit globals. Call `kit_from_dna` with the DNA's brand tokens and the type families that `typography.selected` resolves to through `data/dna/typography-dna.yml` of the `dna` skill (heading_family, body_family, heading_weight, body_weight)."
      : "1. Kit globals. Call `update_kit` with the colours and families that the stylesheet uses.",
    "2. The engine bundle. The site downloads each file itself and checks its hash; run every one of these, exactly as written:",
    ...bundleFiles(bundle).map((file) => pullLine(source, base, file)),
    "   A 403 from pull_asset means the site does not allow the designs host: stop and report that wp-config.php needs RIRORAZ_PULL_ASSET_HOSTS set to that host.",
    `3. The pages. Convert the page's sections to Elementor JSON with the \`elementor-ready\` skill and \`create_page\`. Keep each section's id as the container's CSS ID (Advanced > CSS ID) exactly as in the page, since the scene mounts by those selectors${mounts}.`,
    ...scopedStylesheetSteps(bundle, uploads).map((line, at) =>
      at === 0 ? `   The stylesheet. ${line}` : line,
    ),
    `4. The scene. Save a \`save_custom_code\` snippet titled "Fennick scene ${designId}" with the slug "fennick-${designId.toLowerCase().replace(/[^a-z0-9]+/g, "-")}", at the location \`elementor_body_end\`, scoped to the page. Its code is the engine tag and then the mount block, verbatim:`,
    `<script src="${scene}"></script>`,
    ...(bundle.mountScript ? [bundle.mountScript] : []),
    "5. flush_css for the page.",
    "6. Read the served page back (curl, or get_page) and confirm every mount selector above resolves to one element. Only then take the screenshots.",
    deployRecordInstruction(7),
  ];
}

/** Returns the steps for loading the stylesheet of an export that was made for Elementor. */
export function scopedStylesheetSteps({ scoped, ...bundle }: StudioBundle, uploads: string): string[] {
  // The caller spreads the result, so an empty array adds no lines and step 4 directly follows the
  // pages.
  if (!scoped) return [];
  const { scope } = scoped;
  const links = Object.values(scoped.stylesheets).map(
    (file) => `   <link rel="stylesheet" href="${uploads}/${file}?v=${versionOf(bundle, file)}">`,
  );
  // Only the first line comes without an indent, because `studioDeploySteps` puts "The
  // stylesheet." in front of it. The class for the body is the scope without its leading "body.":
  // "body.design-a" gives "design-a".
  return [
    `It comes scoped for an Elementor page: every selector is under ${scope}, and selectors that depend on classes the design's script sets on the html element stay on html. Load it as pulled, from a \`save_custom_code\` snippet at \`elementor_head\` scoped to the design's pages:`,
    ...links,
    `   Add the class "${scope.replace(/^body\./, "")}" to the body of those pages with a small \`elementor_body_start\` snippet that adds it to the body's class list. Do not scope, rewrite, upload or load the stylesheet any other way, and never load the unscoped one.`,
  ];
}

/** Returns the steps for applying what has changed since a site's last deploy, and nothing else. */
export function studioUpdateSteps(
  source: StudioDeploySource,
  { record, changedPages, changedAssets }: StudioUpdate,
  siteUrl: string,
): string[] {
  const { designId, designDir, bundle } = source;
  const { base, uploads } = fileAddressesOf(source, siteUrl);
  const pages = changedPages.length > 0 ? `the pages ${changedPages.join(", ")}` : "no pages";
  const files = changedAssets.length > 0 ? `the bundle files ${changedAssets.join(", ")}` : "no bundle files";
  // A page is new if no page in the record came from the same design file. If the record only has
  // index.html, and index.html and about.html have changed, about.html is new. With no pages in
  // the record, `every` is true for each changed page, so they all count as new.
  const hasNewPage = changedPages.some((page) => record.pages.every(({ source }) => source !== page));
  const versions = changedAssets.map((file) => `${file}?v=${versionOf(bundle, file)}`);
  // Steps without work stay in the list and tell the agent to leave things alone, so the deploy
  // record is step 6 in each case. Steps 1 and 3 agree on whether there is work, because
  // `versions` has one entry for each changed file.
  return [
    exportLine(designId, base),
    `The design's files on this machine are at ${designDir}.`,
    `This design is already on the site. The last deploy left this record: ${JSON.stringify(record)}`,
    `Changed since then: ${pages}; ${files}. Touch nothing else: no Kit globals, templates, menus, forms or other pages.`,
    "",
    "Do these in order:",
    ...(changedAssets.length > 0
      ? [
          "1. The changed bundle files. Run each of these exactly as written:",
          ...changedAssets.map((file) => pullLine(source, base, file)),
        ]
      : ["1. No bundle file changed; pull nothing."]),
    changedPages.length > 0
      ? `2. The changed pages. Convert each of ${changedPages.join(", ")} to Elementor JSON with the \`elementor-ready\` skill, keeping section ids as container CSS IDs, and \`create_page\` with the slug the record gives it, which updates the page in place.${hasNewPage ? " A listed page the record does not have is new: create it, scoped like the others." : ""}`
      : "2. No page changed; convert nothing.",
    versions.length > 0
      ? `3. The snippets. In each recorded snippet that loads a changed bundle file from ${uploads}/, change only that file's "?v=" (${versions.join(", ")}), with \`save_custom_code\` under the snippet's existing slug.`
      : "3. No bundle file changed; leave the snippets as they are.",
    "4. flush_css for the changed pages.",
    "5. Read each changed page back (curl, or get_page) and confirm every mount selector still resolves to one element. Only then take the screenshots.",
    `${deployRecordInstruction(6)} Start from the record above; update assets, and add any new page or snippet.`,
  ];
}

/**
 * Agents copy this shape, and the next update reads it back: `studioUpdateSteps` compares
 * `pages[].source` with the names of the changed pages. A key renamed here must be renamed there
 * too.
 */
const EXAMPLE_RECORD = {
  siteUrl: "https://example.com",
  rirorazProfile: "example",
  designId: "<design id>",
  publishUrl: "<the published export URL>",
  pages: [{ source: "index.html", slug: "home", id: 116 }],
  snippets: [{ slug: "fennick-<design>", id: 143 }],
  assets: { [ENGINE]: "<sha256>" },
};

/**
 * Must be the last step of both lists, because `isAtWork` takes an existing record as the sign
 * that an agent has finished with the site. The text stays on one line, since an update appends
 * another sentence to it.
 */
export function deployRecordInstruction(step: number): string {
  return `${step}. Write deploy-record.json at the root of your working directory, as JSON in exactly this shape: ${JSON.stringify(EXAMPLE_RECORD)}. pages lists every page on the site built from this design with the design file it came from; snippets lists every custom-code snippet this design uses; assets maps every bundle file to the sha256 the site now holds. Plenara reads this file when you finish: without it the deploy counts as failed, and the next update of this design starts from it.`;
}

function exportLine(designId: string, base: string): string {
  return `The source of truth is a Fennick export of the design "${designId}", published as a static page at: ${base}`;
}

function pullLine({ designId, bundle }: StudioDeploySource, base: string, file: string): string {
  const sum = ownValue(bundle.sha256, file) ?? "";
  return `  pull_asset url="${base}${file}" dest="fennick/${designId}/${file}" sha256="${sum}"`;
}

/**
 * A given list wins, even an empty one. Only if it is missing do the names come from the table of
 * hashes.
 */
function bundleFiles({ files, sha256 }: StudioBundle): string[] {
  return files ?? Object.keys(sha256);
}

/**
 * Returns a version for a file's address. Browsers cache files by their address, so they only load a changed file if
 * its address has changed too.
 */
function versionOf({ sha256 }: Pick<StudioBundle, "sha256">, file: string): string {
  // A hash that starts with "0123456789abcdef" gives "0123456789ab". Both lists of steps use this
  // function, so an unchanged file keeps its address from one deploy to the next.
  return (ownValue(sha256, file) ?? "").slice(0, VERSION_CHARACTERS);
}

/** Returns the selectors of the elements on which the scene is mounted. */
function mountSelectors(script: string): string[] {
  // Captures the value with its quotes and steps over escaped characters, so `"[id=\"hero\"]"`
  // isn't cut off at the inner quote. Parsing the capture as JSON then removes the escapes. A
  // selector that occurs twice in the script is also listed twice.
  const texts = script.matchAll(/"selector"\s*:\s*("(?:[^"\\]|\\.)*")/g);
  return [...texts]
    .map(([, text = ""]) => parseJson(text))
    .filter((selector) => typeof selector === "string");
}
