/** The folder that a run's uploaded files are copied to. */
const INPUT_FOLDER = /(?:[A-Za-z]:)?[\\/](?:[^\n"]*[\\/])?chip-runs[\\/][^\\/\s]+[\\/]input[\\/]/g;

/** Removes the folder from the paths of uploaded files, so that the user only sees the files' names. */
export function withFileNames(text: string): string {
  return text.replace(INPUT_FOLDER, "");
}
