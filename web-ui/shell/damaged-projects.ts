import { rpc } from "../kit/rpc.js";

const POLL_MS = 60_000;

/** Returns the projects of this machine whose file can't be read. They are missing from all lists. */
export function useDamagedProjects() {
  const { data = [], refetch } = rpc.project.damaged.useQuery(undefined, { refetchInterval: POLL_MS });
  return {
    /** Explains why the projects are missing. Null if none is. */
    text: data.map(({ sentence }) => sentence).join(" ") || null,
    textOf: (slug: string) => data.find((project) => project.slug === slug)?.sentence ?? null,
    readAgain: refetch,
  };
}
