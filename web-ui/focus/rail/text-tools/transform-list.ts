/**
 * Holds the catalogue of text transforms and the search over it. The grouped table is flattened
 * once, when the module loads, into textTransforms, whose order is the display order for an empty
 * search and the tie-break for equal scores. findTransforms splits a query into words, has
 * transformScore rank each word against an entry's name, keywords, group and id, and sorts by the
 * sum. The id is what a caller hands to runTransform, so it must match an id known there.
 */
export interface TransformEntry {
  id: string;
  name: string;
  group: string;
  /** Other words that find this transform. */
  keywords?: string;
}

/**
 * A row is id, name and optional keywords; the group name is written once per block and copied to
 * each entry below.
 */
const groups: readonly [
  group: string,
  rows: readonly (readonly [id: string, name: string, keywords?: string])[],
][] = [
  [
    "JSON and data",
    [
      ["json-format", "Format JSON", "pretty beautify"],
      ["json-minify", "Minify JSON", "compact"],
      ["json-sort", "Sort JSON keys"],
      ["csv-to-json", "CSV to JSON"],
      ["json-to-csv", "JSON to CSV"],
      ["query-to-json", "Query string to JSON", "url params"],
      ["json-to-query", "JSON to query string", "url params"],
    ],
  ],
  [
    "PHP and web",
    [
      ["php-unserialize", "PHP unserialize to JSON", "wordpress serialized option meta"],
      ["jwt-decode", "Decode JWT", "token bearer"],
      ["html-encode", "HTML encode", "entities escape"],
      ["html-decode", "HTML decode", "entities unescape"],
      ["url-encode", "URL encode", "percent"],
      ["url-decode", "URL decode", "percent"],
      ["add-slashes", "Add slashes", "escape addslashes"],
      ["remove-slashes", "Remove slashes", "stripslashes unescape"],
    ],
  ],
  [
    "Encoding",
    [
      ["base64-encode", "Base64 encode", "b64"],
      ["base64-decode", "Base64 decode", "b64"],
      ["hex-encode", "Text to hex"],
      ["hex-decode", "Hex to text"],
    ],
  ],
  [
    "Numbers",
    [
      ["dec-to-hex", "Decimal to hex", "base"],
      ["hex-to-dec", "Hex to decimal", "base"],
      ["dec-to-bin", "Decimal to binary", "base"],
      ["bin-to-dec", "Binary to decimal", "base"],
    ],
  ],
  [
    "Hashing",
    [
      ["sha1", "SHA-1 hash", "digest"],
      ["sha256", "SHA-256 hash", "digest"],
      ["sha512", "SHA-512 hash", "digest"],
    ],
  ],
  [
    "Case",
    [
      ["camel-case", "camelCase"],
      ["pascal-case", "PascalCase"],
      ["snake-case", "snake_case"],
      ["constant-case", "CONSTANT_CASE"],
      ["kebab-case", "kebab-case"],
      ["title-case", "Title Case"],
      ["upper-case", "UPPER CASE"],
      ["lower-case", "lower case"],
    ],
  ],
  [
    "Lines",
    [
      ["sort-lines", "Sort lines"],
      ["natural-sort-lines", "Natural sort lines", "numeric"],
      ["reverse-lines", "Reverse lines"],
      ["dedupe-lines", "Remove duplicate lines", "unique dedupe"],
      ["trim-lines", "Trim lines", "whitespace"],
      ["remove-empty-lines", "Remove empty lines", "blank"],
      ["join-lines", "Join lines", "collapse one line"],
    ],
  ],
  [
    "Count",
    [
      ["count", "Count characters, words and lines", "length"],
      ["sum-numbers", "Sum numbers", "add total"],
    ],
  ],
  [
    "Dates",
    [
      ["unix-to-date", "Unix timestamp to date", "epoch time iso utc"],
      ["date-to-unix", "Date to Unix timestamp", "epoch time iso utc"],
    ],
  ],
  [
    "Generate",
    [
      ["uuid", "Generate UUID", "guid v4 random"],
      ["lorem", "Lorem Ipsum", "placeholder filler text"],
    ],
  ],
];

/** The transforms of the text tools. Their code is only loaded when the first one runs. */
export const textTransforms: readonly TransformEntry[] = groups.flatMap(([group, rows]) =>
  rows.map(([id, name, keywords]) => ({ id, name, group, ...(keywords && { keywords }) })),
);

/** Returns the best match first. An empty query returns all transforms. */
export function findTransforms(query: string): readonly TransformEntry[] {
  // Splitting an empty or blank query yields empty strings. Filtering them out leaves no words,
  // which selects the full list.
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  if (words.length === 0) return textTransforms;
  const scored = textTransforms.flatMap((transform) => {
    const { name, keywords = "", group, id } = transform;
    const text = [name, keywords, group, id].join(" ").toLowerCase();
    const scores = words.map((word) => transformScore(word, text));
    // Every word must match, in any order. The test is against null because scores are numbers
    // that may be negative.
    const isMatch = scores.every((score) => score !== null);
    return isMatch ? [{ transform, score: scores.reduce((sum, score) => sum + (score ?? 0), 0) }] : [];
  });
  // This sorts the new array from flatMap, so the shared list keeps its order. The sort is stable,
  // so equal scores stay in list order.
  return scored.sort((a, b) => a.score - b.score).map(({ transform }) => transform);
}

/** Returns the rank of a match; lower is better. Null if the text doesn't contain the letters in this order. */
export function transformScore(word: string, text: string): number | null {
  const at = text.indexOf(word);
  // Subtracting 1000 puts a whole-word hit ahead of scattered letters, as long as the searched
  // text is shorter than that. "b64" at index 14 gives -986; an earlier hit ranks better.
  if (at !== -1) return at - 1_000;
  let last = -1;
  for (const letter of word) {
    // Each letter is searched after the previous one, so the score is where the match ends. "cml"
    // in "camelcase" uses indexes 0, 2 and 4 and scores 5.
    last = text.indexOf(letter, last + 1);
    if (last === -1) return null;
  }
  return last + 1;
}
