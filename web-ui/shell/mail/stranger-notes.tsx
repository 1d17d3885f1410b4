import { rpc } from "../../kit/rpc.js";
import { useSettled } from "../use-settled.js";

interface StrangerNotesProps {
  /** The recipients of the mail. */
  to: string;
  /** The ids of the projects whose knowledge the agent gets. */
  projects: readonly string[];
}

/**
 * Warns about recipients who aren't clients of a selected project, because the mail may contain what the team knows
 * about that project's client.
 */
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
