import { sep } from "node:path";

interface Turn {
  paths: readonly string[];
  isOver: Promise<void>;
}

const turns = new Set<Turn>();

/**
 * Changes run one after another where their real paths are the same or one contains the other.
 * Only procedures call this, never the functions below them: a change that waits for itself never ends.
 */
export async function withFiles<T>(realPaths: readonly string[], change: () => Promise<T>): Promise<T> {
  const before = [...turns].filter((turn) =>
    turn.paths.some((one) => realPaths.some((two) => overlap(one, two))),
  );
  let end = () => {};
  const isOver = new Promise<void>((resolve) => {
    end = resolve;
  });
  const turn: Turn = { paths: realPaths, isOver };
  turns.add(turn);
  try {
    await Promise.all(before.map((earlier) => earlier.isOver));
    return await change();
  } finally {
    turns.delete(turn);
    end();
  }
}

function overlap(one: string, two: string): boolean {
  return one === two || one.startsWith(two + sep) || two.startsWith(one + sep);
}
