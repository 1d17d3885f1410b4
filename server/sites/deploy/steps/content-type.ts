/*
 * Picks a content type by the extension of the path, then reads the file itself if that type
 * promises UTF-8. Bytes that aren't UTF-8 lose the promise but keep the type. Unlisted extensions
 * are served as plain binary data.
 */
import { isUtf8 } from "node:buffer";
import { readFile } from "node:fs/promises";
import { extensionOf } from "../../../../common/designs/file-rules.js";
import { ownValue } from "../../../../common/json.js";

/**
 * The charset suffix also decides whether a file's bytes are checked. An entry without it, such as
 * svg, is returned as it stands.
 */
const TYPES: Readonly<Record<string, string>> = {
  html: "text/html; charset=utf-8",
  htm: "text/html; charset=utf-8",
  css: "text/css; charset=utf-8",
  js: "text/javascript; charset=utf-8",
  mjs: "text/javascript; charset=utf-8",
  json: "application/json; charset=utf-8",
  txt: "text/plain; charset=utf-8",
  xml: "application/xml; charset=utf-8",
  webmanifest: "application/manifest+json",
  svg: "image/svg+xml",
  png: "image/png",
  jpg: "image/jpeg",
  jpeg: "image/jpeg",
  gif: "image/gif",
  webp: "image/webp",
  avif: "image/avif",
  ico: "image/x-icon",
  woff: "font/woff",
  woff2: "font/woff2",
  ttf: "font/ttf",
  otf: "font/otf",
  eot: "application/vnd.ms-fontobject",
  mp4: "video/mp4",
  webm: "video/webm",
  mp3: "audio/mpeg",
  wav: "audio/wav",
  ogg: "audio/ogg",
  pdf: "application/pdf",
  glb: "model/gltf-binary",
  gltf: "model/gltf+json",
  hdr: "image/vnd.radiance",
  exr: "image/x-exr",
  ktx2: "image/ktx2",
  usdz: "model/vnd.usdz+zip",
};

/**
 * Must equal the suffix in the table exactly, because its length is what gets cut off.
 */
const UTF_8 = "; charset=utf-8";

/**
 * Returns the content type with which a file is served. Leaves out the charset if a text isn't UTF-8, because the
 * header would override the one that the file declares.
 */
export async function contentTypeOf(path: string, file: string): Promise<string> {
  const type = ownValue(TYPES, extensionOf(path)) ?? "application/octet-stream";
  // The suffix is tested first, so large videos and models are never read into memory.
  if (!type.endsWith(UTF_8) || isUtf8(await readFile(file))) return type;
  return type.slice(0, -UTF_8.length);
}
