const MAX_CLIENT_LENGTH = 50;
const MAX_FOLDER_LENGTH = 60;
const CARD_ID_CHARACTERS = 6;
const WEB_SCHEMES = /https?:\/\//gi;
/** Mark the title of a new design on the board, and that of an update. */
const MARK = /^[\u{1F3A8}\u{1F501}]\s*/u;
/** The ending is a whole label: "my.company.nl" doesn't end in ".com". */
const DOMAIN_ENDING = /\.(?:com|net|org|io|co|dev|us|app|xyz)(?![a-z0-9-]).*$/is;

export function withoutMark(title: string): string {
  return title.replace(MARK, "");
}

/** The name of a client, or a design, in the shared repository and in the address of what is published. */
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

/** Designs are often titled with the address of the client's website. */
export function clientSlugFromTitle(title: string): string {
  const address = withoutMark(title)
    .replace(WEB_SCHEMES, "")
    .replace(/^www\./i, "");
  const [host = ""] = address.split(/[/\s(]/, 1);
  return designSlugify((host || address).replace(DOMAIN_ENDING, ""));
}

/** Lower-case letters, digits and dashes: the client of a published design, as a caller names it and its address has it. */
export function isClientSlug(text: string): boolean {
  return /^[a-z0-9][a-z0-9-]*$/.test(text);
}

/** What a client of this name has in addresses; empty when none of its letters can stand there. */
export function clientSlugOf(name: string): string {
  return isClientSlug(name) ? name : cutSlug(wordsToSlug(name), MAX_CLIENT_LENGTH);
}

/** Whether a design may be built in a folder of this name. */
export function isDesignSlug(text: string): boolean {
  return text.length <= MAX_FOLDER_LENGTH && /^[a-z0-9]+(?:-[a-z0-9]+)*$/.test(text);
}

/** Where a design is built inside its worktree. Without a proper slug, where designs lay before they had one. */
export function designOutputDir(slug?: string | null): string {
  return slug && isDesignSlug(slug) ? `output/${slug}` : "output";
}

/** The folder of a design that is called like this. */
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

/** The same with a number, when another design has it. */
export function uniqueDesignSlug(slug: string, taken: ReadonlySet<string>): string {
  let free = slug;
  for (let count = 2; taken.has(free); count++) {
    const ending = `-${count}`;
    free = cutSlug(slug, MAX_FOLDER_LENGTH - ending.length) + ending;
  }
  return free;
}

const cutSlug = (slug: string, length: number) => slug.slice(0, length).replace(/-+$/, "");
