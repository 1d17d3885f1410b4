/** Where the files lie that somebody has chosen for a run. */
const INPUT_FOLDER = /(?:[A-Za-z]:)?[\\/](?:[^\n"]*[\\/])?chip-runs[\\/][^\\/\s]+[\\/]input[\\/]/g;

/** A text with the names of chosen files, and without the hidden folder that they were put into. */
export function withFileNames(text: string): string {
  return text.replace(INPUT_FOLDER, "");
}
