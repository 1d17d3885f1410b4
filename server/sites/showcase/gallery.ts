/*
 * Turns the history of publishes into one complete HTML page that needs no server of its own.
 * Publishes are grouped by client after aliases are applied, hidden groups are dropped, and each
 * remaining group becomes a section with a row for each publish. The scripts in the page filter by
 * the `data-` attributes written here, so these and the values of the select boxes must be
 * normalized in the same way, mostly to lower case. Ages are rendered once here and computed again
 * in the browser by the same function.
 */
import { counted } from "../../../common/counted.js";
import { escapeHtml } from "../../../common/escape-html.js";
import { withoutTrailingSlashes } from "../../../common/without-end.js";
import { clientSlugOfPreviewUrl, showcaseAliasKey, showcaseClientOf } from "./clients.js";
import { GALLERY_SCRIPT, GALLERY_STYLE, THEME_SCRIPT } from "./gallery-page.js";
import type { ShowcaseHistory, ShowcasePublish } from "./history-rules.js";

export interface GalleryOptions {
  title: string;
  /** The name under which a client is listed, by slug. */
  aliases: Readonly<Record<string, string>>;
  /**
   * Holds group keys: lower case, and taken after aliases are applied. If "acme" is listed under
   * the alias "Harbor", only "harbor" hides it.
   */
  hidden: ReadonlySet<string>;
  reviewBaseUrl?: string;
}

interface ClientGroup {
  key: string;
  name: string;
  latest: string;
  publishes: ShowcasePublish[];
}

/**
 * Renders the public page that lists all published versions by client. Its texts come from users, so all of them are
 * escaped.
 */
