const MAX_CLIENT_LENGTH = 50;
const MAX_FOLDER_LENGTH = 60;
const CARD_ID_CHARACTERS = 6;
const WEB_SCHEMES = /https?:\/\//gi;
/** Emoji that mark a new design and an update in the titles of cards. */
const MARK = /^[\u{1F3A8}\u{1F501}]\s*/u;
/** The end of a domain, such as ".com". Only whole labels count, so "my.company.nl" doesn't end in ".com". */
const DOMAIN_ENDING = /\.(?:com|net|org|io|co|dev|us|app|xyz)(?![a-z0-9-]).*$/is;

export function withoutMark(title: string): string {
  return title.replace(MARK, "");
}

/** The name of a client or a design in the shared repository and in published addresses. */
export function designSlugify(text: string): string {
  const slug = withoutMark(text.toLowerCase())
    .replace(WEB_SCHEMES, "")
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");
  return slug.slice(0, MAX_CLIENT_LENGTH) || "design";
}

/** The folder of a card's design in the shared repository. */
export function designRepoSlug(title: string, cardId: string): string {
  return `${designSlugify(title)}-${cardId.slice(0, CARD_ID_CHARACTERS)}`;
}

/** Finds the client in a design's title, which is often the address of the client's website. */
export function clientSlugFromTitle(title: string): string {
  const address = withoutMark(title)
    .replace(WEB_SCHEMES, "")
    .replace(/^www\./i, "");
  const [host = ""] = address.split(/[/\s(]/, 1);
  return designSlugify((host || address).replace(DOMAIN_ENDING, ""));
}

/** Whether a text can be a client's name in a published address: lower-case letters, digits and dashes. */
export function isClientSlug(text: string): boolean {
  return /^[a-z0-9][a-z0-9-]*$/.test(text);
}

/** The client's name as used in addresses. Empty if none of its letters can be used there. */
export function clientSlugOf(name: string): string {
  return isClientSlug(name) ? name : cutSlug(wordsToSlug(name), MAX_CLIENT_LENGTH);
}

/** Whether a design may be built in a folder with this name. */
export function isDesignSlug(text: string): boolean {
  return text.length <= MAX_FOLDER_LENGTH && /^[a-z0-9]+(?:-[a-z0-9]+)*$/.test(text);
}

/** The folder in a worktree where a design is built. Older designs have no slug and are directly in "output". */
export function designOutputDir(slug?: string | null): string {
  return slug && isDesignSlug(slug) ? `output/${slug}` : "output";
}

/** The folder name for a design. */
export function designSlug(name: string): string {
  return cutSlug(wordsToSlug(name), MAX_FOLDER_LENGTH) || "design";
}

function wordsToSlug(words: string): string {
  return words
    .normalize("NFKD")
    .replace(/\p{M}+/gu, "")
    .toLowerCase()
    .replaceAll("&", " and ")
    .replace(/['\u2018\u2019]/g, "")
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-+/, "");
}

/** Adds a number if another design already has this slug. */
export function uniqueDesignSlug(slug: string, taken: ReadonlySet<string>): string {
  let free = slug;
  for (let count = 2; taken.has(free); count++) {
    const ending = `-${count}`;
    free = cutSlug(slug, MAX_FOLDER_LENGTH - ending.length) + ending;
  }
  return free;
}

const cutSlug = (slug: string, length: number) => slug.slice(0, length).replace(/-+$/, "");
