import { rpc } from "../kit/rpc.js";

const POLL_MS = 60_000;

/** Projects of this machine that no list has, since their file can't be read. */
export function useDamagedProjects() {
  const { data = [], refetch } = rpc.project.damaged.useQuery(undefined, { refetchInterval: POLL_MS });
  return {
    /** Why they are missing; null where none is. */
    text: data.map(({ sentence }) => sentence).join(" ") || null,
    textOf: (slug: string) => data.find((project) => project.slug === slug)?.sentence ?? null,
    readAgain: refetch,
  };
}
