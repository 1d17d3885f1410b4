interface LineCountsProps {
  insertions: number;
  deletions: number;
}

/**
 * Shows how many lines were added and removed. Shows nothing if there are none, for example when a file was only
 * renamed.
 */
export function LineCounts({ insertions, deletions }: LineCountsProps) {
  if (insertions <= 0 && deletions <= 0) return null;
  return (
    <span className="digits shrink-0">
      {insertions > 0 && <span className="text-running">{`+${insertions}`}</span>}
      {insertions > 0 && deletions > 0 && " "}
      {deletions > 0 && <span className="text-blocked">{`-${deletions}`}</span>}
    </span>
  );
}
