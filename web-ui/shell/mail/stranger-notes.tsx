import { rpc } from "../../kit/rpc.js";
import { useSettled } from "../use-settled.js";

interface StrangerNotesProps {
  /** Who gets the mail. */
  to: string;
  /** Ids of the projects whose knowledge it is written with. */
  projects: readonly string[];
}

/** Warns where somebody gets what the team knows of another client. */
export function StrangerNotes({ to, projects }: StrangerNotesProps) {
  const settled = useSettled(to);
  const { data = [] } = rpc.inbox.strangers.useQuery(
    { to: settled, projects: [...projects] },
    { enabled: projects.length > 0 && settled.trim() !== "", staleTime: 0 },
  );
  if (projects.length === 0 || data.length === 0) return null;
  return (
    <ul role="status" className="text-label text-warn wrap-anywhere">
      {data.map(({ email, project }) => (
        <li key={`${email} ${project}`}>{`${email} is not a saved client of ${project}.`}</li>
      ))}
    </ul>
  );
}
