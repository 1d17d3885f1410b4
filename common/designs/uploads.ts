/** The types of files that can be added to a design as an example. */
export const EXAMPLE_EXTENSIONS = [
  "zip",
  "html",
  "htm",
  "pdf",
  "docx",
  "png",
  "jpg",
  "jpeg",
  "webp",
  "gif",
  "svg",
  "yml",
  "yaml",
] as const;

export const EXAMPLE_FILE_RE = new RegExp(`\\.(?:${EXAMPLE_EXTENSIONS.join("|")})$`, "i");

/** The types of example files, written for the `accept` attribute of a file input. */
export const EXAMPLE_ACCEPT = EXAMPLE_EXTENSIONS.map((extension) => `.${extension}`).join(",");

/** Matches the file name of a brief from an earlier conversation with the client. */
export const BRIEF_FILE_RE = /\.ya?ml$/i;
