/**
 * For a button that does its work at once, and in whose place another one comes, such as "Delete" in a list that closes up:
 * the second half of a double click would delete the next row as well. Whoever goes on pressing gets through.
 */
export const onePress =
  (act: () => unknown) =>
  ({ detail }: { detail: number }): void => {
    if (detail !== 2) act();
  };
