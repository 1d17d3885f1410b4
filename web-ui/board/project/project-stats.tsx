export interface ProjectStatsButtonProps {
  slug: string;
  projectName: string;
  cloudSynced: boolean;
}

export function ProjectStatsButton(_: ProjectStatsButtonProps) {
  return null;
}