export function renderPreviewsGallery(
  history: ShowcaseHistory,
  { title, aliases, hidden, reviewBaseUrl }: GalleryOptions,
  now = new Date(),
): string {
  // Filtering comes before counting, so the numbers in the header cover only the clients that are
  // listed.
  const groups = groupByClient(history.publishes, aliases).filter(({ key }) => !hidden.has(key));
  const revisions = groups.reduce((sum, { publishes }) => sum + publishes.length, 0);
  const sections = groups.map((group) => sectionOf(group, reviewBaseUrl, now)).join("\n");
  const name = escapeHtml(title);
  // The theme script stands in the head so that it runs before the body is drawn. The other
  // scripts stand at the end because they look up elements at once. They share one script element,
  // so their top-level names must not clash. The form's `onsubmit` keeps the Enter key from
  // reloading the page.
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${name}</title>
<style>${GALLERY_STYLE}</style>
<script>${THEME_SCRIPT}</script>
</head>
<body>
<header>
<div><h1>${name}</h1><p>${counted(groups.length, "client")} · ${counted(revisions, "revision")}</p></div>
<button type="button" id="theme" aria-label="Toggle light or dark theme" title="Toggle theme">◐</button>
</header>
<form onsubmit="return false">
<input type="search" id="search" placeholder="Filter by client or author…" aria-label="Filter by client or author" autofocus>
${selectOf("client", "All clients", clientOptions(groups))}
${selectOf("author", "All authors", authorOptions(history.publishes))}
${selectOf("type", "All types", [
  ["dna", "DNA"],
  ["site", "Site"],
])}
</form>
<main>
${sections || "<p>No previews published yet. Hit &quot;Publish Preview&quot; on any task to see it here.</p>"}
</main>
<footer>Generated ${now.toISOString()} · Auto-updated by plenara on every Publish Preview</footer>
<script>${GALLERY_SCRIPT}${AGES_SCRIPT}</script>
</body>
</html>
`;
}

function groupByClient(
  publishes: readonly ShowcasePublish[],
  aliases: Readonly<Record<string, string>>,
): ClientGroup[] {
  const groups = new Map<string, ClientGroup>();
  for (const publish of publishes) {
    const { key, name } = showcaseAliasKey(showcaseClientOf(publish), aliases);
    const group = groups.get(key) ?? { key, name, latest: publish.publishedAt, publishes: [] };
    // The group takes its name from its newest publish, so a renamed project appears under its
    // current name whatever the order of the history. Times are compared as text, which gives the
    // right order only while all of them have the same ISO format and time zone.
    if (publish.publishedAt > group.latest) Object.assign(group, { name, latest: publish.publishedAt });
    group.publishes.push(publish);
    groups.set(key, group);
  }
  // Puts the client with the newest publish first. Clients with equal times keep the order in
  // which they first appeared, because the sort is stable.
  return [...groups.values()].sort((a, b) => (a.latest < b.latest ? 1 : a.latest > b.latest ? -1 : 0));
}

type Option = readonly [value: string, label: string];

const clientOptions = (groups: readonly ClientGroup[]): Option[] =>
  groups.map(({ key, name }): Option => [key.toLowerCase(), name]).sort(([, a], [, b]) => a.localeCompare(b));

/** Returns each author once, even if the capitals differ. Keeps the first spelling. */
function authorOptions(publishes: readonly ShowcasePublish[]): Option[] {
  const authors = new Map<string, string>();
  for (const { author } of publishes) {
    // Trimmed and compared in lower case, just as `rowOf` writes `data-author`. Otherwise choosing
    // an author would match no rows. Blank authors get no option.
    const name = author?.trim();
    if (name && !authors.has(name.toLowerCase())) authors.set(name.toLowerCase(), name);
  }
  return [...authors].sort(([, a], [, b]) => a.localeCompare(b));
}

/**
 * `id` and `all` go into the page unescaped, so they must be fixed texts from the code. The first
 * option has an empty value, which the page's filter takes as no restriction.
 */
function selectOf(id: string, all: string, options: readonly Option[]): string {
  const list = options.map(
    ([value, label]) => `<option value="${escapeHtml(value)}">${escapeHtml(label)}</option>`,
  );
  return `<select id="${id}" aria-label="${all}"><option value="">${all}</option>${list.join("")}</select>`;
}

function sectionOf(
  { key, name, publishes }: ClientGroup,
  reviewBaseUrl: string | undefined,
  now: Date,
): string {
  const rows = publishes.map((publish) => rowOf(publish, reviewBaseUrl, now)).join("\n");
  // The name is in lower case because the page compares it with the search text after lowering
  // that. The heading keeps the original spelling.
  return `<section data-name="${escapeHtml(name.toLowerCase())}" data-key="${escapeHtml(key)}">
<div><h2>${escapeHtml(name)}</h2><small>${counted(publishes.length, "revision")}</small></div>
<ul>
${rows}
</ul>
</section>`;
}

function rowOf(publish: ShowcasePublish, reviewBaseUrl: string | undefined, now: Date): string {
  const { url, version, type, cardTitle, publishedAt } = publish;
  const author = publish.author?.trim() ?? "";
  const picture = isWebAddress(publish.thumbnailUrl)
    ? `<img class="picture" src="${escapeHtml(publish.thumbnailUrl)}" alt="" loading="lazy">`
    : '<span class="picture"></span>';
  // The title keeps the unformatted time because AGES_SCRIPT reads it from there to compute the
  // age again. A formatted title would break that.
  const age = `<time title="${escapeHtml(publishedAt)}">${escapeHtml(relativeTime(publishedAt, now))}</time>`;
  // Taken from the address and not from the group, because an alias changes only where a client is
  // listed, while the review link needs the slug it was published under. For acme's version 3 the
  // link ends in "/acme/v3". Without a base or a recognized slug, `linkTo` gets an empty text and
  // the link is left out.
  const client = clientSlugOfPreviewUrl(url);
  const review = reviewBaseUrl && client && `${withoutTrailingSlashes(reviewBaseUrl)}/${client}/v${version}`;
  return `<li data-type="${type}" data-author="${escapeHtml(author.toLowerCase())}">
${picture}
<div class="words"><span class="version">v${version}</span>${gradeOf(publish)} ${escapeHtml(cardTitle || "(untitled)")}<br>
<small>${type.toUpperCase()} · ${age}${author && ` · ${escapeHtml(author)}`}</small></div>
<span class="links">${linkTo(url, "Preview")}${linkTo(review || "", "Annotate")}</span>
</li>`;
}

function gradeOf({ geoGrade, geoScore }: ShowcasePublish): string {
  if (!geoGrade) return "";
  // Only a single letter that has a colour in the stylesheet becomes a class: "B" gives "grade-b",
  // while "A+" is shown without a colour. The check also keeps other text out of the class
  // attribute.
  const colour = /^[abcdf]$/i.test(geoGrade) ? ` grade-${geoGrade.toLowerCase()}` : "";
  return `<span class="chip${colour}" title="GEO score ${geoScore ?? "?"}/100">GEO ${escapeHtml(geoGrade)}</span>`;
}

/** Returns a link. Empty if the address isn't one of a website, because it could run a script. */
function linkTo(url: string, label: string): string {
  if (!isWebAddress(url)) return "";
  return `<a href="${escapeHtml(url)}" target="_blank" rel="noopener noreferrer">${label}</a>`;
}

/**
 * A missing address counts as empty and fails. Because the result is a type guard, callers can use
 * the address afterwards without checking for undefined.
 */
function isWebAddress(url: string | undefined): url is string {
  return /^https?:\/\//i.test(url ?? "");
}

/** Also runs in the gallery's page, so it must not use anything outside of itself. */
export function relativeTime(time: string, now: Date): string {
  const date = new Date(time);
  const seconds = Math.floor((now.getTime() - date.getTime()) / 1000);
  const minutes = Math.floor(seconds / 60);
  const hours = Math.floor(minutes / 60);
  const days = Math.floor(hours / 24);
  // An invalid time makes all the numbers NaN, and every comparison below would then be false.
  // Without this line the result would be "Invalid Date" instead of the original text.
  if (Number.isNaN(seconds)) return time;
  // A time slightly in the future, from a clock that is ahead, gives negative seconds and is shown
  // as "0s ago". For 90 seconds, `minutes` is 1 and `hours` is 0, so the next line returns "1m
  // ago".
  if (minutes < 1) return `${Math.max(0, seconds)}s ago`;
  if (hours < 1) return `${minutes}m ago`;
  if (days < 1) return `${hours}h ago`;
  if (days < 7) return `${days}d ago`;
  // From the seventh day on, the date is shown, without its year. Its day follows the time zone of
  // the machine that runs this, so it can change by one when the visitor's browser computes it
  // again.
  return date.toLocaleDateString("en-US", { month: "short", day: "numeric" });
}

/** Updates the ages when the page is opened, which may be weeks after it was published. */
const AGES_SCRIPT = `
const ageOf = ${relativeTime};
for (const time of document.querySelectorAll("time")) time.textContent = ageOf(time.title, new Date());
`;
