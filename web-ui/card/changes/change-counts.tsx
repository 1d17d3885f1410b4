import { counted } from "../../kit/counted.js";
import { LineCounts } from "./line-counts.js";

interface Counts {
  changedFiles: number;
  insertions: number;
  deletions: number;
}

const sumOf = (repositories: readonly Counts[], field: keyof Counts) =>
  repositories.reduce((sum, repository) => sum + repository[field], 0);

export function hasChanges(repositories: readonly Counts[]): boolean {
  return sumOf(repositories, "changedFiles") > 0;
}

/** How much a card has changed, in all its repositories. */
export function ChangeCounts({ repositories }: { repositories: readonly Counts[] }) {
  return (
    <>
      <span className="digits">{`${counted(sumOf(repositories, "changedFiles"), "file")} changed`}</span>
      <LineCounts
        insertions={sumOf(repositories, "insertions")}
        deletions={sumOf(repositories, "deletions")}
      />
    </>
  );
}
