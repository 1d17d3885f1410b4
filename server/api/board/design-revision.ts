/** A client's feedback on a design, as the shared design repository keeps it. */
export interface DesignRevision {
  clientSlug: string;
  designSlug: string;
  feedbackId: string;
  feedbackBody: string;
  designTitle: string;
  version: number | null;
}

/** Whether it was recorded: not while this machine has no copy of the shared repository. Never fails. */
export async function recordDesignRevision(_revision: DesignRevision): Promise<boolean> {
  return false;
}

const MAX_SLUG_LENGTH = 50;
const CARD_ID_CHARACTERS = 6;
const WEB_SCHEMES = /https?:\/\//g;
/** Marks a design's title on the board. */
const PALETTE = /^\u{1F3A8}\s*/u;

export function designSlugify(text: string): string {
  const slug = text
    .toLowerCase()
    .replace(PALETTE, "")
    .replace(WEB_SCHEMES, "")
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");
  return slug.slice(0, MAX_SLUG_LENGTH) || "design";
}

/** The folder of a card's design in the shared repository. */
export function designRepoSlug(title: string, cardId: string): string {
  return `${designSlugify(title)}-${cardId.slice(0, CARD_ID_CHARACTERS)}`;
}

/** Designs are often titled with the address of the client's website. */
export function clientSlugFromTitle(title: string): string {
  const address = title
    .replace(PALETTE, "")
    .replace(WEB_SCHEMES, "")
    .replace(/^www\./, "");
  const [host = ""] = address.split(/[/\s(]/, 1);
  return designSlugify((host || address).replace(/\.(?:com|net|org|io|co|dev|us|app|xyz).*$/i, ""));
}
