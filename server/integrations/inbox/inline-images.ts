import { extname, join } from "node:path";
import type { InlineImage } from "../../../common/mail/inbox.js";
import { replaceFile } from "../../lib/atomic-write.js";
import { ensureDir } from "../../store/json-file.js";

export interface SavedImage {
  cid: string;
  filename: string;
  mimeType: string;
  bytes: number;
}

/** Saves the pictures that stand inside a mail. One that can't be had is left out. */
export async function saveInlineImages(
  folder: string,
  images: readonly InlineImage[],
  readBytes: (attachmentId: string) => Promise<Uint8Array | null | undefined>,
): Promise<SavedImage[]> {
  const kept = images.filter(({ attachmentId }) => attachmentId);
  if (kept.length === 0) return [];
  await ensureDir(folder);
  const saved: SavedImage[] = [];
  for (const [index, image] of kept.entries()) {
    try {
      const bytes = await readBytes(image.attachmentId ?? "");
      if (!bytes || bytes.length === 0) continue;
      const filename = inlineImageFileName(image, index);
      await replaceFile(join(folder, filename), bytes, { flush: false });
      saved.push({ cid: image.cid, filename, mimeType: image.mimeType, bytes: bytes.length });
    } catch {
      // The mail says more than this one picture.
    }
  }
  return saved;
}

const EXTENSIONS = new Map([
  ["image/png", ".png"],
  ["image/jpeg", ".jpg"],
  ["image/jpg", ".jpg"],
  ["image/gif", ".gif"],
  ["image/webp", ".webp"],
  ["image/bmp", ".bmp"],
  ["image/svg+xml", ".svg"],
]);
const MAX_STEM_CHARACTERS = 150;

/** "03-logo.png" for the third. Without the extension of a picture an agent doesn't look at it. */
export function inlineImageFileName(
  { filename, mimeType }: Pick<InlineImage, "filename" | "mimeType">,
  index: number,
): string {
  const name = (filename.split(/[/\\]/).at(-1) ?? "").replace(/[^A-Za-z0-9._-]/g, "_");
  const own = extname(name);
  const stem = name.slice(0, name.length - own.length).slice(0, MAX_STEM_CHARACTERS) || "image";
  const extension = own.slice(0, 20) || EXTENSIONS.get(mimeType.toLowerCase()) || ".bin";
  return `${String(index + 1).padStart(2, "0")}-${stem}${extension}`;
}
