interface LineCountsProps {
  insertions: number;
  deletions: number;
}

/** Nothing for zeros: a change without lines is told by its file alone. */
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
