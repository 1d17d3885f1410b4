/**
 * For a button that acts at once and is then replaced by another one, such as "Delete" in a list. Ignores the second
 * click of a double click, which would delete the next row as well. Further clicks count again.
 */
export const onePress =
  (act: () => unknown) =>
  ({ detail }: { detail: number }): void => {
    if (detail !== 2) act();
  };
